/*
 * Keeps a camera's blocking mask as the host sends it, and tells which spots it hides. Pieces
 * gather in update_ until the end command, when EndUpdate turns them into sorted runs. Until then
 * Hides goes by the old mask.
 */
#include "tools/simulated-cameras/blocking_mask.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace simulated_cameras {

bool BlockingMask::Take(ByteView command) {
  constexpr std::size_t kDataOffset = 8;
  const std::uint32_t step = Read32(command, 4);
  switch (step) {
    case kMaskBegin:
      update_.clear();
      return true;
    case kMaskData:
      update_.insert(update_.end(), command.begin() + kDataOffset, command.end());
      return true;
    case kMaskEnd:
      return EndUpdate();
    case kMaskEnable:
    case kMaskDisable:
      enabled_ = step == kMaskEnable;
      return true;
    case kMaskClear:
      runs_ = nullptr;
      return true;
    default:
      return false;
  }
}

// Three 16-bit values for each run: its marked row, its first and its last column.
bool BlockingMask::EndUpdate() {
  constexpr std::size_t kRunSize = 6;
  constexpr std::uint16_t kRowMark = 0x8000;
  // Emptied even when the update is refused, in which case the old mask stays in force.
  const Bytes update = std::exchange(update_, {});
  if (update.size() % kRunSize != 0) return false;
  Runs runs;
  for (std::size_t at = 0; at < update.size(); at += kRunSize) {
    const std::uint16_t row = Read16(update, at);
    // A row of 0x8005 stands for row 5, while a plain 0x0005 spoils the whole update.
    if ((row & kRowMark) == 0) return false;
    runs.push_back({row & ~kRowMark, Read16(update, at + 2), Read16(update, at + 4)});
  }
  std::sort(runs.begin(), runs.end());
  // A new list replaces the old one, so copies of this mask keep theirs.
  runs_ = std::make_shared<const Runs>(std::move(runs));
  return true;
}

bool BlockingMask::Hides(const Sighting& sighting) const {
  if (!enabled_ || runs_ == nullptr) return false;
  const auto column = static_cast<int>(std::lround(sighting.centre.x));
  const auto row = static_cast<int>(std::lround(sighting.centre.y));
  // The search by row relies on the sorting. Both ends of a run count: a centre at 99.6 rounds to
  // column 100 and is hidden by 100 to 120.
  return std::ranges::any_of(
      std::ranges::equal_range(*runs_, row, {}, &PixelRun::row),
      [column](const PixelRun& run) { return run.first <= column && column <= run.last; });
}

}  // namespace simulated_cameras
