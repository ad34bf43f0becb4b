#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace Vistrel {

// A coordinate truncated towards zero, kept within 16 bits; 0 for what is no number.
inline std::int16_t TruncateToPixel(float coordinate) {
  if (std::isnan(coordinate)) return 0;
  return static_cast<std::int16_t>(std::clamp(coordinate, -32768.0f, 32767.0f));
}

}  // namespace Vistrel
