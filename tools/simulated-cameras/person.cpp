/*
 * Works out where the markers, joints and solid parts of a walking or standing person are at a
 * given time. StanceAt turns the time into a place, a facing and a pose; a Placement then carries
 * points of a fixed T-pose into the world. Inside it, PutInto turns a point about its joints, Lean
 * tilts the whole body, and a shift, a scale and a turn about the vertical finish the job.
 * Markers, joints and solids go through the same steps, so they stay together.
 */
#include "tools/simulated-cameras/person.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>

namespace simulated_cameras {
namespace {

// The segment decides which joints turn a point. kHip is the root: PutInto leaves its points where
// they are.
enum class Segment { kHip, kTrunk, kHead, kUpperArm, kForearm, kHand, kThigh, kShin, kFoot };

// The 34 and 38 marker suits share their variants of head and upper arms; the larger one adds
// heels and toe tips.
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
    {"hip-right", Segment::kHip, {0.16, 1.066, 0}},
    {"hip-left", Segment::kHip, {-0.16, 1.066, 0}},
    {"hip-front", Segment::kHip, {0, 1.066, 0.12}},
    {"hip-back", Segment::kHip, {-0.05, 1.066, -0.13}},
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
// The height for which the coordinates of markers, joints and solids are given; Placement scales
// from it.
constexpr double kSuitHeight = 1.8;
// The little toes are at this height in the table, so a T-pose is hardly shifted at all.
constexpr double kLowestMarker = 0.03;  // above the floor, of a foot that stands

// The joints, of the right side where there are two. They are where the suit's markers make a
// fitted skeleton expect them.
constexpr Vector3 kAbdomen{0, 1.08, -0.03};
constexpr Vector3 kChest{0, 1.22, -0.02};
constexpr Vector3 kSkull{0, 1.558, 0};
constexpr Vector3 kShoulder{0.19, 1.43, 0};
constexpr Vector3 kElbow{0.45, 1.43, 0};
constexpr Vector3 kWrist{0.67, 1.42, 0};
constexpr Vector3 kHip{0.096, 0.93, 0};
constexpr Vector3 kKnee{0.095, 0.51, 0};
constexpr Vector3 kAnkle{0.10, 0.08, -0.02};

// Mirroring twice gives the point back, so the same function leads to the right side and home
// again.
constexpr Vector3 OnTheLeft(Vector3 p) { return {-p.x, p.y, p.z}; }

// A joint belongs to the segment on its inner side: the elbow moves with the upper arm and is not
// affected by its own angles. JointNames and JointsAt both follow this order.
constexpr std::array<BodyPoint, 15> kJoints{{
    {"hip", Segment::kHip, {0, 0.966, 0}},
    {"neck", Segment::kTrunk, {0, 1.43, 0}},
    {"head", Segment::kTrunk, kSkull},
    {"right-shoulder", Segment::kTrunk, kShoulder},
    {"right-elbow", Segment::kUpperArm, kElbow},
    {"right-wrist", Segment::kForearm, kWrist},
    {"left-shoulder", Segment::kTrunk, OnTheLeft(kShoulder)},
    {"left-elbow", Segment::kUpperArm, OnTheLeft(kElbow)},
    {"left-wrist", Segment::kForearm, OnTheLeft(kWrist)},
    {"right-hip", Segment::kHip, kHip},
    {"right-knee", Segment::kThigh, kKnee},
    {"right-ankle", Segment::kShin, kAnkle},
    {"left-hip", Segment::kHip, OnTheLeft(kHip)},
    {"left-knee", Segment::kThigh, OnTheLeft(kKnee)},
    {"left-ankle", Segment::kShin, OnTheLeft(kAnkle)},
}};

std::vector<BodyPoint> SuitOf(int markers) {
  std::vector<BodyPoint> suit;
  std::ranges::copy_if(kMarkers, std::back_inserter(suit), [=](const BodyPoint& marker) {
    // The table holds 27 markers for all suits, 9 for k36, 7 for k34And38 and 4 for k38, which
    // gives 36, 34 and 38. The order of the table is kept, so names, positions and slips share an
    // index.
    return marker.suits == Suits::kAll || (marker.suits == Suits::k36 && markers == 36) ||
           (marker.suits == Suits::k34And38 && markers != 36) ||
           (marker.suits == Suits::k38 && markers == 38);
  });
  return suit;
}

// What hides markers: as much of flesh and bone as fits under a suit's markers.
struct BodySolid {
  Segment segment;  // that it moves with
  Vector3 from;     // both as a BodyPoint's position; the left side's are mirrored
  Vector3 to;
  double radius;
};
// Arms and legs are given for the right side, and SolidsIn mirrors them. The trunk's two upright
// solids are both listed, because it does not mirror the trunk.
constexpr BodySolid kSolids[] = {
    {Segment::kHip, {-0.06, 1.01, 0}, {0.06, 1.01, 0}, 0.095},
    {Segment::kTrunk, {0.06, 1.17, 0}, {0.06, 1.34, 0}, 0.10},
    {Segment::kTrunk, {-0.06, 1.17, 0}, {-0.06, 1.34, 0}, 0.10},
    {Segment::kTrunk, {-0.14, 1.42, 0}, {0.14, 1.42, 0}, 0.065},
    {Segment::kHead, {0, 1.58, 0.01}, {0, 1.71, 0.01}, 0.08},
    {Segment::kUpperArm, {0.20, 1.43, 0}, {0.41, 1.43, 0}, 0.04},
    {Segment::kForearm, {0.46, 1.43, 0}, {0.66, 1.42, 0}, 0.03},
    {Segment::kHand, {0.69, 1.42, 0}, {0.80, 1.42, 0}, 0.02},
    {Segment::kThigh, {0.096, 0.90, 0}, {0.095, 0.58, 0}, 0.065},
    {Segment::kShin, {0.095, 0.46, 0}, {0.10, 0.12, -0.02}, 0.045},
    {Segment::kFoot, {0.10, 0.04, -0.03}, {0.11, 0.03, 0.12}, 0.022},
};

bool IsOfArm(Segment segment) {
  return segment == Segment::kUpperArm || segment == Segment::kForearm || segment == Segment::kHand;
}
bool IsOfLeg(Segment segment) {
  return segment == Segment::kThigh || segment == Segment::kShin || segment == Segment::kFoot;
}

Vector3 TurnAround(Vector3 joint, Vector3 p, Vector3 angles) {
  // The joint itself stays where it is, and a point keeps its distance from it.
  return joint + RotateAboutZXY(p - joint, angles);
}

// Points of the right side.
Vector3 TurnArm(Vector3 p, Segment segment, const Pose::Side& side) {
  // The outermost joint turns first, while the rest of the arm is still in the T-pose, because
  // kWrist, kElbow and kShoulder are T-pose positions. If the shoulder turned first, kElbow would
  // no longer be where the elbow is.
  if (segment == Segment::kHand) p = TurnAround(kWrist, p, side.wrist);
  if (segment != Segment::kUpperArm) p = TurnAround(kElbow, p, side.elbow);
  return TurnAround(kShoulder, p, side.shoulder);
}
Vector3 TurnLeg(Vector3 p, Segment segment, const Pose::Side& side) {
  // From the outside inwards as in TurnArm: a foot turns about ankle, knee and hip, a thigh about
  // the hip alone.
  if (segment == Segment::kFoot) p = TurnAround(kAnkle, p, side.ankle);
  if (segment != Segment::kThigh) p = TurnAround(kKnee, p, side.knee);
  return TurnAround(kHip, p, side.hip);
}

// Where a point of the T-pose goes.
Vector3 PutInto(const Pose& pose, Segment segment, Vector3 p) {
  // The sign of x tells the side, so a limb's point, its slip included, must not cross x = 0, or
  // it would follow the other limb.
  const bool is_left = p.x < 0;
  const Pose::Side& side = is_left ? pose.left : pose.right;
  if (IsOfArm(segment) || IsOfLeg(segment)) {
    const auto turn = IsOfArm(segment) ? TurnArm : TurnLeg;
    // A left point is mirrored to the right, turned there and mirrored back, so equal angles on
    // both sides give a symmetrical pose.
    p = is_left ? OnTheLeft(turn(OnTheLeft(p), segment, side)) : turn(p, segment, side);
  }
  // Neither the spine nor the head moves the hips and legs; arms, trunk and head go on to the
  // spine.
  if (segment == Segment::kHip || IsOfLeg(segment)) return p;
  if (segment == Segment::kHead) p = TurnAround(kSkull, p, pose.head);
  // Each of two joints takes half of the spine's angles, so a bend of 0.4 is 0.2 at the chest and
  // 0.2 at the abdomen. The chest comes first because the abdomen carries it.
  return TurnAround(kAbdomen, TurnAround(kChest, p, 0.5 * pose.spine), 0.5 * pose.spine);
}

// Takes points of someone's T-pose to the world.
class Placement {
 public:
  Placement(const Person& person, const Stance& stance)
      : stance_(stance), scale_(person.height / kSuitHeight) {
    double lowest = kSuitHeight;
    // Slips are left out here, so a displaced toe marker does not lift the body, and markers,
    // joints and solids in one stance get the same rise.
    for (const BodyPoint& marker : SuitOf(person.markers)) {
      lowest = std::min(lowest, Lean(marker.segment, marker.position).y);
    }
    rise_ = {0, kLowestMarker - lowest, 0};
  }

