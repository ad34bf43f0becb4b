#include "workstation/tracking/solvers/tracking_settings.h"

#include <algorithm>
#include <array>
#include <mutex>

#include "workstation/base/archive.h"
#include "workstation/base/settings_block.h"

namespace {

constexpr int32_t kTrackingBlockVersion = 1;

std::mutex tracking_settings_lock;
TrackingSettings tracking_settings;  // under the lock

}  // namespace

TrackingSettings GetTrackingSettings() {
  std::lock_guard guard(tracking_settings_lock);
  return tracking_settings;
}

void SetTrackingSettings(const TrackingSettings& settings) {
  std::lock_guard guard(tracking_settings_lock);
  tracking_settings = settings;
  tracking_settings.swap_distance = std::clamp(settings.swap_distance, 1, 200);
  tracking_settings.snap_distance = std::clamp(settings.snap_distance, 1, 200);
}

void SerializeTrackingSettings(CArchive& archive) {
  const TrackingSettings now = GetTrackingSettings();
  std::array<int32_t, 6> values = {now.fix_swap,      now.swap_distance, now.fix_flip,
                                   now.snap_to_cloud, now.snap_distance, now.color_status};
  SerializeSettingsBlock(archive, kTrackingBlockVersion, [&](CArchive& block, int32_t) {
    for (int32_t& value : values) SerializeInt32(block, value);
  });
  if (archive.IsStoring()) return;
  SetTrackingSettings(
      {values[0] != 0, values[1], values[2] != 0, values[3] != 0, values[4], values[5] != 0});
}
