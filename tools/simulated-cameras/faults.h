#pragma once

#include <chrono>
#include <iosfwd>
#include <string>
#include <vector>

#include "tools/simulated-cameras/wire.h"

namespace simulated_cameras {

// What goes wrong with one camera, by order of a test.
struct Faults {
  bool muted = false;                  // sends nothing at all
  int lost_acknowledgements = 0;       // still to come
  int lost_fragments = 0;              // still to come
  int lost_index = 0;                  // of the fragment to lose; the last one when negative
  int swapped_frames = 0;              // still to come: their first two fragments change places
  int counter_offset = 0;              // added to the frame numbers
  std::chrono::milliseconds delay{0};  // of everything the camera sends
  bool foreign = false;                // frames in its name come from another address as well

  // Takes one order, for example "lose-fragment" with "last 3". False when it makes no sense.
  bool Order(const std::string& fault, std::istream& arguments);

  // Loses or swaps the datagrams of one frame as ordered.
  void Damage(std::vector<Bytes>& fragments);
};

}  // namespace simulated_cameras
