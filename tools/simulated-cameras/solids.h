#pragma once

#include <vector>

#include "tools/simulated-cameras/geometry.h"

namespace simulated_cameras {

// What hides the markers behind it: a ball that was drawn along a line.
struct Capsule {
  Vector3 from;
  Vector3 to;
  double radius = 0;  // metres
};
using Solids = std::vector<Capsule>;

// Whether one of them stands between the eye and the point. A point on its skin is seen from
// outside.
bool IsBlocked(const Solids& solids, Vector3 eye, Vector3 point);

}  // namespace simulated_cameras
