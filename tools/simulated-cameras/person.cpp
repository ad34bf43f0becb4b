#include "tools/simulated-cameras/person.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace simulated_cameras {
namespace {

enum class Segment { kTrunk, kUpperArm, kForearm, kThigh, kShin };

struct SuitMarker {
  std::string name;
  Segment segment;
  Vector3 position;  // in a T-pose, 1.8 m tall, facing z, feet on y = 0; the right side is +x
};

// Markers of the two sides sit a little differently, so that left can be told from right.
const std::array<SuitMarker, 36> kSuit{{
    {"head-top", Segment::kTrunk, {0, 1.80, 0}},
    {"head-front", Segment::kTrunk, {0, 1.72, 0.13}},
    {"head-side", Segment::kTrunk, {0.085, 1.71, 0.01}},
    {"back-top", Segment::kTrunk, {0, 1.41, -0.12}},
    {"back-right", Segment::kTrunk, {0.11, 1.20, -0.13}},
    {"back-left", Segment::kTrunk, {-0.12, 1.22, -0.13}},
    {"right-shoulder-top", Segment::kTrunk, {0.17, 1.50, 0}},
    {"right-shoulder-front", Segment::kTrunk, {0.18, 1.41, 0.09}},
    {"left-shoulder-top", Segment::kTrunk, {-0.17, 1.50, 0}},
    {"left-shoulder-front", Segment::kTrunk, {-0.18, 1.41, 0.09}},
    {"hip-right", Segment::kTrunk, {0.16, 0.99, 0.02}},
    {"hip-left", Segment::kTrunk, {-0.16, 0.99, 0.02}},
    {"hip-front", Segment::kTrunk, {0.03, 0.96, 0.12}},
    {"hip-back", Segment::kTrunk, {-0.03, 1.01, -0.13}},
    {"right-upper-arm", Segment::kUpperArm, {0.35, 1.48, 0.01}},
    {"right-elbow", Segment::kUpperArm, {0.45, 1.44, -0.05}},
    {"right-wrist-front", Segment::kForearm, {0.70, 1.44, 0.04}},
    {"right-wrist-back", Segment::kForearm, {0.70, 1.44, -0.04}},
    {"right-hand", Segment::kForearm, {0.80, 1.45, 0.01}},
    {"left-upper-arm", Segment::kUpperArm, {-0.31, 1.48, 0.01}},
    {"left-elbow", Segment::kUpperArm, {-0.45, 1.44, -0.05}},
    {"left-wrist-front", Segment::kForearm, {-0.70, 1.44, 0.04}},
    {"left-wrist-back", Segment::kForearm, {-0.70, 1.44, -0.04}},
    {"left-hand", Segment::kForearm, {-0.80, 1.45, 0.01}},
    {"right-thigh", Segment::kThigh, {0.10, 0.76, 0.08}},
    {"right-knee", Segment::kThigh, {0.155, 0.51, 0}},
    {"right-shin", Segment::kShin, {0.10, 0.34, 0.05}},
    {"right-ankle", Segment::kShin, {0.14, 0.08, -0.02}},
    {"right-big-toe", Segment::kShin, {0.08, 0.035, 0.15}},
    {"right-little-toe", Segment::kShin, {0.145, 0.03, 0.12}},
    {"left-thigh", Segment::kThigh, {-0.10, 0.70, 0.08}},
    {"left-knee", Segment::kThigh, {-0.155, 0.51, 0}},
    {"left-shin", Segment::kShin, {-0.10, 0.29, 0.05}},
    {"left-ankle", Segment::kShin, {-0.14, 0.08, -0.02}},
    {"left-big-toe", Segment::kShin, {-0.08, 0.035, 0.15}},
    {"left-little-toe", Segment::kShin, {-0.145, 0.03, 0.12}},
}};
constexpr double kSuitHeight = 1.8;
constexpr double kLowestMarker = 0.03;  // above the floor, of a foot that stands

// Joints of the right side.
constexpr Vector3 kShoulder{0.19, 1.43, 0};
constexpr Vector3 kElbow{0.45, 1.43, 0};
constexpr Vector3 kHip{0.09, 0.93, 0};
constexpr Vector3 kKnee{0.09, 0.50, 0};

template <typename Rotation>
Vector3 TurnAround(Vector3 joint, Vector3 p, Rotation rotate) {
  return joint + rotate(p - joint);
}

// A marker of the right arm; swing is positive towards the front, in radians.
Vector3 SwingArm(Vector3 p, bool forearm, double swing) {
  constexpr double kLowered = 1.35;  // from the T-pose
  if (forearm) {
    p = TurnAround(kElbow, p, [](Vector3 v) { return RotateAboutY(v, -0.4); });
  }
  return TurnAround(kShoulder, p, [swing](Vector3 v) {
    return RotateAboutX(RotateAboutZ(v, -kLowered), -swing);
  });
}

// A marker of the right leg; stride runs from 0 to 1 over one double step.
Vector3 SwingLeg(Vector3 p, bool shin, double stride) {
  const double swing = 0.42 * std::sin(FullTurns(stride));
  // The knee bends while the leg comes forward.
  const double lift = std::max(0.0, std::cos(FullTurns(stride)));
  if (shin) {
    p = TurnAround(kKnee, p,
                   [lift](Vector3 v) { return RotateAboutX(v, 0.1 + 0.8 * lift * lift); });
  }
  return TurnAround(kHip, p, [swing](Vector3 v) { return RotateAboutX(v, -swing); });
}

Vector3 Step(const SuitMarker& marker, double stride) {
  if (marker.segment == Segment::kTrunk) return marker.position;
  const bool left = marker.position.x < 0;
  const double side = left ? -1 : 1;
  const double own_stride = left ? stride + 0.5 : stride;
  Vector3 p = marker.position;
  p.x *= side;
  if (marker.segment == Segment::kUpperArm || marker.segment == Segment::kForearm) {
    p = SwingArm(p, marker.segment == Segment::kForearm, -0.35 * std::sin(FullTurns(own_stride)));
  } else {
    p = SwingLeg(p, marker.segment == Segment::kShin, own_stride);
  }
  p.x *= side;
  return p;
}

void PutLowestFootOnFloor(std::vector<Vector3>& markers) {
  double lowest = markers.front().y;
  for (const Vector3& marker : markers) lowest = std::min(lowest, marker.y);
  for (Vector3& marker : markers) marker.y += kLowestMarker - lowest;
}

}  // namespace

std::span<const std::string> Person::MarkerNames() {
  static const std::vector<std::string> names = [] {
    std::vector<std::string> result;
    for (const SuitMarker& marker : kSuit) result.push_back(marker.name);
    return result;
  }();
  return names;
}

std::vector<Vector3> Person::MarkersAt(double loop) const {
  std::vector<Vector3> markers;
  markers.reserve(kSuit.size());
  for (const SuitMarker& marker : kSuit) {
    markers.push_back(walks ? Step(marker, strides * loop) : marker.position);
  }
  if (walks) PutLowestFootOnFloor(markers);

  // The circle is walked with the face along its tangent.
  const double around = walks ? FullTurns(laps * loop) : 0;
  const double facing = walks ? around + FullTurns(0.25) : 0;
  const double radius = walks ? circle : 0;
  const Vector3 place{centre_x + radius * std::sin(around), 0,
                      centre_z + radius * std::cos(around)};
  for (Vector3& marker : markers) {
    marker = place + RotateAboutY(height / kSuitHeight * marker, facing);
  }
  return markers;
}

}  // namespace simulated_cameras
