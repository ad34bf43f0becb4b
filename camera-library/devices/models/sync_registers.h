#pragma once

#include <span>
#include <string>

#include "camera-library/devices/sync_settings.h"

// What hubs and bars have in common when they pace their cameras.
namespace Vistrel {

// Custom synchronisation up to 120 Hz from the internal clock or the "Sync In" socket.
cSyncFeatures UsbSyncFeatures();

// The register bits of output 1 in custom mode.
int SyncOutputBits(const sSyncSettings& settings);

struct GoggleTiming {
  int type;    // as sSyncSettings::goggleType
  int rate;    // Hz
  int offset;  // ticks of the device's clock
};

// The user's offset, or else the table's. Throws Vistrel::Error when the goggles can't run at
// `rate`.
double GoggleOffset(const sSyncSettings& settings, int rate, std::span<const GoggleTiming> table);
// A line for the device's debug stream.
std::string GoggleStepText(int step, double offset);
[[noreturn]] void RefuseVideoFrequency();

}  // namespace Vistrel
