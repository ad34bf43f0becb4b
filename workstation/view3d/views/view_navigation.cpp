/*
 * Turns mouse drags and wheel notches into changes of the stance. NavBegin keeps the stance and
 * the point where a drag starts, NavDrag applies each move according to the mode, and NavEnd
 * forgets the drag. Rotating and rolling are computed from the start of the drag, the other modes
 * from the previous point.
 */
#include <algorithm>
#include <cmath>

#include "workstation/base/app_mode.h"
#include "workstation/view3d/views/view.h"

namespace {

constexpr float kRadiansPerPixel = 0.005f;

}  // namespace

void C3DView::NavBegin(ViewDrag mode, QPointF point) {
  if (mode != ViewDrag::kNone) drag_ = {mode, point, point, stance_};
}

void C3DView::NavDrag(QPointF point) {
  if (!drag_ || GetId() == kTop || GetId() == kBottom) return;
  const QPointF last = std::exchange(drag_->last, point);
  const float down = point.y() - last.y();
  switch (drag_->mode) {
    case ViewDrag::kNone:
      break;
    case ViewDrag::kRotate:
      // Takes the whole way since the start, so that a drag past the steepest angle comes back
      // without having added up errors.
      Orbit(point - drag_->start);
      break;
    case ViewDrag::kPan: {
      // Both points go through the same matrices, and eye and target shift together, so what lies
      // on the plane stays under the mouse.
      const CVector3 shift = OnPanPlane(last) - OnPanPlane(point);
      stance_.eye += shift;
      stance_.target += shift;
      break;
    }
    case ViewDrag::kZoom: {
      const float step =
          Distance(OnPanPlane({width_ / 2.0, last.y()}), OnPanPlane({width_ / 2.0, point.y()}));
      // Dragging down goes nearer. The factor can turn negative, 1 - 5000 * 0.002 = -9, and
      // Approach clamps the height that results.
      Approach(std::copysign(step, down), 1 - down * 0.002f);
      break;
    }
    case ViewDrag::kFieldOfView: {
      constexpr float kStep = 0.01f;
      constexpr float kWidest = 3.13f;  // half a turn has no projection
      // copysign would make a full step of a move that is only sideways.
      if (down == 0) break;
      stance_.field_of_view =
          std::clamp(stance_.field_of_view - std::copysign(kStep, down), kStep, kWidest);
      break;
    }
    case ViewDrag::kRoll: {
      const float angle = (point.x() - drag_->start.x()) * kRadiansPerPixel;
      stance_.up = Normalized(
          TransformNormal(drag_->at_start.up, CMatrix4::RotationAxis(GetDragAxis(), angle)));
      break;
    }
  }
  SetupProjection();
}

void C3DView::NavEnd() {
  // Goes first, so that the matrices are built with IsNavigating already false.
  drag_.reset();
  SetupProjection();
}

void C3DView::NavWheel(int delta) {
  constexpr int kNotch = 120;
  // Truncates towards zero: 60 gives no notch, -180 gives one backwards.
  const int notches = delta / kNotch;
  if (notches == 0) return;
  const float length = CurrentCaptureSpace == CaptureSpace::kFacial ? 0.05f : 0.2f;
  // Within two steps of the target the wheel goes no nearer, and the orthographic height stays
  // too.
  if (notches > 0 && 2 * length >= Distance(stance_.eye, stance_.target)) return;
  Approach(notches > 0 ? length : -length, 1 - notches * 0.05f);
  SetupProjection();
}

void C3DView::AutoRotateStep(bool clockwise) {
  // A drag of one pixel, 0.005 radians. It replaces a drag that is under way, and ends it.
  NavBegin(ViewDrag::kRotate, {});
  NavDrag({clockwise ? -1.0 : 1.0, 0});
  NavEnd();
}

CVector3 C3DView::GetDragAxis() const {
  return Normalized(drag_->at_start.target - drag_->at_start.eye);
}

CVector3 C3DView::OnPanPlane(QPointF point) const {
  const CVector3 ahead = GetDragAxis();
  const Ray ray = Unproject(point);
  return IntersectLinePlane({ahead.x, ahead.y, ahead.z, -Dot(ahead, drag_->at_start.target)},
                            ray.origin, ray.origin + ray.direction);
}

void C3DView::Orbit(QPointF moved) {
  constexpr float kSteepest = 1.4707963f;  // short of straight up, where "up" has no meaning
  const Stance& start = drag_->at_start;
  const CVector3 away = start.eye - start.target;
  // From the front the azimuth is pi, and 314 pixels to the right add 1.57, which puts the eye at
  // -x.
  const float azimuth = std::atan2(away.x, away.z) + moved.x() * kRadiansPerPixel;
  const float elevation = std::clamp<float>(
      std::atan2(away.y, std::hypot(away.x, away.z)) + moved.y() * kRadiansPerPixel, -kSteepest,
      kSteepest);
  const CVector3 direction{std::cos(elevation) * std::sin(azimuth), std::sin(elevation),
                           std::cos(elevation) * std::cos(azimuth)};
  stance_.eye = start.target + direction * away.Length();
  stance_.target = start.target;
  stance_.up = start.up;
}

void C3DView::Approach(float step, float height_factor) {
  constexpr float kNearest = 0.02f;  // metres, both within the projections' depth
  constexpr float kFarthest = 90;
  const CVector3 away = stance_.eye - stance_.target;
  stance_.eye =
      stance_.target + Normalized(away) * std::clamp(away.Length() - step, kNearest, kFarthest);
  stance_.orthographic_height =
      std::clamp(stance_.orthographic_height * height_factor, kNearest, kFarthest);
}
