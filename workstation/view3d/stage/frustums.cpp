/*
 * Draws a glyph for each camera and custom view, and finds the nearest one that a ray hits. Both
 * tasks walk the cameras of the document and then the views of the owning window afresh, so no
 * list or pose is kept here between calls.
 */
#include "workstation/view3d/stage/frustums.h"

#include <limits>

#include "workstation/data/scene/camera_base.h"
#include "workstation/doors/doc.h"
#include "workstation/view3d/objects/palette.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/views/camera_view.h"
#include "workstation/view3d/views/custom_view.h"

namespace {

gfx::Material GlyphMaterial(const CData& item, int usual_entry) {
  // A value of -1 means that no blink colour applies now; otherwise it replaces the usual entry
  // for selected items.
  const bool blinks = SelectionBlinkColour != -1 && GetSelectList().Find(item) >= 0;
  return GetPaletteMaterial(blinks ? SelectionBlinkColour : usual_entry);
}

}  // namespace

// The pointers are borrowed from the window, so use them only while it keeps its views.
std::vector<const CCustomView*> CROView::GetCustomViews() const {
  std::vector<const CCustomView*> views;
  if (GetOwningWindow() == nullptr) return views;
  for (const auto& view : GetOwningWindow()->GetAddedViews()) {
    if (const auto* custom = dynamic_cast<const CCustomView*>(view.get())) views.push_back(custom);
  }
  return views;
}

void CROView::Draw(gfx::Canvas& canvas, const C3DView& view) {
  // Null for a view that isn't a camera's, and then no camera is left out.
  const auto* const through = dynamic_cast<const CCameraView*>(&view);
  for (int i = 0; const std::shared_ptr<CCameraBase> camera = DocGetCamera(i); ++i) {
    if (through != nullptr && through->GetCameraId() == camera->GetId()) continue;
    const int entry = camera->IsVirtual() ? kGlowingBlue : kPlainWhite;
    glyph_.DrawPyramid(canvas, GlyphMaterial(*camera, entry), camera->Shown().pose);
    glyph_.DrawCameraNumber(canvas, camera->number, camera->Shown().pose);
  }
  for (const CCustomView* const custom : GetCustomViews()) {
    if (custom->GetId() == view.GetId()) continue;
    glyph_.DrawPyramid(canvas, GlyphMaterial(*custom, kPlainWhite), custom->GetWorldMatrix());
  }
}

std::unique_ptr<CSelectObject> CROView::PickOnRay(const CVector3& origin,
                                                  const CVector3& direction) {
  // A ray from the apex itself comes from a window that looks through it, and doesn't show it.
  constexpr float kNearest = 0.001f;  // metres
  float nearest = std::numeric_limits<float>::infinity();
  // Lowers the limit itself when it returns true, so the caller has to take the object then. Hits
  // at 3, 5 and 2 pick the first, then the third; at equal distance the earlier one stays.
  const auto is_nearer = [&](const CMatrix4& pose) {
    if (Distance(origin, pose.GetTranslation()) < kNearest) return false;
    const std::optional<float> hit = glyph_.Hit(origin, direction, pose);
    if (!hit || *hit >= nearest) return false;
    nearest = *hit;
    return true;
  };
  std::unique_ptr<CSelectObject> picked;
  for (int i = 0; const std::shared_ptr<CCameraBase> camera = DocGetCamera(i); ++i) {
    if (is_nearer(camera->Shown().pose)) picked = CSelectObject::OfCamera(*camera);
  }
  for (const CCustomView* const custom : GetCustomViews()) {
    // The selection is tested first: is_nearer would otherwise lower the limit for a view that
    // isn't picked, and hide what lies behind it.
    if (GetSelectList().Find(*custom) < 0 && is_nearer(custom->GetWorldMatrix())) {
      picked = CSelectObject::OfView(*custom);
    }
  }
  return picked;
}

TreeItems CROView::AddTreeItems(int) const {
  const bool has_any = GetOwningWindow() != nullptr && !GetOwningWindow()->GetAddedViews().empty();
  return has_any ? TreeItems{GetName()} : TreeItems{};
}
