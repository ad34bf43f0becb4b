/*
 * Keeps the selected frames of each track as sorted runs and merges runs as soon as they touch.
 * The binary searches rely on that order. For the span over all tracks, the runs are thrown
 * together, sorted and swept once.
 */
#include "workstation/document/tracks/frame_selection.h"

#include <algorithm>

bool IsInRuns(const std::vector<TrackGap>& runs, int frame) {
  // Finds the first run that ends behind the frame. End() is one past the last frame: {5, 3} holds
  // 7 but not 8.
  const auto run = std::ranges::upper_bound(runs, frame, {}, &TrackGap::End);
  return run != runs.end() && run->start <= frame;
}

bool FrameSelection::AddFrameToSelection(int track, int frame) {
  Runs& runs = runs_[track];
  if (IsInRuns(runs, frame)) return false;
  auto run = runs.insert(std::ranges::upper_bound(runs, frame, {}, &TrackGap::start), {frame, 1});
  // The later run is merged first, since erasing it leaves `run` valid. Adding 5 to {3, 2} and {6,
  // 2} gives {5, 3} and then {3, 5}.
  if (const auto next = run + 1; next != runs.end() && next->start == run->End()) {
    run->length += next->length;
    runs.erase(next);
  }
  if (run != runs.begin() && (run - 1)->End() == run->start) {
    (run - 1)->length += run->length;
    runs.erase(run);
  }
  return true;
}

bool FrameSelection::IsFrameSelected(int track, int frame) const {
  const auto runs = runs_.find(track);
  return runs != runs_.end() && IsInRuns(runs->second, frame);
}

std::optional<FrameSpan> FrameSelection::GetSelectionSpan(
    const std::function<bool(int track, int frame)>& is_in_gap) const {
  if (IsEmpty()) return {};
  Runs runs;  // of all tracks, and the gaps between them
  for (const auto& [track, own_runs] : runs_) {
    runs.insert(runs.end(), own_runs.begin(), own_runs.end());
    for (size_t next = 1; next < own_runs.size(); ++next) {
      const int start = own_runs[next - 1].End();
      int end = start;
      while (end < own_runs[next].start && is_in_gap(track, end)) ++end;
      // Bridged only if every frame between the two runs is in a gap.
      if (end == own_runs[next].start) runs.push_back({start, end - start});
    }
  }
  std::ranges::sort(runs, {}, &TrackGap::start);
  FrameSpan span{runs.front().start, runs.front().End() - 1};
  for (const TrackGap& run : runs) {
    // Runs 2-4, 5-9 and 12-13 give 2-9: after the first hole, no later run can start early enough.
    if (run.start <= span.last + 1) span.last = std::max(span.last, run.End() - 1);
  }
  return span;
}

int FrameSelection::GetFirstTrack() const {
  const auto start = [](const auto& track) { return track.second.front().start; };
  return IsEmpty() ? -1 : std::ranges::min_element(runs_, {}, start)->first;
}

int FrameSelection::GetLastTrack() const {
  const auto end = [](const auto& track) { return track.second.back().End(); };
  return IsEmpty() ? -1 : std::ranges::max_element(runs_, {}, end)->first;
}
