// How well performers are found in a room where bodies hide markers: the share of the frames with
// half of the markers in which somebody is tracked who comes and goes five times in three minutes.

#include <benchmark/benchmark.h>

#include <random>

#include "benchmarks/budget.h"
#include "tools/common/testing/room_scripts.h"
#include "workstation/tracking/model_tracker.h"

namespace {

void ComeAndGoFiveTimes(benchmark::State& state) {
  constexpr double kSeconds = 180;
  double shown = 0;
  double tracked = 0;
  uint32_t seed = 100;
  for (auto _ : state) {
    std::mt19937 random(++seed);
    const simulated_cameras::Person person =
        DressPerson(1.75, seed, 0.007, static_cast<int>(state.range(2)));
    const auto model = MakeModelOf(person, "performer");
    if (model == nullptr) continue;  // the wizard would ask for another T-pose
    std::vector<int> lost;
    for (int i = 0; i < state.range(1); ++i) {
      lost.push_back(static_cast<int>(random() % person.markers));
    }
    CaptureRoom room({.cameras = static_cast<int>(state.range(0)), .seed = seed});
    room.Add(Performer{person, Walk(ComeAndGo(random, kSeconds, 5), person.height), lost});
    ModelTracker tracker({model});
    while (room.GetTime() < kSeconds) {
      const RoomFrame frame = room.Film();
      tracker.Track(*frame.ToFrame());
      if (frame.CountSeen(0) * 2 < person.markers) continue;
      ++shown;
      tracked += FindWearer(*model) == 0;
    }
  }
  // Those without markers on the collar bones are tracked in a few frames less.
  ReportAtLeast(state, "tracked_%", 100 * tracked / shown, state.range(2) == 36 ? 97 : 96);
}
BENCHMARK(ComeAndGoFiveTimes)
    ->ArgNames({"cameras", "lost_markers", "markers"})
    ->ArgsProduct({{8, 12}, {0, 4}, {34, 36, 38}})
    ->Iterations(3)
    ->Unit(benchmark::kSecond);

}  // namespace

BENCHMARK_MAIN();
