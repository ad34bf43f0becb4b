#pragma once

#include <vector>

#include "workstation/view3d/objects/render_object.h"
#include "workstation/view3d/stage/camera_glyph.h"

class CCustomView;

// Shows where the active cameras and the custom views of the owning window stand, each as a glyph,
// and lets them be picked. A window doesn't show the one that it looks through.
class CROView : public CRenderObject {
 public:
  static constexpr RenderType kType = RenderType::kFrustums;

  CROView() : CRenderObject(kType, "Camera") {}

  void Draw(gfx::Canvas& canvas, const C3DView& view) override;
  // The nearest; a view that is selected already lets the ray pass.
  std::unique_ptr<CSelectObject> PickOnRay(const CVector3& origin,
                                           const CVector3& direction) override;
  // None while the owning window has only its presets.
  TreeItems AddTreeItems(int window) const override;

 private:
  std::vector<const CCustomView*> GetCustomViews() const;

  CameraGlyph glyph_;
};
