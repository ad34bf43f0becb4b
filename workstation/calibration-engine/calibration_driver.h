#pragma once

#include <vector>

#include "workstation/calibration-engine/metric/calibration_outcome.h"
#include "workstation/calibration-engine/metric/metric_adjustment.h"
#include "workstation/calibration-engine/metric/reprojection_errors.h"
#include "workstation/calibration-engine/projective/fill_and_bundle.h"
#include "workstation/calibration-engine/run/calibration_records.h"
#include "workstation/calibration-engine/run/calibration_run.h"

struct EngineConfiguration {
  // Initial field of view in degrees, then switches: principal point, k1, k2, p1, p2.
  int radial_parameters[6] = {50, 0, 1, 0, 0, 0};
  int radial_update[6] = {1, 0, 1, 0, 0, 0};  // switches that later iterations turn on
  // Nobody has set them, so that the last adjustment looks for whatever lenses usually have.
  bool has_usual_lenses = true;
  int max_global_iterations = 3;
  int inlier_tolerance = 10;  // pixels
  int cameras_to_fill = 10;
  bool final_bundle_adjustment = true;
  bool loop_bundle_adjustment = false;

  // The options whose flags are set, the defaults above for the others.
  static EngineConfiguration From(const CALIB_OPTION& options);
};

// Turns wand samples into cameras by self-calibration. Every global iteration takes out the lens
// distortion that the one before it found, rejects wrong samples and reconstructs cameras and
// points anew.
class CalibrationDriver {
 public:
  // What the cameras saw last, if it is given, only tells whether they still stood there.
  CalibrationDriver(std::vector<CALIB_PARAM> samples, std::vector<CALIB_PARAM> last,
                    const EngineConfiguration& configuration, CalibrationRun& run);

  // Throws a CalibrationFailure. The outcome then holds what was reached.
  void Run();
  const CalibrationOutcome& GetOutcome() const { return outcome_; }

 private:
  void RunGlobalIterations();
  void RunGlobalIteration(int iteration);
  void JoinCameraByCamera();
  void Finish();
  void LoadSamples();
  void UndistortSamples();
  void ValidateSamples();
  std::vector<int> FindInliers() const;
  std::vector<int> FindPoorestCameras() const;
  void ThrowOnMatrixFault() const;
  void RejectOutliers();
  void AdjustFinally();
  RMatrix SelectTrusted(const std::vector<int>& samples) const;
  void Reconstruct(bool may_stay);
  void TakeOver(const FilledBundle& bundle, const std::vector<int>& inliers);
  void MeasureErrors();
  void StoreResults();
  void ReportErrors() const;
  bool NeedsAnotherIteration(int finished) const;
  void EstimateLenses();
  void EstimateLensesOnce();
  void AdjustToLenses();
  void AdvanceTolerance();
  void SwitchOnLensTerms(int finished);
  LensTerms GetLensTerms() const;
  void AdjustToAllSamples();
  void ReportFinalErrors(const MetricAdjustment& adjusted) const;

  int CameraCount() const { return static_cast<int>(samples_.size()); }

  const std::vector<CALIB_PARAM> samples_;
  const std::vector<CALIB_PARAM> last_;
  EngineConfiguration configuration_;
  CalibrationRun& run_;
  std::vector<Eigen::Vector2d> principal_points_;  // half the image sizes

  // The state of one global iteration.
  RMatrix raw_;      // 3m x n: measured pixels
  RMatrix centred_;  // 3m x n: undistorted, relative to the principal points
  RMatrix trusted_;  // m x n mask: the image points that count, for everything
  FillOptions fill_options_;
  std::vector<double> error_history_;
  EuclideanReconstruction reconstruction_;
  std::vector<int> reconstructed_;     // its samples, ascending
  std::vector<CameraErrors> cameras_;  // in it

  CalibrationOutcome outcome_;
};
