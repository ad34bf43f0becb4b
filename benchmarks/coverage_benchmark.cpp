// The preview of the capture volume, rebuilt for a ring of 24 cameras. Budget: 50 ms.

#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "workstation/data/scene/camera_base.h"
#include "workstation/data/testing/cameras_for_tests.h"
#include "workstation/view3d/stage/coverage.h"

namespace {

// The more cameras must see a cell, the fewer can be skipped.
void RebuildCoverage(benchmark::State& state) {
  constexpr int kCameras = 24;
  std::vector<CCameraBase> cameras(kCameras);
  for (int i = 0; i < kCameras; ++i) {
    const float angle = 2 * std::numbers::pi_v<float> * i / kCameras;
    const CVector3 place{2.8f * std::cos(angle), 1.5f + i % 2, 2.8f * std::sin(angle)};
    cameras[i].ApplyCalibResult(
        SyntheticCamera(place, {0, 1, 0}, SyntheticCamera::Optics()).Result());
  }
  for (auto _ : state) {
    const std::vector<ViewPyramid> pyramids(cameras.begin(), cameras.end());
    const Coverage coverage(pyramids, state.range(0), 4, CaptureSpace::kFullBody);
    state.counters["faces"] = coverage.MakeSurface().GetVertices().size() / 4;
  }
}
BENCHMARK(RebuildCoverage)->ArgName("cameras")->Arg(3)->Arg(20)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
