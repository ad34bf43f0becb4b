#pragma once

#include <span>
#include <vector>

#include "workstation/tracking/solvers/follower.h"

// Shares the measurements of one frame after the other among all followers.
class FrameSolver {
 public:
  // Followers that are lost search in the order of the list. Afterwards their assignments are
  // indices of the positions.
  void Solve(std::span<Follower* const> followers, std::span<const CVector3> positions, double time,
             const TrackingSettings& settings);

  // Whether nobody took the measurement in the last frame.
  bool IsFree(int measurement) const { return frame_.cloud.IsFree(measurement); }

 private:
  void AssignExpected();
  void FixSwaps();
  void SnapToCloud();
  void SearchLost();
  void ForEachFound(void (Follower::*step)(FrameAtHand&));

  std::span<Follower* const> followers_;  // during Solve
  FrameAtHand frame_;
  std::vector<MarkerOffer> offers_;
  int frames_since_search_ = 0;
};
