/*
 * Scans the frame once for the fastest marker not yet taken and returns a pointer into that frame,
 * which must outlive it.
 */
#include "camera-library/core/trackers/marker_selector.h"

#include <algorithm>

namespace Core {

const cTracker2DMarker* FindFastestMarker(const cTracker2DFrame& frame,
                                          std::span<const cTracker2DMarker> taken) {
  const bool has_others = frame.Count() > static_cast<int>(taken.size());
  // The comparison below is strict, so even a limit of 0 excludes still markers, and the first of
  // equally fast ones wins.
  float greatest_speed = has_others ? 0.3f : 0;  // pixels per frame
  const cTracker2DMarker* fastest = nullptr;
  for (const cTracker2DMarker& marker : frame) {
    const bool is_taken = std::ranges::count(taken, marker.id, &cTracker2DMarker::id) > 0;
    if (!is_taken && SmoothedSpeed(marker) > greatest_speed) {
      fastest = &marker;
      greatest_speed = SmoothedSpeed(marker);
    }
  }
  return fastest;
}

}  // namespace Core
