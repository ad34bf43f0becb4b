/*
 * Keeps one copy of the tracking settings behind a lock and passes it in and out by value, so a
 * reader never sees half of a change.
 */
#include "workstation/tracking/solvers/tracking_settings.h"

#include <mutex>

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
}

void SerializeTrackingSettings(CArchive& archive) {
  // The fields are loaded into a copy, so a throw midway leaves the shared settings as they were.
  TrackingSettings settings = GetTrackingSettings();
  SerializeSettingsBlock(archive, kTrackingBlockVersion, [&](StoredSettings& fields) {
    fields(settings.fix_swap, settings.swap_distance, settings.fix_flip, settings.snap_to_cloud,
           settings.snap_distance, settings.color_status);
  });
  if (archive.IsLoading()) SetTrackingSettings(settings);
}
