/*
 * Turns Ctrl-clicks in several windows into one point in space and moves a bone's joint there. A
 * release with Ctrl stores the window's ray in rays_, Triangulate() averages the places where the
 * rays come nearest each other, and PlaceJoint() moves the first selected bone. Without Ctrl the
 * mouse selects as in C3DSelector, and the release drops the rays collected so far.
 */
#include "workstation/view3d/tools/ray_selector.h"

#include "workstation/tracking/model/bone.h"
#include "workstation/tracking/model/geometry.h"
#include "workstation/view3d/objects/render_object.h"
#include "workstation/view3d/selection/select_list.h"

namespace {

constexpr int kRayClickPixels = 4;

// A limb with no other child turns and stretches to reach the point.
void PlaceJoint(CBone2& bone, const CVector3& point) {
  const auto model_lock = bone.LockOwner();
  CBone2* const parent = bone.GetParent();
  if (parent == nullptr) {
    bone.SetPosePosition(point);
  } else if (parent->GetChildren().size() == 1) {
    // The joint is the far end of the parent, so the parent is turned and then made as long as the
    // way from its own joint to the point.
    parent->PointAt(point);
    parent->SetLength(Distance(parent->GetWorldPosition(), point));
  } else {
    // The point is in world space, while the pose position is relative to the parent.
    bone.SetPosePosition(TransformPoint(point, parent->GetWorldMatrix().Inverse()));
    bone.StoreRestPose();
  }
}

}  // namespace

void CRaySelector::OnLButtonDown(const SceneWindow& window, MouseFlags flags, QPoint point) {
  // Passing over C3DSelector keeps the selection, which holds the bone to be placed.
  if (flags.control) return CMouseHandler::OnLButtonDown(window, flags, point);
  C3DSelector::OnLButtonDown(window, flags, point);
}

void CRaySelector::OnLButtonUp(const SceneWindow& window, MouseFlags flags, QPoint point) {
  C3DSelector::OnLButtonUp(window, flags, point);
  if (!flags.control) return ClearRays();
  const std::vector<std::shared_ptr<CBone2>> bones = GetSelectList().GetBones();
  if (bones.empty() || !IsWithinPixels(point, left_press_, kRayClickPixels)) return;
  rays_[window.GetWindowIndex()] = window.GetCurrentView()->Unproject(point);
  const std::optional<CVector3> place = Triangulate();
  if (!place || !IsFinite(*place)) return;
  PlaceJoint(*bones.front(), *place);
  NoteManipulation(bones.front().get());
}

void CRaySelector::OnRButtonUp(const SceneWindow& window, MouseFlags, QPoint point) {
  if (IsWithinPixels(point, right_press_, kRayClickPixels)) rays_.erase(window.GetWindowIndex());
}

std::optional<C3DView::Ray> CRaySelector::GetRay(int window) const {
  const auto found = rays_.find(window);
  return found != rays_.end() ? std::optional(found->second) : std::nullopt;
}

// Each pair is met twice, and gives the point on either ray.
std::optional<CVector3> CRaySelector::Triangulate() const {
  CVector3 sum;
  int count = 0;
  for (const auto& [window, ray] : rays_) {
    for (const auto& [other_window, other] : rays_) {
      CVector3 closest;
      if (window != other_window &&
          ClosestPointOnLine(closest, ray.origin, ray.direction, other.origin, other.direction)) {
        sum += closest;
        ++count;
      }
    }
  }
  // With nearest points at heights 0 and 2 on two rays, the sum 2 over a count of 2 gives the
  // middle, 1.
  return count > 0 ? std::optional(sum / count) : std::nullopt;
}
