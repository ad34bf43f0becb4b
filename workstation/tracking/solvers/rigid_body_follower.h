#pragma once

#include <optional>
#include <vector>

#include "workstation/tracking/solvers/follower.h"

// Follows the root bone of a rig by its own markers, of which three must be seen.
class RigidBodyFollower : public Follower {
 public:
  RigidBodyFollower(const Rig& rig, const RigidPose& root);

  void Verify(FrameAtHand& frame) override;
  void Repair(FrameAtHand& frame) override;
  void Search(FrameAtHand& frame) override;
  void SearchInDoubt(FrameAtHand& frame) override;

 protected:
  void Solve(const FrameAtHand& frame) override;
  // How many other markers bear a pose out; empty when too few do.
  virtual std::optional<int> CountSupport(const FrameAtHand& /*frame*/,
                                          const RigidPose& /*pose*/) const {
    return 0;
  }

 private:
  struct Candidate {
    Assignment measurements;  // by marker of the root
    int count = 0;            // with the support
    bool is_sure = false;     // no accident is likely to look like it
    RigidPose pose;
    float error = 0;  // rms, metres
  };

  PointPairs GetPairs(const MarkerCloud& cloud) const;
  bool DropOutlier(const MarkerCloud& cloud);
  // No farther from the present pose than the radius.
  std::optional<Candidate> FindBest(const FrameAtHand& frame, float radius) const;
  void Take(FrameAtHand& frame, const Candidate& candidate);

  float size_ = 0;        // from the root's origin to its farthest marker, metres
  bool is_sure_ = false;  // that what it follows is the body

  // A match that is in doubt, and in how many searches in a row it has been there.
  CVector3 doubtful_position_;
  int doubtful_searches_ = 0;
  bool has_doubtful_match_ = false;  // in the search of this frame
};
