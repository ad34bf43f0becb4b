/*
 * Turns mouse drags on a gizmo into moves, turns and scalings of the manipulated item. The base
 * class finds the handle and keeps the start and current point of the drag. Each tool here
 * computes the new value from the state at the press, not from the last step, and passes it
 * through an Apply method that ignores a missing item or numbers that aren't finite. The move form
 * uses the same Apply method for typed values.
 */
#include "workstation/view3d/tools/manipulators.h"

#include <algorithm>
#include <cmath>

#include "workstation/tracking/model/geometry.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/form_rows.h"
#include "workstation/view3d/views/view.h"

// --- Moving ---

void CMoveModifierDlg::Build(FormRows& rows) {
  const auto apply = [this] {
    // The old place has to be kept before the new one is applied. A typed value doesn't pass
    // through a drag, so it is done here.
    if (const std::shared_ptr<CSelectObject> item = ManipulatedItem()) item->KeepForUndo();
    owner_.ApplyVector(position_);
  };
  const DecimalRange metres{-1000, 1000, "m", 5};
  rows.Decimal(kXField, "X:", metres, &position_.x, apply);
  rows.Decimal(kYField, "Y:", metres, &position_.y, apply);
  rows.Decimal(kZField, "Z:", metres, &position_.z, apply);
}

void CMoveModifierDlg::SetValues(const CVector3& position) {
  // Turns leftovers such as -0.000004 into a plain 0.
  const auto tidy = [](float value) { return std::abs(value) < 0.00001f ? 0 : value; };
  position_ = {tidy(position.x), tidy(position.y), tidy(position.z)};
  // The numbers are kept even while the form is closed, and the rows are filled only when they
  // exist.
  if (HasWindow()) Load();
}

C3DMoveModifier::C3DMoveModifier()
    : C3DModifier(ToolKind::kMove, Gizmo{RenderType::kMover, 421},
                  AllBut(SceneItemType::k3DMarker)) {}

GizmoHandle C3DMoveModifier::HitTestHandle(const C3DView& view, QPoint point) const {
  return FindAxisOrPlane(view, point);
}

void C3DMoveModifier::OnLButtonDown(const SceneWindow& window, MouseFlags flags, QPoint point) {
  C3DModifier::OnLButtonDown(window, flags, point);
  form_.SetValues(item_start_position_);
}

void C3DMoveModifier::OnDrag(const C3DView&, QPoint) {
  // Always counted from the start, so rounding can't add up: an arrow dragged from 0.37 to 0.57
  // moves the item by 0.2, however many steps it took.
  const CVector3 position = item_start_position_ + (current_point_ - start_point_);
  ApplyVector(position);
  form_.SetValues(position);
}

void C3DMoveModifier::ApplyVector(const CVector3& position) {
  const std::shared_ptr<CSelectObject> item = ManipulatedItem();
  if (item != nullptr && IsFinite(position)) item->Move(position);
}

// --- Rotating ---

C3DRotateModifier::C3DRotateModifier()
    : C3DModifier(ToolKind::kRotate, Gizmo{RenderType::kRotator, 419},
                  AllBut(SceneItemType::k3DMarker)) {}

GizmoHandle C3DRotateModifier::HitTestHandle(const C3DView& view, QPoint point) const {
  using enum GizmoHandle;
  // A ring is named by the plane it lies in and turns about the axis that is missing from the
  // name: kYZ about x, kZX about y, kXY about z.
  return FindNearestHandle(view, point, {{kYZ, 0, 1}, {kZX, 2, 3}, {kXY, 4, 5}});
}

float C3DRotateModifier::GetDraggedAngle(const C3DView& view, QPoint point) const {
  const CVector3 centre = gizmo_matrix_.GetTranslation();
  // The angle between the ring's axis and the line of sight: near 0 or 180 degrees the ring is
  // seen as a circle, near 90 as a line.
  const float cosine = Dot(plane_normal_, view.Unproject(point).direction);
  const float degrees = std::acos(std::clamp(cosine, -1.0f, 1.0f)) * kDegreesInRadian;
  if (degrees > 80 && degrees < 100) {
    // The ring is seen as a line, and the mouse runs along that.
    constexpr float kRadiansInPixel = 0.01f;
    const std::optional<QPointF> foot = view.Project(centre);
    const std::optional<QPointF> tip = view.Project(centre + plane_normal_);
    // Not a number ends in ApplyOrientation, which drops it, so the item stays.
    if (!foot || !tip) return NAN;
    const QPointF axis = *tip - *foot;
    // At right angles to the axis on the screen, with length 1. For an axis pointing up it is (-1,
    // 0), so 30 pixels to the right give -0.3 radians.
    const QPointF across = QPointF(axis.y(), -axis.x()) / std::hypot(axis.x(), axis.y());
    return kRadiansInPixel * QPointF::dotProduct(across, point - left_press_);
  }
  const CVector3 from = start_point_ - centre;
  const CVector3 to = current_point_ - centre;
  // Both terms carry the same factor of the two lengths, so the vectors needn't be normalised. The
  // sign comes from the normal, and half a turn either way can be told, which an arc cosine
  // couldn't do.
  return std::atan2(Dot(plane_normal_, Cross(from, to)), Dot(from, to));
}

