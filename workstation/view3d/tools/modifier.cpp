/*
 * Turns mouse input into a drag constrained to one axis or plane of a gizmo, which derived tools
 * apply to the selected item. Hovering picks the handle, a press records the start in
 * AttachGizmo(), each move projects the mouse ray onto the constraint and calls OnDrag(), and the
 * release puts the gizmo back on the item. All these tools share one manipulated item and one
 * coordinate space, so both survive a change of tool. The gizmo matrix holds still during a drag,
 * because the start and current points are only comparable within one fixed constraint.
 */
#include "workstation/view3d/tools/modifier.h"

#include <cmath>
#include <utility>

#include "workstation/tracking/model/geometry.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/objects/scene_mesh.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/views/view.h"

namespace {

// Shared by every modifier and weak, so it never keeps an item alive. Read it through
// ManipulatedItem(), which also checks that the item is still present.
std::weak_ptr<CSelectObject> manipulated_entry;

// The sine of the angle below which a ray counts as parallel. Rounding alone makes that much, and
// would throw the item kilometres away.
constexpr float kParallelSine = 1e-4f;

// Measured markers and cameras stay where they are, and worn markers do while their model's origin
// or mesh is edited.
bool IsManipulable(const CSelectObject& item) {
  const SceneItemType type = item.GetType();
  const std::shared_ptr<CBone2> bone = item.GetBone();
  // Without a bone only custom views and lines qualify. With one, everything does except a bone
  // marker during the two edit modes.
  if (bone == nullptr) return type == SceneItemType::kCustomView || type == SceneItemType::k3DLine;
  const bool edits_others = bone->modes.origin_edit || bone->modes.polygon_edit;
  return type != SceneItemType::kBoneMarker || !edits_others;
}

// The first selected thing that the tools can change; null without any.
CSelectList::Entry FindManipulable() {
  for (CSelectList::Entry& entry : GetSelectList().GetAll()) {
    if (IsManipulable(*entry)) return std::move(entry);
  }
  return nullptr;
}

}  // namespace

std::shared_ptr<CSelectObject> ManipulatedItem() {
  const std::shared_ptr<CSelectObject> item = manipulated_entry.lock();
  // Another owner can keep the object alive after it has left the selection, so a successful lock
  // alone isn't enough.
  return item != nullptr && item->IsPresent() ? item : nullptr;
}

C3DModifier::C3DModifier(ToolKind kind, std::optional<Gizmo> gizmo, int type_filter)
    : C3DSelector(kind), gizmo_(gizmo) {
  SetTypeFilter(type_filter);
}

CMatrix4 C3DModifier::ComputeGizmoFrame(const CSelectObject& item) {
  // The local frame carries the item's rotation. The world frames below are pure translations, so
  // their axes stay parallel to the world's.
  if (CoordinateSpace == GizmoSpace::kLocal) return item.GetFrame();
  const std::shared_ptr<CBone2> bone = item.GetBone();
  if (bone == nullptr) return CMatrix4::Translation(item.GetFrame().GetTranslation());
  // Held until the return, so that the owner can't change the bone while its position is read.
  const auto model_lock = bone->LockOwner();
  return CMatrix4::Translation(bone->GetWorldPosition());
}

// --- The gizmo ---

bool C3DModifier::IsActive() const { return active_ && ManipulatedItem() != nullptr; }

void C3DModifier::SetActive(bool on) {
  C3DSelector::SetActive(on);
  handle_ = GizmoHandle::kNone;
  if (!on) return;
  LoadGizmoMesh();
  // An item taken over from the previous tool is kept while it is present. This comes before
  // PlaceGizmo() and ShowGizmo(), since IsActive() is false without an item.
  if (ManipulatedItem() == nullptr) manipulated_entry = FindManipulable();
  PlaceGizmo();
  ShowGizmo(IsActive());
}

bool C3DModifier::LoadGizmoMesh() {
  if (gizmo_) mesh_ = GetBuiltInMesh(gizmo_->mesh_id);
  // A tool without a gizmo has nothing to load and counts as a success.
  return !gizmo_ || mesh_ != nullptr;
}

void C3DModifier::SetCoordinateSpace(GizmoSpace space) {
  CoordinateSpace = space;
  PlaceGizmo();
}

std::optional<RenderType> C3DModifier::GetGizmoType() const {
  return gizmo_ ? std::optional(gizmo_->type) : std::nullopt;
}

