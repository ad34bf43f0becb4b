#pragma once

#include <algorithm>
#include <cmath>

#include "camera-library/core/toolkit/bytes.h"

// Small calculations that several models share.
namespace Vistrel {

// What a register gets for a computed value: truncated towards zero; 0 for what is no number.
inline int RegisterValue(double value) {
  constexpr double kLimit = 2e9;
  return std::isnan(value) ? 0 : static_cast<int>(std::clamp(value, -kLimit, kLimit));
}

// By how much Camera::FrameDecimation slows the frames down.
inline int DecimationFactor(int decimation) {
  return decimation == 1 || decimation == 3 || decimation == 7 || decimation == 15 ? decimation + 1
                                                                                   : 1;
}

// The big-endian number in the last four bytes, by which a packet tells its length.
inline std::size_t LengthTrailer(Bytes packet) {
  std::size_t length = 0;
  for (const std::uint8_t byte : packet.last(4)) length = length << 8 | byte;
  return length;
}

}  // namespace Vistrel
