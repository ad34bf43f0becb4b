#pragma once

#include <cstdint>
#include <vector>

#include "workstation/tracking/solvers/follower.h"
#include "workstation/tracking/solvers/posture_solver.h"
#include "workstation/tracking/solvers/skeleton_search.h"

// Follows a jointed rig. A limb that was hidden for long, or has got wrong markers, is searched on
// its own while the rest goes on.
class SkeletonFollower : public Follower {
 public:
  SkeletonFollower(const Rig& rig, const RigidPose& root);

  void Verify(FrameAtHand& frame) override;
  void Repair(FrameAtHand& frame) override;
  std::vector<Candidate> Search(const FrameAtHand& frame) override;
  LongSearch PlanSearch(const FrameAtHand& frame) const override;
  std::optional<Candidate> Renew(const FrameAtHand& frame, Candidate candidate) override;
  bool IsSearchCostly() const override { return true; }
  bool WantsOtherView() const override { return wants_other_view_; }
  void Reconsider(FrameAtHand& frame, const Candidate& other) override;

 private:
  void Solve(const FrameAtHand& frame) override;
  bool IsLoose(int bone) const override;

  // Whether what is assigned to the bone looks like wrong labels.
  bool IsStrained(const MarkerCloud& cloud, int bone) const;
  std::vector<Availability> ListAvailable(const MarkerCloud& cloud, int limb) const;
  void RepairLimb(FrameAtHand& frame, int bone);
  void RepairAll(FrameAtHand& frame);

  // One without markers, and how it mostly stands in its parent's frame.
  struct CollarBone {
    int bone = 0;
    CQuaternion usual_rotation;
  };

  const Posture at_rest_;
  PostureSolver solver_;
  std::vector<JointPull> pulls_;
  std::vector<int> frames_to_wait_;  // by bone, until it is repaired again
  std::vector<CollarBone> collar_bones_;
  bool wants_other_view_ = false;
};
