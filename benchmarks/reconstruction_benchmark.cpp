// What it costs to turn the cameras' centroids into markers with identities. At 200 frames a second
// there are 5 ms for everything, so the budget of a frame is 0.8 ms at the median for 24 cameras
// and 200 markers, 2 ms for 48 and 500, and 3 ms for 64 and 500; and 15 ms for the first one. Up to
// four processors share the work; with "taskset -c 0" it is done on one.
//
// Markers move up to 3 m/s at 200 frames a second; every camera also sees three stray points. Of
// the markers that three cameras saw, none should be missed.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <vector>

#include "workstation/reconstruction/point_cloud_engine.h"
#include "workstation/reconstruction/testing/studio_for_tests.h"

namespace {

using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

SyntheticStudio::Setup SetupOf(const benchmark::State& state) {
  return {.cameras = static_cast<int>(state.range(0)),
          .markers = static_cast<int>(state.range(1)),
          .visible = static_cast<double>(state.range(2)) / 100,
          .noise = static_cast<double>(state.range(3)) / 10};
}

// One frame after the other, as they come from the cameras.
void Follow(benchmark::State& state) {
  constexpr int kFrames = 400;
  SyntheticStudio studio(SetupOf(state));
  std::vector<std::shared_ptr<C2DPointSetArray>> frames;
  for (int i = 0; i < kFrames; ++i) frames.push_back(studio.MakeFrame(i));

  PointCloudEngine engine;
  engine.SetCameras(studio.GetCameraParams());
  ReconstructionScore score;
  std::vector<double> times;  // milliseconds
  int next = 0;
  for (auto _ : state) {
    const int frame = next++ % kFrames;
    const auto start = Clock::now();
    const auto markers = engine.Reconstruct(*frames[frame]);
    const double time = Milliseconds(Clock::now() - start).count();
    state.SetIterationTime(time / 1000);
    if (frame == 0) continue;  // the only one without a frame before it
    times.push_back(time);
    score.Count(studio.GetMarkers(frame), *frames[frame], *markers);
  }
  std::sort(times.begin(), times.end());
  state.counters["median_ms"] = times[times.size() / 2];
  state.counters["99%_ms"] = times[times.size() * 99 / 100];
  state.counters["found_%"] = 100 * score.GetFound();
  state.counters["missed_%"] = 100 * score.GetMissed();
  state.counters["false_per_frame"] = score.GetFalsePerFrame();
  state.counters["rms_mm"] = 1000 * score.GetRms();
}
BENCHMARK(Follow)
    ->ArgNames({"cameras", "markers", "visible_%", "noise_px/10"})
    ->Args({24, 200, 60, 1})
    ->Args({24, 200, 30, 1})
    ->Args({24, 200, 60, 3})
    ->Args({24, 40, 40, 1})
    ->Args({24, 500, 60, 1})
    ->Args({8, 200, 60, 1})
    ->Args({48, 200, 60, 1})
    ->Args({48, 500, 60, 1})
    ->Args({64, 500, 60, 1})
    ->Iterations(2000)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// A frame without one before it, as after a jump within a take.
void Begin(benchmark::State& state) {
  SyntheticStudio studio(SetupOf(state));
  const std::vector<CCameraParam> cameras = studio.GetCameraParams();
  const auto frame = studio.MakeFrame(0);
  PointCloudEngine engine;
  for (auto _ : state) {
    state.PauseTiming();
    engine.SetCameras(cameras);
    state.ResumeTiming();
    benchmark::DoNotOptimize(engine.Reconstruct(*frame));
  }
}
BENCHMARK(Begin)
    ->ArgNames({"cameras", "markers", "visible_%", "noise_px/10"})
    ->Args({24, 200, 60, 1})
    ->Args({24, 500, 60, 1})
    ->Args({48, 200, 60, 1})
    ->Args({48, 500, 60, 1})
    ->Args({64, 500, 60, 1})
    ->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
