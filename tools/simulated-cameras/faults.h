#pragma once

#include <chrono>
#include <iosfwd>
#include <random>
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
  bool counts_alone = false;           // its own frames, whatever the others' rate is
  double loss = 0;                     // part of all its datagrams that get lost, one by one
  std::chrono::milliseconds delay{0};  // of everything the camera sends
  bool foreign = false;                // frames in its name come from another address as well

  // Takes one order, for example "lose-fragment" with "last 3". False when it makes no sense.
  bool Order(const std::string& fault, std::istream& arguments);

  // Loses or swaps the datagrams of one frame as ordered.
  void Damage(std::vector<Bytes>& fragments);

  // Whether the next datagram gets lost on its way.
  bool LosesNext() { return loss > 0 && std::bernoulli_distribution(loss)(chance); }
  std::minstd_rand chance;
};

}  // namespace simulated_cameras
