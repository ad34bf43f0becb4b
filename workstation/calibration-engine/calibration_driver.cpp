/*
 * Finds the cameras and their lenses from samples of one marker. Run starts with global
 * iterations: each loads the samples, validates them between cameras, reconstructs while dropping
 * outliers and stores the cameras; lenses estimated afterwards undistort the samples of the next.
 * If this ends in a ReconstructionFailure and a final adjustment is configured, the cameras are
 * joined one after another instead. Finish checks the outcome and, if configured, adjusts it to
 * all samples. The steps share trusted_, which tells for each camera and sample whether the
 * sighting counts, and depend on their order, as each reads what those before it left.
 */
#include "workstation/calibration-engine/calibration_driver.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

#include "workstation/calibration-engine/matrices/matrix_toolbox.h"
#include "workstation/calibration-engine/metric/camera_decomposition.h"
#include "workstation/calibration-engine/metric/lens_estimation.h"
#include "workstation/calibration-engine/metric/metric_adjustment.h"
#include "workstation/calibration-engine/projective/camera_by_camera.h"
#include "workstation/calibration-engine/projective/measurement_matrix.h"
#include "workstation/calibration-engine/projective/pairwise_validation.h"
#include "workstation/calibration-engine/run/calibration_failure.h"
#include "workstation/calibration-engine/run/engine_output.h"

namespace {

constexpr int kLeastCameras = 3;
constexpr int kLeastSamples = 20;
// The samples that must fit a camera in the last adjustment, however few it saw.
constexpr int kLeastFitting = 8;
constexpr double kErrorThreshold = 1.0;  // pixels; also the least tolerance

// A limit itself belongs to the worse grade: exactly 0.2f is "Great". An error that isn't a number
// fails every comparison and ends as "Poor".
const char* GradeOf(float quality) {
  if (quality < 0.2f) return "Excellent";
  if (quality < 0.3f) return "Great";
  if (quality < 0.45f) return "Good";
  if (quality < 0.7f) return "Fair";
  return "Poor";
}

// A template, as both CameraErrors and CalibratedCamera are graded. A mean of 0.3 and a deviation
// of 0.2 give 0.25, which is "Great".
template <typename Camera>
float QualityOf(const Camera& camera) {
  return static_cast<float>((camera.mean2Derr + camera.std2Derr) / 2);
}

std::vector<CameraSightings> SightingsOf(const std::vector<CALIB_PARAM>& cameras) {
  // The first camera sets the number of samples for all. Surplus ones of another camera are
  // ignored, and the std::min below keeps the loop from reading past the end of a shorter one.
  const int count = cameras.front().iFrames;
  std::vector<CameraSightings> sightings;
  for (const CALIB_PARAM& camera : cameras) {
    CameraSightings& sighting = sightings.emplace_back();
    sighting.image_centre = Eigen::Vector2d(camera.iResX, camera.iResY) / 2;
    sighting.pixels = Eigen::Matrix2Xd::Zero(2, count);
    sighting.seen.resize(count);
    for (int j = 0; j < std::min(count, camera.iFrames); ++j) {
      const float* const point = camera.pPoints + 2 * j;
      // An x of exactly -1 marks a sample that the camera didn't see; LoadSamples goes by the same
      // mark.
      sighting.seen[j] = point[0] != -1;
      sighting.pixels.col(j) << point[0], point[1];
    }
  }
  return sightings;
}

// Every camera weighs the same, however many samples it saw. There must be at least one.
double MeanError(const std::vector<CameraErrors>& cameras) {
  double sum = 0;
  for (const CameraErrors& camera : cameras) sum += camera.mean2Derr;
  return sum / static_cast<double>(cameras.size());
}

}  // namespace

// What has no flag keeps the default of EngineConfiguration, whatever its field in the options
// holds.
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
  // Either of the two radial options turns this off, and GetLensTerms then goes by the switches.
  configuration.has_usual_lenses = (flags & (OPT_RADIAL_PARAMS | OPT_RADIAL_UPDATE)) == 0;
  if (flags & OPT_NUM_CAMS_FILL) configuration.cameras_to_fill = options.cameras_to_fill;
  if (flags & OPT_GLOBAL_ITER_MAX) {
    configuration.max_global_iterations = options.max_global_iterations;
  }
  if (flags & OPT_INL_TOL) configuration.inlier_tolerance = options.inlier_tolerance;
  return configuration;
}

