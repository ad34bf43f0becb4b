/*
 * Turns the light levels and the direction's number into a window's lights and the floor's shadow
 * matrix. Both take the direction from one table, so shadows fall away from the key light.
 */
#include "workstation/view3d/objects/scene_state.h"

#include <algorithm>

namespace {

CVector3 KeyLightDirection(int direction) {
  constexpr CVector3 kDirections[SceneLights::kDirectionCount] = {
      {0, -1, 0}, {-1, -1, 0}, {-1, -1, -1}, {0, -1, -1}, {1, -1, -1},
      {1, -1, 0}, {1, -1, 1},  {0, -1, 1},   {-1, -1, 1}};
  return kDirections[direction > 0 && direction < SceneLights::kDirectionCount ? direction : 0];
}

}  // namespace

gfx::Lights SceneLights::SetupLights(const CVector3& viewing_direction) const {
  // Ambient light is cut to whole 255ths: 50 percent gives 127 / 255.
  return {.on = levels_.key > 0 || levels_.head > 0 || levels_.ambient > 0,
          .key = std::max(levels_.key, 0) / 100.0f,
          .key_direction = KeyLightDirection(direction_),
          .head = std::max(levels_.head, 0) / 100.0f,
          .head_direction = viewing_direction,
          .ambient = (std::clamp(levels_.ambient, 0, 100) * 255 / 100) / 255.0f};
}

CMatrix4 SceneLights::GetShadowMatrix() const {
  constexpr CPlane kJustAboveTheFloor{0, 1, 0, -0.001f};
  const CVector3 light = KeyLightDirection(direction_);
  // Points towards the light, hence the signs. The fixed height of 2 keeps slanting shadows short:
  // direction 2 gives {1, 2, 1}.
  return gfx::ShadowMatrix(kJustAboveTheFloor, {-light.x, 2, -light.z});
}

SceneLights& GetSceneLights() {
  static SceneLights lights;
  return lights;
}