  Vector3 operator()(Segment segment, Vector3 point) const {
    // The rise is measured on the 1.8 m body and so is added before scaling. On someone 1.6 m tall
    // the lowest marker ends at 0.03 * 1.6 / 1.8, about 0.027 m.
    const Vector3 posed = Lean(segment, point) + rise_;
    return stance_.place + RotateAboutY(scale_ * posed, stance_.facing);
  }

 private:
  Vector3 Lean(Segment segment, Vector3 point) const {
    const Vector3 posed = PutInto(stance_.pose, segment, point);
    // The lean comes after the pose and takes the legs along, unlike the spine's angles.
    return stance_.lean == 0 ? posed : TurnAround(kAbdomen, posed, {stance_.lean, 0, 0});
  }

  // Held by reference, so the stance has to outlive the Placement.
  const Stance& stance_;
  const double scale_;
  Vector3 rise_;
};

// From 0 to 1 as x is, beginning and ending at rest.
double Ease(double x) { return (1 - std::cos(FullTurns(std::clamp(x, 0.0, 1.0) / 2))) / 2; }

std::vector<std::string> NamesOf(std::span<const BodyPoint> points) {
  std::vector<std::string> names;
  for (const BodyPoint& point : points) names.push_back(point.name);
  return names;
}

}  // namespace

std::vector<std::string> Person::MarkerNames() const { return NamesOf(SuitOf(markers)); }

std::span<const std::string> Person::JointNames() {
  // Built at the first call and kept until the program ends, so the returned span stays valid.
  static const std::vector<std::string> names = NamesOf(kJoints);
  return names;
}

// A circle is walked with the face along its tangent.
Stance Person::StanceAt(double loop) const {
  const Vector3 centre{centre_x, 0, centre_z};
  const Pose walking = WalkingPose(strides * loop);
  if (motion == Motion::kTPose) return {.place = centre};
  if (motion == Motion::kWalk) {
    // Laps are whole numbers, so the walk ends a loop where it began it. At 0 the person is on the
    // +z side of the centre and faces +x, a quarter turn ahead of the angle on the circle.
    const double around = FullTurns(laps * loop);
    return {.place = centre + circle * Vector3{std::sin(around), 0, std::cos(around)},
            .facing = around + FullTurns(0.25),
            .pose = walking};
  }
  constexpr double kHeld = 0.4;    // of a lap's time
  constexpr double kChange = 0.2;  // of the walk's, at either end
  // Negative while the T-pose is held, then 0 to 1 over the rest of the lap. At 3.39 laps it is
  // below 0, and at 3.7 laps it is (0.7 - 0.4) / 0.6 = 0.5. Ease clamps the negative values to 0.
  const double walked = (laps * loop - std::floor(laps * loop) - kHeld) / (1 - kHeld);
  const double around = FullTurns(Ease(walked));
  // This circle passes through the centre point, so the held pose stands exactly where kTPose puts
  // it and faces the same way. The walking pose fades in over the first fifth of the walk and out
  // over the last: at walked = 0.1 the share is Ease(0.5) = 0.5.
  return {.place = centre + circle * Vector3{1 - std::cos(around), 0, std::sin(around)},
          .facing = around,
          .pose = Blend({}, walking, Ease(std::min(walked, 1 - walked) / kChange))};
}

std::vector<Vector3> Person::MarkersIn(const Stance& stance) const {
  const Placement place(*this, stance);
  std::vector<Vector3> positions;
  for (const BodyPoint& marker : SuitOf(markers)) {
    // The number of positions so far is this marker's index in the suit.
    const std::size_t index = positions.size();
    const Vector3 slip = index < slips.size() ? slips[index] : Vector3{};
    // The slip is added in the T-pose, so it turns with the segment and scales with the person's
    // height.
    positions.push_back(place(marker.segment, marker.position + slip));
  }
  return positions;
}

std::vector<Vector3> Person::JointsAt(double loop) const {
  // Kept in a variable because the Placement refers to it.
  const Stance stance = StanceAt(loop);
  const Placement place(*this, stance);
  std::vector<Vector3> positions;
  for (const BodyPoint& joint : kJoints) positions.push_back(place(joint.segment, joint.position));
  return positions;
}

Solids Person::SolidsIn(const Stance& stance) const {
  const Placement place(*this, stance);
  Solids solids;
  for (const BodySolid& solid : kSolids) {
    // Placement scales points but not lengths, so the radius is scaled here: 0.095 becomes about
    // 0.084 on someone 1.6 m tall.
    const double radius = solid.radius * height / kSuitHeight;
    const auto add = [&](Vector3 from, Vector3 to) {
      solids.push_back({place(solid.segment, from), place(solid.segment, to), radius});
    };
    add(solid.from, solid.to);
    if (IsOfArm(solid.segment) || IsOfLeg(solid.segment)) {
      add(OnTheLeft(solid.from), OnTheLeft(solid.to));
    }
  }
  return solids;
}

Pose Blend(const Pose& from, const Pose& to, double share) {
  // Angles are blended component by component. A share of 0 gives the first pose exactly, which
  // the held T-pose relies on; the share is not clamped.
  const auto blend = [share](Vector3 a, Vector3 b) { return a + share * (b - a); };
  const auto blend_sides = [&](const Pose::Side& a, const Pose::Side& b) {
    return Pose::Side{blend(a.shoulder, b.shoulder), blend(a.elbow, b.elbow),
                      blend(a.wrist, b.wrist),       blend(a.hip, b.hip),
                      blend(a.knee, b.knee),         blend(a.ankle, b.ankle)};
  };
  return {blend(from.spine, to.spine), blend(from.head, to.head), blend_sides(from.right, to.right),
          blend_sides(from.left, to.left)};
}

Pose WalkingPose(double stride) {
  // In radians, about 77 degrees.
  constexpr double kLowered = 1.35;  // the arms, from the T-pose
  const auto side_at = [](double phase) {
    // This rises while the cosine is positive, which is when the knee lifts. Squaring the lift
    // below makes the bend start and stop smoothly, between 0.1 and 0.9 radians.
    const double forward = std::sin(phase);
    // The knee bends while the leg comes forward.
    const double lift = std::max(0.0, std::cos(phase));
    return Pose::Side{
        // The arm swings against the leg.
        .shoulder = {0.35 * forward, 0, -kLowered},
        .elbow = {0, -0.4, 0},
        .wrist = {0.25 * forward, 0, 0.2 * std::cos(phase)},
        .hip = {-0.42 * forward, 0, 0},
        .knee = {0.1 + 0.8 * lift * lift, 0, 0},
        // The toes rise in front of the body and push off behind it.
        .ankle = {-0.15 * forward, 0.1, 0},
    };
  };
  // Whole strides return to the same pose. The left side runs half a stride behind the right, so
  // one leg swings forward while the other goes back.
  const double phase = FullTurns(stride);
  return {.spine = {},
          // It looks from side to side, and nods with every step.
          .head = {0.06 * std::sin(2 * phase), 0.3 * std::sin(phase), 0},
          .right = side_at(phase),
          .left = side_at(phase + FullTurns(0.5))};
}

}  // namespace simulated_cameras
