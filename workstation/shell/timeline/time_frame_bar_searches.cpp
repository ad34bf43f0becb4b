#include <algorithm>
#include <mutex>

#include "workstation/base/timeline_values.h"
#include "workstation/document/tracks/track_edit.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/controls/custom_slider.h"

namespace {

// The frame that a search finds, -1 for none.
template <typename Search>
int SearchTrajectories(const Search& search) {
  const C3DTrackStreamArray* const takes = GetEditedTakes();
  if (takes == nullptr) return -1;
  const std::lock_guard guard(takes->GetLock());
  return search(*takes);
}

int FindNextGap() {
  return SearchTrajectories(
      [](const auto& takes) { return takes.FirstGapAfter(CurrentFrame + 1); });
}

int FindPreviousGap() {
  // The first sample behind the gap may be the current one.
  return SearchTrajectories(
      [](const auto& takes) { return takes.LastGapBefore(CurrentFrame + 1, true); });
}

}  // namespace

bool CTimeFrameBar::HasNextGap() { return FindNextGap() >= 0; }
bool CTimeFrameBar::HasPreviousGap() { return FindPreviousGap() >= 0; }

void CTimeFrameBar::GoToNextGap() {
  const int gap = FindNextGap();
  if (gap >= 0) slider_->SetPosition(gap - 1, true);
}

void CTimeFrameBar::GoToPreviousGap() {
  const int gap = FindPreviousGap();
  if (gap >= 0) slider_->SetPosition(std::max(gap - 1, 0), true);
}

// The nearest one beyond an end of the timeline is none, and leads to that end.
void CTimeFrameBar::GoToSwap(int frame, int& track_a, int& track_b) {
  const int inside = std::clamp<int>(frame, RangeStart, RangeEnd);
  if (inside != frame) track_a = track_b = -1;
  if (frame >= 0) slider_->SetPosition(inside, true);
}

// Both searches leave out the step that led to the current frame, and no other.

void CTimeFrameBar::FindNextSwap(SwapSearch mode, int& track_a, int& track_b) {
  const int frame = SearchTrajectories([&](const auto& takes) {
    return takes.FindNextSwap(CurrentFrame - 1, mode, track_a, track_b);
  });
  GoToSwap(frame, track_a, track_b);
}

void CTimeFrameBar::FindPreviousSwap(SwapSearch mode, int& track_a, int& track_b) {
  const int frame = SearchTrajectories([&](const auto& takes) {
    return takes.FindPrevSwap(CurrentFrame - 1, mode, track_a, track_b);
  });
  GoToSwap(frame, track_a, track_b);
}
