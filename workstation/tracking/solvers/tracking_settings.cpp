#include "workstation/tracking/solvers/tracking_settings.h"

#include <algorithm>
#include <array>
#include <mutex>

#include "workstation/base/archive.h"

namespace {

constexpr int32_t kTrackingBlockVersion = 1;
using TrackingBlock = std::array<int32_t, 6>;

std::mutex tracking_settings_lock;
TrackingSettings tracking_settings;  // under the lock

void StoreTrackingBlock(CArchive& archive) {
  const TrackingSettings settings = GetTrackingSettings();
  const TrackingBlock block = {settings.fix_swap,      settings.swap_distance,
                               settings.fix_flip,      settings.snap_to_cloud,
                               settings.snap_distance, settings.color_status};
  archive.Write<int32_t>(kTrackingBlockVersion);
  archive.WriteCount(sizeof(block));
  for (const int32_t value : block) archive.Write<int32_t>(value);
}

void LoadTrackingBlock(CArchive& archive) {
  TrackingBlock block;
  const int32_t version = archive.Read<int32_t>();
  const size_t length = archive.ReadCount(1);
  if (version < 1 || length < sizeof(block)) {
    throw ArchiveDataError("The project's tracking settings are damaged.");
  }
  for (int32_t& value : block) value = archive.Read<int32_t>();
  archive.Skip(length - sizeof(block));
  SetTrackingSettings(
      {block[0] != 0, block[1], block[2] != 0, block[3] != 0, block[4], block[5] != 0});
}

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
  archive.IsStoring() ? StoreTrackingBlock(archive) : LoadTrackingBlock(archive);
}