void C3DModifier::PlaceGizmo() {
  if (IsActive()) gizmo_matrix_ = ComputeGizmoFrame(*ManipulatedItem());
}

void C3DModifier::FollowItem() {
  if (!dragging_) PlaceGizmo();
}

void C3DModifier::ShowGizmo(bool show) const {
  if (gizmo_) ShowRenderObjectType(gizmo_->type, show);
}

void C3DModifier::AttachGizmo(const std::shared_ptr<CSelectObject>& item, const C3DView& view,
                              QPoint point) {
  manipulated_entry = item;
  // The order matters from here on: the hit test needs the matrix, the plane normal needs the
  // handle, and the projection needs all three.
  gizmo_matrix_ = ComputeGizmoFrame(*item);
  handle_ = HitTestHandle(view, point);
  // A plane's normal is the gizmo axis missing from its name, turned into world space.
  if (handle_ == GizmoHandle::kYZ) plane_normal_ = TransformNormal({1, 0, 0}, gizmo_matrix_);
  if (handle_ == GizmoHandle::kZX) plane_normal_ = TransformNormal({0, 1, 0}, gizmo_matrix_);
  if (handle_ == GizmoHandle::kXY) plane_normal_ = TransformNormal({0, 0, 1}, gizmo_matrix_);
  if (handle_ == GizmoHandle::kAll) plane_normal_ = Normalized(view.GetEye());
  const std::optional<CVector3> start = ProjectToConstraint(view, point);
  // When the press gives no point, the start falls back to the gizmo's origin and this flag stops
  // later moves from projecting. Otherwise the item would jump by the gap between the origin and
  // the first point that could be projected.
  has_start_point_ = start.has_value();
  start_point_ = current_point_ = start.value_or(gizmo_matrix_.GetTranslation());
  // Kept from the press, so a derived tool can work out each step from the start of the drag
  // instead of adding up small steps and their rounding.
  item_start_position_ = item->GetItemPosition();
  item_start_orientation_ = item->GetItemOrientation();
  ShowGizmo(true);
}

// --- The mouse ---

void C3DModifier::OnLButtonDown(const SceneWindow& window, MouseFlags flags, QPoint point) {
  if (flags.control) return C3DSelector::OnLButtonDown(window, flags, point);
  // A press on a handle goes past the selector to its base class, so that grabbing a handle in
  // front of another item doesn't select that item.
  if (handle_ != GizmoHandle::kNone && ManipulatedItem() != nullptr) {
    CMouseHandler::OnLButtonDown(window, flags, point);
  } else {
    C3DSelector::OnLButtonDown(window, flags, point);
  }
  // Runs after a handle press too, which takes the frame and the start point afresh for each drag.
  if (const CSelectList::Entry first = FindManipulable()) {
    AttachGizmo(first, *window.GetCurrentView(), point);
    dragging_ = true;
    has_dragged_ = false;
    NotifySelectionChanged();
  } else {
    handle_ = GizmoHandle::kNone;
    ShowGizmo(false);
  }
}

void C3DModifier::OnMouseMove(const SceneWindow& window, MouseFlags flags, QPoint point) {
  if (ManipulatedItem() == nullptr) return C3DSelector::OnMouseMove(window, flags, point);
  if (!active_ || flags.right || flags.middle) return;
  const C3DView& view = *window.GetCurrentView();
  if (!flags.left) {
    // OnLButtonDown() relies on this hover result to tell a press on a handle from a press that
    // selects.
    handle_ = HitTestHandle(view, point);
    return;
  }
  if (handle_ == GizmoHandle::kNone || !dragging_) return;
  shift_held_ = flags.shift;
  const auto on_constraint = has_start_point_ ? ProjectToConstraint(view, point) : std::nullopt;
  // Where the view looks along the constraint there is no point, and the step counts as no
  // displacement from the start.
  current_point_ = on_constraint.value_or(start_point_);
  // Runs once per press, on the first move, so a plain click keeps nothing for undo.
  if (!std::exchange(has_dragged_, true)) OnDragBegins();
  OnDrag(view, point);
  NotifySelectionChanged();
}

void C3DModifier::OnLButtonUp(const SceneWindow& window, MouseFlags flags, QPoint point) {
  C3DSelector::OnLButtonUp(window, flags, point);
  // From here FollowItem() may place the gizmo again.
  dragging_ = false;
  if (ManipulatedItem() == nullptr) {
    const CSelectList::Entry first = FindManipulable();
    if (first == nullptr) return;
    AttachGizmo(first, *window.GetCurrentView(), point);
  }
  // Catches up with the item, which the gizmo didn't follow during the drag.
  PlaceGizmo();
  NotifySelectionChanged();
}

