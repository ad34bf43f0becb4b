// The calibration from one waved marker, from takes of 60 s with 0.1 px of noise and lenses that
// are up to 2 % off: in a ring where one of 8 cameras sees something else 40 % of the time, and in
// halls whose cameras see about 40 or 30 % of the samples. Times are the processor's.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "benchmarks/budget.h"
#include "benchmarks/process_usage.h"
#include "workstation/calibration-modules/testing/marker_wave.h"
#include "workstation/calibration-modules/wand_calibration.h"

namespace {

// Along both long walls, 6 m apart.
void MoveIntoHall(WandRig& rig, double length) {
  const auto places = static_cast<double>((rig.cameras.size() + 1) / 2);
  for (size_t i = 0; i < rig.cameras.size(); ++i) {
    const double z = ((static_cast<double>(i / 2) + 0.5) / places - 0.5) * length;
    const RigCamera place = RigCamera::LookingAt(
        {i % 2 == 0 ? -3.0 : 3.0, 2.6 + 0.2 * rig.Draw(), z + 0.2 * rig.Draw()},
        {0.5 * rig.Draw(), 1 + 0.2 * rig.Draw(), 0.8 * z + 0.6 * rig.Draw()});
    RigCamera& camera = rig.cameras[i];
    std::tie(camera.position, camera.right, camera.up, camera.forward) =
        std::tie(place.position, place.right, place.up, place.forward);
  }
  rig.reach = {2.2, 0.7, length / 2 - 0.5};
}

// One camera sees something else so many percent of the time.
C2DTakeBody WaveMarkerBesideSomething(WandRig& rig, size_t distracted, int percent) {
  return WaveMarker(rig, [&](size_t slot, auto& pixel) {
    if (slot == distracted && static_cast<int>(rig.random() % 100) < percent) {
      pixel = {416 * (1 + rig.Draw()), 416 * (1 + rig.Draw())};
    }
  });
}

// Args: cameras, the length of the hall in metres or 0 for a ring, and how many percent of the time
// one camera sees something else.
void OneMarker(benchmark::State& state) {
  const int cameras = static_cast<int>(state.range(0));
  const double length = static_cast<double>(state.range(1));
  unsigned seed = 0;
  int within_10_mm = 0, failed = 0, wrong = 0;
  double longest = 0;
  for (auto _ : state) {
    WandRig rig = WandRig::Ring(cameras, ++seed);
    if (length > 0) MoveIntoHall(rig, length);
    const C2DTakeBody take =
        WaveMarkerBesideSomething(rig, seed % cameras, static_cast<int>(state.range(2)));
    const int minimum = length > 0 ? 3 : cameras - 1;
    const auto samples = ChooseWandSamples(take, {.samples = 500, .minimum_cameras = minimum});
    const double start = ProcessorSeconds();
    const auto results = CalibrateFromWand(samples, minimum, {.cancel = {}, .seed = 1});
    const double seconds = ProcessorSeconds() - start;
    state.SetIterationTime(seconds);
    longest = std::max(longest, seconds);
    if (results.empty()) {
      ++failed;
      continue;
    }
    const double miss = CompareWithTruth(rig, results);
    within_10_mm += miss <= 10;
    wrong += miss > 50;
  }
  ReportAtLeast(state, "within_10_mm", within_10_mm, 0.95 * seed);
  state.counters["failed"] = failed;
  ReportAtMost(state, "wrong", wrong, 0);  // and called a success
  ReportAtMost(state, "longest_s", longest, 10);
}
BENCHMARK(OneMarker)->Args({8, 0, 40})->Iterations(100)->UseManualTime()->Unit(benchmark::kSecond);
BENCHMARK(OneMarker)
    ->Args({12, 9, 0})
    ->Args({12, 12, 0})
    ->Args({24, 12, 0})
    ->Iterations(20)
    ->UseManualTime()
    ->Unit(benchmark::kSecond);

}  // namespace

BENCHMARK_MAIN();
