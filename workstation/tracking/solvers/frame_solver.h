#pragma once

#include <span>
#include <vector>

#include "workstation/tracking/solvers/casting.h"
#include "workstation/tracking/solvers/follower.h"

// Shares the measurements of one frame after the other among all followers.
class FrameSolver {
 public:
  // Of equal claims to the same measurements, that of the first follower in the list counts.
  // Afterwards the followers' assignments are indices of the positions.
  void Solve(std::span<Follower* const> followers, std::span<const CVector3> positions, double time,
             const TrackingSettings& settings);

  // Whether nobody took the measurement in the last frame.
  bool IsFree(int measurement) const { return frame_.cloud.IsFree(measurement); }

 private:
  void AssignExpected();
  void FixSwaps();
  void SnapToCloud();
  void SearchLost();
  bool IsFree(const Assignment& assignment) const;
  void ForEachFound(void (Follower::*step)(FrameAtHand&));

  std::span<Follower* const> followers_;  // during Solve
  FrameAtHand frame_;
  std::vector<MarkerOffer> offers_;
  int frames_since_search_ = 0;
  bool is_somebody_there_ = false;  // whom a lost skeleton may be
  size_t turn_ = 0;                 // of the lost skeletons to search
};