// --- Geometry ---

GizmoHandle C3DModifier::FindNearestHandle(const C3DView& view, QPoint point,
                                           std::initializer_list<HandlePart> parts) const {
  if (mesh_ == nullptr) return GizmoHandle::kNone;
  const C3DView::Ray ray = view.Unproject(point);
  const CMatrix4 gizmo_from_world = gizmo_matrix_.Inverse();
  // The mesh is tested at its own size, so the ray shrinks instead of the mesh growing: at a scale
  // of 2, an origin 10 away becomes 5. The direction needs no division, and all distances share
  // the same factor, so their order holds.
  const CVector3 origin = TransformPoint(ray.origin, gizmo_from_world) / GizmoScale;
  const CVector3 direction = TransformNormal(ray.direction, gizmo_from_world);
  GizmoHandle nearest = GizmoHandle::kNone;
  float least = INFINITY;
  for (const HandlePart& part : parts) {
    std::optional<float> distance = mesh_->Hit(part.subset, origin, direction);
    if (!distance) distance = mesh_->Hit(part.second_subset, origin, direction);
    // An equal distance passes this test on purpose and then clears the handle. Distances 3 and 3
    // give none, but a later part at 2 still wins.
    if (!distance || *distance > least) continue;
    nearest = *distance < least ? part.handle : GizmoHandle::kNone;
    least = *distance;
  }
  return nearest;
}

GizmoHandle C3DModifier::FindAxisOrPlane(const C3DView& view, QPoint point) const {
  using enum GizmoHandle;
  const GizmoHandle axis = FindNearestHandle(view, point, {{kX, 0, 1}, {kY, 2, 3}, {kZ, 4, 5}});
  // Planes are tried only when every axis is missed, so an axis wins even behind a plane.
  return axis != kNone ? axis : FindNearestHandle(view, point, {{kXY, 6}, {kYZ, 7}, {kZX, 8}});
}

std::optional<CVector3> C3DModifier::ProjectToConstraint(const C3DView& view, QPoint point) const {
  switch (handle_) {
    case GizmoHandle::kNone:
      return {};
    case GizmoHandle::kX:
      return ClosestPointOnAxis(view, point, TransformNormal({1, 0, 0}, gizmo_matrix_));
    case GizmoHandle::kY:
      return ClosestPointOnAxis(view, point, TransformNormal({0, 1, 0}, gizmo_matrix_));
    case GizmoHandle::kZ:
      return ClosestPointOnAxis(view, point, TransformNormal({0, 0, 1}, gizmo_matrix_));
    default:
      return IntersectConstraintPlane(view, point);
  }
}

std::optional<CVector3> C3DModifier::IntersectConstraintPlane(const C3DView& view,
                                                              QPoint point) const {
  const C3DView::Ray ray = view.Unproject(point);
  const float approach = Dot(plane_normal_, ray.direction);
  // Written as a negation so that NaN is turned away as well.
  if (!(std::abs(approach) > kParallelSine)) return {};
  const float height = Dot(plane_normal_, gizmo_matrix_.GetTranslation() - ray.origin);
  // The quotient is the distance along the ray. With a plane at z = 0, a ray from z = 10 and a
  // direction whose z is -0.5, it is -10 / -0.5 = 20, which lands on z = 0.
  return ray.origin + ray.direction * (height / approach);
}

std::optional<CVector3> C3DModifier::ClosestPointOnAxis(const C3DView& view, QPoint point,
                                                        const CVector3& axis) const {
  const C3DView::Ray ray = view.Unproject(point);
  CVector3 closest;
  // For unit vectors the length of the cross product is the sine of their angle. It is tested
  // first, so near-parallel lines never reach the solver.
  const bool found =
      Cross(axis, ray.direction).Length() > kParallelSine &&
      ClosestPointOnLine(closest, gizmo_matrix_.GetTranslation(), axis, ray.origin, ray.direction);
  return found ? std::optional(closest) : std::nullopt;
}

float C3DModifier::DistanceToLine(const CVector3& on_line, const CVector3& direction,
                                  const CVector3& point) {
  const CVector3 along = Normalized(direction);
  // Measures to the foot of the perpendicular. For the x axis through the origin and the point (3,
  // 4, 0), the foot is (3, 0, 0) and the result 4.
  return Distance(point, on_line + along * Dot(along, point - on_line));
}
