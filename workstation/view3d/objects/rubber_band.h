#pragma once

#include "workstation/view3d/objects/render_object.h"

// The rectangle from where the left button went down to where the mouse is. A tool shows it in one
// window for as long as it is dragged.
class CROSelector : public CRenderObject {
 public:
  CROSelector();

  bool IsShared() const override { return false; }
  bool Update() override;
  void Draw(gfx::Canvas& canvas, const C3DView& view) override;
  bool UsesOverlaySpace(const C3DView&) const override { return true; }

  TreeItems AddTreeItems(int) const override { return {}; }
  void SetItemColour(std::string_view item, gfx::PackedColour colour) override;
  void OnBackgroundColour(gfx::PackedColour background) override;

 private:
  QPoint from_;
  QPoint to_;
};