CalibrationDriver::CalibrationDriver(std::vector<CALIB_PARAM> samples,
                                     std::vector<CALIB_PARAM> last,
                                     const EngineConfiguration& configuration, CalibrationRun& run)
    : samples_(std::move(samples)),
      last_(std::move(last)),
      configuration_(configuration),
      run_(run) {
  for (const CALIB_PARAM& camera : samples_) {
    // The principal point is taken to be the middle of the image: 1920 x 1080 gives (960, 540).
    principal_points_.emplace_back(camera.iResX / 2.0, camera.iResY / 2.0);
  }
  outcome_.cameras.resize(samples_.size());
}

void CalibrationDriver::Run() {
  // The iterations change the tolerance, the number of cameras to fill and the lens switches, so
  // the second attempt needs the values from before.
  const EngineConfiguration configuration = configuration_;
  try {
    RunGlobalIterations();
    // Inside the try as well, so that a ReconstructionFailure in the final adjustment also leads
    // to the second attempt.
    return Finish();
  } catch (const ReconstructionFailure& failure) {
    // Joining leaves the lenses to the final adjustment, so without one it is no way out.
    if (!configuration.final_bundle_adjustment) throw;
    LogLine("%s: joining camera after camera\n", failure.what());
    ReportLine("Joining camera after camera\n");
  }
  configuration_ = configuration;
  try {
    JoinCameraByCamera();
    Finish();
  } catch (const ReconstructionFailure& failure) {
    // A failure that names cameras already tells where to look; for others the cameras with the
    // fewest trusted samples are named.
    if (!failure.GetCameras().empty()) throw;
    throw CalibrationFailure("too few samples fit those of the other cameras",
                             FindPoorestCameras());
  }
}

void CalibrationDriver::RunGlobalIterations() {
  // With a limit of 0 no iteration runs, and Finish then reports that nothing was reconstructed.
  for (int iteration = 0; iteration < configuration_.max_global_iterations; ++iteration) {
    RunGlobalIteration(iteration);
    const int finished = iteration + 1;
    if (!NeedsAnotherIteration(finished)) break;
    EstimateLenses();
    AdvanceTolerance();
    SwitchOnLensTerms(finished);
  }
}

// For cameras that look at different parts of a room, whose views can't be filled from each other.
// The lenses are left to the last adjustment.
void CalibrationDriver::JoinCameraByCamera() {
  // Drops what the first attempt stored, its lenses included; the samples are loaded anew and not
  // undistorted.
  outcome_ = {};
  outcome_.cameras.resize(samples_.size());
  LoadSamples();
  ValidateSamples();
  fill_options_ = {};
  // The reconstruction counts its points by position in this list, so TakeOver must get the same
  // one to find their samples again.
  const std::vector<int> inliers = FindInliers();
  TakeOver(
      ReconstructCameraByCamera(SelectTrusted(inliers), principal_points_, fill_options_, run_),
      inliers);
  StoreResults();
  // Counts as one finished iteration, so only the term that may join after the first is switched
  // on.
  SwitchOnLensTerms(1);
  ReportErrors();
}

void CalibrationDriver::Finish() {
  if (outcome_.wand_points.IsEmpty()) throw CalibrationFailure("nothing was reconstructed");
  // Serves results without a final adjustment too; with one, AdjustToAllSamples replaces the
  // outcome and normalizes it again.
  NormalizeOutcome(outcome_);
  if (configuration_.final_bundle_adjustment) AdjustToAllSamples();
  for (int i = 0; i < CameraCount(); ++i) {
    if (!outcome_.cameras[i].IsFinite()) {
      // As a ReconstructionFailure this still leads to the second attempt when it happens in the
      // first.
      throw ReconstructionFailure("the result isn't finite", {i});
    }
  }
}

