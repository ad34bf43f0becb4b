/*
 * Refines projective cameras and points together by damped least squares on the distance between
 * projected and measured image points. Image coordinates are first conditioned per camera;
 * BundleProblem then fixes a unit-length starting point and tangent bases that do not change
 * afterwards. LevenbergMarquardt moves one step vector, delta, counted from that starting point:
 * it asks the problem for residuals and normal equations, and SolveDamped turns these into the
 * next step. At the end the same problem object converts delta back to cameras and points, and the
 * conditioning is undone.
 */
#include "workstation/calibration-engine/projective/projective_bundle.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <array>
#include <limits>
#include <optional>

#include "workstation/calibration-engine/matrices/matrix_decompositions.h"
#include "workstation/calibration-engine/run/engine_output.h"

namespace {

// Every camera matrix and every point is kept near its unit sphere: it only moves in the tangent
// space there, which has one dimension less.
constexpr int kCameraSize = 11;
constexpr int kPointSize = 3;

using Camera = Eigen::Matrix<double, 3, 4>;
using CameraBasis = Eigen::Matrix<double, 12, kCameraSize>;
using PointBasis = Eigen::Matrix<double, 4, kPointSize>;

// The indices count whole cameras and points, not matrix rows. measured is in conditioned
// coordinates, so the residuals are too.
struct Observation {
  int camera;
  int point;
  Eigen::Vector2d measured;
};

// In a QR decomposition of a single vector the first column of Q is that vector up to sign, so the
// remaining columns are an orthonormal basis of what is perpendicular to it. This needs the full
// square Q: 12 x 12 for a camera, 4 x 4 for a point.
template <class Basis>
Basis TangentBasis(const Eigen::VectorXd& unit_vector) {
  RMatrix q, r;
  Qr(unit_vector, q, r);
  return q.Values().rightCols(unit_vector.size() - 1);
}

// The least-squares problem: parameters are the steps in all tangent spaces, cameras first.
class BundleProblem {
 public:
  // A camera matrix or homogeneous point times a non-zero factor projects alike. Fixing the length
  // here and stepping only across it keeps that factor out of the parameters, where it would have
  // no effect on the residuals.
  BundleProblem(const ProjectiveReconstruction& start, std::vector<Observation> observations)
      : observations_(std::move(observations)) {
    for (int i = 0; i < start.p.Rows() / 3; ++i) {
      cameras_.push_back(start.p.Values().middleRows<3>(3 * i).normalized());
      camera_bases_.push_back(TangentBasis<CameraBasis>(cameras_.back().reshaped()));
    }
    for (int j = 0; j < start.x.Cols(); ++j) {
      points_.push_back(start.x.Values().col(j).normalized());
      point_bases_.push_back(TangentBasis<PointBasis>(points_.back()));
    }
  }

  int CameraParameters() const { return kCameraSize * static_cast<int>(cameras_.size()); }
  // Six cameras and 60 points give 11 * 6 + 3 * 60 = 246 parameters, and the steps of point j then
  // start at 66 + 3 * j.
  int Parameters() const {
    return CameraParameters() + kPointSize * static_cast<int>(points_.size());
  }

  // The step counts from the starting camera, not from the latest one, and the sum is not brought
  // back to unit length. Its 12 entries are read column by column, in the same order as reshaped()
  // in the constructor.
  Camera CameraAt(const Eigen::VectorXd& delta, int i) const {
    const Eigen::Matrix<double, 12, 1> step =
        camera_bases_[i] * delta.segment<kCameraSize>(kCameraSize * i);
    return cameras_[i] + step.reshaped(3, 4);
  }
  Eigen::Vector4d PointAt(const Eigen::VectorXd& delta, int j) const {
    return points_[j] +
           point_bases_[j] * delta.segment<kPointSize>(CameraParameters() + kPointSize * j);
  }

  // Projected minus observed.
  Eigen::VectorXd Residuals(const Eigen::VectorXd& delta) const {
    const Current current = At(delta);
    // Two entries per observation, x then y, in the order of observations_; Linearize finds them
    // by the same index.
    Eigen::VectorXd residuals(2 * observations_.size());
    for (size_t k = 0; k < observations_.size(); ++k) {
      const Observation& o = observations_[k];
      residuals.segment<2>(2 * static_cast<int>(k)) =
          (current.cameras[o.camera] * current.points[o.point]).hnormalized() - o.measured;
    }
    return residuals;
  }

