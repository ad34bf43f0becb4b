/*
 * Stores the edges of a pixel rectangle in 16 bits each and derives its size from them.
 */
#pragma once

#include <cstdint>

namespace Vistrel {

// A rectangle of image pixels, its edges included.
class Window {
 public:
  std::uint16_t Left() const { return left_; }
  std::uint16_t Top() const { return top_; }
  std::uint16_t Right() const { return right_; }
  std::uint16_t Bottom() const { return bottom_; }
  // Columns 0 to 1279 make 1280, and a default window measures 1 by 1.
  std::uint16_t Width() const { return static_cast<std::uint16_t>(right_ - left_ + 1); }
  std::uint16_t Height() const { return static_cast<std::uint16_t>(bottom_ - top_ + 1); }

  // The casts keep the low 16 bits and the order goes unchecked, so callers must pass ordered
  // edges from 0 to 65535.
  void SetExtents(int left, int top, int right, int bottom) {
    left_ = static_cast<std::uint16_t>(left);
    top_ = static_cast<std::uint16_t>(top);
    right_ = static_cast<std::uint16_t>(right);
    bottom_ = static_cast<std::uint16_t>(bottom);
  }

 private:
  std::uint16_t left_ = 0;
  std::uint16_t top_ = 0;
  std::uint16_t right_ = 0;
  std::uint16_t bottom_ = 0;
};

}  // namespace Vistrel
