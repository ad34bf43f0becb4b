#pragma once

#include <algorithm>
#include <cmath>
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
  // Of a camera that isn't proven: by how many IDs its count was ahead when a frame arrived. One
  // that was switched off may come back a few IDs off for good, which are near enough to fit.
  void NoteLead(double ids) {
    if (std::abs(ids - lead_) < (lead_ == 0 ? kNoLead : kSameLead)) {
      steady_ = std::min(steady_ + 1, kSteady);
    } else if (steady_ > 0) {
      steady_ = std::max(steady_ - kDoubt, 0);
    } else {
      lead_ = static_cast<int>(std::lround(ids));
    }
    if (lead_ == 0 || steady_ < kSteady) return;
    misses_ = kSlips;
    late_ = fits_ = 0;
  }
  // Its frames have come with those of the same IDs. From then on they may be held up on their way.
  bool IsProven() const { return lead_ == 0 && steady_ == kSteady; }
  // The others follow its count from now on.
  void Lead() { misses_ = fits_ = late_ = 0; }
  // It has been silent, and may have been switched off.
  void JudgeAgain() { steady_ = 0; }
  bool CountsAlike() const { return misses_ == 0; }
  // Only for a few frames yet, which may be those of a new common count.
  bool MaySlip() const { return misses_ < kSlips; }

 private:
  static constexpr int kSlips = 4;           // frames
  static constexpr int kHeldUp = 20;         // frames
  static constexpr int kProbation = 100;     // frames
  static constexpr int kSteady = 50;         // frames that tell the same lead
  static constexpr int kDoubt = 4;           // of them are outweighed by one that doesn't
  static constexpr double kNoLead = 0.5;     // IDs, within which a camera soon passes for right
  static constexpr double kSameLead = 0.25;  // IDs

  int misses_ = 0;
  int fits_ = 0;
  int late_ = 0;
  int lead_ = 0;
  int steady_ = 0;
};

// A camera of the synchroniser.
struct SynchronisedCamera {
  FrameCamera* camera = nullptr;
  int user_data = 0;
  UnmatchedFrames frames = {};
  CountAgreement count = {};
  std::int64_t last_instant = 0;  // the number of the last one whose group has a frame of it
  std::optional<GroupClock::Mark> mark = {};  // the last one where it counted like most
  int overdue = 0;  // how many instants have waited in vain since its latest frame
};

}  // namespace Vistrel