void CalibrationDriver::RunGlobalIteration(int iteration) {
  LogLine(
      "Start Global Iteration [%d] "
      "==========================================================\n",
      iteration);
  ReportLine("Start Global Iteration [%d] ==========================\n", iteration);
  LoadSamples();
  // The first iteration has no lenses yet and works with the samples as they were loaded.
  if (iteration > 0) UndistortSamples();
  ValidateSamples();
  RejectOutliers();
  AdjustFinally();
  StoreResults();
  ReportErrors();
}

// Both matrices get three rows per camera and one column per sample, holding x, y and 1: raw_ in
// pixels, centred_ relative to the principal point. For an image of 1920 x 1080, pixel (1000, 500)
// becomes (40, -40, 1) in centred_. What a camera didn't see stays MATRIX_NAN in its three rows.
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
  // At least three cameras must agree on a sample, so with 8 cameras at most 5 may be filled. With
  // 2 cameras the limit is -1: FindInliers then asks for 3, finds no sample, and ValidateSamples
  // throws.
  configuration_.cameras_to_fill =
      std::min(configuration_.cameras_to_fill, CameraCount() - kLeastCameras);
  LogLine("NUM_CAMS_FILL = [%d]\n", configuration_.cameras_to_fill);
  ReportLine("Number of cameras fill: %d\n", configuration_.cameras_to_fill);
}

void CalibrationDriver::UndistortSamples() {
  // Starts from raw_ each time and not from centred_, so that the corrections of successive lenses
  // don't add up.
  const RMatrix known = KnownEntries(raw_);
  for (int i = 0; i < CameraCount(); ++i) {
    const std::vector<int> seen = IndicesOf(known.Values().row(i));
    const std::vector<int> rows = ImageRows(i, 3);
    RMatrix points = UndistortPixels(SelectBlock(raw_, rows, seen), outcome_.cameras[i].lens);
    // UndistortPixels gets and gives pixels, while centred_ counts from the principal point.
    points.Values().topRows<2>().colwise() -= principal_points_[i];
    centred_.Values()(rows, seen) = points.Values();
  }
}

// Chooses the samples that enough cameras agree on.
void CalibrationDriver::ValidateSamples() {
  const auto tolerance = static_cast<double>(configuration_.inlier_tolerance);
  LogLine("****************************************************************************\n");
  LogLine("RANSAC validation step running with tolerance threshold: %2.2f ...\n", tolerance);
  ReportLine("Validation with tolerance threshold: %2.2f ...\n", tolerance);
  // Replaces trusted_ as a whole, so samples that were dropped in an earlier iteration get another
  // chance with the new lenses and tolerance.
  trusted_ = ValidateByPairs(centred_, KnownEntries(raw_), tolerance, run_);
  ThrowOnMatrixFault();

  const auto left = static_cast<int>(FindInliers().size());
  if (left < kLeastSamples) {
    LogLine(
        "Only %d points survived RANSAC validation and packing: probably not enough points for "
        "reliable selfcalibration\n",
        left);
    ReportLine(
        "Only %d points survived validation and packing: probably not enough points for "
        "reliable selfcalibration\n",
        left);
    // Run doesn't catch a plain CalibrationFailure, so no second attempt follows this one.
    throw CalibrationFailure("too few samples fit those of the other cameras",
                             FindPoorestCameras());
  }
  LogLine("[%d] points survived RANSAC validation and packing\n", left);
  ReportLine("[%d] points survived validation and packing\n", left);
}

// The samples with which enough cameras are trusted, ascending.
std::vector<int> CalibrationDriver::FindInliers() const {
  const Eigen::RowVectorXd cameras = trusted_.Values().colwise().sum();
  std::vector<int> inliers;
  for (int j = 0; j < cameras.size(); ++j) {
    // With 8 cameras and 2 to fill, 6 must be trusted with the sample.
    if (cameras[j] >= CameraCount() - configuration_.cameras_to_fill) inliers.push_back(j);
  }
  return inliers;
}

