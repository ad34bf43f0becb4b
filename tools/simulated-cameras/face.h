#pragma once

#include <string>
#include <vector>

#include "tools/simulated-cameras/geometry.h"
#include "tools/simulated-cameras/solids.h"

namespace simulated_cameras {

// A face with markers on its skin, under a cap with four more. It holds still for the first 40 % of
// every act; then the head turns to either side while the jaw opens and the brows rise.
struct Face {
  int markers = 37;    // on the skin: 23, 33 or 37
  Vector3 centre;      // of the head
  double heading = 0;  // radians about y; at 0 it looks along +z
  int acts = 8;        // in one loop of the scene

  // Those of the cap first.
  std::vector<std::string> MarkerNames() const;
  // Positions in the order of the names; loop runs from 0 to 1.
  std::vector<Vector3> MarkersAt(double loop) const;
  Solids SolidsAt(double loop) const;
};

}  // namespace simulated_cameras
