#pragma once

#include <algorithm>

// A whole number with a range: a value beyond it becomes the nearest one within.
//
//   Bounded<1, 200> residual = 10;  // mm
template <int kLeast, int kMost>
class Bounded {
 public:
  static constexpr int kMinimum = kLeast;
  static constexpr int kMaximum = kMost;

  constexpr Bounded(int value = kLeast) : value_(std::clamp(value, kLeast, kMost)) {}
  constexpr operator int() const { return value_; }

 private:
  int value_;
};