// Those with much fewer trusted samples than most, or else the one with the fewest.
std::vector<int> CalibrationDriver::FindPoorestCameras() const {
  // Nothing has been validated yet, so there are no counts to compare.
  if (trusted_.IsEmpty()) return {};
  const Eigen::VectorXd counts = trusted_.Values().rowwise().sum();
  std::vector<double> sorted(counts.begin(), counts.end());
  std::ranges::sort(sorted);
  // Half the middle count, but no less than the smallest, so that at least one camera is found.
  // Counts of 10, 90, 100 and 110 give the limit 50 and the first camera; 80, 90 and 100 give 80,
  // and again the first.
  const double limit = std::max(sorted[sorted.size() / 2] / 2, sorted.front());
  std::vector<int> poorest;
  for (int i = 0; i < CameraCount(); ++i) {
    if (counts[i] <= limit) poorest.push_back(i);
  }
  // If every camera is within the limit, as with equal counts, none stands out and the list is
  // empty.
  return std::ssize(poorest) < CameraCount() ? poorest : std::vector<int>();
}

void CalibrationDriver::ThrowOnMatrixFault() const {
  // Faults in the matrices are noted in MATRIX_ERROR, so it has to be asked before their results
  // are used.
  if (MATRIX_ERROR != 0) throw ReconstructionFailure("the samples can't be put together");
}

// Reconstructs and drops samples that don't fit, until all do.
void CalibrationDriver::RejectOutliers() {
  fill_options_ = {};
  fill_options_.skip_bundle_adjustment = true;
  fill_options_.trials_per_point = 10;
  fill_options_.bundle_steps = 6;
  // So large that the first real error doesn't count as growing. AdjustFinally counts this entry
  // too.
  error_history_ = {9e9};
  const double tolerance = configuration_.inlier_tolerance;
  // The 1 only lets the loop begin; from then on it is what FindOutliers returned.
  for (int outliers = 1; outliers > 0;) {
    const auto left = static_cast<int>(FindInliers().size());
    LogLine("%d points/frames have survived validations so far\n", left);
    LogLine("Filling of missing points is running ...\n");
    ReportLine("%d points/frames have survived validations\n", left);
    ReportLine("Filling missing points ...\n");
    LogLine("fill_mm_bundle ... pWs test .... \n");
    ReportLine("Fill bundle...\n");
    Reconstruct(false);

    // The next Reconstruct selects its samples by trusted_, so whatever is struck out there is
    // left out of the next round.
    outliers = FindOutliers(cameras_, reconstructed_, tolerance, trusted_);
    for (size_t i = 0; i < cameras_.size(); ++i) {
      LogLine("cam %zu, std2Derr = [%f], mean2Derr = [%f]\n", i + 1, cameras_[i].std2Derr,
              cameras_[i].mean2Derr);
      ReportLine("Camera%zu: Std 2D Error:%.3fpx Mean 2D Error:%.3fpx\n", i + 1,
                 cameras_[i].std2Derr, cameras_[i].mean2Derr);
    }
    const double error = MeanError(cameras_);
    // Dropping samples until they fit a wrong reconstruction would take long and lose the good
    // ones.
    if (error > 2 * tolerance && configuration_.final_bundle_adjustment) {
      // With a tolerance of 10 pixels this happens beyond a mean error of 20 and leads to the
      // second attempt. Without a final adjustment there is none, so the loop goes on dropping
      // samples.
      throw ReconstructionFailure("the samples don't fit a reconstruction by filling");
    }
    // The first round fills without bundle adjustment. The following ones may use it, if
    // configured for the loop, once the error is below five times the tolerance or has grown since
    // the round before.
    if (5 * tolerance > error || error > error_history_.back()) {
      fill_options_.skip_bundle_adjustment = !configuration_.loop_bundle_adjustment;
    }
    error_history_.push_back(error);
  }
}

void CalibrationDriver::AdjustFinally() {
  // Three entries, the start value among them, mean two rounds. The adjustment is switched on at
  // the end of a round, so the second is the first that can have had it.
  const bool adjusted_in_loop = configuration_.loop_bundle_adjustment && error_history_.size() >= 3;
  if (!configuration_.final_bundle_adjustment || adjusted_in_loop) return;
  fill_options_.skip_bundle_adjustment = false;
  Reconstruct(true);
}

