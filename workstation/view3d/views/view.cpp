/*
 * Keeps a camera as a stance (eye, target, up, field of view, orthographic height) and turns it
 * into a view and a projection matrix. Methods that move the camera change the stance and then
 * call SetupProjection, which rebuilds both matrices. Project, Unproject and Frame read those
 * matrices, so a stance changed without that call leaves them stale. A followed bone moves the
 * stance only when FollowBone is called, and the eye path only when AnimateEye is.
 */
#include "workstation/view3d/views/view.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "workstation/base/app_mode.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

bool IsPresetId(int32_t id) { return id >= 0 && id < C3DView::kPresetCount; }

// An id outside the presets starts in the middle and looks 5 m along z. A preset stands 3 m away,
// or 1 m in the facial space: the front one at (0, 0.8, -3), and kUser in the same place.
C3DView::Stance FirstStanceOf(int32_t id) {
  constexpr CVector3 kMiddle{0, 0.8f, 0};
  if (!IsPresetId(id)) return {kMiddle, kMiddle + CVector3{0, 0, 5}};
  constexpr CVector3 kSides[] = {{0, 0, -1}, {-1, 0, 0}, {1, 0, 0}, {0, 1, 0},
                                 {0, 0, 1},  {0, -1, 0}, {0, 0, -1}};
  const float distance = CurrentCaptureSpace == CaptureSpace::kFacial ? 1 : 3;
  const CVector3& side = kSides[id];
  // Up must not be parallel to the line of sight, so the view from the top takes z for it and the
  // one from the bottom -z.
  return {kMiddle + side * distance, kMiddle,
          side.y == 0 ? CVector3{0, 1, 0} : CVector3{0, 0, side.y}};
}

}  // namespace

C3DView::C3DView(int32_t id)
    : CData(id),
      stance_(FirstStanceOf(id)),
      initial_(stance_),
      perspective_(id < 0 || id >= kUser),
      saved_(stance_) {
  constexpr const char* kNames[] = {"Front", "Left", "Right", "Top", "Back", "Bottom", "User"};
  if (IsPresetId(id)) name_ = kNames[id];
}

bool C3DView::ShowsVideo() const {
  const SceneItemType kind = GetTypeCode();
  return kind == SceneItemType::kGrayscaleView || kind == SceneItemType::kSceneCameraView;
}

bool C3DView::SetupProjection(int window_index, int width, int height) {
  window_index_ = window_index;
  width_ = width;
  height_ = height;
  return SetupProjection();
}

bool C3DView::SetupProjection() { return BuildMatrices(); }

bool C3DView::BuildMatrices() {
  const float height = stance_.orthographic_height;
  // The orthographic depth begins at -100, so those views also show what lies behind the eye.
  projection_ = perspective_ ? CMatrix4::Perspective(stance_.field_of_view, GetAspect(), 0.01f, 100)
                             : CMatrix4::Orthographic(height * GetAspect(), height, -100, 100);
  view_ = CMatrix4::LookAt(stance_.eye, stance_.target, stance_.up);
  return true;
}

float C3DView::GetAspect() const {
  return width_ > 0 && height_ > 0 ? static_cast<float>(width_) / height_ : 1;
}

void C3DView::SetPerspective(bool on) {
  if (GetId() == kUser) perspective_ = on;
  SetupProjection();
}

// The field of view and the orthographic height stay this view's own.
void C3DView::LookAs(const C3DView& other) {
  stance_.eye = other.stance_.eye;
  stance_.target = other.stance_.target;
  stance_.up = other.stance_.up;
  SetupProjection();
}

void C3DView::LookFrom(const CVector3& eye, const CVector3& target) {
  stance_.eye = eye;
  stance_.target = target;
  stance_.up = {0, 1, 0};
  SetupProjection();
}

void C3DView::ResetEye() {
  // initial_ is made anew as well, which drops what FrameSkeleton did to it.
  stance_ = initial_ = FirstStanceOf(GetId());
  SetupProjection();
}

void C3DView::RestoreState() {
  stance_ = saved_;
  SetupProjection();
}

void C3DView::FrameSkeleton(const CSkeleton2& skeleton) {
  const std::lock_guard guard(skeleton.GetLock());
  if (skeleton.GetBoneCount() == 0) return;
  const CVector3 root = skeleton.GetBone(0)->GetWorldPosition();
  initial_.eye += root - initial_.target;
  initial_.target = {0, root.y, 0};
  float reach = 0;
  for (int i = 0; i < skeleton.GetBoneCount(); ++i) {
    reach = std::max(reach, std::abs(skeleton.GetBone(i)->GetWorldPosition().y - root.y));
  }
  // At a distance d the window's upper edge is d * tan(fov / 2) above the middle. With the default
  // field of view the tangent is 0.364, so a reach of 1 m needs 1.2 / 0.364 = 3.3 m.
  const float needed = reach * 1.2f / std::tan(initial_.field_of_view / 2);
  const CVector3 away = initial_.eye - initial_.target;
  if (needed > away.Length()) initial_.eye = initial_.target + Normalized(away) * needed;
  stance_.eye = initial_.eye;
  stance_.target = initial_.target;
  SetupProjection();
}

