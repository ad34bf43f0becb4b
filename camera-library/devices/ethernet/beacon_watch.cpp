#include "camera-library/devices/ethernet/beacon_watch.h"

#include <algorithm>

namespace {

constexpr double kForgetAfter = 5.0;     // seconds
constexpr double kShortestPause = 0.25;  // seconds; closer beacons are one beacon heard twice
constexpr int kResetCount = 3;
constexpr std::size_t kMostEntries = 256;  // more devices than any room has

}  // namespace

bool BeaconWatch::NeedsReset(const Vistrel::Discovery::Identity& identity, double now) {
  const auto entry = std::find_if(entries_.begin(), entries_.end(), [&](const sBeaconEntry& known) {
    return known.identity == identity;
  });
  if (entry == entries_.end()) {
    Add(identity, now);
    return false;
  }
  const double pause = now - entry->last_seen;
  if (pause > kForgetAfter) {
    entry->count = 1;
  } else if (pause > kShortestPause && ++entry->count >= kResetCount) {
    entries_.erase(entry);
    return true;
  }
  entry->last_seen = now;
  return false;
}

void BeaconWatch::Add(const Vistrel::Discovery::Identity& identity, double now) {
  std::erase_if(entries_,
                [now](const sBeaconEntry& known) { return now - known.last_seen > kForgetAfter; });
  if (entries_.size() < kMostEntries) entries_.push_back({identity, now, 0});
}
