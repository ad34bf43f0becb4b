/*
 * Predicts each marker's next place from its last velocity and acceleration and hands its identity
 * on to a point that fits. Process first matches the points that were added, then appends the
 * markers that no point continued, moved on by one predicted step. In the next frame these are
 * matched like seen ones, so a marker that blinks can take up its identity again.
 */
#include "camera-library/core/trackers/predictive_trajectorizer_2d.h"

#include <cmath>

#include "camera-library/core/trackers/marker_matching.h"

namespace Predictive {
namespace {

struct PredictiveRules {
  static constexpr bool kFirstClaimHolds = false;
  static constexpr float kGate = 5;  // pixels along each axis, from where steady motion would lead
  uint8_t frame_bit;

  float Error(const cTrajectorizer2DMarker& previous, const cTrajectorizer2DMarker& current) const {
    const float dx = current.x - previous.x;
    const float dy = current.y - previous.y;
    // Written as a negation so that not-a-number is out of reach as well. The gate lies around the
    // last velocity alone; the acceleration counts only in the error below.
    if (!(std::abs(dx - previous.vx) < kGate && std::abs(dy - previous.vy) < kGate)) {
      return Core::kOutOfReach;
    }
    const float step_x = previous.vx + previous.ax;
    const float step_y = previous.vy + previous.ay;
    const float error = Square(dx - step_x) + Square(dy - step_y);
    // The faster a marker is, the farther it may stray.
    const float limit = Square(std::abs(step_x) + 10) + Square(std::abs(step_y) + 10);
    return error < limit ? error : Core::kOutOfReach;
  }

  void Continue(const cTrajectorizer2DMarker& previous, cTrajectorizer2DMarker& current) const {
    current.id = previous.id;
    current.presence = previous.presence | frame_bit;
    current.vx = current.x - previous.x;
    current.vy = current.y - previous.y;
    // A new marker has no velocity, so its first step counts in full as acceleration: two steps of
    // 2 pixels give ax = 2, then 0.
    current.ax = current.vx - previous.vx;
    current.ay = current.vy - previous.vy;
    current.svx = Core::SmoothVelocity(previous.svx, current.vx);
    current.svy = Core::SmoothVelocity(previous.svy, current.vy);
  }

  // The marker where it should be now, without having been seen.
  cTrajectorizer2DMarker Carry(cTrajectorizer2DMarker marker) const {
    // The velocity changes before the position, which gives the same step that Error expects.
    marker.vx += marker.ax;
    marker.vy += marker.ay;
    marker.x += marker.vx;
    marker.y += marker.vy;
    // The copy may still hold this bit from eight frames ago.
    marker.presence &= ~frame_bit;
    marker.user_value = -1;
    ++marker.dark_frames;
    return marker;
  }

  static float Square(float value) { return value * value; }
};

}  // namespace

void cTrajectorizer2D::BeginFrame(int frame_id) {
  frames_.BeginFrame();
  // The bits repeat every eight frames: frame 13 uses bit 5, as frame 5 did.
  frame_bit_ = static_cast<uint8_t>(1 << (frame_id & 7));
}

void cTrajectorizer2D::AddPoint(float x, float y, float size, int user_value) {
  constexpr float kUsualSize = 78.53982f;  // the area of a circle 10 pixels wide
  const float ratio = size / kUsualSize;
  // Areas from about 19.6 to 314 pass; not-a-number fails.
  if (!(ratio >= 0.25f && ratio <= 4)) return;
  frames_.Current().Add({.x = x, .y = y, .size = size, .user_value = user_value});
}

void cTrajectorizer2D::Process() {
  constexpr int kMaximumDarkFrames = 2;
  const auto& previous = frames_.Previous();
  auto& current = frames_.Current();
  const PredictiveRules rules{frame_bit_};
  Core::MarkerMatcher matcher(previous, current, rules);
  matcher.Match(identities_);
  // Comes after the matching so that predicted markers don't compete with seen points. Continue
  // leaves dark_frames at 0, so a marker that is seen again may miss two more frames.
  for (int i = 0; i < previous.Count(); ++i) {
    if (!matcher.IsContinued(i) && previous[i].dark_frames < kMaximumDarkFrames) {
      current.Add(rules.Carry(previous[i]));
    }
  }
}

}  // namespace Predictive