void C3DView::Frame(std::span<const CVector3> points) {
  constexpr float kMargin = 1.5F;
  constexpr float kSideMargin = 2;      // tables stand there
  constexpr float kLeastReach = 0.04F;  // metres
  CVector3 least = points.front();
  CVector3 most = least;
  for (const CVector3& point : points) {
    least = {std::min(least.x, point.x), std::min(least.y, point.y), std::min(least.z, point.z)};
    most = {std::max(most.x, point.x), std::max(most.y, point.y), std::max(most.z, point.z)};
  }
  const CVector3 middle = (least + most) * 0.5F;
  // Begins at 0.06 m, so that points in one place still get a window 0.12 m high, and the eye some
  // distance.
  float reach = kMargin * kLeastReach;  // from the middle to the window's upper edge
  float depth = 0;
  for (const CVector3& point : points) {
    const CVector3 seen = TransformNormal(point - middle, view_);
    // Dividing by the aspect turns a width into the height that goes with it: in a window of 300
    // by 600, 1 m to the side asks for 2 * 1 / 0.5 = 4 m.
    reach =
        std::max({reach, kMargin * std::abs(seen.y), kSideMargin * std::abs(seen.x) / GetAspect()});
    depth = std::max(depth, std::abs(seen.z));
  }
  const CVector3 away = Normalized(stance_.eye - stance_.target);
  stance_.target = middle;
  // The depth is added because the nearest points look largest. The reach has to fit at their
  // distance, not at the middle's.
  stance_.eye = middle + away * (depth + reach / std::tan(stance_.field_of_view / 2));
  stance_.orthographic_height = 2 * reach;
  SetupProjection();
}

CMatrix4 C3DView::GetViewOrientation() const {
  CMatrix4 rotation = view_;
  rotation.SetTranslation({});
  return rotation.Transpose();
}

CMatrix4 C3DView::GetOverlayProjection() const {
  return CMatrix4::Orthographic(2 * GetAspect(), 2, -100, 100);
}

std::optional<QPointF> C3DView::Project(const CVector3& point) const {
  const CVector3 seen = TransformPoint(point, view_);
  const CVector3 clip = ProjectPoint(seen, projection_);
  // Dividing by a negative depth would mirror a point behind the eye into the window. The negated
  // range also refuses a depth that is not a number.
  if ((perspective_ && seen.z <= 0) || !(clip.z >= 0 && clip.z <= 1)) return {};
  return QPointF((1 + clip.x) * width_ / 2, (1 - clip.y) * height_ / 2);
}

C3DView::Ray C3DView::Unproject(QPointF point) const {
  const float x = 2 * point.x() / std::max(width_, 1) - 1;
  const float y = 1 - 2 * point.y() / std::max(height_, 1);
  const auto& p = projection_.m;
  const CMatrix4 world_from_view = view_.Inverse();
  if (!perspective_) {
    // These rays are parallel. Each starts where the projected depth is 0, at z = -100 with the
    // matrix from BuildMatrices.
    const CVector3 nearest{x / p[0][0], y / p[1][1], -p[3][2] / p[2][2]};
    return {TransformPoint(nearest, world_from_view),
            Normalized(TransformNormal({0, 0, 1}, world_from_view))};
  }
  // Undoes the projection at z = 1. The height comes first because a skewed projection mixes it
  // into the width.
  const float rise = (y - p[2][1]) / p[1][1];
  const float side = (x - p[2][0] - p[1][0] * rise) / p[0][0];
  return {stance_.eye, Normalized(TransformNormal({side, rise, 1}, world_from_view))};
}

bool C3DView::Follow(CBone2& bone) {
  followed_ = bone_.Link(bone);
  return true;
}

void C3DView::FollowBone() {
  const std::optional<FollowedBone::Place> place = bone_.TakeMove();
  if (!place) return;
  // Both stances move by the step from the old followed_, so that is replaced last. If the drag's
  // start stayed behind, the next turn would throw the view back to where the bone was.
  stance_ = CarryAlong(stance_, *place);
  if (drag_) drag_->at_start = CarryAlong(drag_->at_start, *place);
  followed_ = *place;
  SetupProjection();
}

C3DView::Stance C3DView::CarryAlong(const Stance& stance, const FollowedBone::Place& place) const {
  Stance carried = stance;
  carried.eye += place.centre - followed_.centre;
  carried.target = place.centre;
  return carried;
}

void C3DView::SetEyePath(std::vector<CVector3> points) {
  eye_path_ = std::move(points);
  animating_ = !eye_path_.empty();
  animation_start_.reset();
}

void C3DView::AnimateEye(float time) {
  if (!animating_ || eye_path_.empty()) return;
  constexpr float kSecondsEach = 2;
  float along = (time - animation_start_.value_or(time)) / kSecondsEach;
  // Starts over on the first call, at the path's end and when time runs back.
  if (!(along > 0 && along < eye_path_.size())) {
    animation_start_ = time;
    along = 0;
  }
  const auto index = static_cast<size_t>(along);
  // The modulo closes the path: with 2 points, 3.5 s give 1.75, three quarters of the way from the
  // last point to the first.
  stance_.eye = Lerp(eye_path_[index], eye_path_[(index + 1) % eye_path_.size()], along - index);
  SetupProjection();
}
