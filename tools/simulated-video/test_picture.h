// The picture that the simulated cameras show; README.md describes it.
#pragma once

#include <cstdint>
#include <vector>

#include "tools/simulated-video/jpeg.h"

namespace simulated_video {

struct TestPicture {
  int width;
  int height;
  uint16_t number;
  Colour signature;  // tells the cameras apart

  // BT.601 with the limited range.
  std::vector<uint8_t> AsYuy2() const;
  std::vector<uint8_t> AsJpeg() const;
};

}  // namespace simulated_video
