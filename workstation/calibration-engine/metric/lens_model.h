#pragma once

#include <Eigen/Core>

#include "workstation/calibration-engine/matrices/dense_matrix.h"

// A pinhole camera with a radial and tangential lens distortion, which takes ideal to observed
// image coordinates.
struct LensModel {
  Eigen::Vector2d focal_length = {1, 1};     // pixels
  Eigen::Vector2d principal_point = {0, 0};  // pixels
  double skew = 0;
  // k1, k2, p1, p2, k3: radial of order 2 and 4, two tangential terms, radial of order 6.
  Eigen::Matrix<double, 5, 1> distortion = Eigen::Matrix<double, 5, 1>::Zero();

  Eigen::Matrix3d IntrinsicMatrix() const;
};

// Takes the distortion out of 2 x n coordinates in units of the focal length.
RMatrix UndistortNormalized(const RMatrix& points, const Eigen::Matrix<double, 5, 1>& distortion);

// Pixels (first two rows) to homogeneous pixels without distortion. Ignores the skew.
RMatrix UndistortPixels(const RMatrix& pixels, const LensModel& lens);

// Pixels (first two rows) to 2 x n undistorted coordinates in units of the focal length.
RMatrix NormalizePixels(const RMatrix& pixels, const LensModel& lens);
