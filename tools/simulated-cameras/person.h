#pragma once

#include <span>
#include <string>
#include <vector>

#include "tools/simulated-cameras/geometry.h"

namespace simulated_cameras {

// Someone in a suit with 36 markers who walks in a circle or stands in a T-pose.
struct Person {
  double height = 1.8;  // metres
  bool walks = true;
  double centre_x = 0;  // of the circle, or where the T-pose stands
  double centre_z = 0;
  double circle = 1.6;  // metres, radius
  int laps = 8;         // in one loop of the scene
  int strides = 56;     // double steps in one loop

  static std::span<const std::string> MarkerNames();
  static std::span<const std::string> JointNames();

  // Positions in the order of the names; loop runs from 0 to 1.
  std::vector<Vector3> MarkersAt(double loop) const;
  std::vector<Vector3> JointsAt(double loop) const;
};

}  // namespace simulated_cameras
