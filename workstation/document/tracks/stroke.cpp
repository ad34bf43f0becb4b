/*
 * Lengthens a stroke to a given frame, with values on a straight line from the nearer end.
 */
#include "workstation/document/tracks/stroke.h"

#include <cmath>

void Stroke::ExtendTo(int frame, float value) {
  if (IsEmpty()) {
    first_ = frame;
    values_.push_back(value);
    return;
  }
  const bool is_behind = frame > GetLast();
  const int steps = is_behind ? frame - GetLast() : first_ - frame;
  const float from = is_behind ? values_.back() : values_.front();
  // Inside the stroke, steps isn't positive and nothing happens. From 2 at frame 4 to 8 at frame
  // 7, it adds 4, 6 and 8.
  for (int step = 1; step <= steps; ++step) {
    const float next = std::lerp(from, value, static_cast<float>(step) / static_cast<float>(steps));
    is_behind ? values_.push_back(next) : values_.push_front(next);
  }
  if (frame < first_) first_ = frame;
}
