#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "camera-library/core/modules/group_clock.h"
#include "camera-library/core/modules/unmatched_frames.h"

namespace Vistrel {

class FrameCamera;

// Whether a camera counts its frames as the others do. A single ID that doesn't fit may be a slip;
// but a camera that counts for itself meets the others' count again and again by chance, so the
// way back is long.
class CountAgreement {
 public:
  CountAgreement() = default;
  // Without any hope when it can't be the others' count.
  explicit CountAgreement(bool may_agree) : misses_(may_agree ? 0 : kSlips) {}

  void Note(bool fits) {
    if (!fits) {
      misses_ = std::min(misses_ + 1, kSlips);
      fits_ = 0;
    } else if (misses_ < kSlips || ++fits_ == kProbation) {
      misses_ = fits_ = 0;
    }
  }
  // A camera whose frames always come too late for their IDs is better off without them. One that
  // was held up comes in time again soon.
  void NoteTime(bool in_time) {
    late_ = in_time ? 0 : late_ + 1;
    if (late_ < kHeldUp) return;
    misses_ = kSlips;
    late_ = fits_ = 0;
  }
  bool CountsAlike() const { return misses_ == 0; }
  // Only for a few frames yet, which may be those of a new common count.
  bool MaySlip() const { return misses_ < kSlips; }

 private:
  static constexpr int kSlips = 4;        // frames
  static constexpr int kHeldUp = 20;      // frames
  static constexpr int kProbation = 100;  // frames

  int misses_ = 0;
  int fits_ = 0;
  int late_ = 0;
};

// A camera of the synchroniser.
struct SynchronisedCamera {
  FrameCamera* camera = nullptr;
  int user_data = 0;
  UnmatchedFrames frames = {};
  CountAgreement count = {};
  std::int64_t last_instant = 0;  // the number of the last one whose group has a frame of it
  std::optional<GroupClock::Mark> mark = {};  // the last one where it counted like most
  int outdated = 0;  // how many groups in a row have had a frame of an earlier instant
  int lag = 0;       // by how many IDs, in the group before these
  int overdue = 0;   // how many instants have waited in vain since its latest frame
  int remnants = 0;  // how many of its next frames may belong to instants that were dropped
};

}  // namespace Vistrel
