#include "tools/simulated-cameras/person.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>

namespace simulated_cameras {
namespace {

enum class Segment { kTrunk, kHead, kUpperArm, kForearm, kHand, kThigh, kShin, kFoot };

enum class Suits { kAll, k36, k34And38, k38 };

// A marker or a joint.
struct BodyPoint {
  const char* name;
  Segment segment;   // that it moves with
  Vector3 position;  // in a T-pose, 1.8 m tall, facing z, feet on y = 0; the right side is +x
  Suits suits = Suits::kAll;  // that have the marker
};

// Markers of the two sides sit a little differently, so that left can be told from right.
constexpr BodyPoint kMarkers[] = {
    {"head-top", Segment::kHead, {0, 1.80, 0}, Suits::k36},
    {"head-front", Segment::kHead, {0, 1.72, 0.13}, Suits::k36},
    {"head-side", Segment::kHead, {0.085, 1.71, 0.01}, Suits::k36},
    {"back-top", Segment::kTrunk, {0, 1.41, -0.12}},
    {"back-right", Segment::kTrunk, {0.11, 1.20, -0.13}},
    {"back-left", Segment::kTrunk, {-0.12, 1.22, -0.13}},
    {"right-shoulder-top", Segment::kTrunk, {0.17, 1.50, 0}, Suits::k36},
    {"right-shoulder-back", Segment::kTrunk, {0.19, 1.43, -0.08}, Suits::k36},
    {"left-shoulder-top", Segment::kTrunk, {-0.17, 1.50, 0}, Suits::k36},
    {"left-shoulder-back", Segment::kTrunk, {-0.19, 1.43, -0.08}, Suits::k36},
    {"hip-right", Segment::kTrunk, {0.16, 1.066, 0}},
    {"hip-left", Segment::kTrunk, {-0.16, 1.066, 0}},
    {"hip-front", Segment::kTrunk, {0, 1.066, 0.12}},
    {"hip-back", Segment::kTrunk, {-0.05, 1.066, -0.13}},
    {"right-upper-arm", Segment::kUpperArm, {0.35, 1.48, 0.01}, Suits::k36},
    {"right-elbow", Segment::kUpperArm, {0.45, 1.46, -0.02}},
    {"right-wrist-front", Segment::kHand, {0.70, 1.44, 0.04}},
    {"right-wrist-back", Segment::kHand, {0.70, 1.44, -0.04}},
    {"right-hand", Segment::kHand, {0.80, 1.45, 0.01}},
    {"left-upper-arm", Segment::kUpperArm, {-0.31, 1.48, 0.01}, Suits::k36},
    {"left-elbow", Segment::kUpperArm, {-0.45, 1.46, -0.02}},
    {"left-wrist-front", Segment::kHand, {-0.70, 1.44, 0.04}},
    {"left-wrist-back", Segment::kHand, {-0.70, 1.44, -0.04}},
    {"left-hand", Segment::kHand, {-0.80, 1.45, 0.01}},
    {"right-thigh", Segment::kThigh, {0.10, 0.76, 0.08}},
    {"right-knee", Segment::kThigh, {0.155, 0.51, 0}},
    {"right-shin", Segment::kShin, {0.10, 0.34, 0.05}},
    {"right-ankle", Segment::kShin, {0.14, 0.08, -0.02}},
    {"right-big-toe", Segment::kFoot, {0.08, 0.035, 0.15}},
    {"right-little-toe", Segment::kFoot, {0.145, 0.03, 0.12}},
    {"left-thigh", Segment::kThigh, {-0.10, 0.70, 0.08}},
    {"left-knee", Segment::kThigh, {-0.155, 0.51, 0}},
    {"left-shin", Segment::kShin, {-0.10, 0.29, 0.05}},
    {"left-ankle", Segment::kShin, {-0.14, 0.08, -0.02}},
    {"left-big-toe", Segment::kFoot, {-0.08, 0.035, 0.15}},
    {"left-little-toe", Segment::kFoot, {-0.145, 0.03, 0.12}},
    {"head-left", Segment::kHead, {-0.085, 1.71, 0.01}, Suits::k34And38},
    {"head-right", Segment::kHead, {0.085, 1.71, 0.01}, Suits::k34And38},
    {"head-front", Segment::kHead, {0.04, 1.74, 0.10}, Suits::k34And38},
    {"right-upper-arm-high", Segment::kUpperArm, {0.28, 1.45, -0.06}, Suits::k34And38},
    {"right-upper-arm-low", Segment::kUpperArm, {0.37, 1.47, 0.03}, Suits::k34And38},
    {"left-upper-arm-high", Segment::kUpperArm, {-0.27, 1.44, 0.055}, Suits::k34And38},
    {"left-upper-arm-low", Segment::kUpperArm, {-0.34, 1.48, -0.005}, Suits::k34And38},
    {"right-heel", Segment::kFoot, {0.06, 0.04, -0.07}, Suits::k38},
    {"right-toe-tip", Segment::kFoot, {0.115, 0.03, 0.20}, Suits::k38},
    {"left-heel", Segment::kFoot, {-0.06, 0.04, -0.07}, Suits::k38},
    {"left-toe-tip", Segment::kFoot, {-0.115, 0.03, 0.20}, Suits::k38},
};
constexpr double kSuitHeight = 1.8;
constexpr double kLowestMarker = 0.03;  // above the floor, of a foot that stands

// The joints, of the right side where there are two. They are where the suit's markers make a
// fitted skeleton expect them.
constexpr Vector3 kSkull{0, 1.558, 0};
constexpr Vector3 kShoulder{0.19, 1.43, 0};
constexpr Vector3 kElbow{0.45, 1.43, 0};
constexpr Vector3 kWrist{0.67, 1.42, 0};
constexpr Vector3 kHip{0.096, 0.93, 0};
constexpr Vector3 kKnee{0.095, 0.51, 0};
constexpr Vector3 kAnkle{0.10, 0.08, -0.02};

constexpr Vector3 OnTheLeft(Vector3 p) { return {-p.x, p.y, p.z}; }

constexpr std::array<BodyPoint, 15> kJoints{{
    {"hip", Segment::kTrunk, {0, 0.966, 0}},
    {"neck", Segment::kTrunk, {0, 1.43, 0}},
    {"head", Segment::kTrunk, kSkull},
    {"right-shoulder", Segment::kTrunk, kShoulder},
    {"right-elbow", Segment::kUpperArm, kElbow},
    {"right-wrist", Segment::kForearm, kWrist},
    {"left-shoulder", Segment::kTrunk, OnTheLeft(kShoulder)},
    {"left-elbow", Segment::kUpperArm, OnTheLeft(kElbow)},
    {"left-wrist", Segment::kForearm, OnTheLeft(kWrist)},
    {"right-hip", Segment::kTrunk, kHip},
    {"right-knee", Segment::kThigh, kKnee},
    {"right-ankle", Segment::kShin, kAnkle},
    {"left-hip", Segment::kTrunk, OnTheLeft(kHip)},
    {"left-knee", Segment::kThigh, OnTheLeft(kKnee)},
    {"left-ankle", Segment::kShin, OnTheLeft(kAnkle)},
}};

std::vector<BodyPoint> SuitOf(int markers) {
  std::vector<BodyPoint> suit;
  std::ranges::copy_if(kMarkers, std::back_inserter(suit), [=](const BodyPoint& marker) {
    return marker.suits == Suits::kAll || (marker.suits == Suits::k36 && markers == 36) ||
           (marker.suits == Suits::k34And38 && markers != 36) ||
           (marker.suits == Suits::k38 && markers == 38);
  });
  return suit;
}

// Where the limbs are.
struct Gait {
  double stride;  // runs from 0 to 1 over one double step
  double share;   // of the joints' angles: 0 in the T-pose, 1 at a full walk

