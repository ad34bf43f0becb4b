/*
 * Turns a measurement matrix with holes into cameras and points, then refines them against what
 * was really measured. The filling comes first; its result is returned as it is if a prediction is
 * not finite, if the options skip the adjustment or if nothing was reconstructed. Otherwise the
 * adjustment gets only the cameras and points that the filling kept.
 */
#include "workstation/calibration-engine/projective/fill_and_bundle.h"

#include "workstation/calibration-engine/projective/filling_strategies.h"
#include "workstation/calibration-engine/projective/measurement_matrix.h"
#include "workstation/calibration-engine/run/engine_output.h"

FilledBundle FillAndBundle(const RMatrix& measurements,
                           const std::vector<Eigen::Vector2d>& image_scales,
                           const FillOptions& options, CalibrationRun& run) {
  const FilledReconstruction filled = FillMeasurementMatrix(measurements, options, run);
  FilledBundle result;
  result.reconstruction = {filled.p, filled.x};
  result.missing_cameras = filled.missing_cameras;
  result.missing_points = filled.missing_points;
  if (!Dot(filled.p, filled.x).Values().allFinite()) {
    LogLine("ERROR - NaN in fill_mm_bundle.\n");
    ReportLine("ERROR - NaN in bundle.\n");
    return result;
  }
  result.complete = true;
  LogLine("SUCCESS - NaN not in fill_mm_bundle.\n");
  ReportLine("Beginning optimization pass\n");
  if (options.skip_bundle_adjustment || filled.p.IsEmpty()) return result;

  // Predicted points stay out of the adjustment: they would hold it back at the prediction.
  const std::vector<int> cameras = IndicesWithout(measurements.Rows() / 3, filled.missing_cameras);
  const std::vector<int> points = IndicesWithout(measurements.Cols(), filled.missing_points);
  const RMatrix measured = EuclideanMeasurements(
      SelectBlock(measurements, ExpandImageRows(cameras, 3), points), RMatrix());
  // Scales have to follow the rows of p. If camera 1 of three is missing, cameras is {0, 2}, rows
  // 3 to 5 of p belong to camera 2, and the second scale must be that of camera 2.
  std::vector<Eigen::Vector2d> scales;
  for (int camera : cameras) scales.push_back(image_scales[camera]);
  result.reconstruction =
      BundleAdjustProjective(result.reconstruction, measured, scales, options, run);
  return result;
}
