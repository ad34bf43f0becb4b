#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "camera-library/devices/sync_settings.h"
#include "workstation/calibration-modules/modules/module_interface.h"

// The values of sSyncSettings::inputSource and recordTriggerSource.
enum SyncSource : int {
  kInternalSync = 0,
  kTimeCodeIn = 1,
  kSyncIn = 2,
  kUsbSync = 7,
  kGenlockIn = 8,
  kLoZ = 9,
  kHiZ = 10,
  kIsolated = 11,
  kReservedInput = 12,
  kSoftwareTrigger = 13,
};

// What a synchronisation device measures, in the order of SyncInputStatus.
inline constexpr std::array<int, 6> kMonitoredSources = {kTimeCodeIn, kGenlockIn, kLoZ,
                                                         kHiZ,        kIsolated,  kReservedInput};

// A message for the operator.
struct SyncError {
  std::string caption;
  std::string text;
  bool keeps_pending = true;  // whether the choices can still be applied as they are
};

// What the operator is choosing in the synchronisation dialog, and the rules among those choices.
// Nothing reaches a device before Apply.
struct SyncChoices {
  // Takes over the camera manager's settings, as far as its device offers them. In free run it
  // knows of no others, and what was chosen before stays. Without a device the features are those
  // of a fully equipped one.
  void FollowCameraManager();

  // --- What is on offer ---

  // For both outputs; fewer while the source is the internal one.
  std::vector<int> GetPulseTypes() const;
  // Those of Lo-Z, Hi-Z and Isolated that can pace the glasses.
  std::vector<int> GetGlassesSources() const;
  bool SourceHasTrigger() const;
  bool HasAdvancedOptions() const { return features.goggleSync && advanced_mode; }

  // --- After a change ---

  // The camera sync follows the link, and an output whose pulse isn't on offer any more gives the
  // exposure time.
  void FollowRules();
  // They bring the value into its range, and say so when it wasn't.
  std::optional<SyncError> LimitInternalRate();
  std::optional<SyncError> LimitSyncOffset();

  // Gives the devices the choices of this mode, and tells the host. What they refuse changes
  // nothing.
  std::optional<SyncError> Apply(eSyncMode mode) const;

  // The rate of the chosen source after the edges, the divider and the multiplier.
  std::string DescribeFinalRate(const std::optional<SyncInputStatus>& status) const;

  Vistrel::cSyncFeatures features;
  bool advanced_mode = false;
  // The two panels each have a link and a source of their own.
  Vistrel::sSyncSettings custom;
  Vistrel::sSyncSettings glasses;
};

// The input's rate times the factor, as "1.500 kHz", or why there is none.
std::string DescribeSyncInput(const std::optional<SyncInputStatus>& status, size_t input,
                              double factor = 1);
