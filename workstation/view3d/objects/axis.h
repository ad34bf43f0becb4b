#pragma once

#include "workstation/view3d/objects/render_object.h"

// Three arrows in a window's lower left corner, turned as its view sees the world's axes: x red, y
// green and z blue.
class CROAxis : public CRenderObject {
 public:
  static constexpr RenderType kType = RenderType::kAxis;

  CROAxis();

  bool IsShared() const override { return false; }
  bool UsesOverlaySpace(const C3DView&) const override { return true; }
  void Draw(gfx::Canvas& canvas, const C3DView& view) override;

 private:
  gfx::Mesh arrow_;  // along x
};
