#pragma once

#include <Eigen/Core>

struct IntrinsicRotation {
  Eigen::Matrix3d k;  // upper triangular; K(1,1) and K(2,2) are negative
  Eigen::Matrix3d r;  // a rotation
};

// A = K * R for an invertible matrix.
IntrinsicRotation DecomposeKR(const Eigen::Matrix3d& a);

struct DecomposedCamera {
  Eigen::Matrix3d k;
  Eigen::Matrix3d r;
  Eigen::Vector3d t;
  Eigen::Vector3d centre;
};

// P = K * [R, t] up to a factor, with K(2,2) = -1.
DecomposedCamera DecomposeCamera(const Eigen::Matrix<double, 3, 4>& p);
