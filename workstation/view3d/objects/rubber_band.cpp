/*
 * Shows a mouse drag as a rectangle. In each frame Update fetches both ends from the active mouse
 * tool, in window pixels, and Draw then turns them into overlay units and joins the four corners.
 */
#include "workstation/view3d/objects/rubber_band.h"

#include <algorithm>

#include "workstation/view3d/selection/mouse_handler.h"
#include "workstation/view3d/views/view.h"

CROSelector::CROSelector() : CRenderObject(RenderType::kSelector, "Selector", Layer::kFront) {
  CROSelector::SetItemColour({}, 0xFFFFFF);
}

bool CROSelector::Update() {
  from_ = ActiveMouseTool->GetLeftPressPoint();
  to_ = ActiveMouseTool->GetCurrentPoint();
  return true;
}

void CROSelector::Draw(gfx::Canvas& canvas, const C3DView& view) {
  // At least 2 pixels, so that no half is 0. Both axes are divided by the half height: in a window
  // of 800 by 400 the right edge lies at x = 2, the upper one at y = 1.
  const float half_width = std::max(view.GetWidth(), 2) / 2.0f;
  const float half_height = std::max(view.GetHeight(), 2) / 2.0f;
  const auto corner = [=](int x, int y) {
    return CVector3{(x - half_width) / half_height, (half_height - y) / half_height, 0};
  };
  const CVector3 corners[] = {corner(from_.x(), from_.y()), corner(to_.x(), from_.y()),
                              corner(to_.x(), to_.y()), corner(from_.x(), to_.y())};
  for (int side = 0; side < 4; ++side) {
    DrawLine(canvas, {.material = material_, .depth = false}, corners[side],
             corners[(side + 1) % 4]);
  }
}

void CROSelector::SetItemColour(std::string_view, gfx::PackedColour colour) {
  material_ = gfx::InitMaterial(gfx::Unpack(colour, 0.3f), gfx::Glow::kFull);
}

void CROSelector::OnBackgroundColour(gfx::PackedColour background) {
  const QColor colour = UnpackColour(background);
  // The brightest channel decides: a pure blue of 50 already counts as light and gets black lines.
  const bool light = std::max({colour.red(), colour.green(), colour.blue()}) >= 50;
  SetItemColour({}, light ? 0x000000 : 0xFFFFFF);
}
