/*
 * Predicts where a lens puts world points, with analytic derivatives, and solves the reverse
 * problem of finding the camera's pose from pixels. A first pose comes from linear equations on
 * normalised image points, by a homography when the points are flat or few and by a direct
 * solution for rotation and translation otherwise. Gauss-Newton steps then refine it against the
 * full lens model, using the derivatives of the projection. Poses carry their rotation as a
 * vector; the linear solvers work on matrices and convert at the end.
 */
#include "workstation/calibration-engine/metric/camera_pose.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <array>
#include <cmath>
#include <limits>

#include "workstation/calibration-engine/matrices/matrix_decompositions.h"
#include "workstation/calibration-engine/matrices/matrix_toolbox.h"
#include "workstation/calibration-engine/run/engine_output.h"

namespace {

Eigen::Matrix3d CrossMatrix(const Eigen::Vector3d& v) {
  Eigen::Matrix3d cross;
  cross << 0, -v.z(), v.y(), v.z(), 0, -v.x(), -v.y(), v.x(), 0;
  return cross;
}

// Dropping the singular values leaves the closest orthogonal matrix. It keeps the sign of the
// input's determinant, so a caller must pass a positive one to get a rotation and not a
// reflection.
Eigen::Matrix3d NearestRotation(const Eigen::Matrix3d& matrix) {
  RMatrix u, s, v;
  Svd(matrix, u, s, v);
  return Dot(u, Transpose(v)).Values();
}

// The unit vector x with the least A * x.
Eigen::VectorXd SolveHomogeneous(const RMatrix& a) {
  // Column 0 is the right one because EigJacobi gives the eigenvalues in ascending order, on which
  // ConditionFromNormal relies too. The sign of the result is arbitrary; callers settle it
  // themselves.
  RMatrix values, vectors;
  EigJacobi(Dot(Transpose(a), a), values, vectors);
  return vectors.Values().col(0);
}

Projection Project(const RMatrix& world, const CameraPose& pose, const LensModel& lens,
                   bool with_intrinsics) {
  const int n = world.Cols();
  Eigen::Matrix<double, 9, 3> rotation_derivative;
  const Eigen::Matrix3d rotation = Rodrigues(pose.rotation, rotation_derivative);
  const auto& [k1, k2, p1, p2, k3] =
      std::array{lens.distortion[0], lens.distortion[1], lens.distortion[2], lens.distortion[3],
                 lens.distortion[4]};
  Projection projection;
  projection.points = RMatrix(2, n);
  projection.by_pose = RMatrix(2 * n, 6);
  if (with_intrinsics) projection.by_intrinsics = RMatrix(2 * n, 10);
  for (int i = 0; i < n; ++i) {
    const Eigen::Vector3d point = world.Values().col(i);
    const Eigen::Vector3d camera = rotation * point + pose.translation;
    const double x = camera.x() / camera.z();
    const double y = camera.y() / camera.z();
    const double r2 = x * x + y * y;
    // With k1 = -0.15, the other factors 0 and r2 = 0.25, this is 1 - 0.0375 = 0.9625: the point
    // moves towards the centre.
    const double radial = 1 + r2 * (k1 + r2 * (k2 + r2 * k3));
    const Eigen::Vector2d distorted(radial * x + 2 * p1 * x * y + p2 * (r2 + 2 * x * x),
                                    radial * y + p1 * (r2 + 2 * y * y) + 2 * p2 * x * y);
    // Skew acts after the distortion and is a ratio, multiplied by the horizontal focal length
    // below.
    const Eigen::Vector2d skewed(distorted.x() + lens.skew * distorted.y(), distorted.y());
    projection.points.Values().col(i) =
        lens.focal_length.cwiseProduct(skewed) + lens.principal_point;

    // The chain from pixel to distorted to ideal point to camera point to pose.
    Eigen::Matrix2d by_distorted;
    by_distorted << lens.focal_length.x(), lens.focal_length.x() * lens.skew, 0,
        lens.focal_length.y();
    // The derivative of r2 by x is 2x and by y is 2y, so one slope serves both directions.
    const double radial_slope = 2 * (k1 + r2 * (2 * k2 + r2 * 3 * k3));  // by x is x * this
    const double mixed = radial_slope * x * y + 2 * p1 * x + 2 * p2 * y;
    Eigen::Matrix2d by_ideal;
    by_ideal << radial + radial_slope * x * x + 2 * p1 * y + 6 * p2 * x, mixed, mixed,
        radial + radial_slope * y * y + 6 * p1 * y + 2 * p2 * x;
    Eigen::Matrix<double, 2, 3> by_camera;
    // From x = X / Z: the derivative by X is 1 / Z and by Z is -x / Z. The common 1 / Z is applied
    // in the next product.
    by_camera << 1, 0, -x, 0, 1, -y;
    const Eigen::Matrix<double, 2, 3> by_translation =
        by_distorted * by_ideal * by_camera / camera.z();
    Eigen::Matrix3d camera_by_rotation;
    for (int a = 0; a < 3; ++a) {
      // Each derivative column is a 3 x 3 matrix stored column by column, just as Rodrigues writes
      // it.
      camera_by_rotation.col(a) = rotation_derivative.col(a).reshaped(3, 3) * point;
    }
    projection.by_pose.Values().block<2, 3>(2 * i, 0) = by_translation * camera_by_rotation;
    projection.by_pose.Values().block<2, 3>(2 * i, 3) = by_translation;
    if (!with_intrinsics) continue;

    // Elements not set here, such as that of the horizontal pixel by the vertical focal length,
    // must already be 0 from the construction of the matrix. EstimateLensDistortion picks columns
    // by number, so their order must not change.
    auto by_intrinsics = projection.by_intrinsics.Values().middleRows<2>(2 * i);
    by_intrinsics(0, 0) = skewed.x();
    by_intrinsics(1, 1) = skewed.y();
    by_intrinsics(0, 2) = 1;
    by_intrinsics(1, 3) = 1;
    by_intrinsics(0, 4) = lens.focal_length.x() * distorted.y();
    Eigen::Matrix<double, 2, 5> by_distortion;
    by_distortion << x * r2, x * r2 * r2, 2 * x * y, r2 + 2 * x * x, x * r2 * r2 * r2,  //
        y * r2, y * r2 * r2, r2 + 2 * y * y, 2 * x * y, y * r2 * r2 * r2;
    by_intrinsics.rightCols<5>() = by_distorted * by_distortion;
  }
  return projection;
}

// The homography that takes plane coordinates to image points, both 2 x n, by a normalised direct
// linear transform. Its sign puts the plane's origin before the camera.
Eigen::Matrix3d FitHomography(const Eigen::MatrixXd& plane, const Eigen::MatrixXd& image) {
  const Eigen::Matrix3d plane_transform = NormalizingTransform(plane).Values();
  const Eigen::Matrix3d image_transform = NormalizingTransform(image).Values();
  const Eigen::MatrixXd from = Dot(plane_transform, plane.colwise().homogeneous().eval()).Values();
  const Eigen::MatrixXd to = Dot(image_transform, image.colwise().homogeneous().eval()).Values();
  Eigen::MatrixXd design = Eigen::MatrixXd::Zero(2 * plane.cols(), 9);
  for (int i = 0; i < plane.cols(); ++i) {
    const Eigen::RowVector3d point = from.col(i).transpose();
    // Each point gives two equations: the homography's first row times the point equals the image
    // x times its last row times the point, and likewise for y.
    design.row(2 * i) << point, Eigen::RowVector3d::Zero(), -to(0, i) * point;
    design.row(2 * i + 1) << Eigen::RowVector3d::Zero(), point, -to(1, i) * point;
  }
  const Eigen::VectorXd h = SolveHomogeneous(design);
  // The unknowns run row by row but reshaped fills column by column, hence the transpose.
  const Eigen::Matrix3d homography = h.reshaped(3, 3).transpose();
  const Eigen::Matrix3d result = image_transform.inverse() * homography * plane_transform;
  return result(2, 2) < 0 ? Eigen::Matrix3d(-result) : result;
}

CameraPose PoseFromPlane(const Eigen::MatrixXd& image, const Eigen::MatrixXd& world,
                         const Eigen::Vector3d& mean, const Eigen::Matrix3d& plane_axes) {
  // The rows become the two directions within the plane and then its normal, so the third plane
  // coordinate is nearly 0 and can be dropped.
  Eigen::Matrix3d to_plane = plane_axes.transpose();
  // Neither in-plane axis has a z part, so the plane already has constant z and the world's own
  // axes will do.
  if (to_plane.block<2, 1>(0, 2).norm() < 1e-6) to_plane.setIdentity();
  // Negating a 3 x 3 matrix flips its determinant, which turns a reflection into a rotation.
  if (to_plane.determinant() < 0) to_plane *= -1;
  const Eigen::Vector3d offset = -to_plane * mean;
  const Eigen::MatrixXd plane = Dot(to_plane, world).Values().colwise() + offset;

  Eigen::Matrix3d h = FitHomography(plane.topRows<2>(), image);
  // The first two columns are those of a rotation times one unknown factor. Their mean length
  // estimates it, and the translation in the third column gets the right size.
  h /= (h.col(0).norm() + h.col(1).norm()) / 2;
  const Eigen::Vector3d u1 = h.col(0).normalized();
  // Noise leaves the two columns not quite perpendicular, so the part along u1 is taken out before
  // the cross product completes the rotation.
  const Eigen::Vector3d u2 = (h.col(1) - u1.dot(h.col(1)) * u1).normalized();
  Eigen::Matrix3d rotation;
  rotation << u1, u2, u1.cross(u2);
  // Goes back from plane to world coordinates: R * (to_plane * X + offset) + t is (R * to_plane) *
  // X + (t + R * offset).
  return {RodriguesOf(Eigen::Matrix3d(rotation * to_plane)), h.col(2) + rotation * offset};
}

CameraPose PoseFromSpace(const Eigen::MatrixXd& image, const Eigen::MatrixXd& world) {
  Eigen::MatrixXd design = Eigen::MatrixXd::Zero(2 * world.cols(), 12);
  for (int i = 0; i < world.cols(); ++i) {
    // The unknowns are the rotation's nine elements column by column, then the translation, so the
    // reshaping below needs no transpose.
    for (int c = 0; c < 3; ++c) {
      design(2 * i, 3 * c) = -world(c, i);
      design(2 * i, 3 * c + 2) = image(0, i) * world(c, i);
      design(2 * i + 1, 3 * c + 1) = world(c, i);
      design(2 * i + 1, 3 * c + 2) = -image(1, i) * world(c, i);
    }
    design(2 * i, 9) = -1;
    design(2 * i, 11) = image(0, i);
    design(2 * i + 1, 10) = 1;
    design(2 * i + 1, 11) = -image(1, i);
  }
  Eigen::VectorXd solution = SolveHomogeneous(design);
  // The sign follows the determinant and not the depth. For a mirrored world this yields a true
  // rotation with the points behind the camera, which projects to the same pixels.
  if (Eigen::Matrix3d(solution.head<9>().reshaped(3, 3)).determinant() < 0) solution *= -1;
  const Eigen::Matrix3d rotation = NearestRotation(solution.head<9>().reshaped(3, 3));
  // A rotation's norm is the square root of 3, so the ratio is the factor the equations left open.
  const double scale = solution.head<9>().norm() / rotation.norm();
  return {RodriguesOf(rotation), solution.tail<3>() / scale};
}

// The condition of a matrix, given its product with its transpose.
double ConditionFromNormal(const RMatrix& normal) {
  RMatrix values, vectors;
  EigJacobi(normal, values, vectors);
  // Written so that a NaN counts as singular too.
  if (!(values.At(0) > 0)) return std::numeric_limits<double>::infinity();
  // These eigenvalues are squared singular values: 1e-4 and 1e8 give a condition of 1e6.
  return std::sqrt(values.At(values.Count() - 1) / values.At(0));
}

}  // namespace