  // J'J and J'F by blocks, where J is the derivative of the residuals F.
  struct NormalEquations {
    Eigen::MatrixXd cameras;  // square; only blocks on the diagonal are not zero
    Eigen::MatrixXd points;   // the diagonal blocks side by side
    Eigen::MatrixXd mixed;    // camera by point parameters
    Eigen::VectorXd gradient;
  };
  // residuals must belong to the same delta, because the gradient combines them with derivatives
  // taken there. An observation depends on one camera and one point, so it adds to one block of
  // each matrix and to two pieces of the gradient. That is why no block links two cameras or two
  // points.
  NormalEquations Linearize(const Eigen::VectorXd& delta, const Eigen::VectorXd& residuals) const {
    const Current current = At(delta);
    const int camera_parameters = CameraParameters();
    const int point_parameters = Parameters() - camera_parameters;
    NormalEquations normal;
    normal.cameras = Eigen::MatrixXd::Zero(camera_parameters, camera_parameters);
    normal.points = Eigen::MatrixXd::Zero(kPointSize, point_parameters);
    normal.mixed = Eigen::MatrixXd::Zero(camera_parameters, point_parameters);
    normal.gradient = Eigen::VectorXd::Zero(Parameters());
    for (size_t k = 0; k < observations_.size(); ++k) {
      const auto& [i, j, measured] = observations_[k];
      const Derivatives derivatives = Derive(current, i, j);
      const double* residual = &residuals[2 * static_cast<int>(k)];
      const int row = kCameraSize * i;
      const int column = kPointSize * j;
      AddProducts(derivatives.by_camera, derivatives.by_camera, row, row, normal.cameras);
      AddProducts(derivatives.by_point, derivatives.by_point, 0, column, normal.points);
      AddProducts(derivatives.by_camera, derivatives.by_point, row, column, normal.mixed);
      for (int a = 0; a < kCameraSize; ++a) {
        normal.gradient[row + a] += derivatives.by_camera[a].dot(residual);
      }
      for (int a = 0; a < kPointSize; ++a) {
        normal.gradient[camera_parameters + column + a] += derivatives.by_point[a].dot(residual);
      }
    }
    return normal;
  }

 private:
  struct Current {
    std::vector<Camera> cameras;
    std::vector<Eigen::Vector4d> points;
  };

  // How one image point moves with one parameter.
  struct Derivative {
    double x, y;
    double dot(const double* residual) const { return x * residual[0] + y * residual[1]; }
  };
  struct Derivatives {
    std::array<Derivative, kCameraSize> by_camera;
    std::array<Derivative, kPointSize> by_point;
  };

  // Applies the quotient rule to x / z and y / z of the projected point. With an image of (2, 4,
  // 2) and a change of (1, 0, 1), x moves by (1 - 1 * 1) / 2 = 0 and y by (0 - 2 * 1) / 2 = -1.
  Derivatives Derive(const Current& current, int i, int j) const {
    const Eigen::Vector4d& point = current.points[j];
    const Eigen::Vector3d image = current.cameras[i] * point;
    // Of the image point, by a change of its homogeneous coordinates.
    const auto project = [&](const Eigen::Vector3d& change) {
      return Derivative{(change.x() - image.x() / image.z() * change.z()) / image.z(),
                        (change.y() - image.y() / image.z() * change.z()) / image.z()};
    };
    Derivatives derivatives;
    for (int a = 0; a < kCameraSize; ++a) {
      // A basis column is 12 consecutive doubles in column order, so it can be viewed as a 3 x 4
      // camera without a copy.
      const Eigen::Map<const Camera> change(camera_bases_[i].col(a).data());
      derivatives.by_camera[a] = project(change * point);
    }
    for (int a = 0; a < kPointSize; ++a) {
      derivatives.by_point[a] = project(current.cameras[i] * point_bases_[j].col(a));
    }
    return derivatives;
  }

  template <size_t kRows, size_t kCols>
  static void AddProducts(const std::array<Derivative, kRows>& a,
                          const std::array<Derivative, kCols>& b, int row, int column,
                          Eigen::MatrixXd& sums) {
    for (int c = 0; c < static_cast<int>(kCols); ++c) {
      for (int r = 0; r < static_cast<int>(kRows); ++r) {
        sums(row + r, column + c) += a[r].x * b[c].x + a[r].y * b[c].y;
      }
    }
  }

  // Builds all cameras and points once per delta, so that the loops over observations do not
  // repeat the basis products.
  Current At(const Eigen::VectorXd& delta) const {
    Current current;
    for (size_t i = 0; i < cameras_.size(); ++i) {
      current.cameras.push_back(CameraAt(delta, static_cast<int>(i)));
    }
    for (size_t j = 0; j < points_.size(); ++j) {
      current.points.push_back(PointAt(delta, static_cast<int>(j)));
    }
    return current;
  }

