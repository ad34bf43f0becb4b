/*
 * Finds the layout by its number of markers, then the marker's colour by its id.
 */
#include "workstation/view3d/models/marker_sides.h"

#include <algorithm>
#include <initializer_list>

#include "workstation/view3d/objects/palette.h"

namespace {

constexpr int kNoSideColour = 0;

struct MarkerSides {
  int marker_count;
  std::initializer_list<int32_t> blue_ids;  // the others are red
  int beyond_layout = kNoSideColour;
};

const MarkerSides kMarkerSides[] = {
    {34, {1, 5, 7, 9, 11, 13, 15, 18, 19, 20, 23, 25, 30, 32}},
    {36, {1, 5, 7, 9, 10, 12, 14, 16, 19, 21, 22, 25, 27, 32, 34}, kGlowingBlue},
    {38, {1, 5, 7, 9, 11, 13, 15, 18, 19, 20, 23, 25, 29, 32, 34, 37}},
    {45, {1,  5,  6,  8,  9,  10, 11, 13, 15, 16, 18, 20, 23,
          24, 25, 28, 30, 31, 33, 36, 38, 39, 41, 42, 45}},
};

}  // namespace

// With 34 markers, id 5 is listed and gives blue, id 2 gives red. Ids start at 1; outside the
// layout beyond_layout decides, so id 40 gives blue with 36 markers and kNoSideColour with 38. An
// unknown count gives kNoSideColour too.
int SideColourOfMarker(int marker_count, int32_t marker_id) {
  const MarkerSides* sides =
      std::ranges::find(kMarkerSides, marker_count, &MarkerSides::marker_count);
  if (sides == std::end(kMarkerSides)) return kNoSideColour;
  if (marker_id < 1 || marker_id > marker_count) return sides->beyond_layout;
  return std::ranges::count(sides->blue_ids, marker_id) > 0 ? kGlowingBlue : kGlowingRed;
}