Eigen::Matrix3d RodriguesOf(const Eigen::Vector3d& rotation) {
  const double angle = rotation.norm();
  if (angle < 2.22044604925e-16) return Eigen::Matrix3d::Identity();
  return Eigen::AngleAxisd(angle, rotation / angle).toRotationMatrix();
}

Eigen::Vector3d RodriguesOf(const Eigen::Matrix3d& rotation) {
  const Eigen::Matrix3d r = NearestRotation(rotation);
  // Twice the sine of the angle, along the axis.
  const Eigen::Vector3d sine(r(2, 1) - r(1, 2), r(0, 2) - r(2, 0), r(1, 0) - r(0, 1));
  const double cosine = (r.trace() - 1) / 2;
  // Unlike an arc cosine, this stays accurate near 0 and half a turn, and rounding cannot push it
  // out of its domain. The angle lies between 0 and pi.
  const double angle = std::atan2(sine.norm() / 2, cosine);
  if (std::sin(angle) >= 1e-5) return angle * sine.normalized();
  // Turns of less than about 1e-5 radians come back as no turn at all.
  if (cosine > 0) return Eigen::Vector3d::Zero();
  // Half a turn: the sine says nothing, but R + I is twice the axis times itself transposed.
  const Eigen::Matrix3d twice = r + Eigen::Matrix3d::Identity();
  Eigen::Index largest;
  twice.diagonal().maxCoeff(&largest);
  const Eigen::Vector3d axis = twice.col(largest).normalized();
  // Just short of half a turn the small sine still tells the axis from its opposite; at exactly
  // half a turn both mean the same rotation.
  return angle * (axis.dot(sine) < 0 ? -axis : axis);
}

