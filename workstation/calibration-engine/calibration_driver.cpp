#include "workstation/calibration-engine/calibration_driver.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

#include "workstation/calibration-engine/metric/camera_decomposition.h"
#include "workstation/calibration-engine/metric/lens_estimation.h"
#include "workstation/calibration-engine/projective/measurement_matrix.h"
#include "workstation/calibration-engine/projective/pairwise_validation.h"
#include "workstation/calibration-engine/run/engine_output.h"

namespace {

constexpr int kLeastCameras = 3;
constexpr int kLeastSamples = 20;
constexpr double kErrorThreshold = 1.0;  // pixels; also the least tolerance

const char* GradeOf(const CameraData& camera) {
  const auto quality = static_cast<float>((camera.mean2Derr + camera.std2Derr) / 2);
  if (quality < 0.2f) return "Excellent";
  if (quality < 0.3f) return "Great";
  if (quality < 0.45f) return "Good";
  if (quality < 0.7f) return "Fair";
  return "Poor";
}

double MeanError(const std::vector<CameraData>& cameras) {
  double sum = 0;
  for (const CameraData& camera : cameras) sum += camera.mean2Derr;
  return sum / static_cast<double>(cameras.size());
}

}  // namespace

EngineConfiguration EngineConfiguration::From(const CALIB_OPTION& options) {
  EngineConfiguration configuration;
  const uint32_t flags = options.flags;
  if (flags & OPT_DO_BA) configuration.final_bundle_adjustment = options.do_bundle_adjustment != 0;
  if (flags & OPT_LOOP_BA) {
    configuration.loop_bundle_adjustment = options.loop_bundle_adjustment != 0;
  }
  if (flags & OPT_RADIAL_PARAMS) {
    std::ranges::copy(options.radial_parameters, configuration.radial_parameters);
  }
  if (flags & OPT_RADIAL_UPDATE) {
    std::ranges::copy(options.radial_update, configuration.radial_update);
  }
  if (flags & OPT_NUM_CAMS_FILL) configuration.cameras_to_fill = options.cameras_to_fill;
  if (flags & OPT_GLOBAL_ITER_MAX) {
    configuration.max_global_iterations = options.max_global_iterations;
  }
  if (flags & OPT_INL_TOL) configuration.inlier_tolerance = options.inlier_tolerance;
  return configuration;
}

CalibrationDriver::CalibrationDriver(std::vector<CALIB_PARAM> samples,
                                     const EngineConfiguration& configuration, CalibrationRun& run)
    : samples_(std::move(samples)), configuration_(configuration), run_(run) {
  for (const CALIB_PARAM& camera : samples_) {
    principal_points_.emplace_back(camera.iResX / 2.0, camera.iResY / 2.0);
  }
  outcome_.cameras.resize(samples_.size());
}

CalibrationOutcome CalibrationDriver::Run() {
  for (int iteration = 0; iteration < configuration_.max_global_iterations; ++iteration) {
    if (!RunGlobalIteration(iteration)) break;
    const int finished = iteration + 1;
    if (!NeedsAnotherIteration(finished)) break;
    EstimateLenses();
    AdvanceTolerances(finished);
  }
  return std::move(outcome_);
}

// False when the calibration can't go on.
bool CalibrationDriver::RunGlobalIteration(int iteration) {
  LogLine(
      "Start Global Iteration [%d] "
      "==========================================================\n",
      iteration);
  ReportLine("Start Global Iteration [%d] ==========================\n", iteration);
  LoadSamples();
  if (iteration > 0) UndistortSamples();
  if (!ValidateSamples()) return false;
  CollectCameraData();
  if (!RejectOutliers() || !AdjustFinally()) return false;
  StoreResults();
  ReportErrors();
  return true;
}

