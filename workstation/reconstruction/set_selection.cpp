/*
 * Reduces a frame's sets to those of one instant, by time or by frame number. Rejected sets become
 * null in place, so the vector keeps its length and every other set its index; entries that are
 * null already are skipped.
 */
#include "workstation/reconstruction/set_selection.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "workstation/data/takes-2d/point_set.h"

namespace {

using Sets = std::vector<const CS2DPointSet*>;

template <typename Condition>
void KeepIf(Sets& sets, Condition condition) {
  for (const CS2DPointSet*& set : sets) {
    if (set != nullptr && !condition(*set)) set = nullptr;
  }
}

void KeepNearMedianTime(Sets& sets, float difference) {
  std::vector<double> times;
  for (const CS2DPointSet* set : sets) {
    if (set != nullptr) times.push_back(set->time_stamp);
  }
  if (times.empty()) return;
  // For an even count this is the later of the two middle times. nth_element only reorders the
  // values, so the iterator stays valid and then points to the median.
  const auto median = times.begin() + times.size() / 2;
  std::nth_element(times.begin(), median, times.end());
  KeepIf(sets,
         [&](const CS2DPointSet& set) { return std::abs(set.time_stamp - *median) <= difference; });
}

// Of a frame's number all devices know only the low byte.
uint8_t SharedId(const CS2DPointSet& set) { return static_cast<uint8_t>(set.frame_id); }

void KeepMostFrequentId(Sets& sets) {
  std::array<int, 256> counts{};
  for (const CS2DPointSet* set : sets) {
    if (set != nullptr) ++counts[SharedId(*set)];
  }
  // On a tie the smallest id wins, as max_element returns the first maximum.
  const auto most = std::max_element(counts.begin(), counts.end()) - counts.begin();
  KeepIf(sets, [&](const CS2DPointSet& set) { return SharedId(set) == most; });
}

}  // namespace

void KeepSynchronousSets(Sets& sets, const PointCloudSettings& settings) {
  switch (settings.synchronisation) {
    case Synchronisation::kTime:
      return KeepNearMedianTime(sets, settings.synchronisation_difference);
    case Synchronisation::kFrameId:
      return KeepMostFrequentId(sets);
    case Synchronisation::kLast:
      return;
  }
}
