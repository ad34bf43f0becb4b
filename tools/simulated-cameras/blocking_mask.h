#pragma once

#include <memory>
#include <vector>

#include "tools/simulated-cameras/spot_image.h"
#include "tools/simulated-cameras/wire.h"

namespace simulated_cameras {

// The pixels of a camera's image in which the host wants nothing to be seen. Copies are cheap.
class BlockingMask {
 public:
  // A command of the type kBlockingMask. An update counts from its end on, and replaces the whole
  // mask. False when the command makes no sense.
  bool Take(ByteView command);

  // A spot is hidden as a whole when its centre is blocked, and else not at all.
  bool Hides(const Sighting& sighting) const;

 private:
  using Runs = std::vector<PixelRun>;

  bool EndUpdate();

  bool enabled_ = true;
  std::shared_ptr<const Runs> runs_;  // sorted; null when nothing is blocked
  Bytes update_;                      // as far as it has come
};

}  // namespace simulated_cameras
