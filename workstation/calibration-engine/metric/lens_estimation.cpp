/*
 * Fits focal lengths and distortion to one view of known points. It starts from a focal length
 * derived from the field of view, then alternates: a damped Gauss-Newton step on lens and pose
 * together updates the lens, and the pose is estimated afresh for the new lens. Ends when the
 * focal lengths settle or the steps run out.
 */
#include "workstation/calibration-engine/metric/lens_estimation.h"

#include <cmath>
#include <vector>

#include "workstation/calibration-engine/matrices/matrix_decompositions.h"
#include "workstation/calibration-engine/matrices/matrix_toolbox.h"
#include "workstation/calibration-engine/metric/camera_pose.h"
#include "workstation/calibration-engine/run/engine_output.h"

namespace {

void LogWhatStaysFixed(const LensEstimationOptions& options) {
  if (!options.estimate[0]) {
    LogLine("     Second order distortion not estimated (est_dist(1)=0).\n");
  }
  if (!options.estimate[1]) {
    LogLine("     Fourth order distortion not estimated (est_dist(2)=0).\n");
  }
  // Logged whatever the options say, because EstimatedParameters never offers the fifth distortion
  // factor.
  LogLine("     Sixth order distortion not estimated (est_dist(5)=0) - (DEFAULT) .\n");
  if (!options.estimate[2] || !options.estimate[3]) {
    LogLine("     Tangential distortion not estimated (est_dist(3:4)~=[1;1]).\n");
  }
}

LensModel FirstGuess(const LensEstimationOptions& options, int width, int height) {
  constexpr double kPi = 3.141592;
  LensModel lens;
  // Dividing by 360 gives half the angle in radians. A width of 640 and 50 degrees make 320 /
  // tan(25 degrees), about 686 pixels.
  lens.focal_length.setConstant(width / 2.0 / std::tan(options.field_of_view * kPi / 360));
  lens.principal_point = Eigen::Vector2d(width - 1, height - 1) / 2;
  return lens;
}

// The estimated ones among the ten intrinsic and the six pose parameters, in the order of
// Projection's derivatives.
std::vector<int> EstimatedParameters(const LensEstimationOptions& options) {
  // Skips 2 to 4, the principal point and the skew, which keep their first values because their
  // steps stay 0.
  constexpr int kFirstDistortion = 5;
  std::vector<int> parameters = {0, 1};  // focal lengths
  for (int i = 0; i < 4; ++i) {
    if (options.estimate[i]) parameters.push_back(kFirstDistortion + i);
  }
  for (int i = 10; i < 16; ++i) parameters.push_back(i);
  return parameters;
}

}  // namespace

LensModel EstimateLensDistortion(const RMatrix& world, const RMatrix& pixels,
                                 const LensEstimationOptions& options, int width, int height,
                                 const CalibrationRun& run) {
  constexpr int kMostSteps = 50;
  constexpr double kConverged = 1e-9;
  LogWhatStaysFixed(options);
  LensModel lens = FirstGuess(options, width, height);
  CameraPose pose = EstimateViewPose(pixels, world, lens);
  const std::vector<int> estimated = EstimatedParameters(options);

  double change = 1;
  for (int k = 1; k <= kMostSteps && change > kConverged; ++k) {
    run.ThrowIfCancelled();
    LogLine("Calculate Rad [%d, %f]\n", k, change);
    ReportLine("Calculate [%2d, %f]\n", k, change);
    const Projection projection = ProjectPoints(world, pose, lens);
    Eigen::MatrixXd all(2 * world.Cols(), 16);
    all << projection.by_intrinsics.Values(), projection.by_pose.Values();
    const RMatrix jacobian = all(Eigen::all, estimated);
    const RMatrix gradient = Dot(Transpose(jacobian), ToColumn(pixels - projection.points));
    // The pose takes part in the solution so that the lens step allows for the pose moving with
    // it; its own share of the step is not used.
    const RMatrix full_step = Dot(Inv(Dot(Transpose(jacobian), jacobian)), gradient);
    // Short steps at first: far from the solution full ones would overshoot.
    Eigen::VectorXd step = Eigen::VectorXd::Zero(16);
    // The factor is 0.4 in the first round, 0.64 in the second and about 0.994 in the tenth.
    step(estimated) = (1 - std::pow(0.6, k)) * full_step.Values();

    const Eigen::Vector2d before = lens.focal_length;
    lens.focal_length += step.head<2>();
    lens.distortion += step.segment<5>(5);
    // Just the focal lengths decide on convergence, not the distortion.
    change = (lens.focal_length - before).norm() /
             std::hypot(lens.focal_length.norm(), lens.principal_point.norm());
    pose = EstimateViewPose(pixels, world, lens);
  }
  return lens;
}
