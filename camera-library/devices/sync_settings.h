#pragma once

#include <array>

namespace Core {
class cSerializer;
}

enum class eSyncMode : int {
  kDefault = 0,  // the devices' own behaviour
  kCustom = 1,   // inputs, outputs and triggers as set
  kGoggles = 2,  // in step with shutter goggles
};

namespace Vistrel {

// How the sync authority paces the cameras. Numbers are those of the dialogs and of stored files.
struct sSyncSettings {
  eSyncMode mode = eSyncMode::kDefault;
  int syncLink = 0;          // 0 through the hubs' links, 1 wired
  int goggleType = 1;        // 1 to 3
  int videoFrameRate = 100;  // Hz
  float goggleOffset = 0;    // replaces the built-in offset when not 0
  int spareLong = 100;
  double fineTune = 0;      // microseconds
  int cameraExposure = 55;  // of the cameras, filled by the caller
  int cameraRate = 0;       // of the cameras, filled by the caller
  int cameraSync = 0;       // 0 automatic, 1 always USB
  int inputSource = 0;      // 0 internal
  int inputTrigger = 3;
  int inputDivider = 1;
  int inputMultiplier = 1;
  float internalSyncFrequency = 100;  // Hz
  float globalSyncOffset = 0;         // microseconds
  float spareFloat = 0;
  int spareIntA = 0;
  int output1Pulse = 0;
  int output1Polarity = 0;
  int spareIntB = 0;
  int output2Pulse = 0;
  int output2Polarity = 0;
  int recordTriggerSource = 13;
  int recordTriggerEdge = 3;
  int usbSyncInControl = 0;
  bool recording = false;  // the application records; not stored
  // Parameters A, B and C for cameras at 100, 50 and 25 Hz; not stored.
  std::array<double, 9> rateParameters{0.000331,   -0.00014,  0.00002042, 0.00019,   -0.000282,
                                       0.00004084, -0.000096, -0.000566,  0.00008168};

  bool ExternalSignalSetsFrameRate() const;
  void Save(Core::cSerializer& out) const;
  void Load(Core::cSerializer& stored);
};

// What the connected sync authority can do; the dialogs offer what is set here.
class cSyncFeatures {
 public:
  bool customSync = false;
  bool goggleSync = false;
  bool goggleSyncWithSource = false;
  bool goggleVideoRate = false;
  int outputCount = 1;
  float frameRateLimit = 100;  // Hz
  bool offsetInControlGroup = true;
  std::array<bool, 14> inputSources{};   // by the value of sSyncSettings::inputSource
  std::array<bool, 14> inputTriggers{};  // by the value of sSyncSettings::inputTrigger
  std::array<bool, 13> outputPulses{};   // by the value of sSyncSettings::output1Pulse
  bool outputPolarity = true;
  bool wiredSync = false;
  bool frequencyEditable = true;
  bool recordTriggering = false;
  bool inputMonitor = false;
  bool wideDivider = false;  // up to 256 instead of 15
  bool inputMultiplier = false;
};

}  // namespace Vistrel
