#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/scene_item.h"

// A line through several points that can be moved and turned as a whole.
class C3DLine : public CData {
 public:
  C3DLine(int32_t id, std::vector<CVector3> line_points)
      : CData(id), points(std::move(line_points)) {}
  SceneItemType GetTypeCode() const override { return SceneItemType::k3DLine; }

  // To be called after the position or the rotation has changed.
  void UpdateMatrix() {
    pose = RotationMatrixFromQuaternion(rotation) * CMatrix4::Translation(position);
  }

  CVector3 position;  // metres
  CQuaternion rotation;
  CMatrix4 pose;  // from the points to the world
  const std::vector<CVector3> points;
};
