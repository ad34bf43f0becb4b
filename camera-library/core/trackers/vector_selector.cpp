/*
 * Follows three markers from frame to frame by id, fills gaps and sorts the result. Process
 * updates the slots, measures them, and arranges them only if none is empty; otherwise the count
 * is 0 and GetSelection returns null for each index. Sorting swaps the slots themselves, which is
 * harmless because the next frame finds its markers by id again.
 */
#include "camera-library/core/trackers/vector_selector.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace Core {
namespace {

float Distance(const cTracker2DMarker& a, const cTracker2DMarker& b) {
  return std::hypot(a.x - b.x, a.y - b.y);
}

bool IsStrictlyBetween(float value, float a, float b) {
  return std::min(a, b) < value && value < std::max(a, b);
}

}  // namespace

void cVectorSelector::Process(const cTracker2DFrame& frame) {
  for (cTracker2DMarker& slot : slots_) Update(slot, frame);
  MeasureAverageSize();
  const bool is_complete = std::ranges::count(slots_, -1, &cTracker2DMarker::id) == 0;
  if (is_complete) {
    Arrange();
  } else {
    count_ = 0;
  }
}

const cTracker2DMarker* cVectorSelector::GetSelection(int i) const {
  return i >= 0 && i < count_ ? &slots_[i] : nullptr;
}

void cVectorSelector::Update(cTracker2DMarker& slot, const cTracker2DFrame& frame) {
  constexpr int kPatience = 200;  // frames that a marker may stand still
  const auto found = std::ranges::find(frame, slot.id, &cTracker2DMarker::id);
  const cTracker2DMarker* marker = found == frame.end() ? nullptr : found;
  // Without a replacement, a marker that stands still keeps its slot, while a lost one leaves it
  // empty. A motion of exactly -200 is still tolerated.
  if (!marker || marker->motion < -kPatience) {
    if (const cTracker2DMarker* replacement = FindFastestMarker(frame, slots_)) {
      marker = replacement;
    }
  }
  slot = marker ? *marker : cTracker2DMarker{};
}

void cVectorSelector::MeasureAverageSize() {
  float sum = 0;
  int markers = 0;
  for (const cTracker2DMarker& slot : slots_) {
    if (slot.id == -1) continue;
    sum += slot.size;
    ++markers;
  }
  // Sizes 2 and 4 beside an empty slot average 3.
  average_size_ = markers > 0 ? sum / static_cast<float>(markers) : 0;
}

void cVectorSelector::Arrange() {
  switch (arrangement_) {
    case kTopThenLeftToRight:
    case kTopToBottom: {
      std::iter_swap(slots_.begin(), std::ranges::min_element(slots_, {}, &cTracker2DMarker::y));
      const auto order = arrangement_ == kTopToBottom ? &cTracker2DMarker::y : &cTracker2DMarker::x;
      // Slot 0 already holds the smallest y, so one comparison sorts the other two.
      if (slots_[2].*order < slots_[1].*order) std::swap(slots_[1], slots_[2]);
      count_ = 3;
      break;
    }
    case kStraightWand:
      count_ = ArrangeStraightWand() ? 3 : 0;
      break;
  }
}

bool cVectorSelector::ArrangeStraightWand() {
  for (int i = 0; i < 3; ++i) {
    const cTracker2DMarker& marker = slots_[i];
    const cTracker2DMarker& a = slots_[(i + 1) % 3];
    const cTracker2DMarker& b = slots_[(i + 2) % 3];
    // The middle marker must lie strictly between the others on both axes; sharing an x or y with
    // one of them rules it out.
    if (!IsStrictlyBetween(marker.x, a.x, b.x) || !IsStrictlyBetween(marker.y, a.y, b.y)) continue;
    std::swap(slots_[i], slots_[1]);
    // With the middle at (3, 3) and ends at (10, 10) and (0, 0), the end at (0, 0) goes first.
    if (Distance(slots_[0], slots_[1]) > Distance(slots_[2], slots_[1])) {
      std::swap(slots_[0], slots_[2]);
    }
    return true;
  }
  return false;
}

}  // namespace Core
