/*
 * Programs a sync hub that sets the beat for the cameras connected to it.
 * Internal_ApplySyncSettings picks the function for the mode, which works out periods, offsets and
 * pulses and writes them to the registers; the settings, as corrected on the way, are then kept
 * under settings_mutex_ for AppliedSyncSettings. The camera manager is asked each time whether an
 * Osprey is present or the alternate firmware runs, and the answers choose the timings.
 */
#include "camera-library/devices/models/hub.h"

#include <algorithm>
#include <cmath>

#include "camera-library/core/toolkit/utilities.h"
#include "camera-library/devices/camera_command.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/models/model_values.h"
#include "camera-library/devices/models/sync_registers.h"

namespace Vistrel {
namespace {

enum HubRegister : int {
  kHubSource = 2,
  kHubPeriod = 3,
  kHubOffset = 4,
  kHubDivider = 5,
  kHubOutput = 6,
  kHubPulseDelay = 7,
  kHubPulseLength = 8,
  kHubUsbControl = 9,
};

constexpr int kHubClock = 520833;   // Hz of the period register
constexpr double kHubTick = 1.005;  // microseconds of the offset and pulse registers

constexpr GoggleTiming kHubGoggleTimings[] = {
    {1, 85, 2473},  {1, 90, 1820},  {1, 96, 1114}, {1, 100, 704}, {1, 105, 9698}, {1, 120, 7336},
    {1, 166, 2750}, {1, 200, 720},  {2, 60, 7310}, {2, 85, 2451}, {2, 90, 1791},  {2, 96, 1101},
    {2, 100, 688},  {2, 120, 7336}, {3, 90, 1843}, {3, 96, 1149}, {3, 100, 734},  {3, 120, 7376},
};

// 0, 1 and 2 for cameras at 100, 50 and 25 frames a second.
int HubRateSelector(const sSyncSettings& settings) {
  // Other rates count as 100. The result serves both as a register field and as the index of a
  // parameter group.
  return settings.cameraRate == 50 ? 1 : settings.cameraRate == 25 ? 2 : 0;
}

bool HubImageRuns(Bytes status) { return status.size() > 2 && status[2] == 1; }

}  // namespace

bool CameraRev13::IsOspreyPresent() const {
  const CameraManager* const manager = Manager();
  return manager != nullptr && manager->IsCameraRev21Preset();
}

bool CameraRev13::RunsAlternateFirmware() const {
  const CameraManager* const manager = Manager();
  return manager != nullptr && manager->IsCameraRev15Enabled();
}

cSyncFeatures CameraRev13::SyncFeatures() const {
  constexpr int kUsbSyncSource = 7;
  cSyncFeatures features = UsbSyncFeatures();
  features.inputSources[kUsbSyncSource] = true;
  features.goggleSyncWithSource = IsOspreyPresent();
  features.goggleSync = features.wiredSync = !features.goggleSyncWithSource;
  return features;
}

sSyncSettings CameraRev13::AppliedSyncSettings() const {
  std::lock_guard guard(settings_mutex_);
  return settings_;
}

// ---- Initialisation ----

void CameraRev13::Internal_PopulateKnownConfigInfo() {
  SetImagerSize(640, 480);
  SetModelName(SubModel() == 1 ? "Junctra v2" : "Junctra v1");
}

void CameraRev13::Internal_ParseCameraStatus(Bytes reply) {
  // An override file makes this false even when the hub's own image already runs.
  ContinueInitialization(ReportsBuiltInImage(reply) && HubImageRuns(reply) &&
                         !HasOverrideFile(FPGAImage()));
}

bool CameraRev13::TestFPGAChecksum(Bytes reply) {
  return UsbCamera::TestFPGAChecksum(reply) && HubImageRuns(reply);
}

void CameraRev13::Internal_InitializeFPGA() {
  SendFPGAImage();
  Core::SleepMilliseconds(1);
  SendCommand(std::make_shared<cCommand_ValidateFPGA>());
}

// The cameras go on, so a hub is never stopped.
void CameraRev13::Reinitialize() {
  frame_rate_initialized_ = false;
  SetState(eCameraState::kInitializingSettings);
  SendCommand(std::make_shared<cCommand_InitializeCamera>());
}

// ---- The frame rate ----

void CameraRev13::SetFrameRate(int frames_per_second) {
  if (frames_per_second <= 0) return;
  frame_rate_initialized_ = true;
  // The exchange stores and compares in one step, so setting the same rate again sends no second
  // command.
  if (frame_rate_.exchange(frames_per_second) == frames_per_second) return;
  SendCommand(std::make_shared<cCommand_SetFrameRate>(frames_per_second));
}

void CameraRev13::Internal_SetFrameRate(int frames_per_second) {
  if (frames_per_second <= 0) return;
  // Stored before the manager is told, since ApplyDefaultMode reads FrameRate() for an Osprey. The
  // frequency is changed in every mode, but the function below returns true only in the default
  // one.
  frame_rate_ = frames_per_second;
  CameraManager* const manager = Manager();
  if (manager == nullptr) return;
  manager->ChangeSyncSettings([&](sSyncSettings& settings) {
    settings.internalSyncFrequency = static_cast<float>(frames_per_second);
    return AppliedSyncSettings().mode == eSyncMode::kDefault;
  });
}

// ---- Synchronisation ----

void CameraRev13::Internal_PreviewSyncSettings(sSyncSettings& settings,
                                               const sSyncSettings& /*previous*/) {
  if (settings.mode == eSyncMode::kDefault && IsOspreyPresent()) {
    settings.internalSyncFrequency = static_cast<float>(FrameRate());
  }
}

void CameraRev13::Internal_SoftwareTrigger(const sSyncSettings& /*settings*/) {
  Write(kHubUsbControl, 1);
}

void CameraRev13::Internal_ApplySyncSettings(const sSyncSettings& settings,
                                             const sSyncSettings& /*previous*/) {
  // A copy, as custom mode replaces values that are out of range, and the replaced ones are to be
  // kept. The mutex is taken only after the register writes.
  sSyncSettings taken = settings;
  switch (settings.mode) {
    case eSyncMode::kDefault:
      ApplyDefaultMode();
      break;
    case eSyncMode::kCustom:
      ApplyCustomMode(taken);
      break;
    case eSyncMode::kGoggles:
      ApplyGoggleMode(taken);
      break;
  }
  std::lock_guard guard(settings_mutex_);
  settings_ = taken;
}

// Only the Osprey takes its rate from the hub; the others divide their imager's own.
void CameraRev13::ApplyDefaultMode() {
  // 520833 / 5210 is about 100 Hz and 520833 / 4340 about 120 Hz. For an Osprey at 100, the
  // whole-number division gives 5208; it relies on both rate setters refusing zero.
  const int own_period = RunsAlternateFirmware() ? 4340 : 5210;
  Write(kHubSource, 0);
  Write(kHubPeriod, IsOspreyPresent() ? kHubClock / FrameRate() : own_period);
  Write(kHubOffset, 0);
  Write(kHubDivider, 1);
  Write(kHubOutput, 1);
  Write(kHubUsbControl, 0);
}

void CameraRev13::ApplyCustomMode(sSyncSettings& settings) {
  constexpr int kSyncIn = 2;
  // Written this way round, the test also catches NaN, which a test for <= 0 would let through.
  if (!(settings.internalSyncFrequency > 0)) settings.internalSyncFrequency = 100;
  settings.inputDivider = std::clamp(settings.inputDivider, 1, 15);

  const int source = settings.inputSource == kSyncIn ? settings.inputTrigger : settings.inputSource;
  Write(kHubSource, RegisterValue(settings.syncLink * 16.0 + source));
  Write(kHubPeriod, RegisterValue(kHubClock / double{settings.internalSyncFrequency}));
  Write(kHubOffset, RegisterValue(settings.globalSyncOffset / kHubTick));
  Write(kHubDivider, settings.inputDivider);
  // At 25 frames a second the selector is 2 and adds 64.
  Write(kHubOutput, HubRateSelector(settings) << 5 | SyncOutputBits(settings));
  if (IsOspreyPresent()) {
    Write(kHubPulseDelay, 373);
    Write(kHubPulseLength, RegisterValue(settings.cameraExposure / kHubTick));
  } else {
    WriteKestrelExposureTiming(settings);
  }
  // The shift leaves bit 0 clear, as writing 1 to this register is the software trigger.
  Write(kHubUsbControl, settings.usbSyncInControl << 1);
}

// A Kestrel exposes at the end of its frame, for a time that it counts in imager rows.
void CameraRev13::WriteKestrelExposureTiming(sSyncSettings& settings) {
  constexpr double kTickSeconds = 0.000001005;
  constexpr double kFramePeriods[] = {0.01, 0.02, 0.04};                      // seconds
  constexpr double kAlternateRowTime = 0.0000172, kAlternateHaste = 0.00164;  // seconds
  const bool alternate = RunsAlternateFirmware();
  // Starts from the defaults, so rate parameters in the caller's settings have no effect.
  settings.rateParameters = sSyncSettings().rateParameters;
  if (alternate) settings.rateParameters[2] = kAlternateRowTime;

  const int selector = HubRateSelector(settings);
  // Each rate has three parameters: a delay for link 0, one for any other link, and the row time.
  // A longer exposure starts the pulse earlier; at 100 frames a second delay and length use the
  // same row time, so the pulse's end stays where it is.
  const double* const parameters = &settings.rateParameters[3 * selector];
  double delay = parameters[settings.syncLink == 0 ? 0 : 1] + kFramePeriods[selector] -
                 parameters[2] * settings.cameraExposure;
  if (alternate && selector == 0) delay -= kAlternateHaste;
  // Takes the row time of the fastest rate, doubled at 50 and fourfold at 25 frames a second. With
  // the alternate firmware, 50 rows at 100 frames a second last 0.00086 s, about 856 ticks.
  const double length = settings.rateParameters[2] * settings.cameraExposure * (1 << selector);
  Write(kHubPulseDelay, RegisterValue(delay / kTickSeconds));
  Write(kHubPulseLength, RegisterValue(length / kTickSeconds));
}

void CameraRev13::ApplyGoggleMode(const sSyncSettings& settings) {
  const bool osprey = IsOspreyPresent();
  const double rate = settings.videoFrameRate, half = rate / 2;
  double offset = 0;
  if (osprey) {
    if (rate <= 0) RefuseVideoFrequency();
    // At 120 without fine tuning this is (8333.3 - 280) / 1.005, about 8013 ticks.
    offset = (1000000 / rate - 280 + std::trunc(settings.fineTune)) / kHubTick;
  } else {
    offset = KestrelGoggleOffset(settings);
  }
  Write(kHubOffset, RegisterValue(offset));
  Write(kHubDivider, 1);
  Write(kHubOutput, 1);
  Write(kHubUsbControl, 2);
  if (half >= 100.5) RefuseVideoFrequency();
  // The cameras follow every edge of the goggles' signal while they can, else every second one.
  const bool every_edge = half > 25 && half <= (osprey ? 60 : 50.25);
  // At 120, half is 60: an Osprey gets 2 and a Kestrel 4, and link 1 adds 16. At 50, half is 25
  // and both get 4.
  Write(kHubSource, (settings.syncLink == 1 ? 16 : 0) + (every_edge ? 2 : 4));
}

double CameraRev13::KestrelGoggleOffset(const sSyncSettings& settings) {
  double offset = GoggleOffset(settings, settings.videoFrameRate, kHubGoggleTimings);
  IncomingDebugMsg("\r\n");
  IncomingDebugMsg(GoggleStepText(1, offset));
  // Takes off 20.45 microseconds for each row that the exposure is short of 48: at 38 rows, about
  // 203 ticks.
  offset -= (48.0 - settings.cameraExposure) * 0.00002045 / 0.000001006;
  IncomingDebugMsg(GoggleStepText(2, offset));
  if (settings.syncLink == 1) {
    offset += 470;
    IncomingDebugMsg(GoggleStepText(3, offset));
  }
  if (offset < 0) {
    const double rate = settings.videoFrameRate;
    // Moves a negative offset on by one period of the goggles' signal, or by two when the rate is
    // above 100.5: at 120 this adds 1 / 60 s, about 16502 ticks.
    offset += 1 / (rate <= 100.5 ? rate : rate / 2) / 0.00000101;
    IncomingDebugMsg(GoggleStepText(4, offset));
  }
  return offset;
}

// ---- The Orvanta hub ----

void CameraRev24::Internal_PopulateKnownConfigInfo() {
  CameraRev13::Internal_PopulateKnownConfigInfo();
  // Replaces the name that the base class has just set, so it has to come second.
  SetModelName("Orvanta Hub");
}

}  // namespace Vistrel
