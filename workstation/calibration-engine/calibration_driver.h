#pragma once

#include <vector>

#include "workstation/calibration-engine/metric/calibration_outcome.h"
#include "workstation/calibration-engine/metric/reprojection_errors.h"
#include "workstation/calibration-engine/projective/fill_and_bundle.h"
#include "workstation/calibration-engine/run/calibration_records.h"
#include "workstation/calibration-engine/run/calibration_run.h"

struct EngineConfiguration {
  // Initial field of view in degrees, then switches: principal point, k1, k2, p1, p2.
  int radial_parameters[6] = {50, 0, 1, 0, 0, 0};
  int radial_update[6] = {1, 0, 1, 0, 0, 0};  // switches that later iterations turn on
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
  CalibrationDriver(std::vector<CALIB_PARAM> samples, const EngineConfiguration& configuration,
                    CalibrationRun& run);

  // A calibration that failed leaves a count in MATRIX_ERROR and what it reached in the outcome.
  CalibrationOutcome Run();

 private:
  bool RunGlobalIteration(int iteration);
  void LoadSamples();
  void UndistortSamples();
  bool ValidateSamples();
  void CollectCameraData();
  bool RejectOutliers();
  bool AdjustFinally();
  bool Reconstruct(const FilledBundle& bundle);
  RMatrix TrustedSamples() const;
  FilledBundle FillInliers();
  void UpdateInliers();
  void StoreResults();
  void ReportErrors() const;
  bool NeedsAnotherIteration(int finished) const;
  void EstimateLenses();
  void EstimateLensesOnce();
  void AdjustToLenses();
  void AdvanceTolerances(int finished);

  int CameraCount() const { return static_cast<int>(samples_.size()); }

  const std::vector<CALIB_PARAM> samples_;
  EngineConfiguration configuration_;
  CalibrationRun& run_;
  std::vector<Eigen::Vector2d> principal_points_;  // half the image sizes

  // The state of one global iteration.
  RMatrix raw_;               // 3m x n: measured pixels
  RMatrix centred_;           // 3m x n: undistorted, relative to the principal points
  RMatrix validated_;         // m x n mask of the trusted image points
  std::vector<int> inliers_;  // samples to reconstruct, ascending
  std::vector<CameraData> cameras_;
  FillOptions fill_options_;
  std::vector<double> error_history_;
  EuclideanReconstruction reconstruction_;  // of the inliers

  CalibrationOutcome outcome_;
};
