#pragma once

#include <span>
#include <vector>

#include "workstation/tracking/solvers/casting.h"
#include "workstation/tracking/solvers/follower.h"
#include "workstation/tracking/solvers/search_party.h"

// One frame, as the reconstruction has made it.
struct MeasuredFrame {
  std::span<const CVector3> positions;
  std::span<const int32_t> ids;  // a marker keeps its own from frame to frame
  double time = 0;               // seconds
  // The next one is on its way, so that what takes long may be told then.
  bool is_live = false;
};

// Shares the measurements of one frame after the other among all followers.
class FrameSolver {
 public:
  // Of equal claims to the same measurements, that of the first follower in the list counts.
  // Afterwards the followers' assignments are indices of the positions.
  void Solve(std::span<Follower* const> followers, const MeasuredFrame& measured,
             const TrackingSettings& settings);

  // Whether nobody took the measurement in the last frame.
  bool IsFree(int measurement) const { return frame_.cloud.IsFree(measurement); }
  // Whether the search party is out. What it has found comes to the first live frame after that.
  bool IsPartyOut() const { return party_.IsOut(); }

 private:
  void AssignExpected();
  void FixSwaps();
  void SnapToCloud();
  void SearchLost();
  // Whether a search for it takes too long for a frame like this one.
  bool MustWait(const Follower& follower) const;
  void SearchCostlyInTurns(std::span<Follower* const> costly, bool is_due,
                           std::vector<SearchResult>& results);
  std::vector<SearchResult> TakePartyResults();
  void SendSearchParty(bool is_home, bool for_bodies);
  bool IsFree(const Assignment& assignment) const;
  void ForEachFound(void (Follower::*step)(FrameAtHand&));

  std::span<Follower* const> followers_;  // during Solve
  FrameAtHand frame_;
  std::vector<MarkerOffer> offers_;
  bool has_jumped_ = false;         // the frame doesn't follow the one before, or is that one anew
  int frames_since_search_ = 1000;  // a first one is due
  bool is_somebody_there_ = false;  // whom a lost skeleton may be
  size_t turn_ = 0;                 // of the lost skeletons to search

  SearchParty party_;            // for live frames
  bool is_party_urgent_ = true;  // somebody was lost since it has left
  int frames_out_ = 0;           // of the party's last search
  int frames_at_home_ = 0;       // since then
};
