#pragma once

#include <optional>

#include "camera-library/core/toolkit/bounded_list.h"

namespace Core {

// A marker in one camera's image, followed from frame to frame.
struct cTracker2DMarker {
  float x = 0;  // pixels
  float y = 0;
  float size = 0;  // area in pixels
  int width = 0;   // pixels
  int height = 0;
  float vx = 0;  // pixels per frame
  float vy = 0;
  float svx = 0;  // the velocity, smoothed
  float svy = 0;
  int motion = 0;  // frames in a row that it has been moving or, negative, still
  int id = -1;     // stays the same while the marker is followed
};

using cTracker2DFrame = BoundedList<cTracker2DMarker, 256>;

// The smoothed speed, as the sum of its components, by which markers are judged moving and ranked.
float SmoothedSpeed(const cTracker2DMarker& marker);

// A new marker of these measures; none when it is too small, too large, too oblong or too ragged
// to be one. A width and height of 1 mean that they are unknown.
std::optional<cTracker2DMarker> MakeTracker2DMarker(float x, float y, float size, int width,
                                                    int height);

// How markers in an image are matched (see MarkerMatcher).
struct Tracker2DRules {
  static constexpr bool kFirstClaimHolds = false;
  static constexpr float kGate = 60;  // pixels along each axis
  float Error(const cTracker2DMarker& previous, const cTracker2DMarker& current) const;
  void Continue(const cTracker2DMarker& previous, cTracker2DMarker& current) const;
};

}  // namespace Core