  std::vector<Observation> observations_;
  std::vector<Camera> cameras_;
  std::vector<Eigen::Vector4d> points_;
  std::vector<CameraBasis> camera_bases_;
  std::vector<PointBasis> point_bases_;
};

// -(J'J + lambda I)^-1 J'F. The points are eliminated first, which leaves a system of the size of
// the cameras. Empty when rounding makes it indefinite.
std::optional<Eigen::VectorXd> SolveDamped(const BundleProblem::NormalEquations& normal,
                                           double lambda) {
  // Write U, V and W for the camera, point and mixed blocks, with the damping in U and V, and gc
  // and gp for the gradient's two parts. The camera step c then solves (U - W V^-1 W') c = W V^-1
  // gp - gc. V falls apart into 3 x 3 blocks, so for six cameras and 60 points the dense system
  // has 66 unknowns instead of 246.
  const auto camera_parameters = static_cast<int>(normal.cameras.rows());
  const Eigen::Matrix3d damping = lambda * Eigen::Matrix3d::Identity();
  std::vector<Eigen::Matrix3d> inverse_points;
  // Times the inverse of the points' blocks.
  Eigen::MatrixXd eliminated(normal.mixed.rows(), normal.mixed.cols());
  for (int j = 0; j < normal.points.cols() / kPointSize; ++j) {
    const Eigen::Matrix3d point = normal.points.middleCols<kPointSize>(kPointSize * j);
    // The damping also covers a point without observations: its block is zero, the inverse becomes
    // I / lambda, and the zero gradient gives a zero step.
    inverse_points.push_back((point + damping).inverse());
    eliminated.middleCols<kPointSize>(kPointSize * j) =
        normal.mixed.middleCols<kPointSize>(kPointSize * j).lazyProduct(inverse_points.back());
  }
  Eigen::MatrixXd reduced = eliminated * normal.mixed.transpose();
  reduced = normal.cameras - reduced;
  reduced.diagonal().array() += lambda;
  const auto point_gradient = normal.gradient.tail(normal.mixed.cols());
  const RMatrix cameras = SolvePositiveDefinite(
      reduced, eliminated * point_gradient - normal.gradient.head(camera_parameters));
  // LevenbergMarquardt counts this as a rejected step and tries again with more damping.
  if (cameras.IsEmpty()) return std::nullopt;

  Eigen::VectorXd step(normal.gradient.size());
  step.head(camera_parameters) = cameras.Values();
  // Back substitution: once the camera step c is known, each point follows separately from V p =
  // -(gp + W' c).
  const Eigen::VectorXd right =
      -(point_gradient + normal.mixed.transpose() * step.head(camera_parameters));
  for (size_t j = 0; j < inverse_points.size(); ++j) {
    const auto row = kPointSize * static_cast<int>(j);
    step.segment<kPointSize>(camera_parameters + row) =
        inverse_points[j] * right.segment<kPointSize>(row);
  }
  return step;
}

// A step that lowers the squared error is kept and the normal equations are rebuilt there. After
// any other step only lambda changes and the same equations are solved again. The result is the
// last accepted delta, so its error does not exceed that of the start.
Eigen::VectorXd LevenbergMarquardt(const BundleProblem& problem, const FillOptions& options,
                                   const CalibrationRun& run) {
  constexpr int kMostRejections = 10;  // in a row
  constexpr double kNegligibleGain = 1e-6;
  Eigen::VectorXd delta = Eigen::VectorXd::Zero(problem.Parameters());
  Eigen::VectorXd residuals = problem.Residuals(delta);
  // A point projected with z = 0 can lead here. A zero delta stands for the start itself, so the
  // caller gets back the starting cameras and points up to scale.
  if (!residuals.allFinite()) {
    LogLine("ERROR - Fp NaN\n");
    return delta;
  }
  Eigen::VectorXd previous = Eigen::VectorXd::Zero(residuals.size());
  BundleProblem::NormalEquations normal = problem.Linearize(delta, residuals);
  double lambda = 0.0001;
  double change = std::numeric_limits<double>::max();
  int accepted = 0;
  int rejected = 0;
  bool gaining = true;
  while (gaining && rejected < kMostRejections && accepted < options.bundle_steps &&
         change * options.bundle_step_scale > options.bundle_tolerance) {
    run.ThrowIfCancelled();
    const auto step = SolveDamped(normal, lambda);
    const double error = residuals.squaredNorm();
    // Stays infinite when the solve fails, so the comparison below rejects the step.
    double new_error = std::numeric_limits<double>::infinity();
    Eigen::VectorXd new_residuals;
    if (step) {
      new_residuals = problem.Residuals(delta + *step);
      new_error = new_residuals.squaredNorm();
      LogLine("Fp & FpD = [%f, %f]\n", error, new_error);
      ReportLine("Optimizing: [%f, %f]\n", error, new_error);
      // The negated comparison lets a NaN error keep the loop going; the step is then rejected, as
      // NaN is not below error. A difference under 1e-6 in either direction ends the loop, though
      // a small gain is still accepted first.
      gaining = !(std::abs(error - new_error) < kNegligibleGain);
    }
    if (new_error < error) {
      delta += *step;
      lambda = std::max(lambda / 10, 1e-15);
      change = (residuals - previous).cwiseAbs().maxCoeff();
      previous = residuals;
      residuals = new_residuals;
      normal = problem.Linearize(delta, residuals);
      rejected = 0;
      ++accepted;
    } else {
      // From the initial 0.0001, nine rejections in a row raise lambda to the ceiling of 1e5. The
      // tenth attempt uses that value and, if rejected as well, ends the loop.
      lambda = std::min(lambda * 10, 1e5);
      ++rejected;
    }
  }
  return delta;
}

// Brings a camera's image points to about the size of 1.
Eigen::Matrix3d ImageConditioning(const Eigen::Vector2d& image_scale) {
  // One scale for both axes keeps distances undistorted. For an image_scale of (320, 240) f is
  // 280, the point (320, 240) goes to about (0.571, 0.429), and a residual of 0.001 stands for
  // 0.28 pixels.
  const double f = image_scale.mean();
  Eigen::Matrix3d conditioning;
  conditioning << 1 / f, 0, -image_scale.x() / (2 * f),  //
      0, 1 / f, -image_scale.y() / (2 * f),              //
      0, 0, 1;
  return conditioning;
}

std::vector<Observation> ConditionedObservations(const RMatrix& measured,
                                                 const std::vector<Eigen::Matrix3d>& conditioning) {
  std::vector<Observation> observations;
  for (int j = 0; j < measured.Cols(); ++j) {
    for (int i = 0; i < measured.Rows() / 2; ++i) {
      const Eigen::Vector2d point = measured.Values().col(j).segment<2>(2 * i);
      // Holes are found by equality, so MATRIX_NAN has to be a value that equals itself, which an
      // IEEE NaN does not. A skipped entry creates no observation and has no influence on the fit.
      if (point.x() == MATRIX_NAN || point.y() == MATRIX_NAN) continue;
      observations.push_back({i, j, (conditioning[i] * point.homogeneous()).hnormalized()});
    }
  }
  return observations;
}

}  // namespace

