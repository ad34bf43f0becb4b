#include "workstation/calibration-engine/metric/reprojection_errors.h"

#include <Eigen/Geometry>
#include <set>

#include "workstation/calibration-engine/matrices/matrix_toolbox.h"

namespace {

void EvaluateCamera(CameraData& camera, const Eigen::Matrix<double, 3, 4>& p, const RMatrix& x,
                    const std::vector<int>& samples) {
  camera.errors.clear();
  camera.own_index.clear();
  camera.reconstruction_index.clear();
  size_t own = 0;
  for (size_t column = 0; column < samples.size(); ++column) {
    while (own < camera.seen.size() && camera.seen[own] < samples[column]) ++own;
    if (own == camera.seen.size()) break;
    if (camera.seen[own] != samples[column]) continue;
    const auto position = static_cast<int>(own);
    const Eigen::Vector3d projected = p * x.Values().col(static_cast<int>(column));
    camera.errors.push_back(
        (camera.points.Values().col(position).head<2>() - projected.hnormalized()).norm());
    camera.own_index.push_back(position);
    camera.reconstruction_index.push_back(static_cast<int>(column));
  }
  const RMatrix errors =
      Eigen::Map<const Eigen::RowVectorXd>(camera.errors.data(), std::ssize(camera.errors));
  camera.mean2Derr = Mean(errors).At(0);
  camera.std2Derr = Std(errors).At(0);
}

}  // namespace

void EvaluateReprojection(std::vector<CameraData>& cameras,
                          const EuclideanReconstruction& reconstruction,
                          const std::vector<int>& samples) {
  for (size_t i = 0; i < cameras.size(); ++i) {
    EvaluateCamera(cameras[i], reconstruction.p.Values().middleRows<3>(3 * static_cast<int>(i)),
                   reconstruction.x, samples);
  }
}

int FindOutliers(const std::vector<CameraData>& cameras, double tolerance, RMatrix& validated) {
  std::set<int> outliers;
  for (const CameraData& camera : cameras) {
    if (camera.mean2Derr >= camera.std2Derr && camera.mean2Derr <= tolerance) continue;
    for (size_t i = 0; i < camera.errors.size(); ++i) {
      const double excess = camera.errors[i] - camera.mean2Derr;
      if (excess > tolerance && excess > 3 * camera.std2Derr) {
        outliers.insert(camera.seen[camera.own_index[i]]);
      }
    }
  }
  for (int sample : outliers) validated.Values().col(sample).setZero();
  return static_cast<int>(outliers.size());
}
