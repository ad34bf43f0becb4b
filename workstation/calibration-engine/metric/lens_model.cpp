/*
 * Takes observed pixels back through the lens. NormalizePixels undoes the intrinsic matrix and
 * then the distortion, and UndistortPixels projects its result forward again with the distortion
 * left out.
 */
#include "workstation/calibration-engine/metric/lens_model.h"

#include <Eigen/Geometry>

Eigen::Matrix3d LensModel::IntrinsicMatrix() const {
  Eigen::Matrix3d k;
  k << focal_length.x(), focal_length.x() * skew, principal_point.x(),  //
      0, focal_length.y(), principal_point.y(),                         //
      0, 0, 1;
  return k;
}

RMatrix UndistortNormalized(const RMatrix& points, const Eigen::Matrix<double, 5, 1>& distortion) {
  constexpr int kRounds = 20;
  const double k1 = distortion[0], k2 = distortion[1], p1 = distortion[2], p2 = distortion[3],
               k3 = distortion[4];
  RMatrix undistorted = points;
  for (int j = 0; j < points.Cols(); ++j) {
    const double distorted_x = points.Values()(0, j);
    const double distorted_y = points.Values()(1, j);
    double x = distorted_x;
    double y = distorted_y;
    // The distortion has no closed inverse, so each round evaluates it at the current guess and
    // solves for x and y again. With k1 = 0.1 alone and an observed (0.5, 0), the first round
    // gives 0.5 / 1.025 = 0.488.
    for (int round = 0; round < kRounds; ++round) {
      const double r2 = x * x + y * y;
      const double radial = 1 + r2 * (k1 + r2 * (k2 + r2 * k3));
      const double dx = 2 * p1 * x * y + p2 * (r2 + 2 * x * x);
      const double dy = p1 * (r2 + 2 * y * y) + 2 * p2 * x * y;
      x = (distorted_x - dx) / radial;
      y = (distorted_y - dy) / radial;
    }
    undistorted.Values().col(j) << x, y;
  }
  return undistorted;
}

RMatrix NormalizePixels(const RMatrix& pixels, const LensModel& lens) {
  Eigen::MatrixXd points = pixels.Values().topRows<2>();
  points.colwise() -= lens.principal_point;
  points = lens.focal_length.cwiseInverse().asDiagonal() * points;
  // The matrix holds the skew times the x focal length, so after the division just skew times y is
  // left to subtract.
  points.row(0) -= lens.skew * points.row(1);
  return lens.distortion.isZero(0) ? RMatrix(points) : UndistortNormalized(points, lens.distortion);
}

RMatrix UndistortPixels(const RMatrix& pixels, const LensModel& lens) {
  LensModel without_skew = lens;
  without_skew.skew = 0;
  const RMatrix points = NormalizePixels(pixels, without_skew);
  return without_skew.IntrinsicMatrix() * points.Values().colwise().homogeneous();
}
