#pragma once

#include <array>

#include "workstation/view3d/objects/render_object.h"

constexpr float kAxisArrowLength = 0.15f;  // metres on a model

// An arrow along x, and what makes it that of x, y and z.
const gfx::Mesh& GetAxisArrow();
struct AxisLook {
  int colour;  // of the palette
  CMatrix4 turn;
};
std::array<AxisLook, 3> GetAxisLooks();

// Three arrows in a window's lower left corner, turned as its view sees the world's axes: x red, y
// green and z blue.
class CROAxis : public CRenderObject {
 public:
  static constexpr RenderType kType = RenderType::kAxis;

  CROAxis() : CRenderObject(kType, "Axis", Layer::kFront) {}

  bool IsShared() const override { return false; }
  bool UsesOverlaySpace(const C3DView&) const override { return true; }
  // Not one that shows a camera's picture.
  bool SuitsView(const C3DView& view) const override;
  void Draw(gfx::Canvas& canvas, const C3DView& view) override;
};
