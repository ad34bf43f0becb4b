// How long a calibration takes, how it grows with cameras and samples, and how accurate it is
// (means over the runs, after aligning to the truth). Budget: 8 cameras with 500 samples in less
// than 10 s on one core.
//
// Where Ceres Solver is found, a plain bundle adjustment of the same data is measured as well. It
// starts from the engine's own estimate before any adjustment, whose time isn't counted.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <vector>

#include "workstation/calibration-engine/calibration.h"
#include "workstation/calibration-engine/testing/synthetic_wand.h"

#ifdef KINETRA_HAS_CERES
#include <ceres/ceres.h>
#include <ceres/rotation.h>
#endif

namespace {

// Each iteration makes new synthetic data with the clock stopped, times one solution and adds its
// accuracy to the counters. Both benchmarks use the same sizes and seeds, so their runs with the
// same number work on the same data and can be compared. Calibrated is what is measured in the one
// and supplies the starting point in the other. The number of runs is at once the fixed number of
// iterations and the divisor of the means.
constexpr int kRuns = 10;  // with other data each

// Args: cameras, samples, -100 * k1.
SyntheticWandSettings SettingsFrom(const benchmark::State& state) {
  // Arguments are whole numbers, hence the factor: 10 stands for a k1 of -0.1.
  return {.cameras = static_cast<int>(state.range(0)),
          .samples = static_cast<int>(state.range(1)),
          .k1 = static_cast<double>(-state.range(2)) / 100};
}

// Gives one result for each camera, or none at all if the calibration fails; callers must check
// for that.
std::vector<CALIB_RESULT> Calibrated(const SyntheticWand& wand, bool adjust, int seed) {
  std::vector<CALIB_RESULT> results(wand.Samples().size());
  CALIB_OPTION options{};
  options.flags = OPT_DO_BA | OPT_NUM_CAMS_FILL;
  options.do_bundle_adjustment = adjust;
  options.cameras_to_fill = 1;
  // For a mere starting point the engine is held to a single global iteration, besides going
  // without the adjustment.
  if (!adjust) {
    options.flags |= OPT_GLOBAL_ITER_MAX;
    options.max_global_iterations = 1;
  }
  const int success = CalibrateWithControl(static_cast<int>(results.size()), wand.Samples().data(),
                                           results.data(), options, {.cancel = {}, .seed = seed});
  if (success == 0) results.clear();
  return results;
}

void CountAccuracy(benchmark::State& state, const SyntheticWand& wand,
                   const std::vector<CALIB_RESULT>& results) {
  const CalibrationAccuracy accuracy = CalibrationComparison(wand, results).Compare();
  // Every run adds its tenth, so the sum is the mean after the last: five runs with 0.2 and five
  // with 0.4 make 0.3. A run that is broken off leaves only a part of it.
  state.counters["error_px"] += accuracy.mean_2d_error / kRuns;
  state.counters["points_mm"] += accuracy.points_rms / kRuns;
  state.counters["centre_mm"] += accuracy.worst_centre / kRuns;
  state.counters["focal_%"] += accuracy.worst_focal_length / kRuns;
}

void Engine(benchmark::State& state) {
  int seed = 0;
  for (auto _ : state) {
    state.PauseTiming();
    // Seeds go from 1 to 10, the same in each benchmark, and the wand and the engine get the same
    // one.
    const SyntheticWand wand(SettingsFrom(state), static_cast<unsigned>(++seed));
    state.ResumeTiming();
    const std::vector<CALIB_RESULT> results = Calibrated(wand, true, seed);
    state.PauseTiming();
    if (results.empty()) {
      state.SkipWithError("the calibration failed");
      // SkipWithError doesn't leave the loop by itself.
      break;
    }
    CountAccuracy(state, wand, results);
    state.ResumeTiming();
  }
}

void Sizes(benchmark::internal::Benchmark* sizes) {
  // Without a fixed number the library would choose its own, and the division by kRuns would no
  // longer give means.
  sizes->Iterations(kRuns)->Unit(benchmark::kMillisecond);
  sizes->Args({8, 300, 0})->Args({8, 300, 10})->Args({8, 500, 0})->Args({8, 500, 10});
  sizes->Args({16, 500, 0})->Args({24, 500, 0})->Args({24, 1000, 0});
}
BENCHMARK(Engine)->Apply(Sizes);

#ifdef KINETRA_HAS_CERES

// Rotation vector, centre, focal length, k1.
using CameraParameters = std::array<double, 8>;

// The distance in pixels between where a camera would see a point and where it was seen. With a
// focal length of 1000, a k1 of -0.1 and a point at (0.1, 0, 1) before the camera, radial is 1000
// * (1 - 0.1 * 0.01) = 999, and the point falls 99.9 pixels right of the middle.
struct ReprojectionError {
  // T is double or a Ceres type that carries derivatives, so everything computed from the
  // parameters must stay in T.
  template <typename T>
  bool operator()(const T* camera, const T* point, T* residual) const {
    // The centre is in world coordinates and has to be subtracted before the rotation.
    const T offset[3] = {point[0] - camera[3], point[1] - camera[4], point[2] - camera[5]};
    T p[3];
    ceres::AngleAxisRotatePoint(camera, offset, p);
    const T x = p[0] / p[2];
    const T y = p[1] / p[2];
    const T radial = camera[6] * (1.0 + camera[7] * (x * x + y * y));
    residual[0] = radial * x + SyntheticWand::kWidth / 2.0 - pixel_x;
    residual[1] = radial * y + SyntheticWand::kHeight / 2.0 - pixel_y;
    return true;
  }
  double pixel_x, pixel_y;
};

class PlainBundleAdjustment {
 public:
  // Both vectors get their full size here and must not grow later, because the problem keeps
  // pointers to their elements and Ceres writes its solution through them.
  PlainBundleAdjustment(const SyntheticWand& wand, const std::vector<CALIB_RESULT>& start)
      : results_(start), cameras_(start.size()), points_(wand.Marker().cols()) {
    for (size_t i = 0; i < start.size(); ++i) {
      ceres::RotationMatrixToAngleAxis(RotationOf(start[i]).data(), cameras_[i].data());
      const Eigen::Vector3d centre = CentreOf(start[i]);
      std::ranges::copy(centre, &cameras_[i][3]);
      // K holds the focal length with a minus sign, as StoreCamera writes it too.
      cameras_[i][6] = -start[i].K[4];
      cameras_[i][7] = 0;
    }
    for (int j = 0; j < std::ssize(points_); ++j) {
      const auto point = Triangulate(wand, start, j);
      // A point that can't be triangulated gets no residuals and so takes no part in the
      // adjustment.
      if (!point) continue;
      points_[j] = *point;
      for (int i = 0; i < std::ssize(cameras_); ++i) {
        // The null loss below leaves errors plainly squared, which would give a false observation
        // great weight, so those are kept out by the known truth.
        if (!wand.IsTrue(i, j)) continue;
        // Two floats a point: point 3 begins at float 6.
        const float* pixel = wand.Samples()[i].pPoints + 2 * j;
        // The problem owns the cost function, which in turn owns the functor. Its sizes are 2
        // residuals, 8 values of the camera and 3 of the point.
        problem_.AddResidualBlock(new ceres::AutoDiffCostFunction<ReprojectionError, 2, 8, 3>(
                                      new ReprojectionError{pixel[0], pixel[1]}),
                                  nullptr, cameras_[i].data(), points_[j].data());
      }
    }
  }

