#include "tools/calibrate/scene_cameras.h"

#include <Eigen/QR>

#include "workstation/data/scene/camera_base.h"
#include "workstation/data/scene/camera_sight.h"

namespace {

using json = nlohmann::ordered_json;

// k1 to k3 of a scene's lens, fitted to where the camera looks through points all over its image.
Eigen::Vector3d FitLens(const CCameraBase& camera) {
  constexpr int kSteps = 16;  // across the image, each way
  constexpr int kEquations = 2 * (kSteps + 1) * (kSteps + 1);
  const CameraSight sight(camera);
  const auto& lens = camera.lens.m;
  Eigen::MatrixX3d factors(kEquations, 3);
  Eigen::VectorXd differences(kEquations);
  int row = 0;
  for (int i = 0; i <= kSteps; ++i) {
    for (int j = 0; j <= kSteps; ++j) {
      const auto pixel_x = static_cast<float>(camera.image_width * i) / kSteps;
      const auto pixel_y = static_cast<float>(camera.image_height * j) / kSteps;
      const CameraSight::PlanePoint point = sight.PlanePointOf(pixel_x, pixel_y);
      const Eigen::Vector2d pinhole(point.right, -point.up);
      const Eigen::Vector2d observed((pixel_x - lens[0][2]) / lens[0][0],
                                     (pixel_y - lens[1][2]) / lens[1][1]);
      const double r2 = observed.squaredNorm();
      factors.middleRows<2>(row) = observed * Eigen::RowVector3d(r2, r2 * r2, r2 * r2 * r2);
      differences.segment<2>(row) = pinhole - observed;
      row += 2;
    }
  }
  return factors.colPivHouseholderQr().solve(differences);
}

json AsScene(const CCameraBase& camera) {
  const auto& pose = camera.pose.m;
  const auto axis = [&](int row) { return json{pose[row][0], pose[row][1], pose[row][2]}; };
  const auto& lens = camera.lens.m;
  const Eigen::Vector3d k = FitLens(camera);
  return {{"serial", static_cast<uint32_t>(camera.GetId())},
          {"position", axis(3)},
          {"right", axis(0)},
          {"up", axis(1)},
          {"forward", axis(2)},
          {"width", camera.image_width},
          {"height", camera.image_height},
          {"fx", lens[0][0]},
          {"fy", lens[1][1]},
          {"cx", lens[0][2]},
          {"cy", lens[1][2]},
          {"k1", k[0]},
          {"k2", k[1]},
          {"k3", k[2]}};
}

}  // namespace

nlohmann::ordered_json CamerasAsScene(std::span<const std::shared_ptr<CCameraBase>> cameras) {
  nlohmann::ordered_json scene;
  for (const auto& camera : cameras) scene["cameras"].push_back(AsScene(*camera));
  return scene;
}
