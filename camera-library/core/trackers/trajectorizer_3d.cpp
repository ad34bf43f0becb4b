/*
 * Follows points in space by matching each frame with the one before, using the place where each
 * marker's last velocity would lead it. AddPoint takes points without a filter, and Process hands
 * on identities, velocities and the motion count. TestLocation uses the same prediction to ask
 * about a place without changing anything.
 */
#include "camera-library/core/trackers/trajectorizer_3d.h"

#include <algorithm>
#include <cmath>

#include "camera-library/core/trackers/marker_matching.h"

namespace Core {
namespace {

struct Tracker3DRules {
  // A marker that has been claimed isn't given up to a nearer point that comes later, unlike in
  // 2D.
  static constexpr bool kFirstClaimHolds = true;
  static constexpr float kGate = 0.05f;  // metres along x and y; depth is less certain and has none

  float Error(const cTracker3DMarker& previous, const cTracker3DMarker& current) const {
    const float dx = current.x - previous.x - previous.vx;
    const float dy = current.y - previous.y - previous.vy;
    const float dz = current.z - previous.z - previous.vz;
    // Not-a-number in x or y is out of reach, too.
    if (!(std::abs(dx) < kGate && std::abs(dy) < kGate)) return kOutOfReach;
    // Depth has no gate but still counts here, so it helps to choose between candidates.
    return dx * dx + dy * dy + dz * dz;
  }

  void Continue(const cTracker3DMarker& previous, cTracker3DMarker& current) const {
    current.id = previous.id;
    current.vx = current.x - previous.x;
    current.vy = current.y - previous.y;
    current.vz = current.z - previous.z;
    current.svx = SmoothVelocity(previous.svx, current.vx);
    current.svy = SmoothVelocity(previous.svy, current.vy);
    current.svz = SmoothVelocity(previous.svz, current.vz);
    const float speed = std::abs(current.svx) + std::abs(current.svy) + std::abs(current.svz);
    current.motion = CountMotion(previous.motion, speed);
  }
};

}  // namespace

void cTrajectorizer3D::AddPoint(float x, float y, float z, float size, int user_value) {
  frames_.Current().Add({.x = x, .y = y, .z = z, .size = size, .user_value = user_value});
}

void cTrajectorizer3D::Process() {
  MatchMarkers(frames_.Previous(), frames_.Current(), Tracker3DRules{}, identities_);
}

bool cTrajectorizer3D::TestLocation(float x, float y, float z) const {
  constexpr float kSquaredReach = 0.01f;  // square metres
  const cTracker3DMarker location{.x = x, .y = y, .z = z};
  return std::ranges::any_of(frames_.Current(), [&](const cTracker3DMarker& marker) {
    // The place takes the part of the next frame's point, so it is compared with the marker's
    // position plus its velocity. Process has to come first, as new points have no velocity yet.
    // With x and y exact, depth may be off by less than 0.1 metres.
    return Tracker3DRules{}.Error(marker, location) < kSquaredReach;
  });
}

}  // namespace Core