Eigen::Matrix3d Rodrigues(const Eigen::Vector3d& rotation,
                          Eigen::Matrix<double, 9, 3>& derivative) {
  const Eigen::Matrix3d r = RodriguesOf(rotation);
  const double squared_angle = rotation.squaredNorm();
  for (int i = 0; i < 3; ++i) {
    const Eigen::Vector3d axis = Eigen::Vector3d::Unit(i);
    Eigen::Matrix3d by_component = CrossMatrix(axis);
    // For a zero vector the general formula would divide by 0; there the derivative is the cross
    // product matrix of the unit axis itself.
    if (std::sqrt(squared_angle) >= 2.22044604925e-16) {
      const Eigen::Vector3d swing = rotation.cross(axis - r * axis);
      by_component = CrossMatrix((rotation[i] * rotation + swing) / squared_angle) * r;
    }
    derivative.col(i) = by_component.reshaped();
  }
  return r;
}

Projection ProjectPoints(const RMatrix& world, const CameraPose& pose, const LensModel& lens) {
  return Project(world, pose, lens, true);
}

Projection ProjectPointsPose(const RMatrix& world, const CameraPose& pose, const LensModel& lens) {
  return Project(world, pose, lens, false);
}

CameraPose InitPose(const RMatrix& pixels, const RMatrix& world, const LensModel& lens) {
  constexpr double kPlanarRatio = 0.001;
  // The linear equations know no lens, so they get points with its effect taken out.
  const Eigen::MatrixXd image = NormalizePixels(pixels, lens).Values();
  const Eigen::Vector3d mean = world.Values().rowwise().mean();
  const Eigen::MatrixXd centred = world.Values().colwise() - mean;
  RMatrix u, s, v;
  Svd(Dot(centred, centred.transpose()), u, s, v);
  // Singular values of the scatter matrix are squared extents, so 0.001 means a thickness of about
  // 3% of the points' middle extent.
  const double ratio = s.At(2, 2) / s.At(1, 1);
  // Four points give 8 equations: enough for a homography up to its factor, too few for the twelve
  // unknowns of PoseFromSpace.
  if (ratio < kPlanarRatio || world.Cols() < 5) {
    LogLine("Planar structure detected: r=%f\n", ratio);
    ReportLine("Planar structure detected: r=%f\n", ratio);
    return PoseFromPlane(image, world.Values(), mean, v.Values());
  }
  LogLine("Non planar structure detected: r=%f\n", ratio);
  return PoseFromSpace(image, world.Values());
}

