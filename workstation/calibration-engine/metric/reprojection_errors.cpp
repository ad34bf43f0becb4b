/*
 * Measures in pixels how far each camera's trusted image points lie from the reprojected ones,
 * then withdraws trust from samples that stand out. The errors carry column numbers of the
 * reconstruction, which FindOutliers turns back into samples, so both functions need the same list
 * in the same order.
 */
#include "workstation/calibration-engine/metric/reprojection_errors.h"

#include <Eigen/Geometry>
#include <set>

#include "workstation/calibration-engine/matrices/matrix_toolbox.h"

std::vector<CameraErrors> EvaluateReprojection(const RMatrix& centred,
                                               const std::vector<Eigen::Vector2d>& principal_points,
                                               const RMatrix& trusted,
                                               const EuclideanReconstruction& reconstruction,
                                               const std::vector<int>& samples) {
  std::vector<CameraErrors> cameras(principal_points.size());
  for (int i = 0; i < std::ssize(cameras); ++i) {
    CameraErrors& camera = cameras[i];
    const Eigen::Matrix<double, 3, 4> p = reconstruction.p.Values().middleRows<3>(3 * i);
    for (int column = 0; column < std::ssize(samples); ++column) {
      if (trusted.At(i, samples[column]) == 0) continue;
      // The reconstruction projects to full pixel coordinates, so the principal point has to be
      // added back first.
      const Eigen::Vector2d seen =
          centred.Values().col(samples[column]).segment<2>(3 * i) + principal_points[i];
      const Eigen::Vector3d projected = p * reconstruction.x.Values().col(column);
      camera.columns.push_back(column);
      camera.errors.push_back((seen - projected.hnormalized()).norm());
    }
    const RMatrix errors =
        Eigen::Map<const Eigen::RowVectorXd>(camera.errors.data(), std::ssize(camera.errors));
    camera.mean2Derr = Mean(errors).At(0);
    camera.std2Derr = Std(errors).At(0);
  }
  return cameras;
}

int FindOutliers(const std::vector<CameraErrors>& cameras, const std::vector<int>& samples,
                 double tolerance, RMatrix& trusted) {
  std::set<int> outliers;
  for (const CameraErrors& camera : cameras) {
    // Such a camera names no outliers at all: with mean 1, deviation 0.5 and tolerance 2, even an
    // error of 5 is passed over.
    if (camera.mean2Derr >= camera.std2Derr && camera.mean2Derr <= tolerance) continue;
    for (size_t i = 0; i < camera.errors.size(); ++i) {
      const double excess = camera.errors[i] - camera.mean2Derr;
      if (excess > tolerance && excess > 3 * camera.std2Derr) {
        outliers.insert(samples[camera.columns[i]]);
      }
    }
  }
  // The whole column goes, also for cameras that saw the sample well. The set counts a sample once
  // even if several cameras reject it.
  for (const int sample : outliers) trusted.Values().col(sample).setZero();
  return static_cast<int>(outliers.size());
}
