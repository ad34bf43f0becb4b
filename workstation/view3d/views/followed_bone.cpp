/*
 * Holds the latest place of one bone until it is asked for. Link() registers with the bone,
 * UpdateFollow() overwrites move_ under lock_, and TakeMove() empties it, so several moves between
 * two calls arrive as one.
 */
#include "workstation/view3d/views/followed_bone.h"

#include <utility>

#include "workstation/tracking/model/bone.h"

namespace {

FollowedBone::Place PlaceOfBone(const CBone2& bone) {
  const CBone2* const child = bone.GetFirstChild();
  const CVector3 joint = bone.GetWorldPosition();
  return {child != nullptr ? Lerp(joint, child->GetWorldPosition(), 0.5f) : joint,
          bone.GetWorldMatrix()};
}

}  // namespace

FollowedBone::Place FollowedBone::Link(CBone2& bone) {
  Unlink();
  const auto model_lock = bone.LockOwner();
  bone_ = bone.shared_from_this();
  bone.views.Add(this);
  return PlaceOfBone(bone);
}

void FollowedBone::Unlink() {
  if (const std::shared_ptr<CBone2> bone = std::exchange(bone_, {}).lock()) {
    const auto model_lock = bone->LockOwner();
    bone->views.Remove(this);
  }
  // After the removal, so that no move of the old bone is left to pass for the next one's.
  TakeMove();
}

std::optional<FollowedBone::Place> FollowedBone::TakeMove() {
  const std::lock_guard guard(lock_);
  return std::exchange(move_, {});
}

void FollowedBone::UpdateFollow(const CBone2& bone) {
  const std::lock_guard guard(lock_);
  move_ = PlaceOfBone(bone);
}
