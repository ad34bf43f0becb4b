#pragma once

// For tests and benchmarks: how far a calibration is from a rig's truth.

#include <Eigen/Geometry>
#include <algorithm>
#include <stdexcept>
#include <vector>

#include "workstation/calibration-modules/testing/wand_rig.h"
#include "workstation/calibration-modules/wand-engine/wand_display.h"

// After the best rotation and translation, without a mirror; in millimetres.
struct WandTruthErrors {
  double in_place = 0;      // as fresh_points, but where the calibration has them
  double fresh_points = 0;  // rms, of points of the volume that the solver hasn't seen
  double worst_centre = 0;
  double scale = 0;  // of the calibration's world; 1 is true
};

namespace wand_truth {

inline Eigen::Vector3d AsEigen(const RigPoint& p) { return {p.x, p.y, p.z}; }

inline Eigen::Vector3d CentreOf(const WandCalibrationParts& camera) {
  return Eigen::Vector3f(camera.position.data()).cast<double>();
}

inline Eigen::Vector3d LineOfSight(const WandCalibrationParts& camera, double u, double v) {
  const Core::DistortionModel& lens = camera.lens;
  const double x = (u - lens.cx) / lens.fx, y = (v - lens.cy) / lens.fy, r2 = x * x + y * y;
  const double factor = 1 + r2 * (lens.k1 + r2 * (lens.k2 + r2 * lens.k3));
  const Eigen::Matrix3d left_up_backward =
      Eigen::Matrix3f(camera.orientation.data()).transpose().cast<double>();
  return (left_up_backward * Eigen::Vector3d(-x * factor, -y * factor, -1)).normalized();
}

// Empty when fewer than two cameras see it.
inline std::optional<Eigen::Vector3d> Locate(const WandRig& rig, const RigPoint& point,
                                             const std::vector<WandCalibrationParts>& cameras) {
  Eigen::Matrix3d normal = Eigen::Matrix3d::Zero();
  Eigen::Vector3d sum = Eigen::Vector3d::Zero();
  int rays = 0;
  for (size_t i = 0; i < cameras.size(); ++i) {
    const auto pixel = rig.cameras[i].See(point);
    if (!pixel) continue;
    const Eigen::Vector3d along = LineOfSight(cameras[i], (*pixel)[0], (*pixel)[1]);
    const Eigen::Matrix3d across = Eigen::Matrix3d::Identity() - along * along.transpose();
    normal += across;
    sum += across * CentreOf(cameras[i]);
    ++rays;
  }
  if (rays < 2) return {};
  return normal.inverse() * sum;
}

}  // namespace wand_truth

// The display's cameras have the order of the rig's. Throws when the solver has no solution.
inline WandTruthErrors CompareWithTruth(WandRig rig, const CWandDisplayStore& display) {
  using namespace wand_truth;
  if (!display.HasSolution()) throw std::runtime_error("The solver has no solution.");
  constexpr int kPoints = 100;
  std::vector<WandCalibrationParts> cameras;
  for (const CWandCameraDisplay& camera : display.cameras) cameras.push_back(camera.GetParts());
  Eigen::MatrixXd truth(3, kPoints), found(3, kPoints);
  for (int i = 0; i < kPoints;) {
    const RigPoint point = rig.centre + RigPoint{rig.reach.x * rig.Draw(), rig.reach.y * rig.Draw(),
                                                 rig.reach.z * rig.Draw()};
    const auto located = Locate(rig, point, cameras);
    if (!located) continue;
    truth.col(i) = AsEigen(point);
    found.col(i++) = *located;
  }
  const Eigen::Matrix4d rigid = Eigen::umeyama(found, truth, false);
  const auto miss = [&](const Eigen::Vector3d& solved, const Eigen::Vector3d& real) {
    return 1000 * ((rigid * solved.homogeneous()).head<3>() - real).norm();
  };
  WandTruthErrors errors;
  for (int i = 0; i < kPoints; ++i)
    errors.fresh_points += std::pow(miss(found.col(i), truth.col(i)), 2);
  errors.fresh_points = std::sqrt(errors.fresh_points / kPoints);
  errors.in_place = 1000 * (found - truth).norm() / std::sqrt(kPoints);
  for (size_t i = 0; i < cameras.size(); ++i) {
    errors.worst_centre =
        std::max(errors.worst_centre, miss(CentreOf(cameras[i]), AsEigen(rig.cameras[i].position)));
  }
  errors.scale = Eigen::umeyama(truth, found, true).col(0).norm();
  return errors;
}
