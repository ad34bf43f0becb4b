/*
 * Makes up places across a volume and works out how far their located positions follow errors in
 * the camera parameters. SpreadOverVolume returns places without sights; these have to be filled
 * in before LocatedByCameras, which inverts a matrix summed over the sights of each point.
 */
#include "workstation/calibration-engine/metric/point_error.h"

#include <Eigen/Eigenvalues>
#include <Eigen/LU>
#include <Eigen/QR>
#include <algorithm>
#include <cmath>

std::vector<VolumePoint> SpreadOverVolume(const Eigen::Matrix3Xd& waved, double least_reach) {
  constexpr Eigen::Index kMostPoints = 150;
  const Eigen::Index count = std::min(waved.cols(), kMostPoints);
  Eigen::Matrix3Xd points(3, count);
  // Takes columns at even distances over the whole recording: of 300 every second one, of 150 or
  // fewer each one.
  for (Eigen::Index j = 0; j < count; ++j) points.col(j) = waved.col(j * waved.cols() / count);
  if (count == 0) return {};

  const Eigen::Vector3d middle = points.rowwise().mean();
  points.colwise() -= middle;
  const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> axes(points * points.transpose());
  points = axes.eigenvectors().transpose() * points;
  for (int axis = 0; axis < 3; ++axis) {
    // That of an even spread to either side.
    const double reach = std::sqrt(3 * axes.eigenvalues()[axis] / static_cast<double>(count));
    if (!(reach < least_reach)) continue;
    // Fractions of these multiples are spread evenly, and differently for each axis.
    const double step = std::sqrt(axis == 0 ? 2 : axis == 1 ? 3 : 5);
    for (Eigen::Index j = 0; j < count; ++j) {
      const double multiple = step * static_cast<double>(j);
      // Replaces the thin coordinate by one from -least_reach up to least_reach. On the first axis
      // j = 1 gives 1.414, whose fraction 0.414 becomes -0.172 times the reach.
      points(axis, j) = least_reach * (2 * (multiple - std::floor(multiple)) - 1);
    }
  }
  std::vector<VolumePoint> places;
  for (Eigen::Index j = 0; j < count; ++j) {
    places.push_back({middle + axes.eigenvectors() * points.col(j), {}});
  }
  return places;
}

Eigen::MatrixXd LocatedByCameras(const std::vector<VolumePoint>& points, Eigen::Index parameters,
                                 bool scale_is_free) {
  const auto rows = 3 * std::ssize(points);
  Eigen::MatrixXd by_cameras = Eigen::MatrixXd::Zero(rows, parameters);
  Eigen::MatrixXd together(rows, scale_is_free ? 7 : 6);
  Eigen::Vector3d middle = Eigen::Vector3d::Zero();
  for (const VolumePoint& point : points) middle += point.place / std::ssize(points);
  for (size_t j = 0; j < points.size(); ++j) {
    const auto row = 3 * static_cast<Eigen::Index>(j);
    Eigen::Matrix3d normal = Eigen::Matrix3d::Zero();
    for (const VolumePoint::Sight& sight : points[j].sights) {
      normal += sight.by_place.transpose() * sight.by_place;
    }
    const Eigen::Matrix3d inverse = normal.inverse();
    for (const VolumePoint::Sight& sight : points[j].sights) {
      const Eigen::Index size = sight.by_camera.cols();
      // The least-squares place shifts by this much per unit of each parameter. A camera's columns
      // start at size * camera, so all cameras need equally many parameters, and a point may list
      // a camera only once.
      by_cameras.block(row, size * sight.camera, 3, size) =
          -inverse * sight.by_place.transpose() * sight.by_camera;
    }
    const Eigen::Vector3d offset = points[j].place - middle;
    together.block<3, 3>(row, 0).setIdentity();
    together.block<3, 3>(row, 3) << 0, offset.z(), -offset.y(), -offset.z(), 0, offset.x(),
        offset.y(), -offset.x(), 0;
    if (scale_is_free) together.block<3, 1>(row, 6) = offset;
  }
  // Subtracts the least-squares fit of the common motions, so only changes of the points relative
  // to each other remain.
  return by_cameras - together * together.householderQr().solve(by_cameras);
}
