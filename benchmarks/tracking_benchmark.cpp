// What it costs to follow models through 3D frames, on one core: one person of 36 markers, or five
// persons and ten rigid bodies among 250 markers, for a minute at 200 frames a second.
//
// The persons dance, noise is 0.3 mm, and markers go missing at random.

#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <vector>

#include "benchmarks/budget.h"
#include "workstation/tracking/model_tracker.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"

namespace {

constexpr float kFrameRate = 200;

// Persons of 36 markers and then rigid bodies of 4, no two of one size.
void AddCrowd(Stage& stage, int persons, int bodies) {
  for (int i = 0; i < persons; ++i) stage.Add(MakeStagePerson(1 - 0.04f * static_cast<float>(i)));
  for (int i = 0; i < bodies; ++i) stage.Add(MakeStageProp(1 + 0.1f * static_cast<float>(i)));
}

// The persons dance in a ring, and the bodies tumble around them.
void MoveCrowd(Stage& stage, int persons, float time) {
  for (int i = 0; i < std::ssize(stage.actors); ++i) {
    const auto number = static_cast<float>(i);
    if (i < persons) {
      stage.actors[i].Dance(time,
                            {1.5f * std::sin(number * 1.26f), 0, 1.5f * std::cos(number * 1.26f)});
    } else {
      stage.actors[i].Place(
          {2 * std::sin(time + number), 0.1f * number, 2 * std::cos(time + number)},
          QuaternionFromAxis({1, number, 2}, time * 6));
    }
  }
}

// Milliseconds.
double TimeFrame(benchmark::State& state, ModelTracker& tracker, const C3DMarkerSet& frame) {
  const auto start = std::chrono::steady_clock::now();
  tracker.Track(frame);
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  state.SetIterationTime(time.count());
  return time.count() * 1000;
}

void Follow(benchmark::State& state) {
  const int persons = static_cast<int>(state.range(0));
  Stage stage;
  AddCrowd(stage, persons, static_cast<int>(state.range(1)));
  stage.ScatterStrays(state.range(2));
  ModelTracker tracker(stage.GetModels());

  std::vector<double> times;
  times.reserve(state.max_iterations);
  double shown = 0;
  double right = 0;
  double wrong = 0;
  size_t early_heap = 0;  // bytes, after a second
  for (auto _ : state) {
    const float time = static_cast<float>(times.size()) / kFrameRate;
    MoveCrowd(stage, persons, time);
    times.push_back(TimeFrame(state, tracker, *stage.MakeFrame(time)));
    stage.missing = static_cast<float>(state.range(3)) / 100;
    for (const StageActor& actor : stage.actors) {
      shown += actor.shown_count;
      right += actor.CountRightLabels();
      wrong += actor.CountWrongLabels();
    }
    if (time <= 1) early_heap = mallinfo2().uordblks;
  }
  const double heap_growth =
      static_cast<double>(mallinfo2().uordblks) - static_cast<double>(early_heap);
  ReportAtMost(state, "heap_growth_kB", heap_growth / 1000, 1000);
  std::sort(times.begin(), times.end());
  ReportAtMost(state, "median_ms", times[times.size() / 2], persons == 1 ? 0.3 : 5);
  ReportAtMost(state, "99%_ms", times[times.size() * 99 / 100], 1000 / kFrameRate);
  state.counters["labelled_%"] = 100 * right / shown;
  state.counters["wrong_%"] = 100 * wrong / shown;
}
BENCHMARK(Follow)
    ->ArgNames({"persons", "bodies", "strays", "missing_%"})
    ->Args({1, 0, 0, 0})
    ->Args({1, 0, 20, 10})
    ->Args({5, 10, 30, 0})
    ->Args({5, 10, 30, 10})
    ->Iterations(60 * static_cast<int>(kFrameRate))
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// A lost person in any pose, beside another one and 20 strays.
void AcquirePerson(benchmark::State& state) {
  Stage stage;
  stage.missing = static_cast<float>(state.range(0)) / 100;
  StageActor& wanted = stage.Add(MakeStagePerson());
  StageActor& other = stage.Add(MakeStagePerson(0.92f));
  double found = 0;
  for (auto _ : state) {
    stage.ScatterStrays(20);
    stage.StrikeAnyPose(wanted, {0, 1, 0});
    stage.StrikeAnyPose(other, {0.8f, 1, 0});
    ModelTracker tracker({wanted.model});
    TimeFrame(state, tracker, *stage.MakeFrame(0));
    found += wanted.IsTracked() && wanted.CountWrongLabels() == 0;
  }
  state.counters["found_%"] = 100 * found / static_cast<double>(state.iterations());
}
BENCHMARK(AcquirePerson)
    ->ArgName("missing_%")
    ->Arg(0)
    ->Arg(5)
    ->Iterations(1000)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// A lost rigid body among 200 markers.
void FindBody(benchmark::State& state) {
  Stage stage;
  StageActor& body = stage.Add(MakeStageProp(1, state.range(0)));
  double found = 0;
  for (auto _ : state) {
    stage.ScatterStrays(200 - state.range(0));
    body.Place(stage.AnyPlace(), stage.AnyRotation());
    ModelTracker tracker({body.model});
    TimeFrame(state, tracker, *stage.MakeFrame(0));
    found += body.CountRightLabels() == state.range(0);
  }
  state.counters["found_%"] = 100 * found / static_cast<double>(state.iterations());
}
BENCHMARK(FindBody)->ArgName("markers")->Arg(4)->Arg(3)->Iterations(1000)->UseManualTime()->Unit(
    benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
