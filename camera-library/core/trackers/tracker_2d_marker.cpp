/*
 * Decides which points can be markers and how a marker is followed into the next frame.
 * MakeTracker2DMarker judges the area, the aspect and how well the area fills its box. Error then
 * rates a pair by the distance from the predicted place, and Continue hands on the identity and
 * updates the motion.
 */
#include "camera-library/core/trackers/tracker_2d_marker.h"

#include <cmath>

#include "camera-library/core/trackers/marker_matching.h"

namespace Core {
namespace {

// False for not-a-number, too.
bool IsWithin(float value, float minimum, float maximum) {
  return value >= minimum && value <= maximum;
}

// The side of the box around a round marker.
int DiameterOfArea(float size) { return 2 * static_cast<int>(std::sqrt(size / 3.1415f)); }

}  // namespace

float SmoothedSpeed(const cTracker2DMarker& marker) {
  return std::abs(marker.svx) + std::abs(marker.svy);
}

std::optional<cTracker2DMarker> MakeTracker2DMarker(float x, float y, float size, int width,
                                                    int height) {
  if (!IsWithin(size, 6, 2000)) return {};
  // Size 28.3 gives a radius of 3 and so a box of 6 x 6. The size check has to come first: from 6
  // on, the radius is at least 1 and the box isn't empty.
  if (width == 1 && height == 1) width = height = DiameterOfArea(size);
  const float aspect = static_cast<float>(width) / static_cast<float>(height);
  const float ellipse = static_cast<float>(width) * static_cast<float>(height) * 3.14159265f / 4;
  // A box with a side of 0 fails here, as its aspect is zero, infinite or not a number.
  if (!IsWithin(aspect, 0.25f, 4) || !IsWithin(size / ellipse, 0.25f, 4)) return {};
  return cTracker2DMarker{.x = x, .y = y, .size = size, .width = width, .height = height};
}

float Tracker2DRules::Error(const cTracker2DMarker& previous,
                            const cTracker2DMarker& current) const {
  const float dx = current.x - previous.x - previous.vx;
  const float dy = current.y - previous.y - previous.vy;
  // The gate is strict: 59 pixels off is within reach, 60 isn't.
  return std::abs(dx) < kGate && std::abs(dy) < kGate ? dx * dx + dy * dy : kOutOfReach;
}

void Tracker2DRules::Continue(const cTracker2DMarker& previous, cTracker2DMarker& current) const {
  current.id = previous.id;
  current.vx = current.x - previous.x;
  current.vy = current.y - previous.y;
  current.svx = SmoothVelocity(previous.svx, current.vx);
  current.svy = SmoothVelocity(previous.svy, current.vy);
  // Needs the smoothed velocities that were set just above.
  current.motion = CountMotion(previous.motion, SmoothedSpeed(current));
}

}  // namespace Core
