#pragma once

#include <cstdint>
#include <vector>

#include "tools/simulated-cameras/spot_image.h"

namespace simulated_cameras {

// The square cells of a USB camera's image in which the host wants nothing to be seen.
class UsbMask {
 public:
  // All in pixels.
  UsbMask(int width, int height, int cell_size);

  void Enable(bool on) { enabled_ = on; }
  void Clear();
  // 18 cells of a row, the first in bit 17. Each row begins with a word of its own.
  void SetWord(int index, std::uint32_t word);
  void Block(PixelRun cells);

  // A spot is hidden as a whole when its centre is blocked, and else not at all.
  bool Hides(const Sighting& sighting) const;

 private:
  void Set(int column, int row, bool blocked);

  int cell_size_;
  int columns_;
  int rows_;
  std::vector<bool> cells_;
  bool enabled_ = true;
};

}  // namespace simulated_cameras
