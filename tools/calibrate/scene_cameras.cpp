/*
 * Turns the pose and lens of calibrated cameras into JSON objects, gathered in one "cameras"
 * array. The ordered JSON type keeps the keys in the order in which they are written here.
 */
#include "tools/calibrate/scene_cameras.h"

#include "workstation/data/scene/camera_base.h"
#include "workstation/data/scene/lens_fit.h"

namespace {

using json = nlohmann::ordered_json;

json AsScene(const CCameraBase& camera) {
  const auto& pose = camera.pose.m;
  // The pose has a vector in each row: the axes in rows 0 to 2 and the position in row 3.
  const auto axis = [&](int row) { return json{pose[row][0], pose[row][1], pose[row][2]}; };
  const auto& lens = camera.lens.m;
  const auto [k1, k2, k3] = FitLens(camera);
  // Undoes the signed id: -1 is written as 4294967295.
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
          {"k1", k1},
          {"k2", k2},
          {"k3", k3}};
}

}  // namespace

nlohmann::ordered_json CamerasAsScene(std::span<const std::shared_ptr<CCameraBase>> cameras) {
  nlohmann::ordered_json scene;
  for (const auto& camera : cameras) scene["cameras"].push_back(AsScene(*camera));
  return scene;
}