  // Nothing fixes the place, direction or scale of the whole scene, so the results are comparable
  // only after aligning.
  std::vector<CALIB_RESULT> Solve() {
    ceres::Solver::Options options;
    // Eliminates the points first, which leaves a dense system of 8 unknowns a camera, 192 for 24
    // cameras.
    options.linear_solver_type = ceres::DENSE_SCHUR;
    options.max_num_iterations = 100;
    ceres::Solver::Summary summary;
    ceres::Solve(options, &problem_, &summary);
    for (size_t i = 0; i < results_.size(); ++i) StoreCamera(i);
    return results_;
  }

 private:
  void StoreCamera(size_t i) {
    const CameraParameters& camera = cameras_[i];
    CALIB_RESULT& result = results_[i];
    Eigen::Matrix3d rotation;
    ceres::AngleAxisToRotationMatrix(camera.data(), rotation.data());
    // Eigen's matrices are stored by columns, and so is the rotation that Ceres has just written.
    Eigen::Map<Eigen::Matrix3f>(result.R) = rotation.cast<float>();
    Eigen::Map<Eigen::Vector3f>(result.C) =
        Eigen::Map<const Eigen::Vector3d>(&camera[3]).cast<float>();
    const auto focal = static_cast<float>(camera[6]);
    constexpr float kCentreX = SyntheticWand::kWidth / 2.0F;
    constexpr float kCentreY = SyntheticWand::kHeight / 2.0F;
    // This one goes column by column with all signs turned, distortion_k below row by row with the
    // usual signs; so the centre stands at 6 and 7 here, but at 2 and 5 there.
    std::ranges::copy(std::array{-focal, 0.F, 0.F, 0.F, -focal, 0.F, -kCentreX, -kCentreY, -1.F},
                      result.K);
    std::ranges::copy(std::array{focal, 0.F, kCentreX, 0.F, focal, kCentreY, 0.F, 0.F, 1.F},
                      result.distortion_k);
    std::ranges::copy(std::array{static_cast<float>(camera[7]), 0.F, 0.F, 0.F}, result.distortion);
    result.mean2Derr = static_cast<float>(MeanError(i));
  }

  // The mean length of the residuals at the current parameters, so it is meaningful only after
  // solving: (3, 4) counts as 5 pixels. The camera must have at least one observation.
  double MeanError(size_t i) {
    std::vector<ceres::ResidualBlockId> blocks;
    problem_.GetResidualBlocksForParameterBlock(cameras_[i].data(), &blocks);
    double sum = 0;
    for (ceres::ResidualBlockId block : blocks) {
      Eigen::Vector2d residual;
      problem_.EvaluateResidualBlock(block, false, nullptr, residual.data(), nullptr);
      sum += residual.norm();
    }
    return sum / static_cast<double>(blocks.size());
  }

  std::vector<CALIB_RESULT> results_;
  std::vector<CameraParameters> cameras_;
  std::vector<Eigen::Vector3d> points_;
  ceres::Problem problem_;
};

void PlainAdjustment(benchmark::State& state) {
  int seed = 0;
  for (auto _ : state) {
    state.PauseTiming();
    const SyntheticWand wand(SettingsFrom(state), static_cast<unsigned>(++seed));
    // The estimate is made while the clock stands.
    const std::vector<CALIB_RESULT> start = Calibrated(wand, false, seed);
    if (start.empty()) {
      state.SkipWithError("there is no estimate to start from");
      break;
    }
    state.ResumeTiming();
    // Building the problem, triangulation included, is part of the measured time.
    const std::vector<CALIB_RESULT> results = PlainBundleAdjustment(wand, start).Solve();
    state.PauseTiming();
    CountAccuracy(state, wand, results);
    state.ResumeTiming();
  }
}
BENCHMARK(PlainAdjustment)->Apply(Sizes);

#endif

}  // namespace

BENCHMARK_MAIN();
