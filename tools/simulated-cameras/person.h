#pragma once

#include <span>
#include <string>
#include <vector>

#include "tools/simulated-cameras/geometry.h"

namespace simulated_cameras {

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

  std::vector<std::string> MarkerNames() const;
  static std::span<const std::string> JointNames();

  // Positions in the order of the names; loop runs from 0 to 1.
  std::vector<Vector3> MarkersAt(double loop) const;
  std::vector<Vector3> JointsAt(double loop) const;
};

}  // namespace simulated_cameras