// image_scales needs one entry per camera, since both the conditioning of the measurements and the
// way back index it by camera.
ProjectiveReconstruction BundleAdjustProjective(const ProjectiveReconstruction& start,
                                                const RMatrix& measured,
                                                const std::vector<Eigen::Vector2d>& image_scales,
                                                const FillOptions& options,
                                                const CalibrationRun& run) {
  std::vector<Eigen::Matrix3d> conditioning;
  ProjectiveReconstruction conditioned = start;
  for (size_t i = 0; i < image_scales.size(); ++i) {
    conditioning.push_back(ImageConditioning(image_scales[i]));
    auto camera = conditioned.p.Values().middleRows<3>(3 * static_cast<int>(i));
    // The product is evaluated in full before it is written, because it reads the same rows that
    // it replaces.
    camera = (conditioning.back() * camera).eval();
  }
  const BundleProblem problem(conditioned, ConditionedObservations(measured, conditioning));
  const Eigen::VectorXd delta = LevenbergMarquardt(problem, options, run);

  ProjectiveReconstruction adjusted = start;
  for (size_t i = 0; i < conditioning.size(); ++i) {
    const auto camera = static_cast<int>(i);
    // The problem worked on C * P for conditioning C, so C^-1 returns the camera to the input's
    // image units. Points need no such step, as the conditioning acts on the image side only.
    adjusted.p.Values().middleRows<3>(3 * camera) =
        conditioning[i].inverse() * problem.CameraAt(delta, camera);
  }
  for (int j = 0; j < adjusted.x.Cols(); ++j) {
    adjusted.x.Values().col(j) = problem.PointAt(delta, j);
  }
  return adjusted;
}