void CalibrationDriver::LoadSamples() {
  const int count = samples_.front().iFrames;
  raw_ = RMatrix(3 * CameraCount(), count);
  raw_.Values().setConstant(MATRIX_NAN);
  centred_ = raw_;
  for (int i = 0; i < CameraCount(); ++i) {
    for (int j = 0; j < std::min(count, samples_[i].iFrames); ++j) {
      const float* point = samples_[i].pPoints + 2 * j;
      if (point[0] == -1) continue;
      const Eigen::Vector2d pixel(point[0], point[1]);
      raw_.Values().col(j).segment<3>(3 * i) = pixel.homogeneous();
      centred_.Values().col(j).segment<3>(3 * i) = (pixel - principal_points_[i]).homogeneous();
    }
  }
  if (CameraCount() < kLeastCameras || count < kLeastSamples) {
    LogLine("gocal: Not enough cameras or images -> Problem in loading data?\n");
    ReportLine("[ERROR] Not enough cameras or images\n");
  }
  configuration_.cameras_to_fill =
      std::min(configuration_.cameras_to_fill, CameraCount() - kLeastCameras);
  LogLine("NUM_CAMS_FILL = [%d]\n", configuration_.cameras_to_fill);
  ReportLine("Number of cameras fill: %d\n", configuration_.cameras_to_fill);
}

void CalibrationDriver::UndistortSamples() {
  const RMatrix known = KnownEntries(raw_);
  for (int i = 0; i < CameraCount(); ++i) {
    const std::vector<int> seen = IndicesOf(known.Values().row(i));
    const std::vector<int> rows = ImageRows(i, 3);
    RMatrix points = UndistortPixels(SelectBlock(raw_, rows, seen), outcome_.cameras[i].lens);
    points.Values().topRows<2>().colwise() -= principal_points_[i];
    centred_.Values()(rows, seen) = points.Values();
  }
}

// Chooses the samples that enough cameras agree on. False when too few are left.
bool CalibrationDriver::ValidateSamples() {
  const auto tolerance = static_cast<double>(configuration_.inlier_tolerance);
  LogLine("****************************************************************************\n");
  LogLine("RANSAC validation step running with tolerance threshold: %2.2f ...\n", tolerance);
  ReportLine("Validation with tolerance threshold: %2.2f ...\n", tolerance);
  validated_ = ValidateByPairs(centred_, KnownEntries(raw_), tolerance, run_);
  if (MATRIX_ERROR != 0) return false;

  UpdateInliers();
  const auto left = static_cast<int>(inliers_.size());
  if (left < kLeastSamples) {
    LogLine(
        "Only %d points survived RANSAC validation and packing: probably not enough points for "
        "reliable selfcalibration\n",
        left);
    ReportLine(
        "Only %d points survived validation and packing: probably not enough points for "
        "reliable selfcalibration\n",
        left);
    ++MATRIX_ERROR;
    return false;
  }
  LogLine("[%d] points survived RANSAC validation and packing\n", left);
  ReportLine("[%d] points survived validation and packing\n", left);
  return true;
}

void CalibrationDriver::UpdateInliers() {
  const Eigen::RowVectorXd cameras = validated_.Values().colwise().sum();
  inliers_.clear();
  for (int j = 0; j < cameras.size(); ++j) {
    if (cameras[j] >= CameraCount() - configuration_.cameras_to_fill) inliers_.push_back(j);
  }
}

void CalibrationDriver::CollectCameraData() {
  const RMatrix known = KnownEntries(raw_);
  cameras_.assign(samples_.size(), {});
  for (int i = 0; i < CameraCount(); ++i) {
    CameraData& camera = cameras_[i];
    camera.seen = IndicesOf(known.Values().row(i));
    camera.raw_points = SelectBlock(raw_, ImageRows(i, 3), camera.seen);
    camera.points = SelectBlock(centred_, ImageRows(i, 3), camera.seen);
    camera.points.Values().topRows<2>().colwise() += principal_points_[i];
  }
}

