/*
 * Holds the rules that USB sync devices share for custom and goggle synchronisation. The goggle
 * lookup first refuses combinations that have a message of their own, then searches the device's
 * table, and only then chooses between the user's offset and the table's.
 */
#include "camera-library/devices/models/sync_registers.h"

#include <algorithm>

#include "camera-library/core/toolkit/error.h"
#include "camera-library/core/toolkit/text_format.h"

namespace Vistrel {

cSyncFeatures UsbSyncFeatures() {
  cSyncFeatures features;
  features.customSync = true;
  features.goggleSync = true;
  features.goggleVideoRate = true;
  features.frameRateLimit = 120;
  for (const int source : {0, 2}) features.inputSources[source] = true;
  for (const int trigger : {2, 3, 4, 5, 6}) features.inputTriggers[trigger] = true;
  for (const int pulse : {0, 1, 2, 3}) features.outputPulses[pulse] = true;
  return features;
}

int SyncOutputBits(const sSyncSettings& settings) {
  // The pulse has the low four bits, the polarity starts at bit 4 and recording is bit 8: pulse 3
  // with polarity 1 while recording gives 0x113.
  return (settings.output1Polarity << 4 | settings.output1Pulse) | (settings.recording ? 0x100 : 0);
}

double GoggleOffset(const sSyncSettings& settings, int rate, std::span<const GoggleTiming> table) {
  enum GoggleType : int { kStereographics = 1, kNuVision = 2, kNuVisionAPG6000 = 3 };
  const int type = settings.goggleType;
  if (type == kStereographics && rate == 60) {
    throw Error("Stereographics goggles not supported at a video frame rate of 60");
  }
  if (type == kNuVisionAPG6000 && rate < 90) {
    throw Error("NuVision APG6000 goggles only support video frame rates between 90 and 120");
  }
  if ((type == kNuVision || type == kNuVisionAPG6000) && rate > 120) {
    throw Error("NuVision goggles not supported at video frame rates over 120");
  }
  const auto timing = std::ranges::find_if(
      table, [&](const GoggleTiming& entry) { return entry.type == type && entry.rate == rate; });
  // Comes before the user's offset is looked at, so an offset of one's own doesn't make up for a
  // rate that the table lacks.
  if (timing == table.end()) throw Error("This video frame rate is not supported for this device.");
  return settings.goggleOffset != 0 ? double{settings.goggleOffset} : timing->offset;
}

std::string GoggleStepText(int step, double offset) {
  return Core::Format("Step %d:  offs = %f\r\n", step, offset);
}

void RefuseVideoFrequency() { throw Error("vs_freq out of range"); }

}  // namespace Vistrel
