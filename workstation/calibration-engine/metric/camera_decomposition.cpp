/*
 * Splits a camera matrix into intrinsics, rotation and position. QR of the transpose gives a lower
 * triangular factor times a rotation, and a further turn makes that factor upper triangular.
 */
#include "workstation/calibration-engine/metric/camera_decomposition.h"

#include <Eigen/Geometry>
#include <Eigen/LU>

#include "workstation/calibration-engine/matrices/matrix_decompositions.h"

IntrinsicRotation DecomposeKR(const Eigen::Matrix3d& a) {
  RMatrix q, r;
  Qr(a.transpose(), q, r);
  Eigen::Matrix3d lower = r.Values().transpose();  // a = lower * rotation
  Eigen::Matrix3d rotation = q.Values().transpose();
  // Flipping a row here and the matching column there leaves the product unchanged.
  if (rotation.determinant() < 0) {
    rotation.row(2) *= -1;
    lower.col(2) *= -1;
  }
  // The turn that makes the lower triangular factor upper triangular.
  const Eigen::Vector3d l1 = lower.row(1);
  const Eigen::Vector3d l2 = lower.row(2);
  // p is perpendicular to rows 1 and 2 of the factor and h to row 2, which zeroes k below its
  // diagonal.
  const Eigen::Vector3d p = l1.cross(l2).normalized();
  const Eigen::Vector3d h = p.cross(l2).normalized();
  Eigen::Matrix3d turn;
  turn << p.transpose(), h.transpose(), p.cross(h).transpose();
  Eigen::Matrix3d k = lower * turn.transpose();
  k.triangularView<Eigen::StrictlyLower>().setZero();  // rounding noise
  return {k, turn * rotation};
}

DecomposedCamera DecomposeCamera(const Eigen::Matrix<double, 3, 4>& p) {
  // The rotation's last row has length 1, so this makes |K(2,2)| = 1.
  const Eigen::Matrix<double, 3, 4> scaled = p / p.row(2).head<3>().norm();
  const auto [k, r] = DecomposeKR(scaled.leftCols<3>());
  const Eigen::Vector3d t = k.inverse() * scaled.col(3);
  return {k, r, t, -r.transpose() * t};
}
