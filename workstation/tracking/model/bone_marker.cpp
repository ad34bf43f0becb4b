/*
 * Ties a marker's offset in its bone's frame to its place in the world, and hands measured
 * positions on to the bone's solver. World places are turned into offsets through the inverse of
 * the bone's matrix and end in SetLocalPosition, which also has the bone recompute its marker
 * distances. These methods call each other with the lock already held, so it must be a lock that
 * one thread can take again.
 */
#include "workstation/tracking/model/bone_marker.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "workstation/tracking/model/bone.h"

namespace {

std::unique_lock<LockItem> LockModelOf(const CBone2* bone) {
  // Without a bone the lock holds nothing, and the guard made from it has no effect.
  return bone != nullptr ? bone->LockOwner() : std::unique_lock<LockItem>();
}

CMatrix4 WorldMatrixOf(const CBone2* bone) {
  return bone != nullptr ? bone->GetWorldMatrix() : CMatrix4{};
}

}  // namespace

CBoneMarker::CBoneMarker(std::string name, CBone2* bone, const CVector3& offset)
    : name_(std::move(name)), bone_(bone), offset_(offset), initial_offset_(offset) {
  const auto guard = LockModelOf(bone_);
  position = TransformPoint(offset_, WorldMatrixOf(bone_));
}

std::string CBoneMarker::GetName() const {
  const auto guard = LockModelOf(bone_);
  return name_;
}

void CBoneMarker::SetName(std::string name) {
  const auto guard = LockModelOf(bone_);
  name_ = std::move(name);
}

std::shared_ptr<CBoneMarker> CBoneMarker::CloneBoneMarker() const {
  const auto guard = LockModelOf(bone_);
  auto copy = std::make_shared<CBoneMarker>(name_, bone_, offset_);
  copy->SetId(GetId());
  // The constructor has just worked the position out from the bone's present matrix, so the stored
  // one has to be put back here.
  copy->position = position;
  copy->user_value = user_value;
  copy->initial_offset_ = initial_offset_;
  copy->tolerance = tolerance;
  copy->AssignMarker(GetAssignedMarker());
  return copy;
}

// --- Its place ---

void CBoneMarker::SetLocalPosition(const CVector3& offset) {
  const auto guard = LockModelOf(bone_);
  offset_ = offset;
  position = TransformPoint(offset_, WorldMatrixOf(bone_));
  if (bone_ != nullptr) bone_->ComputeMarkerDistances();
}

CVector3 CBoneMarker::GetWorldPosition() const {
  const auto guard = LockModelOf(bone_);
  return position;
}

void CBoneMarker::SetWorldPosition(const CVector3& point) {
  const auto guard = LockModelOf(bone_);
  SetLocalPosition(TransformPoint(point, WorldMatrixOf(bone_).Inverse()));
}

void CBoneMarker::CaptureWorldPosition() {
  const auto guard = LockModelOf(bone_);
  SetWorldPosition(position);
  initial_offset_ = offset_;
}

void CBoneMarker::UpdateForRotation(const CQuaternion& rotation) {
  const auto guard = LockModelOf(bone_);
  // Starting from the initial offset keeps repeated calls from adding up: {0.1, 0, 0} with a
  // quarter turn about z is {0, 0.1, 0} from the joint each time.
  const CVector3 from_joint =
      TransformNormal(initial_offset_, RotationMatrixFromQuaternion(rotation));
  SetWorldPosition(WorldMatrixOf(bone_).GetTranslation() + from_joint);
}

// --- What was measured ---

bool CBoneMarker::AssignMarker(const C3DMarker* marker, bool solve, bool check) {
  const auto guard = LockModelOf(solve ? bone_ : nullptr);
  is_assigned_ = marker != nullptr;
  if (marker != nullptr) {
    assigned_.SetId(marker->GetId());
    assigned_.position = marker->position;
    assigned_.camera_mask = marker->camera_mask;
  }
  if (!solve) return true;
  // The check reads the position copied above, so the assignment has to come first.
  if (bone_ == nullptr || (check && is_assigned_ && !FitsOtherAssignedMarkers())) return false;
  return bone_->SolvePose();
}

bool CBoneMarker::FitsOtherAssignedMarkers() const {
  return std::ranges::all_of(bone_->GetMarkers(), [this](const auto& other) {
    if (!other->is_assigned_) return true;
    const float measured = Distance(assigned_.position, other->assigned_.position);
    // Offsets 0.1 m apart with two default tolerances pass when measured 0.115 m apart and fail at
    // 0.125 m. When the marker meets itself in the list, both distances are 0.
    return std::abs(measured - Distance(offset_, other->offset_)) <= tolerance + other->tolerance;
  });
}

bool CBoneMarker::GetSolvedPosition(CVector3& solved) const {
  const auto guard = LockModelOf(bone_);
  if (bone_ == nullptr || bone_->solved_count <= 0 || !solved_position) return false;
  solved = *solved_position;
  return true;
}
