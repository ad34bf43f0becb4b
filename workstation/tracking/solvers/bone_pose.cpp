/*
 * Solves a bone's pose from the measurements assigned to its markers: three or more pairs place
 * and turn it, while one or two only turn it about where it stands.
 */
#include "workstation/tracking/model/bone.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/solvers/rigid_fit.h"

bool CBone2::SolvePose() {
  const auto guard = LockOwner();
  PointPairs pairs;
  for (const auto& marker : markers_) {
    if (const C3DMarker* measured = marker->GetAssignedMarker()) {
      pairs.push_back({marker->GetLocalPosition(), measured->position});
    }
  }
  if (pairs.empty()) return false;

  const bool is_free = pairs.size() >= 3;
  const RigidPose fit =
      is_free ? FitRigid(pairs) : FitRotation(pairs, {GetWorldRotation(), GetWorldPosition()});
  RigidPose parent;
  // A root keeps the default pose here, so its own pose is relative to the world.
  if (parent_ != nullptr) parent = {parent_->GetWorldRotation(), parent_->GetWorldPosition()};
  const CQuaternion rotation = QuaternionProduct(fit.rotation, parent.rotation.Conjugate());
  // Checked before the writes below, so a refusal keeps the last pose, error and count.
  if (!AcceptsRotation(rotation)) return false;

  pose.SetRotation(rotation);
  if (is_free) pose.SetPosition(parent.ToLocal(fit.position));
  rigid_body_error = GetRmsError(pairs, fit);
  solved_count = static_cast<int32_t>(pairs.size());
  Refresh();
  return true;
}
