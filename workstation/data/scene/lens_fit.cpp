#include "workstation/data/scene/lens_fit.h"

#include <Eigen/QR>
#include <cmath>
#include <numbers>
#include <vector>

#include "workstation/data/scene/camera_base.h"
#include "workstation/data/scene/camera_sight.h"

namespace {

// A point of the image and the line of sight through it, in focal lengths from the principal point.
struct LensSample {
  Eigen::Vector2d observed;
  Eigen::Vector2d pinhole;
};

// Walks from the principal point to the edge of the image, or to where the calibration's lens model
// ends: that of a strong lens folds over before the corners. Towards the fold the lines of sight
// spread ever faster, and behind it they mean nothing.
void SampleOutwards(const CCameraBase& camera, double angle, std::vector<LensSample>& samples) {
  constexpr int kSteps = 64;            // from the middle of the image to a corner
  constexpr double kMostStretch = 1.7;  // of a step; beyond it three coefficients can't follow
  const CameraSight sight(camera);
  const auto& lens = camera.lens.m;
  const Eigen::Array2d size(camera.image_width, camera.image_height);
  const Eigen::Array2d centre(lens[0][2], lens[1][2]), focal(lens[0][0], lens[1][1]);
  const Eigen::Array2d step =
      Eigen::Array2d(std::cos(angle), std::sin(angle)) * size.matrix().norm() / (2 * kSteps);
  Eigen::Vector2d last = Eigen::Vector2d::Zero();
  for (int i = 1; i <= kSteps; ++i) {
    const Eigen::Array2d pixel = centre + i * step;
    if ((pixel < 0).any() || (pixel > size).any()) return;
    const auto point =
        sight.PlanePointOf(static_cast<float>(pixel.x()), static_cast<float>(pixel.y()));
    const Eigen::Vector2d pinhole(point.right, -point.up);
    const double stretch = (pinhole - last).norm() / (step / focal).matrix().norm();
    if (!(stretch < kMostStretch)) return;
    samples.push_back({(pixel - centre) / focal, pinhole});
    last = pinhole;
  }
}

}  // namespace

std::array<double, 3> FitLens(const CCameraBase& camera) {
  constexpr int kDirections = 32;
  std::vector<LensSample> samples;
  for (int i = 0; i < kDirections; ++i) {
    SampleOutwards(camera, 2 * std::numbers::pi * i / kDirections, samples);
  }
  if (samples.empty()) return {};
  Eigen::MatrixX3d factors(2 * samples.size(), 3);
  Eigen::VectorXd differences(2 * samples.size());
  for (int row = 0; const auto& [observed, pinhole] : samples) {
    const double r2 = observed.squaredNorm();
    factors.middleRows<2>(row) = observed * Eigen::RowVector3d(r2, r2 * r2, r2 * r2 * r2);
    differences.segment<2>(row) = pinhole - observed;
    row += 2;
  }
  const Eigen::Vector3d k = factors.colPivHouseholderQr().solve(differences);
  return {k[0], k[1], k[2]};
}