// Reconstructs and drops samples that don't fit, until all do.
bool CalibrationDriver::RejectOutliers() {
  fill_options_ = {};
  fill_options_.skip_bundle_adjustment = true;
  fill_options_.trials_per_point = 10;
  fill_options_.bundle_steps = 6;
  error_history_ = {9e9};
  const double tolerance = configuration_.inlier_tolerance;
  for (int outliers = 1; outliers > 0;) {
    LogLine("%d points/frames have survived validations so far\n",
            static_cast<int>(inliers_.size()));
    LogLine("Filling of missing points is running ...\n");
    ReportLine("%d points/frames have survived validations\n", static_cast<int>(inliers_.size()));
    ReportLine("Filling missing points ...\n");
    LogLine("fill_mm_bundle ... pWs test .... \n");
    ReportLine("Fill bundle...\n");
    if (!Reconstruct(FillInliers())) return false;

    outliers = FindOutliers(cameras_, tolerance, validated_);
    if (outliers > 0) UpdateInliers();
    for (size_t i = 0; i < cameras_.size(); ++i) {
      LogLine("cam %zu, std2Derr = [%f], mean2Derr = [%f]\n", i + 1, cameras_[i].std2Derr,
              cameras_[i].mean2Derr);
      ReportLine("Camera%zu: Std 2D Error:%.3fpx Mean 2D Error:%.3fpx\n", i + 1,
                 cameras_[i].std2Derr, cameras_[i].mean2Derr);
    }
    const double error = MeanError(cameras_);
    if (5 * tolerance > error || error > error_history_.back()) {
      fill_options_.skip_bundle_adjustment = !configuration_.loop_bundle_adjustment;
    }
    error_history_.push_back(error);
  }
  return true;
}

bool CalibrationDriver::AdjustFinally() {
  const bool adjusted_in_loop = configuration_.loop_bundle_adjustment && error_history_.size() >= 3;
  if (!configuration_.final_bundle_adjustment || adjusted_in_loop) return true;
  fill_options_.skip_bundle_adjustment = false;
  const FilledBundle bundle = FillInliers();
  if (!bundle.complete) return MATRIX_ERROR == 0;  // the loop's last reconstruction stands
  return Reconstruct(bundle);
}

// The inliers' image points. What the validation rejected counts as unseen: among the measurements
// it would spoil all others.
RMatrix CalibrationDriver::TrustedSamples() const {
  RMatrix samples = SelectBlock(centred_, AllIndices(centred_.Rows()), inliers_);
  for (int j = 0; j < samples.Cols(); ++j) {
    for (int i = 0; i < CameraCount(); ++i) {
      if (validated_.At(i, inliers_[j]) != 0) continue;
      samples.Values().col(j).segment<3>(3 * i).setConstant(MATRIX_NAN);
    }
  }
  return samples;
}

FilledBundle CalibrationDriver::FillInliers() {
  return FillAndBundle(TrustedSamples(), principal_points_, fill_options_, run_);
}

// Takes a reconstruction of the inliers over. False when it misses a camera.
bool CalibrationDriver::Reconstruct(const FilledBundle& bundle) {
  if (MATRIX_ERROR != 0) return false;
  if (bundle.reconstruction.p.Rows() != 3 * CameraCount()) {
    for (int camera : bundle.missing_cameras) {
      LogLine("cam %d could not be reconstructed\n", camera + 1);
      ReportLine("[ERROR] Camera%d shares too few points with the others\n", camera + 1);
    }
    ++MATRIX_ERROR;
    return false;
  }
  for (int missing : bundle.missing_points) validated_.Values().col(inliers_[missing]).setZero();
  if (!bundle.missing_points.empty()) UpdateInliers();
  reconstruction_ = EuclideanUpgrade(bundle.reconstruction, principal_points_);
  EvaluateReprojection(cameras_, reconstruction_, inliers_);
  return true;
}

void CalibrationDriver::StoreResults() {
  for (int i = 0; i < CameraCount(); ++i) {
    const DecomposedCamera camera =
        DecomposeCamera(reconstruction_.p.Values().middleRows<3>(3 * i));
    CalibratedCamera& result = outcome_.cameras[i];
    result.k = camera.k;
    result.r = camera.r;
    result.centre = camera.centre;
    result.mean2Derr = cameras_[i].mean2Derr;
    result.std2Derr = cameras_[i].std2Derr;
  }
  outcome_.wand_points = reconstruction_.x.Values().topRows<3>();
}