// These samples' image points. What a camera isn't trusted with counts as unseen: among the
// measurements it would spoil all others.
RMatrix CalibrationDriver::SelectTrusted(const std::vector<int>& samples) const {
  RMatrix selected = SelectBlock(centred_, AllIndices(centred_.Rows()), samples);
  for (int j = 0; j < selected.Cols(); ++j) {
    for (int i = 0; i < CameraCount(); ++i) {
      // Columns of the selection are positions in the list, those of trusted_ are sample numbers,
      // hence samples[j].
      if (trusted_.At(i, samples[j]) != 0) continue;
      selected.Values().col(j).segment<3>(3 * i).setConstant(MATRIX_NAN);
    }
  }
  return selected;
}

// The loop of RejectOutliers passes false, as it can't go on without a result that matches the
// present samples. AdjustFinally passes true, as it only improves on a reconstruction that is
// already there. A matrix fault goes on to TakeOver in both cases, which throws.
void CalibrationDriver::Reconstruct(bool may_stay) {
  const std::vector<int> inliers = FindInliers();
  const FilledBundle bundle =
      FillAndBundle(SelectTrusted(inliers), principal_points_, fill_options_, run_);
  // One that can't be completed leaves the former reconstruction as it is.
  if (may_stay && MATRIX_ERROR == 0 && !bundle.complete) return;
  TakeOver(bundle, inliers);
}

void CalibrationDriver::TakeOver(const FilledBundle& bundle, const std::vector<int>& inliers) {
  ThrowOnMatrixFault();
  // Fewer than three rows per camera mean that some cameras didn't get into the reconstruction.
  if (bundle.reconstruction.p.Rows() != 3 * CameraCount()) {
    for (const int camera : bundle.missing_cameras) {
      LogLine("cam %d could not be reconstructed\n", camera + 1);
    }
    // Naming every camera would point to none, so the poorest are named instead.
    const bool are_all_missing = std::ssize(bundle.missing_cameras) == CameraCount();
    throw ReconstructionFailure("too few samples are shared with the other cameras",
                                are_all_missing ? FindPoorestCameras() : bundle.missing_cameras);
  }
  // Missing points are positions among the inliers: with inliers 3, 8 and 12 a missing point 1
  // clears column 8. This must come before FindInliers is asked again, so that reconstructed_
  // leaves these samples out like the reconstruction does.
  for (const int missing : bundle.missing_points) trusted_.Values().col(inliers[missing]).setZero();
  reconstructed_ = FindInliers();
  reconstruction_ = EuclideanUpgrade(bundle.reconstruction, principal_points_);
  MeasureErrors();
}

void CalibrationDriver::MeasureErrors() {
  cameras_ =
      EvaluateReprojection(centred_, principal_points_, trusted_, reconstruction_, reconstructed_);
}

void CalibrationDriver::StoreResults() {
  // The lens in the outcome stays as it is, since it comes from EstimateLensesOnce and is needed
  // to undistort the next samples.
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
  // Leaves out the fourth row of the homogeneous points.
  outcome_.wand_points = reconstruction_.x.Values().topRows<3>();
}

void CalibrationDriver::ReportErrors() const {
  LogLine("CAM Errors : ========================\n");
  ReportLine("\n");
  ReportLine("Calibration Results\n");
  for (size_t i = 0; i < cameras_.size(); ++i) {
    const CameraErrors& camera = cameras_[i];
    LogLine("cam %zu, std2Derr = [%f], mean2Derr = [%f] (%s)\n", i + 1, camera.std2Derr,
            camera.mean2Derr, GradeOf(QualityOf(camera)));
    ReportLine("Camera%zu: Std 2D Error:%.3fpx Mean 2D Error:%.3fpx (%s)\n", i + 1, camera.std2Derr,
               camera.mean2Derr, GradeOf(QualityOf(camera)));
  }
}

