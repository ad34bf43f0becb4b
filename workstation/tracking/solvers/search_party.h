#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "camera-library/core/toolkit/thread_info.h"
#include "workstation/tracking/solvers/casting.h"
#include "workstation/tracking/solvers/follower.h"

// Looks for models whose search takes long, on a thread of its own, so that nobody who is there
// has to wait for it. It works on a copy of one frame; what it has found is brought to the frame in
// which it comes back.
class SearchParty {
 public:
  bool IsOut() const { return thread_.IsThreadRunning(); }
  // While it isn't out; what it has found before is forgotten.
  void SendOut(const FrameAtHand& frame, std::span<Follower* const> wanted);
  // What it has found for those who still exist, once, when it is back. Followers that it has
  // looked for in vain are in the list, too.
  std::vector<SearchResult> TakeResults(const FrameAtHand& frame,
                                        std::span<Follower* const> followers);

 private:
  struct Report {
    uint64_t follower_id = 0;
    std::vector<Candidate> candidates;
  };

  // Where the measurements of the searched frame are in this one, when their ids don't tell.
  Assignment FindAgain(const Assignment& before, const FrameAtHand& frame) const;

  // The thread's own while it is out.
  FrameAtHand frame_;
  std::vector<Report> reports_;

  ThreadInfo thread_;  // the last member, as it ends first
};
