/*
 * Turns presses, drags and releases of the left button into changes of the shared selection list.
 * A press selects at the point and notes the list's size from before; if the list didn't grow, a
 * long enough drag starts a rubber band, and further moves select again for the new rectangle.
 * Candidates from the window's draw list pass through AddIfWanted(), which applies the type
 * filter.
 */
#include "workstation/view3d/tools/selector.h"

#include <QApplication>
#include <QRectF>

#include "workstation/tracking/model/skeleton.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/selection/surroundings.h"
#include "workstation/view3d/views/view.h"

namespace {

// Each plane runs through two neighbouring corner rays. If the rays share an origin, their
// directions span the plane; if they are parallel, the offset between the origins does so together
// with the direction. The sum in the cross product covers both cases.
PickVolume VolumeBehind(const QRectF& rectangle, const C3DView& view) {
  const C3DView::Ray corners[] = {
      view.Unproject(rectangle.bottomLeft()), view.Unproject(rectangle.bottomRight()),
      view.Unproject(rectangle.topRight()), view.Unproject(rectangle.topLeft())};
  PickVolume volume;
  for (int side = 0; side < 4; ++side) {
    const C3DView::Ray& ray = corners[side];
    const C3DView::Ray& next = corners[(side + 1) % 4];
    // From the directions themselves: orthographic rays begin so far away that points on them
    // would round too much.
    const CVector3 inwards =
        Normalized(Cross(ray.direction, next.origin - ray.origin + next.direction));
    volume.planes[side] = {inwards.x, inwards.y, inwards.z, -Dot(inwards, ray.origin)};
  }
  return volume;
}

}  // namespace

void C3DSelector::OnLButtonDown(const SceneWindow& window, MouseFlags flags, QPoint point) {
  CMouseHandler::OnLButtonDown(window, flags, point);
  EndRubberBand();  // in case its release never came
  count_at_press_ = GetSelectList().GetCount();
  // With 2 selected, a plain press on nothing leaves 0, which is no more than 2, so a drag may
  // follow. With none selected, a press on an item gives 1 and rules it out.
  may_drag_ = Select(window, flags, point) <= count_at_press_;
}

void C3DSelector::OnMouseMove(const SceneWindow& window, MouseFlags flags, QPoint point) {
  CMouseHandler::OnMouseMove(window, flags, point);
  if (!flags.left || !may_drag_) return;
  const int moved = (point - left_press_).manhattanLength();
  if (!rubber_band_ && moved >= QApplication::startDragDistance()) {
    rubber_band_ = true;
    ShowRenderObjectType(RenderType::kSelector, true, window.GetWindowIndex(), &window);
  }
  if (rubber_band_) Select(window, flags, point);
}

void C3DSelector::OnLButtonUp(const SceneWindow&, MouseFlags, QPoint point) {
  // This comes before EndRubberBand(), which clears may_drag_.
  if (may_drag_ && GetSelectList().GetCount() == 0 && !IsWithinPixels(point, left_press_, 20)) {
    GetMarkerList().ClearListItemStates();
  }
  EndRubberBand();
}

void C3DSelector::SetActive(bool on) {
  CMouseHandler::SetActive(on);
  EndRubberBand();
}

void C3DSelector::EndRubberBand() {
  may_drag_ = false;
  if (std::exchange(rubber_band_, false)) ShowRenderObjectType(RenderType::kSelector, false);
}

void C3DSelector::NotifySelectionChanged() {
  for (const auto& bone : GetSelectList().GetBones()) bone->GetOwner()->BumpReaders();
}

int C3DSelector::Select(const SceneWindow& window, MouseFlags flags, QPoint point) {
  CSelectList& selection = GetSelectList();
  SelectionBlinkColour = kSelectionColour;
  if (!flags.shift && !flags.control) selection.RemoveAll();
  if (rubber_band_) {
    // With Shift or Ctrl, if 2 were selected before the press and the last pass added 3, the 3
    // from index 2 on go, so that items the band has left don't stay selected.
    selection.RemoveAt(count_at_press_, selection.GetCount() - count_at_press_);
    SelectInRubberBand(window);
  } else {
    SelectAtPoint(window, point);
  }
  const int count = selection.GetCount();
  GetToolPane().SetBlinking(count > 0);
  SceneDirty = true;
  return count;
}

void C3DSelector::SelectAtPoint(const SceneWindow& window, QPoint point) {
  const C3DView::Ray ray = window.GetCurrentView()->Unproject(point);
  for (int i = 0; CRenderObject* const object = GetDrawListItem(window.GetWindowIndex(), i); ++i) {
    std::unique_ptr<CSelectObject> entry = object->PickOnRay(ray.origin, ray.direction);
    if (entry == nullptr) entry = object->PickAtPoint(point, window);
    // The first accepted item in draw order wins, whatever its depth. A rejected or already
    // selected one lets the search go on to the objects after it.
    if (AddIfWanted(std::move(entry))) return;
  }
}

void C3DSelector::SelectInRubberBand(const SceneWindow& window) {
  const QRectF rectangle = QRectF(QPointF(left_press_), QPointF(current_)).normalized();
  // A drag straight along one axis has no area and selects nothing.
  if (rectangle.isEmpty()) return;
  const PickVolume volume = VolumeBehind(rectangle, *window.GetCurrentView());
  for (int i = 0; CRenderObject* const object = GetDrawListItem(window.GetWindowIndex(), i); ++i) {
    for (int cursor = 0; auto entry = object->PickInVolume(cursor, volume); ++cursor) {
      AddIfWanted(std::move(entry));
    }
  }
}

bool C3DSelector::AddIfWanted(std::unique_ptr<CSelectObject> entry) const {
  if (entry == nullptr) return false;
  const SceneItemType type = entry->GetType();
  // For a type of value 3, a filter of 3 takes it, while 5 and -3 reject it; -5 lets it pass.
  if (type_filter_ > 0 ? type_filter_ != Only(type) : type_filter_ == AllBut(type)) return false;
  const std::shared_ptr<CData> object = entry->GetObject();
  if (object == nullptr || GetSelectList().Find(*object) >= 0) return false;
  GetSelectList().Add(std::move(entry));
  return true;
}