bool CalibrationDriver::NeedsAnotherIteration(int finished) const {
  // The first iteration has worked with distorted samples, so lenses are estimated after it in any
  // case, even if the limit is 1 and the loop then ends.
  if (finished == 1) return true;
  // The worst camera decides: a single one with a mean error above 1 pixel asks for another
  // iteration, as long as the limit allows it.
  const double largest = std::ranges::max(cameras_, {}, &CameraErrors::mean2Derr).mean2Derr;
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
    // From an error of 0.50 pixels, 0.48 is worth another round and 0.495 isn't. Written with a
    // negation so that an error that isn't a number ends the loop too.
    if (!(adjusted < kWorthwhile * error)) return;
    error = adjusted;
    EstimateLensesOnce();
  }
}

// Fits the present reconstruction to the samples as the present lenses undistort them.
void CalibrationDriver::AdjustToLenses() {
  UndistortSamples();
  ProjectiveReconstruction start{reconstruction_.p, reconstruction_.x};
  for (int i = 0; i < CameraCount(); ++i) {
    // From pixels back to coordinates relative to the principal point.
    auto camera = start.p.Values().middleRows<3>(3 * i);
    // A point that the camera maps to (u w, v w, w) now comes out as ((u - cx) w, (v - cy) w, w),
    // which divides to centred coordinates like those in centred_.
    camera.topRows<2>() -= principal_points_[i] * camera.row(2);
  }
  const RMatrix measured = EuclideanMeasurements(SelectTrusted(reconstructed_), RMatrix());
  reconstruction_ = EuclideanUpgrade(
      BundleAdjustProjective(start, measured, principal_points_, fill_options_, run_),
      principal_points_);
  MeasureErrors();
}

void CalibrationDriver::EstimateLensesOnce() {
  LensEstimationOptions options;
  // Slot 0 of the radial parameters is the field of view, slot 1 the switch for the lens centre,
  // and slots 2 to 5 are those of the four distortion terms.
  options.field_of_view = configuration_.radial_parameters[0];
  for (int i = 0; i < 4; ++i) options.estimate[i] = configuration_.radial_parameters[2 + i] != 0;
  for (int i = 0; i < CameraCount(); ++i) {
    const std::vector<int>& columns = cameras_[i].columns;
    std::vector<int> samples;
    // The columns count within the reconstruction, raw_ within all samples: if reconstructed_ is
    // 3, 8 and 12, column 2 is sample 12. The estimate needs the pixels of raw_, as centred_ may
    // already be undistorted by the lens before.
    for (const int column : columns) samples.push_back(reconstructed_[column]);
    CalibratedCamera& result = outcome_.cameras[i];
    result.lens = EstimateLensDistortion(SelectBlock(reconstruction_.x, {0, 1, 2}, columns),
                                         SelectBlock(raw_, {3 * i, 3 * i + 1}, samples), options,
                                         samples_[i].iResX, samples_[i].iResY, run_);
    result.has_lens = true;
    if (!result.lens.IntrinsicMatrix().allFinite() || !result.lens.distortion.allFinite()) {
      throw ReconstructionFailure("no lens explains the samples", {i});
    }
  }
}

void CalibrationDriver::AdvanceTolerance() {
  // Each time a third less, cut to whole pixels and at least 1: 10, 6, 4, 2, 1. The factor as a
  // float lies slightly above two thirds, so that 6 becomes 4 and isn't cut to 3.
  configuration_.inlier_tolerance = static_cast<int>(
      std::max(static_cast<double>(0.6666667f) * configuration_.inlier_tolerance, kErrorThreshold));
}

void CalibrationDriver::SwitchOnLensTerms(int finished) {
  int* parameters = configuration_.radial_parameters;
  const int* update = configuration_.radial_update;
  // Slot 3 may join after the first iteration, the centre in slot 1 after the second, and slots 4
  // and 5 after the fourth, and only as a pair. Nothing is switched off here, so terms that the
  // options turned on from the start stay on.
  if (update[3] != 0) parameters[3] = 1;
  if (finished > 1 && update[1] != 0) parameters[1] = 1;
  if (finished > 3 && update[4] != 0 && update[5] != 0) parameters[4] = parameters[5] = 1;
}

