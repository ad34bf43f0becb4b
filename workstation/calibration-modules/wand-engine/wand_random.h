#pragma once

#include <cstdint>

// The solver's random numbers. They are the same on every machine, so that the same samples give
// the same cameras.
class WandRandom {
 public:
  void Restart() { state_ = 0; }

  // From 0 to below the count, and at most 32767.
  int Below(int count) {
    state_ = state_ * 214013 + 2531011;
    return static_cast<int>(state_ >> 16 & 0x7FFF) % count;
  }

 private:
  uint32_t state_ = 0;
};
