/*
 * Draws the gizmo of the active mouse tool and lets it follow its item. Mover, rotator and scaler
 * share this code, and each acts when the tool names its type, so one tool's gizmo is updated and
 * drawn by one object. The tool owns mesh, matrix and active handle; nothing is kept here.
 */
#include "workstation/view3d/objects/gizmos.h"

#include "workstation/view3d/objects/palette.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/selection/mouse_handler.h"

bool GizmoObject::Update() {
  auto* const tool = dynamic_cast<GizmoOwner*>(ActiveMouseTool);
  if (tool != nullptr && tool->GetGizmoType() == GetType()) tool->FollowItem();
  return true;
}

void GizmoObject::Draw(gfx::Canvas& canvas, const C3DView&) {
  const auto* const tool = dynamic_cast<const GizmoOwner*>(ActiveMouseTool);
  if (tool == nullptr || tool->GetGizmoType() != GetType() || !ActiveMouseTool->IsActive()) return;
  const gfx::Mesh* const mesh = tool->GetGizmoMesh();
  if (mesh == nullptr) return;

  const bool rings = GetType() == RenderType::kRotator;
  const GizmoHandle handle = tool->GetActiveHandle();
  const CMatrix4 world =
      CMatrix4::Scaling({GizmoScale, GizmoScale, GizmoScale}) * tool->GetGizmoMatrix();
  const auto draw = [&](int subset, int palette_entry) {
    canvas.Draw(*mesh, subset,
                {.material = GetPaletteMaterial(palette_entry), .depth = rings, .cull = false},
                world);
  };

  using enum GizmoHandle;
  // The arrays pair subsets with handles. A ring about x lies in the yz plane, so the rotator's
  // subset 0 lights up for kYZ, where an arrow would for kX.
  constexpr GizmoHandle kAxes[] = {kX, kY, kZ};
  constexpr GizmoHandle kRings[] = {kYZ, kZX, kXY};
  constexpr GizmoHandle kPlanes[] = {kXY, kYZ, kZX};
  constexpr int kAxisColours[] = {kGlowingRed, kGlowingGreen, kGlowingBlue};
  constexpr int kCurrentAxis = 25, kCurrentPlane = 23;  // glowing and translucent yellow
  for (int axis = 0; axis < 3; ++axis) {
    const bool current = handle == (rings ? kRings : kAxes)[axis];
    const int colour = current ? kCurrentAxis : kAxisColours[axis];
    draw(2 * axis, colour);
    if (!rings) draw(2 * axis + 1, colour);
  }
  if (rings) return;
  for (int plane = 0; plane < 3; ++plane) {
    // kAll lights up the three planes and leaves the arrows in their own colours.
    draw(6 + plane, handle == kPlanes[plane] || handle == kAll ? kCurrentPlane : kHalfWhite);
  }
}

void HideGizmoObjects() {
  for (const RenderType type : {RenderType::kMover, RenderType::kRotator, RenderType::kScaler}) {
    ShowRenderObjectType(type, false);
  }
}
