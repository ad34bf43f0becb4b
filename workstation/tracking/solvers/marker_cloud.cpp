/*
 * Keeps a frame's positions in the order given, which is what an index refers to, and a second
 * list sorted by x for searches within a radius. Set replaces both and frees the claims, so
 * indices from an earlier frame mean nothing afterwards. The free functions work on such indices:
 * they count them, compare distances within a bone and settle competing offers.
 */
#include "workstation/tracking/solvers/marker_cloud.h"

#include <cmath>
#include <cstdint>

int CountAssigned(std::span<const int> assignment) {
  return static_cast<int>(assignment.size() - std::ranges::count(assignment, kNoIndex));
}

void MarkerCloud::Set(std::span<const CVector3> positions) {
  positions_.assign(positions.begin(), positions.end());
  claims_.assign(positions.size(), {});
  by_x_.clear();
  for (int i = 0; i < GetCount(); ++i) {
    // One that isn't finite keeps its index and its claim but stays out of this list, as a NaN
    // would break the order that the sort and the binary search rely on.
    if (std::isfinite(positions[i].SquaredLength())) by_x_.push_back({positions[i], i});
  }
  std::sort(by_x_.begin(), by_x_.end(),
            [](const Entry& a, const Entry& b) { return a.position.x < b.position.x; });
}

Sightings MarkerCloud::GetSightings(const Assignment& assignment) const {
  Sightings sightings(assignment.size());
  for (size_t i = 0; i < assignment.size(); ++i) {
    if (assignment[i] != kNoIndex) sightings[i] = positions_[assignment[i]];
  }
  return sightings;
}

float GetLargestPairError(const Rig& rig, int bone, const Assignment& assignment,
                          const MarkerCloud& cloud) {
  const std::span<const int> markers = rig.GetMarkersOf(bone);
  const std::span<const CVector3> pattern = rig.GetPatternOf(bone);
  float largest = 0;
  for (size_t i = 0; i < markers.size(); ++i) {
    const int measurement = assignment[markers[i]];
    for (size_t j = 0; measurement != kNoIndex && j < i; ++j) {
      const int other = assignment[markers[j]];
      if (other == kNoIndex) continue;
      const float distance = Distance(cloud.GetPosition(measurement), cloud.GetPosition(other));
      largest = std::max(largest, std::abs(distance - Distance(pattern[i], pattern[j])));
    }
  }
  return largest;
}

void AcceptNearestOffers(std::vector<MarkerOffer>& offers, const MarkerCloud& cloud) {
  std::sort(offers.begin(), offers.end(), [](const MarkerOffer& a, const MarkerOffer& b) {
    return a.squared_distance < b.squared_distance;
  });
  std::vector<uint8_t> taken(cloud.GetCount());
  for (const MarkerOffer& offer : offers) {
    // If A is offered 1 at distance 1, and B is offered 1 at 2 and 2 at 3, A gets 1 and B gets 2.
    // A marker assigned before the call keeps what it has.
    if (*offer.assigned != kNoIndex || taken[offer.measurement]) continue;
    *offer.assigned = offer.measurement;
    taken[offer.measurement] = true;
  }
}
