/*
 * Stores and restores the sync settings through one shared list of fields. Save writes a format
 * version and the mode, then walks the list with a Writer; Load reads the same order back with a
 * Reader. The data carries no names, so the order of the list is the file format, and moving an
 * entry would put stored values into the wrong fields.
 */
#include "camera-library/devices/sync_settings.h"

#include "camera-library/core/toolkit/serializer.h"

namespace Vistrel {
namespace {

constexpr int kFormatVersion = 1;

// The one list of the stored fields, in their order. `store` is called with each of them.
template <typename Settings, typename Store>
void ForEachStoredField(Settings& s, Store&& store) {
  store(s.syncLink);
  store(s.goggleType);
  store(s.videoFrameRate);
  store(s.goggleOffset);
  store(s.spareLong);
  store(s.fineTune);
  store(s.cameraExposure);
  store(s.cameraRate);
  store(s.cameraSync);
  store(s.inputSource);
  store(s.inputTrigger);
  store(s.inputDivider);
  store(s.inputMultiplier);
  store(s.internalSyncFrequency);
  store(s.globalSyncOffset);
  store(s.spareFloat);
  store(s.spareIntA);
  store(s.output1Pulse);
  store(s.output1Polarity);
  store(s.spareIntB);
  store(s.output2Pulse);
  store(s.output2Polarity);
  store(s.recordTriggerSource);
  store(s.recordTriggerEdge);
  store(s.usbSyncInControl);
}

struct Writer {
  Core::cSerializer& out;
  void operator()(int value) const { out.WriteInt(value); }
  void operator()(float value) const { out.WriteFloat(value); }
  void operator()(double value) const { out.WriteDouble(value); }
};

// The references bind only to a field of exactly that type, so a field of another type in the list
// doesn't compile.
struct Reader {
  Core::cSerializer& in;
  void operator()(int& value) const { value = in.ReadInt(); }
  void operator()(float& value) const { value = in.ReadFloat(); }
  void operator()(double& value) const { value = in.ReadDouble(); }
};

}  // namespace

bool sSyncSettings::ExternalSignalSetsFrameRate() const {
  // The input source counts in custom mode alone.
  return mode == eSyncMode::kGoggles || (mode == eSyncMode::kCustom && inputSource != 0);
}

void sSyncSettings::Save(Core::cSerializer& out) const {
  out.WriteInt(kFormatVersion);
  out.WriteInt(static_cast<int>(mode));
  ForEachStoredField(*this, Writer{out});
}

void sSyncSettings::Load(Core::cSerializer& stored) {
  stored.ReadInt();  // All versions have the same fields.
  mode = static_cast<eSyncMode>(stored.ReadInt());
  ForEachStoredField(*this, Reader{stored});
  recording = false;
  // Replaces the non-zero defaults too, so a loaded object differs from a new one.
  rateParameters.fill(0);
}

}  // namespace Vistrel