void CalibrationDriver::ReportErrors() const {
  LogLine("CAM Errors : ========================\n");
  ReportLine("\n");
  ReportLine("Calibration Results\n");
  for (size_t i = 0; i < cameras_.size(); ++i) {
    const CameraData& camera = cameras_[i];
    LogLine("cam %zu, std2Derr = [%f], mean2Derr = [%f] (%s)\n", i + 1, camera.std2Derr,
            camera.mean2Derr, GradeOf(camera));
    ReportLine("Camera%zu: Std 2D Error:%.3fpx Mean 2D Error:%.3fpx (%s)\n", i + 1, camera.std2Derr,
               camera.mean2Derr, GradeOf(camera));
  }
}

bool CalibrationDriver::NeedsAnotherIteration(int finished) const {
  if (finished == 1) return true;
  const double largest = std::ranges::max(cameras_, {}, &CameraData::mean2Derr).mean2Derr;
  return largest > kErrorThreshold && finished < configuration_.max_global_iterations;
}

// The reconstruction still carries the distortion that it was made with, so a first estimate finds
// only a part of it. Adjusting to that and estimating again closes in on the rest.
void CalibrationDriver::EstimateLenses() {
  constexpr int kMostRounds = 5;
  constexpr double kWorthwhile = 0.98;  // of the error before
  EstimateLensesOnce();
  double error = MeanError(cameras_);
  for (int round = 1; round < kMostRounds && configuration_.final_bundle_adjustment; ++round) {
    AdjustToLenses();
    const double adjusted = MeanError(cameras_);
    if (!(adjusted < kWorthwhile * error)) return;
    error = adjusted;
    EstimateLensesOnce();
  }
}

// Fits the present reconstruction to the samples as the present lenses undistort them.
void CalibrationDriver::AdjustToLenses() {
  UndistortSamples();
  CollectCameraData();
  ProjectiveReconstruction start{reconstruction_.p, reconstruction_.x};
  for (int i = 0; i < CameraCount(); ++i) {
    // From pixels back to coordinates relative to the principal point.
    auto camera = start.p.Values().middleRows<3>(3 * i);
    camera.topRows<2>() -= principal_points_[i] * camera.row(2);
  }
  const RMatrix measured = EuclideanMeasurements(TrustedSamples(), RMatrix());
  reconstruction_ = EuclideanUpgrade(
      BundleAdjustProjective(start, measured, principal_points_, fill_options_, run_),
      principal_points_);
  EvaluateReprojection(cameras_, reconstruction_, inliers_);
}

void CalibrationDriver::EstimateLensesOnce() {
  LensEstimationOptions options;
  options.field_of_view = configuration_.radial_parameters[0];
  for (int i = 0; i < 4; ++i) options.estimate[i] = configuration_.radial_parameters[2 + i] != 0;
  for (int i = 0; i < CameraCount(); ++i) {
    const CameraData& camera = cameras_[i];
    CalibratedCamera& result = outcome_.cameras[i];
    result.lens = EstimateLensDistortion(
        SelectBlock(reconstruction_.x, {0, 1, 2}, camera.reconstruction_index),
        SelectBlock(camera.raw_points, {0, 1}, camera.own_index), options, samples_[i].iResX,
        samples_[i].iResY, run_);
    result.has_lens = true;
    if (!result.lens.IntrinsicMatrix().allFinite() || !result.lens.distortion.allFinite()) {
      ++MATRIX_ERROR;
    }
  }
}

void CalibrationDriver::AdvanceTolerances(int finished) {
  configuration_.inlier_tolerance = static_cast<int>(
      std::max(static_cast<double>(0.6666667f) * configuration_.inlier_tolerance, kErrorThreshold));
  int* parameters = configuration_.radial_parameters;
  const int* update = configuration_.radial_update;
  if (update[3] != 0) parameters[3] = 1;
  if (finished > 1 && update[1] != 0) parameters[1] = 1;
  if (finished > 3 && update[4] != 0 && update[5] != 0) parameters[4] = parameters[5] = 1;
}
