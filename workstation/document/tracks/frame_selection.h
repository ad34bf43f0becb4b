#pragma once

#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "workstation/data/trajectories/track.h"

// Both ends are included.
struct FrameSpan {
  int first = 0;
  int last = 0;

  bool operator==(const FrameSpan&) const = default;
};

// The frames that are chosen for an edit, trajectory by trajectory.
class FrameSelection {
 public:
  // In the order of their frames; no two touch.
  using Runs = std::vector<TrackGap>;

  // False when it was selected already.
  bool AddFrameToSelection(int track, int frame);
  void ClearSelection() { runs_.clear(); }
  void ClearSelectionOf(int track) { runs_.erase(track); }

  bool IsEmpty() const { return runs_.empty(); }
  bool IsFrameSelected(int track, int frame) const;
  // By track; only of those that have any.
  const std::map<int, Runs>& GetAll() const { return runs_; }
  // From the first selected frame on, as long as one track or another goes on being selected. A gap
  // in a track doesn't end it.
  std::optional<FrameSpan> GetSelectionSpan(
      const std::function<bool(int track, int frame)>& is_in_gap) const;
  // The track whose selection begins first, and the one whose selection ends last; of equal ones
  // the lower. -1 when nothing is selected.
  int GetFirstTrack() const;
  int GetLastTrack() const;

 private:
  std::map<int, Runs> runs_;
};

// The runs are in the order of their frames.
bool IsInRuns(const std::vector<TrackGap>& runs, int frame);
