/*
 * Tries the orders of a frame's three markers until IsWand accepts one, and selects the markers in
 * that order. The selection is emptied first, so it stays empty for a frame without a wand.
 */
#include "camera-library/core/trackers/linear_wand_selector.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "camera-library/core/math/angle.h"
#include "camera-library/core/math/vector3.h"

namespace Core {

void cLinearWandSelector::Process(const cTracker2DFrame& frame) {
  selection_.Clear();
  if (frame.Count() != 3) return;
  // Must start sorted, since next_permutation reports the end once it wraps round to this order.
  // The continue below still runs the loop's condition, which moves on to the next order.
  std::array order{0, 1, 2};
  do {
    if (!IsWand(frame[order[0]], frame[order[1]], frame[order[2]])) continue;
    for (const int i : order) selection_.Add(frame[i]);
    return;
  } while (std::ranges::next_permutation(order).found);
}

const cTracker2DMarker* cLinearWandSelector::GetSelection(int i) const {
  return i >= 0 && i < selection_.Count() ? &selection_[i] : nullptr;
}

bool cLinearWandSelector::IsWand(const cTracker2DMarker& far_end, const cTracker2DMarker& middle,
                                 const cTracker2DMarker& near_end) const {
  constexpr double kMaximumBend = 5;  // degrees
  constexpr double kRatioTolerance = 0.05;
  const Vector3 a(far_end.x, far_end.y, 0);
  const Vector3 b(middle.x, middle.y, 0);
  const Vector3 c(near_end.x, near_end.y, 0);
  const double length = a.distance(c);
  const double far_part = a.distance(b);
  const double near_part = b.distance(c);
  const double expected_ratio = (wand_length_ - wand_center_offset_) / wand_length_;
  // Requiring the near part to be strictly shorter keeps a wand from also passing with its ends
  // exchanged.
  return RadiansToDegrees((b - a).angleBetween(c - a)) < kMaximumBend &&  //
         near_part < far_part && far_part < length &&
         std::abs(expected_ratio - far_part / length) < kRatioTolerance &&
         length > minimum_feature_size_;
}

}  // namespace Core
