#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "workstation/base/math3d.h"
#include "workstation/tracking/model/view_set.h"

// Carries a bone's moves from whichever thread makes them to the user interface's. Either of the
// two may end first.
class FollowedBone final : public BoneFollower {
 public:
  struct Place {
    CVector3 centre;  // halfway to its first child
    CMatrix4 world;
  };

  FollowedBone() = default;
  ~FollowedBone() override { Unlink(); }

  // In place of the bone before. Returns where it is now.
  Place Link(CBone2& bone);
  void Unlink();
  bool IsLinked() const { return !bone_.expired(); }
  std::shared_ptr<CBone2> GetBone() const { return bone_.lock(); }
  // The latest move since the last call.
  std::optional<Place> TakeMove();

  void UpdateFollow(const CBone2& bone) override;

 private:
  std::weak_ptr<CBone2> bone_;
  std::mutex lock_;
  std::optional<Place> move_;  // under the lock
};
