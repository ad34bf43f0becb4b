/*
 * Moves a finished calibration into a standard frame without changing where its points land in the
 * images. Mirroring is undone first; then, with three or more cameras, cameras and wand points go
 * through one and the same similarity, whose scale cancels when a projection divides by depth.
 */
#include "workstation/calibration-engine/metric/calibration_outcome.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

#include "workstation/calibration-engine/run/calibration_failure.h"

namespace {

// The raw self-calibration comes out mirrored or not, by chance.
void UndoMirroring(CalibrationOutcome& outcome) {
  const auto is_mirrored = [](const CalibratedCamera& c) { return c.k(0, 0) * c.k(1, 1) < 0; };
  const auto mirrored = std::ranges::count_if(outcome.cameras, is_mirrored);
  if (mirrored == 0) return;
  if (mirrored < std::ssize(outcome.cameras)) {
    throw ReconstructionFailure("the cameras contradict each other about left and right");
  }
  // Negating x both in the world and in camera space is made up for by the sign change of k(0, 0),
  // so the pixels stay the same.
  const Eigen::DiagonalMatrix<double, 3> mirror(-1, 1, 1);
  for (CalibratedCamera& camera : outcome.cameras) {
    camera.r = mirror * camera.r * mirror;
    camera.centre = mirror * camera.centre;
    camera.k(0, 0) = -std::abs(camera.k(0, 0));
    camera.k(1, 1) = -std::abs(camera.k(1, 1));
  }
  outcome.wand_points.Values().row(0) *= -1;
}

// A running mean: the second camera gets weight 1/2, the third 1/3. Needs at least one camera.
Eigen::Matrix3d AverageOrientation(const std::vector<CalibratedCamera>& cameras) {
  Eigen::Quaterniond average(cameras.front().r);
  for (size_t j = 1; j < cameras.size(); ++j) {
    average = average.slerp(1.0 / static_cast<double>(j + 1), Eigen::Quaterniond(cameras[j].r));
  }
  return average.normalized().toRotationMatrix();
}

}  // namespace

bool CalibratedCamera::IsFinite() const {
  // A double such as 1e39 is finite but becomes infinite as a float, and so fails.
  const auto is_finite = [](const auto& numbers) {
    return numbers.template cast<float>().allFinite();
  };
  return is_finite(k) && is_finite(r) && is_finite(centre) && is_finite(lens.IntrinsicMatrix()) &&
         is_finite(lens.distortion) && std::isfinite(mean2Derr) && std::isfinite(std2Derr);
}

void NormalizeOutcome(CalibrationOutcome& outcome) {
  constexpr double kMeanDistance = 2.0;
  if (outcome.wand_points.IsEmpty()) return;
  UndoMirroring(outcome);
  // With fewer cameras the frame and the scale stay as they came.
  if (outcome.cameras.size() < 3) return;

  const Eigen::Matrix3d axes = AverageOrientation(outcome.cameras);
  const Eigen::Vector3d centroid = outcome.wand_points.Values().rowwise().mean();
  double distance = 0;
  for (const CalibratedCamera& camera : outcome.cameras) {
    distance += (camera.centre - centroid).norm() / static_cast<double>(outcome.cameras.size());
  }
  const double scale = kMeanDistance / distance;
  for (CalibratedCamera& camera : outcome.cameras) {
    // The inverse turn on the right cancels the axes applied to the points below.
    camera.r = (camera.r * axes.transpose()).eval();
    camera.centre = scale * axes * (camera.centre - centroid);
  }
  Eigen::MatrixXd& points = outcome.wand_points.Values();
  points = scale * axes * (points.colwise() - centroid).eval();
}
