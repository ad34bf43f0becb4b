#include "workstation/calibration-engine/metric/euclidean_upgrade.h"

#include <Eigen/Geometry>
#include <Eigen/LU>

#include "workstation/calibration-engine/matrices/matrix_decompositions.h"
#include "workstation/calibration-engine/metric/camera_decomposition.h"

namespace {

using Row = Eigen::RowVector4d;
using SymmetricRow = Eigen::Matrix<double, 1, 10>;

// The factors of a symmetric 4 x 4 matrix's ten elements, upper triangle by rows, in x * Q * y'.
SymmetricRow SymmetricCoefficients(const Row& x, const Row& y) {
  SymmetricRow row;
  int next = 0;
  for (int i = 0; i < 4; ++i) {
    for (int j = i; j < 4; ++j) row[next++] = i == j ? x[i] * y[i] : x[i] * y[j] + x[j] * y[i];
  }
  return row;
}

Eigen::Matrix4d SymmetricFromElements(const Eigen::VectorXd& elements) {
  Eigen::Matrix4d q;
  int next = 0;
  for (int i = 0; i < 4; ++i) {
    for (int j = i; j < 4; ++j) q(i, j) = q(j, i) = elements[next++];
  }
  return q;
}

Eigen::VectorXd SmallestSingularDirection(const Eigen::MatrixXd& system) {
  RMatrix u, s, v;
  SvdEconomy(system, 0, u, s, v);
  return v.Values().rightCols<1>();
}

// A weighted mean of the points, which becomes the origin. Whatever the signs of the homogeneous
// points, it lies among them and never near the plane at infinity.
Eigen::Vector4d CentrePoint(const RMatrix& points, const Eigen::Vector4d& plane_at_infinity) {
  Eigen::Vector4d sum = Eigen::Vector4d::Zero();
  for (const Eigen::Vector4d point : points.Values().colwise()) {
    sum += plane_at_infinity.dot(point) < 0 ? Eigen::Vector4d(-point) : point;
  }
  return sum.normalized();
}

// The absolute dual quadric Q: P * Q * P' is K * K' up to a factor, for every camera.
Eigen::Matrix4d DualQuadric(const RMatrix& p,
                            const std::vector<Eigen::Vector2d>& principal_points) {
  // The unit of the image coordinates, in mean image sizes, weighs the equations. In pixels those
  // of the principal point would hardly count, and noise could move it far away; at 1 they would
  // count as much as the square pixels, which real cameras keep to much better.
  constexpr double kUnit = 0.1;
  const int cameras = p.Rows() / 3;
  Eigen::MatrixXd system(4 * cameras, 10);
  for (int i = 0; i < cameras; ++i) {
    const double unit = kUnit * principal_points[i].sum();
    const Row p1 = p.Values().row(3 * i) / unit, p2 = p.Values().row(3 * i + 1) / unit,
              p3 = p.Values().row(3 * i + 2);
    system.row(4 * i) = SymmetricCoefficients(p1, p2);
    system.row(4 * i + 1) = SymmetricCoefficients(p1, p1) - SymmetricCoefficients(p2, p2);
    system.row(4 * i + 2) = SymmetricCoefficients(p1, p3);
    system.row(4 * i + 3) = SymmetricCoefficients(p2, p3);
  }
  const Eigen::Matrix4d q = SymmetricFromElements(SmallestSingularDirection(system));
  const Row first = p.Values().row(0);
  return first * q * first.transpose() > 0 ? q : Eigen::Matrix4d(-q);
}

// Scales a camera, puts the points before it and moves it from centred to pixel coordinates.
Eigen::Matrix<double, 3, 4> MetricCamera(Eigen::Matrix<double, 3, 4> camera, const RMatrix& points,
                                         const Eigen::Vector2d& principal_point) {
  camera /= camera.row(2).head<3>().norm();
  if ((camera.row(2) * points.Values()).sum() < 0) camera *= -1;
  const auto [k, r] = DecomposeKR(camera.leftCols<3>());
  const Eigen::Vector3d centre = -r.transpose() * k.inverse() * camera.col(3);
  Eigen::Matrix3d pixel_k = k;
  pixel_k.block<2, 1>(0, 2) -= principal_point;  // K(2,2) is negative
  camera << r, -r * centre;
  return pixel_k * camera;
}

}  // namespace

EuclideanReconstruction EuclideanUpgrade(const ProjectiveReconstruction& projective,
                                         const std::vector<Eigen::Vector2d>& principal_points) {
  RMatrix u, s, v;
  Svd(DualQuadric(projective.p, principal_points), u, s, v);
  Eigen::Matrix4d metric;
  metric << u.Values().leftCols<3>() * s.Values().diagonal().head<3>().cwiseSqrt().asDiagonal(),
      CentrePoint(projective.x, u.Values().col(3));

  EuclideanReconstruction euclidean{Dot(projective.p, metric), Dot(Inv(metric), projective.x)};
  euclidean.x =
      Eigen::MatrixXd(euclidean.x.Values().colwise().hnormalized().colwise().homogeneous());
  euclidean.p.Values().col(2) *= -1;
  euclidean.x.Values().row(2) *= -1;
  for (int i = 0; i < euclidean.p.Rows() / 3; ++i) {
    auto camera = euclidean.p.Values().middleRows<3>(3 * i);
    camera = MetricCamera(camera, euclidean.x, principal_points[i]);
  }
  return euclidean;
}
