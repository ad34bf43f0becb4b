/*
 * Narrows a frame to its four fastest markers, tries pairs of them as the ends of a line with the
 * others as its middle, and keeps the combination whose middle lies closest to the line. Process
 * empties the selection first, so a frame that fails at either step leaves nothing selected.
 */
#include "camera-library/core/trackers/linear_wand_plus_one_selector.h"

#include <array>
#include <limits>
#include <optional>
#include <utility>

#include "camera-library/core/math/geometry.h"

namespace Core {
namespace {

using FourMarkers = std::array<cTracker2DMarker, 4>;

// Indices into the four markers.
struct Roles {
  int first_end;
  int second_end;
  int middle;
  int extra;
};

std::optional<FourMarkers> FindFourFastestMarkers(const cTracker2DFrame& frame) {
  FourMarkers markers;
  // Each pick is stored before the next search, which then passes over its identity. The whole
  // array is handed over from the start, so slow markers count only if the frame holds no more
  // than four.
  for (cTracker2DMarker& marker : markers) {
    const cTracker2DMarker* fastest = FindFastestMarker(frame, markers);
    if (!fastest) return {};
    marker = *fastest;
  }
  return markers;
}

Vector Position(const cTracker2DMarker& marker) { return {marker.x, marker.y, 0}; }

// None when no marker lies between two others.
std::optional<Roles> FindStraightestLine(const FourMarkers& markers) {
  std::optional<Roles> straightest;
  float least_distance = std::numeric_limits<float>::max();
  for (int first = 0; first < 3; ++first) {
    for (int second = first + 1; second < 4; ++second) {
      for (int middle = 0; middle < 4; ++middle) {
        if (middle == first || middle == second) continue;
        float distance;
        // The distance is compared only after the call has succeeded. Of equally straight lines,
        // the first one tried stays.
        if (DistancePointLine(Position(markers[middle]), Position(markers[first]),
                              Position(markers[second]), distance) &&
            distance < least_distance) {
          least_distance = distance;
          // The four indices add up to 6, so the one left over is 6 minus the others: ends 0 and 2
          // with middle 3 leave 1.
          straightest = {first, second, middle, 0 + 1 + 2 + 3 - first - second - middle};
        }
      }
    }
  }
  return straightest;
}

}  // namespace

void cLinearWandPlusOneSelector::Process(const cTracker2DFrame& frame) {
  selection_.Clear();
  const auto markers = FindFourFastestMarkers(frame);
  if (!markers) return;
  auto roles = FindStraightestLine(*markers);
  if (!roles) return;
  if ((*markers)[roles->second_end].x < (*markers)[roles->first_end].x) {
    std::swap(roles->first_end, roles->second_end);
  }
  for (const int i : {roles->first_end, roles->middle, roles->second_end, roles->extra}) {
    selection_.Add((*markers)[i]);
  }
}

const cTracker2DMarker* cLinearWandPlusOneSelector::GetSelection(int i) const {
  return i >= 0 && i < selection_.Count() ? &selection_[i] : nullptr;
}

}  // namespace Core
