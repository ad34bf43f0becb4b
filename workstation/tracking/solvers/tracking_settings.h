#pragma once

#include <atomic>
#include <cstdint>

#include "workstation/base/bounded.h"

class CArchive;

// The settings of the tracking as people see them. They are process-wide; every frame is tracked
// with those that hold when it begins. Any thread may call the functions.

struct TrackingSettings {
  // "Fix Swap": two markers exchange their measurements when that lowers the error and brings each
  // within the distance of its new one.
  bool fix_swap = true;
  Bounded<1, 200> swap_distance = 30;  // mm
  // "Fix Flip": a rigid body doesn't turn over at one go when its markers fit as well without.
  bool fix_flip = true;
  // "Snap to Cloud": a marker without a measurement takes a free one within the distance of its
  // solved place.
  bool snap_to_cloud = false;
  Bounded<1, 200> snap_distance = 10;  // mm
  // "Color Status": bones show by their colour how long they have been lost.
  bool color_status = true;

  bool operator==(const TrackingSettings&) const = default;
};

TrackingSettings GetTrackingSettings();
void SetTrackingSettings(const TrackingSettings& settings);

// Their block in a project file: its version, the length of the rest in bytes, and the settings in
// their order, all int32. Loading passes over what later programs have added; a damaged block
// throws an ArchiveError and changes nothing.
void SerializeTrackingSettings(CArchive& archive);

// Whether the tracked frames are counted for the display.
inline std::atomic<int32_t> TrackingRateCounting{1};
