#pragma once

#include <deque>

// A line drawn by hand: a value for each frame of a run. It grows at its ends only.
class Stroke {
 public:
  // Goes straight on from the nearer end. A frame inside the stroke changes nothing.
  void ExtendTo(int frame, float value);

  bool IsEmpty() const { return values_.empty(); }
  int GetFirst() const { return first_; }
  int GetLast() const { return first_ + static_cast<int>(values_.size()) - 1; }
  float GetValue(int frame) const { return values_[frame - first_]; }

 private:
  int first_ = 0;
  std::deque<float> values_;  // metres
};