  // Turns a point around a joint: about z, then about x, then about y, in radians.
  Vector3 TurnAround(Vector3 joint, Vector3 p, Vector3 angles) const {
    return joint + RotateAboutZXY(p - joint, share * angles);
  }
};

// The head looks from side to side, and nods with every step.
Vector3 TurnHead(Vector3 p, Gait gait) {
  const double phase = FullTurns(gait.stride);
  return gait.TurnAround(kSkull, p, {0.06 * std::sin(2 * phase), 0.3 * std::sin(phase), 0});
}

// A point of the right arm, which swings against the right leg.
Vector3 SwingArm(Vector3 p, Segment segment, Gait gait) {
  constexpr double kLowered = 1.35;  // from the T-pose
  const double backward = std::sin(FullTurns(gait.stride));
  if (segment == Segment::kHand) {
    p = gait.TurnAround(kWrist, p, {0.25 * backward, 0, 0.2 * std::cos(FullTurns(gait.stride))});
  }
  if (segment != Segment::kUpperArm) p = gait.TurnAround(kElbow, p, {0, -0.4, 0});
  return gait.TurnAround(kShoulder, p, {0.35 * backward, 0, -kLowered});
}

// A point of the right leg.
Vector3 SwingLeg(Vector3 p, Segment segment, Gait gait) {
  const double forward = std::sin(FullTurns(gait.stride));
  // The knee bends while the leg comes forward.
  const double lift = std::max(0.0, std::cos(FullTurns(gait.stride)));
  // The toes rise in front of the body and push off behind it.
  if (segment == Segment::kFoot) p = gait.TurnAround(kAnkle, p, {-0.15 * forward, 0.1, 0});
  if (segment != Segment::kThigh) p = gait.TurnAround(kKnee, p, {0.1 + 0.8 * lift * lift, 0, 0});
  return gait.TurnAround(kHip, p, {-0.42 * forward, 0, 0});
}

Vector3 Step(const BodyPoint& point, Gait gait) {
  const Segment segment = point.segment;
  if (segment == Segment::kTrunk || gait.share == 0) return point.position;
  if (segment == Segment::kHead) return TurnHead(point.position, gait);
  const bool arm =
      segment == Segment::kUpperArm || segment == Segment::kForearm || segment == Segment::kHand;
  const auto swing = arm ? SwingArm : SwingLeg;
  if (point.position.x > 0) return swing(point.position, segment, gait);
  return OnTheLeft(swing(OnTheLeft(point.position), segment, {gait.stride + 0.5, gait.share}));
}

// What puts the lowest foot on the floor.
double Rise(const Person& person, Gait gait) {
  double lowest = kSuitHeight;
  for (const BodyPoint& marker : SuitOf(person.markers)) {
    if (marker.segment == Segment::kShin || marker.segment == Segment::kFoot) {
      lowest = std::min(lowest, Step(marker, gait).y);
    }
  }
  return kLowestMarker - lowest;
}

// From 0 to 1 as x is, beginning and ending at rest.
double Ease(double x) { return (1 - std::cos(FullTurns(std::clamp(x, 0.0, 1.0) / 2))) / 2; }

struct Stance {
  Vector3 place;  // from the person's centre
  double facing = 0;
  double share = 0;  // see Gait
};

// A circle is walked with the face along its tangent.
Stance StanceAt(const Person& person, double loop) {
  const double laps = person.laps * loop;
  if (person.motion == Person::Motion::kTPose) return {};
  if (person.motion == Person::Motion::kWalk) {
    const double around = FullTurns(laps);
    return {person.circle * Vector3{std::sin(around), 0, std::cos(around)},
            around + FullTurns(0.25), 1};
  }
  constexpr double kHeld = 0.4;    // of a lap's time
  constexpr double kChange = 0.2;  // of the walk's, at either end
  const double walked = (laps - std::floor(laps) - kHeld) / (1 - kHeld);
  const double around = FullTurns(Ease(walked));
  return {person.circle * Vector3{1 - std::cos(around), 0, std::sin(around)}, around,
          Ease(std::min(walked, 1 - walked) / kChange)};
}

std::vector<Vector3> PositionsAt(const Person& person, std::span<const BodyPoint> points,
                                 double loop) {
  const Stance stance = StanceAt(person, loop);
  const Gait gait{person.strides * loop, stance.share};
  const Vector3 rise{0, Rise(person, gait), 0};
  const Vector3 place = Vector3{person.centre_x, 0, person.centre_z} + stance.place;

  std::vector<Vector3> positions;
  positions.reserve(points.size());
  for (const BodyPoint& point : points) {
    const Vector3 posed = Step(point, gait) + rise;
    positions.push_back(place + RotateAboutY(person.height / kSuitHeight * posed, stance.facing));
  }
  return positions;
}

std::vector<std::string> NamesOf(std::span<const BodyPoint> points) {
  std::vector<std::string> names;
  for (const BodyPoint& point : points) names.push_back(point.name);
  return names;
}

}  // namespace

std::vector<std::string> Person::MarkerNames() const { return NamesOf(SuitOf(markers)); }

std::span<const std::string> Person::JointNames() {
  static const std::vector<std::string> names = NamesOf(kJoints);
  return names;
}

std::vector<Vector3> Person::MarkersAt(double loop) const {
  return PositionsAt(*this, SuitOf(markers), loop);
}

std::vector<Vector3> Person::JointsAt(double loop) const {
  return PositionsAt(*this, kJoints, loop);
}

}  // namespace simulated_cameras
