#pragma once

#include <span>
#include <string>
#include <vector>

#include "tools/simulated-cameras/geometry.h"
#include "tools/simulated-cameras/solids.h"

namespace simulated_cameras {

// What each joint turns by from the T-pose, for RotateAboutZXY. The left side mirrors the right
// one.
struct Pose {
  struct Side {
    Vector3 shoulder = {};
    Vector3 elbow = {};
    Vector3 wrist = {};
    Vector3 hip = {};
    Vector3 knee = {};
    Vector3 ankle = {};
  };

  Vector3 spine = {};
  Vector3 head = {};
  Side right = {};
  Side left = {};
};

// How and where somebody stands, on the floor with whatever is lowest.
struct Stance {
  Vector3 place = {};
  double facing = 0;  // radians about y; at 0 it is along +z
  double lean = 0;    // of the whole body, forwards; half a right angle is 0.785
  Pose pose = {};
};

// Someone in a marker suit.
struct Person {
  enum class Motion {
    kWalk,  // in a circle
    kTPose,
    kTPoseAndWalk,  // begins every lap with a T-pose, out of which the circle leads
  };

  double height = 1.8;  // metres
  int markers = 36;     // 34, 36 or 38
  Motion motion = Motion::kWalk;
  double centre_x = 0;  // of the circle, or where the T-pose stands
  double centre_z = 0;
  double circle = 1.6;  // metres, radius
  int laps = 8;         // in one loop of the scene
  int strides = 56;     // double steps in one loop
  // By marker: how far it is worn from where it belongs, in metres on someone 1.8 m tall. Markers
  // beyond the last entry are in their places.
  std::vector<Vector3> slips = {};

  std::vector<std::string> MarkerNames() const;
  static std::span<const std::string> JointNames();

  // Positions in the order of the names; loop runs from 0 to 1.
  std::vector<Vector3> MarkersAt(double loop) const { return MarkersIn(StanceAt(loop)); }
  std::vector<Vector3> JointsAt(double loop) const;
  Solids SolidsAt(double loop) const { return SolidsIn(StanceAt(loop)); }

  Stance StanceAt(double loop) const;
  std::vector<Vector3> MarkersIn(const Stance& stance) const;
  Solids SolidsIn(const Stance& stance) const;
};

// The pose on the way from one to the other.
Pose Blend(const Pose& from, const Pose& to, double share);

// How the limbs are in a walk; a stride is a double step and runs from 0 to 1.
Pose WalkingPose(double stride);

}  // namespace simulated_cameras
