#pragma once

#include <cstdint>

// The range of a 3D take counts hundredths of a second, whatever its frame rate. Both round to the
// nearest; the rate is in frames per second, and above 0.

inline int FramesToHundredths(int frames, int rate) {
  return static_cast<int>((int64_t{frames} * 100 + rate / 2) / rate);
}

inline int HundredthsToFrames(int hundredths, int rate) {
  return static_cast<int>((int64_t{hundredths} * rate + 50) / 100);
}
