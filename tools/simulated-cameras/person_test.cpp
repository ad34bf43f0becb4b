/*
 * Tests the body's movement through the positions of named markers and joints. One test compares
 * distances during the walk with those in the T-pose, to show which joint a segment turns about.
 * The other follows the motion that alternates between T-pose and walk, and checks that it holds
 * still, moves away and does not jump.
 */
#include "tools/simulated-cameras/person.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>

namespace simulated_cameras {
namespace {

// Markers by their names, joints by theirs behind a "@".
std::map<std::string, Vector3> PointsOf(const Person& person, double loop) {
  // The prefix is needed because some names, such as "right-elbow", belong to both a marker and a
  // joint.
  std::map<std::string, Vector3> points;
  const std::vector<Vector3> markers = person.MarkersAt(loop);
  const std::vector<Vector3> joints = person.JointsAt(loop);
  for (std::size_t i = 0; i < markers.size(); ++i) points[person.MarkerNames()[i]] = markers[i];
  for (std::size_t i = 0; i < joints.size(); ++i) points["@" + Person::JointNames()[i]] = joints[i];
  return points;
}

// The most by which the walk changes the distance that two points have in the T-pose.
double StretchInTheWalk(const std::string& a, const std::string& b) {
  const auto distance = [&](const Person& person, double loop) {
    const auto points = PointsOf(person, loop);
    const Vector3 between = points.at(a) - points.at(b);
    return std::sqrt(Dot(between, between));
  };
  // Both persons are 1.6 m tall, so a difference comes from the pose and not from the scale.
  const double at_rest = distance({.height = 1.6, .motion = Person::Motion::kTPose}, 0);
  double stretch = 0;
  // With 56 strides in a loop, one step is about 2.08 strides, so successive samples fall on
  // different phases of the stride.
  for (double loop = 0; loop < 1; loop += 0.0371) {
    stretch = std::max(stretch, std::abs(distance({.height = 1.6}, loop) - at_rest));
  }
  return stretch;
}

TEST(Person, EverySegmentTurnsAboutTheJointThatIsTold) {
  // A marker of the segment, its joint, and a point on the other side of the joint.
  const std::string cases[][3] = {
      {"head-front", "@head", "right-shoulder-top"},
      {"right-upper-arm", "@right-shoulder", "@hip"},
      {"@left-wrist", "@left-elbow", "left-upper-arm"},
      {"left-wrist-front", "@left-wrist", "@left-elbow"},
      {"right-thigh", "@right-hip", "hip-front"},
      {"left-shin", "@left-knee", "left-thigh"},
      {"right-big-toe", "@right-ankle", "right-shin"},
  };
  for (const auto& [point, joint, beyond] : cases) {
    // Both points keep their distance from the joint, yet the distance between them changes by
    // more than 2 mm. That can happen when the two turn against each other about this joint.
    EXPECT_LT(StretchInTheWalk(point, joint), 1e-9) << point;
    EXPECT_LT(StretchInTheWalk(beyond, joint), 1e-9) << beyond;
    EXPECT_GT(StretchInTheWalk(point, beyond), 0.002) << point;
  }
}

TEST(Person, HoldsTheTPoseInEveryLapAndLeavesItWithoutAJump) {
  for (const int markers : {34, 36, 38}) {
    Person person{.markers = markers, .motion = Person::Motion::kTPose, .circle = 0.6};
    const std::vector<Vector3> t_pose = person.MarkersAt(0);
    ASSERT_EQ(std::ssize(t_pose), markers);
    person.motion = Person::Motion::kTPoseAndWalk;
    const auto farthest = [](const std::vector<Vector3>& a, const std::vector<Vector3>& b) {
      double most = 0;
      for (size_t i = 0; i < a.size(); ++i) most = std::max(most, Dot(a[i] - b[i], a[i] - b[i]));
      return std::sqrt(most);
    };
    // The T-pose is held for the first 0.4 of a lap, so 3.39 laps is just before it ends. The
    // match is exact because the walking pose has a share of 0.
    EXPECT_EQ(farthest(person.MarkersAt(3.39 / person.laps), t_pose), 0);
    // At 3.7 laps half the circle is done, which puts the person its diameter, 1.2 m, from the
    // start.
    EXPECT_GT(farthest(person.MarkersAt(3.7 / person.laps), t_pose), 1);
    constexpr double kFrame = 1.0 / 8192;
    // A lap is 1024 of these frames. Going on to 1.1 laps covers the way out of the T-pose, the
    // return to it and the change of lap.
    for (double loop = 0; loop < 1.1 / person.laps; loop += kFrame) {
      ASSERT_LT(farthest(person.MarkersAt(loop), person.MarkersAt(loop + kFrame)), 0.06) << loop;
    }
  }
}

}  // namespace
}  // namespace simulated_cameras
