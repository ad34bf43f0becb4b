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
  std::vector<Candidate> Search(const FrameAtHand& frame) override;
  LongSearch PlanSearch(const FrameAtHand& frame) const override;
  std::optional<Candidate> Renew(const FrameAtHand& frame, Candidate candidate) override;
  void Take(FrameAtHand& frame, const Candidate& candidate) override;

 protected:
  void Solve(const FrameAtHand& frame) override;
  // How many other markers bear a pose out; empty when too few do.
  virtual std::optional<int> CountSupport(const FrameAtHand& /*frame*/,
                                          const RigidPose& /*pose*/) const {
    return 0;
  }

 private:
  struct Match {
    Assignment measurements;  // by marker of the root
    int count = 0;            // with the support
    RigidPose pose;
    float error = 0;  // rms, metres
  };

  PointPairs GetPairs(const MarkerCloud& cloud) const;
  bool DropOutlier(const MarkerCloud& cloud);
  // No farther from the present pose than the radius, the best first.
  std::vector<Match> FindMatches(const FrameAtHand& frame, float radius) const;
  // Empty when the measurements don't fit.
  std::optional<Match> MakeMatch(const FrameAtHand& frame, Assignment measurements) const;
  Candidate MakeCandidate(const FrameAtHand& frame, const Match& match) const;
  int CountStrangers(const MarkerCloud& cloud, const Match& match) const;

  float size_ = 0;        // from the root's origin to its farthest marker, metres
  bool is_sure_ = false;  // that what it follows is the body
};