void C3DRotateModifier::OnDrag(const C3DView& view, QPoint point) {
  const auto share = [this](GizmoHandle ring) { return handle_ == ring ? 1.0f : 0.0f; };
  const CVector3 axis{share(GizmoHandle::kYZ), share(GizmoHandle::kZX), share(GizmoHandle::kXY)};
  CQuaternion turn = QuaternionFromAxis(axis, GetDraggedAngle(view, point));
  if (CoordinateSpace == GizmoSpace::kLocal) {
    // The first factor acts first, so the turn is made about the item's own axes before its
    // orientation.
    return ApplyOrientation(QuaternionProduct(turn, item_start_orientation_));
  }
  const CQuaternion parent = ManipulatedItem()->GetParentRotation();
  // Orientations are kept relative to the parent. Wrapping the turn in the parent's rotation and
  // its inverse makes it one about the world's axis, and it then follows the start orientation.
  turn = QuaternionProduct(QuaternionProduct(parent, turn), parent.Conjugate());
  ApplyOrientation(QuaternionProduct(item_start_orientation_, turn));
}

void C3DRotateModifier::ApplyOrientation(const CQuaternion& rotation) {
  const std::shared_ptr<CSelectObject> item = ManipulatedItem();
  // One bad component spoils the sum, so a single test covers the four.
  if (item == nullptr || !std::isfinite(rotation.x + rotation.y + rotation.z + rotation.w)) return;
  item->Turn({.from = item_start_orientation_, .to = rotation, .mirrored = shift_held_});
}

void C3DRotateModifier::OnDragBegins() {
  C3DModifier::OnDragBegins();
  // Markers are turned from where they stood at the start, like the item itself, so their offsets
  // are taken once per drag.
  ManipulatedItem()->CaptureMarkerOffsets();
}

// --- Scaling ---

C3DScaleModifier::C3DScaleModifier()
    : C3DModifier(ToolKind::kScale, Gizmo{RenderType::kScaler, 422}, 0) {}

GizmoHandle C3DScaleModifier::HitTestHandle(const C3DView& view, QPoint point) const {
  const GizmoHandle handle = FindAxisOrPlane(view, point);
  // Relies on the order of the enum, where the planes come after the single axes. Grabbing a plane
  // scales evenly.
  return handle >= GizmoHandle::kXY ? GizmoHandle::kAll : handle;
}

void C3DScaleModifier::OnLButtonDown(const SceneWindow& window, MouseFlags flags, QPoint point) {
  C3DModifier::OnLButtonDown(window, flags, point);
  const std::shared_ptr<CSelectObject> item = ManipulatedItem();
  if (item != nullptr) start_scale_ = item->GetScale();
}

void C3DScaleModifier::OnDrag(const C3DView& view, QPoint) {
  // Half a metre of drag adds the full starting size. 0.1 m gives 0.2, which makes a scale of 1
  // into 1.2.
  CVector3 growth = 2 * (current_point_ - start_point_);
  if (const std::shared_ptr<CBone2> bone = ManipulatedItem()->GetBone()) {
    const auto model_lock = bone->LockOwner();
    // The drag is known in the world, but the scale belongs to the bone's axes.
    growth = TransformNormal(growth, bone->GetWorldMatrix().Inverse());
  }
  if (handle_ == GizmoHandle::kAll) {
    const std::optional<QPointF> from = view.Project(start_point_);
    const std::optional<QPointF> to = view.Project(current_point_);
    if (!from || !to) return;
    // Pixels count downwards, so this is positive for a drag up. An even scaling takes its amount
    // from the length and its sign from here, and a level drag changes nothing.
    const int rise = qRound(from->y() - to->y());
    growth = CVector3{1, 1, 1} * (growth.Length() * ((rise > 0) - (rise < 0)));
  }
  const CVector3& start = start_scale_;
  // Growth is in proportion to the start, so 0.002 becomes 0.0024 just as 1 becomes 1.2. The
  // absolute value keeps the direction for a negative scale: -1 goes to -0.8.
  ApplyVector(start + CVector3{std::abs(start.x) * growth.x, std::abs(start.y) * growth.y,
                               std::abs(start.z) * growth.z});
}

void C3DScaleModifier::ApplyVector(const CVector3& scale) {
  const std::shared_ptr<CSelectObject> item = ManipulatedItem();
  if (item != nullptr && IsFinite(scale)) item->Scale(scale);
}
