// What it costs to turn the cameras' centroids into markers with identities. At 200 frames a second
// there are 5 ms for everything. Up to four processors share the work; with "taskset -c 0" it is
// done on one.
//
// Markers move up to 3 m/s at 200 frames a second; every camera also sees three stray points. Of
// the markers that three cameras saw, none should be missed.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <vector>

#include "benchmarks/budget.h"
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

double MostMilliseconds(const benchmark::State& state) {
  if (state.range(1) <= 200) return state.range(0) <= 24 ? 0.8 : 2;
  return state.range(0) <= 48 ? 2 : 3;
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
  ReportAtMost(state, "median_ms", times[times.size() / 2], MostMilliseconds(state));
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
  double longest = 0;
  for (auto _ : state) {
    engine.SetCameras(cameras);
    const auto start = Clock::now();
    benchmark::DoNotOptimize(engine.Reconstruct(*frame));
    const double time = Milliseconds(Clock::now() - start).count();
    state.SetIterationTime(time / 1000);
    longest = std::max(longest, time);
  }
  ReportAtMost(state, "longest_ms", longest, 15);
}
BENCHMARK(Begin)
    ->ArgNames({"cameras", "markers", "visible_%", "noise_px/10"})
    ->Args({24, 200, 60, 1})
    ->Args({24, 500, 60, 1})
    ->Args({48, 200, 60, 1})
    ->Args({48, 500, 60, 1})
    ->Args({64, 500, 60, 1})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