CameraPose RefinePose(const CameraPose& start, const RMatrix& pixels, const RMatrix& world,
                      const LensModel& lens, int most_steps, double condition_limit) {
  constexpr double kConverged = 1e-10;
  Eigen::Matrix<double, 6, 1> pose;
  pose << start.rotation, start.translation;
  for (int step = 0; step < most_steps; ++step) {
    const Projection projection = ProjectPointsPose(world, {pose.head<3>(), pose.tail<3>()}, lens);
    const RMatrix transposed = Transpose(projection.by_pose);
    const RMatrix normal = Dot(transposed, projection.by_pose);
    // Tested before the inversion, so an ill-determined system leaves the pose of the previous
    // step, or the start if this is the first.
    if (ConditionFromNormal(normal) > condition_limit) break;
    const RMatrix gradient = Dot(transposed, ToColumn(pixels - projection.points));
    const Eigen::Matrix<double, 6, 1> delta = Dot(Inv(normal), gradient).Values();
    pose += delta;
    // Relative to the whole pose vector, radians and translation together. The step has been added
    // already, so the last one counts.
    if (delta.norm() / pose.norm() <= kConverged) break;
  }
  return {pose.head<3>(), pose.tail<3>()};
}

CameraPose EstimateViewPose(const RMatrix& pixels, const RMatrix& world, const LensModel& lens) {
  constexpr int kView = 0;  // there is only one
  // MATRIX_NAN must be an ordinary marker number, since a real NaN never equals itself. Just the
  // first point is looked at, and the estimate goes on after the warning.
  if (pixels.Cols() > 0 && pixels.At(0, 0) == MATRIX_NAN) {
    LogLine("Warning: Cannot calibrate with image %d. Need to extract grid corners first.\n",
            kView);
    LogLine("         Set active_images(%d)=1; and run Extract grid corners.\n", kView);
  }
  return RefinePose(InitPose(pixels, world, lens), pixels, world, lens, 20, 1e6);
}