LensTerms CalibrationDriver::GetLensTerms() const {
  // The defaults of LensTerms then apply, whatever SwitchOnLensTerms has changed.
  if (configuration_.has_usual_lenses) return {};
  const int* switches = configuration_.radial_parameters;
  return {.centre = switches[1] != 0,
          .distortion = {switches[2] != 0, switches[3] != 0, switches[4] != 0, switches[5] != 0}};
}

// Takes in whatever fits, also samples that the steps before have dropped.
void CalibrationDriver::AdjustToAllSamples() {
  constexpr double kFewestFitting = 0.25;  // of a camera's samples
  const std::vector<CameraSightings> sightings = SightingsOf(samples_);
  std::vector<AdjustedCamera> start;
  for (const CalibratedCamera& camera : outcome_.cameras) {
    start.push_back(AdjustedCamera::From(camera));
  }
  const MetricAdjustment adjusted = AdjustMetric(start, sightings, GetLensTerms(), run_);
  std::vector<int> moved, in_doubt;
  for (int i = 0; i < CameraCount(); ++i) {
    if (adjusted.WasMoved(i, sightings[i])) moved.push_back(i);
    const auto fitting = static_cast<double>(std::ranges::count(adjusted.trusted[i], true));
    const auto seen = static_cast<double>(std::ranges::count(sightings[i].seen, true));
    // A quarter of what the camera saw must fit, and at least 8: 50 of 200, but 8 and not 5 of 20.
    if (fitting < std::max<double>(kFewestFitting * seen, kLeastFitting)) in_doubt.push_back(i);
  }
  // The last look is compared with the adjusted cameras, so it is asked only when these raise no
  // doubt themselves.
  if (moved.empty() && in_doubt.empty() && !last_.empty()) {
    if (const auto at_last = adjusted.FindMovedSince(SightingsOf(last_))) moved = {*at_last};
  }
  // Comes before the doubtful ones, since a camera that moved can itself be why samples don't fit.
  if (!moved.empty()) throw CamerasMoved(moved);
  if (!in_doubt.empty()) {
    throw ReconstructionFailure(
        "what was seen doesn't fit what the other cameras saw",
        std::ssize(in_doubt) < CameraCount() ? in_doubt : std::vector<int>());
  }
  for (int i = 0; i < CameraCount(); ++i) {
    // The adjustment reaches the outcome only from here on, so a failure above leaves what the
    // steps before had stored.
    adjusted.cameras[i].Store(outcome_.cameras[i]);
    const RMatrix errors = adjusted.MeasureErrors(i, sightings[i]);
    outcome_.cameras[i].mean2Derr = Mean(errors).At(0);
    outcome_.cameras[i].std2Derr = Std(errors).At(0);
  }
  outcome_.wand_points = Eigen::MatrixXd(adjusted.points);
  NormalizeOutcome(outcome_);
  ReportFinalErrors(adjusted);
}

// A camera is graded by the errors of what it saw, or by how far points of the volume may appear
// beside their places, whichever is worse.
void CalibrationDriver::ReportFinalErrors(const MetricAdjustment& adjusted) const {
  constexpr float kWorthATry = 0.45F;  // pixels, from which on a result is "Fair"
  float worst = 0, farthest = 0;
  ReportLine("\n");
  ReportLine("Calibration Results\n");
  for (int i = 0; i < CameraCount(); ++i) {
    const CalibratedCamera& camera = outcome_.cameras[i];
    const float quality = QualityOf(camera);
    const auto beside =
        static_cast<float>(adjusted.point_error * adjusted.cameras[i].lens.focal_length.mean());
    worst = std::max(worst, quality);
    farthest = std::max(farthest, beside);
    ReportLine("Camera%d: Std 2D Error:%.3fpx Mean 2D Error:%.3fpx (%s)\n", i + 1, camera.std2Derr,
               camera.mean2Derr, GradeOf(std::max(quality, beside)));
  }
  // The advice is given only when this error reaches the limit and is at least as large as the
  // worst error of the samples themselves.
  if (farthest < kWorthATry || farthest < worst) return;
  ReportLine(
      "[WARNING] Where no marker was waved, points may be %.1f mm off for each metre to the "
      "cameras. Wave it also near the floor, above your head and at the edges.\n",
      1000 * adjusted.point_error);
}
