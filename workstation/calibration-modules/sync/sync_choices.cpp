/*
 * Turns the operator's choices about synchronisation into device settings, and measured rates into
 * text. FollowCameraManager loads the device's features and settings into the two panels, custom
 * and glasses; the Limit functions and FollowRules then bring edits back within the rules, and
 * Apply composes one settings record for the chosen mode and hands it to ChangeSynchronisation.
 * The panels aren't independent: custom mode takes its advanced values from glasses, and glasses
 * mode may take its source from custom. Errors come back as SyncError values, an empty optional
 * meaning success.
 */
#include "workstation/calibration-modules/sync/sync_choices.h"

#include <algorithm>
#include <exception>

#include "camera-library/devices/camera_manager.h"
#include "workstation/base/text.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/doors/doc.h"

namespace {

using Vistrel::sSyncSettings;

// FollowCameraManager and FollowRules fall back on this pulse, so it has to be one that
// IsPulseOfInternalSync accepts.
constexpr int kExposureTimePulse = 4;
constexpr int kEitherEdge = 2;

SyncError UnableToChangeSync(const std::string& reason) {
  return {"Synchronization Error", "Unable to change synchronization settings.  " + reason};
}

// The bounds are inclusive. A value outside is moved to the nearer one and still reported: 130
// with a range of 8 to 120 becomes 120 and returns an error.
std::optional<SyncError> LimitSyncValue(float& value, float least, float most, const char* range) {
  if (value >= least && value <= most) return std::nullopt;
  value = std::clamp(value, least, most);
  return UnableToChangeSync(Format("Value out of Range: Valid range for %s.", range));
}

void SubstituteSyncFeatures(Vistrel::cSyncFeatures& features) {
  features.outputCount = 2;
  features.frameRateLimit = 120;
  features.offsetInControlGroup = features.wiredSync = features.frequencyEditable = false;
  features.recordTriggering = features.inputMonitor = true;
  features.wideDivider = features.inputMultiplier = true;
  // This sets the first source, the internal one, and clears the rest, so the monitored ones have
  // to be added afterwards.
  features.inputSources = {true};
  for (const int source : kMonitoredSources) features.inputSources[source] = true;
  features.inputTriggers = {false, false, true, true, true};
  std::fill(features.outputPulses.begin() + 2, features.outputPulses.end(), true);
}

// What the device doesn't offer goes to it as 0.
sSyncSettings ComposeCustomSync(const SyncChoices& choices) {
  const Vistrel::cSyncFeatures& features = choices.features;
  const sSyncSettings& chosen = choices.custom;
  sSyncSettings settings;
  settings.syncLink = chosen.syncLink;
  settings.inputSource = chosen.inputSource;
  settings.inputTrigger = chosen.inputTrigger;
  settings.inputDivider = chosen.inputDivider;
  settings.inputMultiplier = features.inputMultiplier ? chosen.inputMultiplier : 0;
  settings.internalSyncFrequency = chosen.internalSyncFrequency;
  settings.globalSyncOffset = chosen.globalSyncOffset;
  settings.output1Pulse = chosen.output1Pulse;
  settings.output1Polarity = features.outputPolarity ? chosen.output1Polarity : 0;
  // With one output, the fields of the second keep the defaults of sSyncSettings.
  if (features.outputCount >= 2) {
    settings.output2Pulse = chosen.output2Pulse;
    settings.output2Polarity = features.outputPolarity ? chosen.output2Polarity : 0;
  }
  settings.recordTriggerSource = features.recordTriggering ? chosen.recordTriggerSource : 0;
  settings.recordTriggerEdge = features.recordTriggering ? chosen.recordTriggerEdge : 0;
  settings.usbSyncInControl = chosen.usbSyncInControl;
  settings.rateParameters = {};
  // These two are kept in the glasses panel, where FollowRules also writes cameraSync, though
  // custom mode sends them.
  if (choices.HasAdvancedOptions()) {
    settings.cameraSync = choices.glasses.cameraSync;
    settings.rateParameters = choices.glasses.rateParameters;
  }
  return settings;
}

sSyncSettings ComposeGlassesSync(const SyncChoices& choices) {
  const Vistrel::cSyncFeatures& features = choices.features;
  const sSyncSettings& chosen = choices.glasses;
  const bool has_rate =
      features.goggleSync || (features.goggleSyncWithSource && features.goggleVideoRate);
  sSyncSettings settings;
  settings.goggleType = features.goggleSync ? chosen.goggleType : 0;
  settings.videoFrameRate = has_rate ? chosen.videoFrameRate : 0;
  settings.syncLink = features.goggleSync && chosen.syncLink == 1;
  settings.goggleOffset = choices.HasAdvancedOptions() ? chosen.goggleOffset : 0;
  settings.fineTune = features.goggleSyncWithSource ? static_cast<float>(chosen.fineTune) : 0;
  // With no source to pace the glasses, the one chosen in the custom panel is sent.
  settings.inputSource =
      (choices.GetGlassesSources().empty() ? choices.custom : chosen).inputSource;
  return settings;
}

// The reason is null when the failure has no text.
SyncError DescribeSyncFailure(eSyncMode mode, const char* reason) {
  // The glasses' errors pass false for keeps_pending; those of the other modes leave it true.
  if (mode == eSyncMode::kGoggles) {
    if (reason != nullptr) return {"Failed to set Shutter Goggles Synchronization", reason, false};
    return {"Failed to set Shutter Goggles Mode",
            "Unknown error occurred when setting Shutter Goggles Mode.", false};
  }
  if (mode == eSyncMode::kCustom) {
    return {"Failed to set Custom Synchronization Settings",
            reason != nullptr
                ? reason
                : "Unknown error occurred when setting Custom Synchronization Settings."};
  }
  return reason != nullptr ? SyncError{"Synchronization Error", reason}
                           : UnableToChangeSync("Unknown error occurred.");
}

}  // namespace

void SyncChoices::FollowCameraManager() {
  const Vistrel::CameraManager& manager = Vistrel::CameraManager::X();
  features = manager.GetSyncFeatures();
  // A manager that reports none of these three ways to synchronise is treated as having no device,
  // so that there are still choices to offer.
  if (!features.customSync && !features.goggleSync && !features.goggleSyncWithSource) {
    SubstituteSyncFeatures(features);
  }
  advanced_mode = GetModuleHost().IsAdvancedMode();

  sSyncSettings settings;
  manager.GetSyncSettings(settings);
  if (settings.mode != eSyncMode::kDefault) custom = glasses = settings;
  // The mode is taken over even in free run, when the other choices are kept.
  custom.mode = glasses.mode = settings.mode;
  // The settings read back may hold a source that isn't one of the glasses' three: 2 becomes 11,
  // for example.
  if (glasses.inputSource < kLoZ || glasses.inputSource > kIsolated) {
    glasses.inputSource = kIsolated;
  }
  for (int* const pulse : {&custom.output1Pulse, &custom.output2Pulse}) {
    const bool is_known = *pulse >= 0 && *pulse < std::ssize(features.outputPulses);
    if (!is_known || !features.outputPulses[*pulse]) *pulse = kExposureTimePulse;
  }
  // They were applied as 0 to a device that has neither.
  const sSyncSettings usual;
  // ComposeCustomSync wrote these zeros; left in place, they would be sent to a device that does
  // offer the feature.
  if (custom.inputMultiplier == 0) custom.inputMultiplier = usual.inputMultiplier;
  if (custom.recordTriggerSource == 0) custom.recordTriggerSource = usual.recordTriggerSource;
  if (custom.recordTriggerEdge == 0) custom.recordTriggerEdge = usual.recordTriggerEdge;
}

// --- What is on offer ---

namespace {

// The others pass an input on.
bool IsPulseOfInternalSync(int pulse) { return pulse == 0 || (pulse >= 2 && pulse <= 4); }

}  // namespace

std::vector<int> SyncChoices::GetPulseTypes() const {
  std::vector<int> pulses;
  for (int pulse = 0; pulse < std::ssize(features.outputPulses); ++pulse) {
    // When the device offers every pulse, internal sync leaves 0, 2, 3 and 4.
    const bool suits = custom.inputSource != kInternalSync || IsPulseOfInternalSync(pulse);
    if (features.outputPulses[pulse] && suits) pulses.push_back(pulse);
  }
  return pulses;
}

std::vector<int> SyncChoices::GetGlassesSources() const {
  std::vector<int> sources;
  for (const int source : {kLoZ, kHiZ, kIsolated}) {
    if (features.goggleSyncWithSource && features.inputSources[source]) sources.push_back(source);
  }
  return sources;
}

bool SyncChoices::SourceHasTrigger() const {
  const int source = custom.inputSource;
  return source == kSyncIn || source == kUsbSync || (source >= kLoZ && source <= kIsolated);
}

// --- After a change ---

void SyncChoices::FollowRules() {
  // Link 1 gives 0 and other links give 1. The result goes to the glasses panel because
  // ComposeCustomSync reads it there.
  glasses.cameraSync = custom.syncLink == 1 ? 0 : 1;
  if (custom.inputSource != kInternalSync) return;
  for (int* const pulse : {&custom.output1Pulse, &custom.output2Pulse}) {
    if (!IsPulseOfInternalSync(*pulse)) *pulse = kExposureTimePulse;
  }
}

std::optional<SyncError> SyncChoices::LimitInternalRate() {
  return LimitSyncValue(custom.internalSyncFrequency, 8, 120, "Internal Sync Freq is 8-120Hz");
}

std::optional<SyncError> SyncChoices::LimitSyncOffset() {
  return LimitSyncValue(custom.globalSyncOffset, 0, 65862, "Global Sync Offset is 0-65862");
}

// The checks come before anything is sent, so a refusal there leaves the devices and the document
// as they were. Free run skips the device check but not the one for uniform cameras.
std::optional<SyncError> SyncChoices::Apply(eSyncMode mode) const {
  cModuleInterface& host = GetModuleHost();
  Vistrel::CameraManager& manager = Vistrel::CameraManager::X();
  if (!MayChangeFrameRate()) {
    return UnableToChangeSync("A take is being recorded, which has one rate throughout.");
  }
  const bool needs_device = mode != eSyncMode::kDefault;
  // A device that no longer answers is still known, but has no name, and gets no settings.
  const bool has_device = (manager.IsTBarPresent() || host.IsSyncAuthorityPresent()) &&
                          !manager.SyncDeviceName().empty();
  if (needs_device && !has_device) {
    return UnableToChangeSync("Custom synchronization requires an Lumora Synchronziation Device.");
  }
  if (!host.AreCamerasUniform()) {
    return UnableToChangeSync("All cameras must be in a single group and matching model.");
  }
  try {
    sSyncSettings settings;
    if (needs_device) {
      settings = mode == eSyncMode::kCustom ? ComposeCustomSync(*this) : ComposeGlassesSync(*this);
      settings.mode = mode;
      // Exposure and rate come from the host at this moment, not from the panels' copies.
      settings.cameraExposure = host.GetCameraExposure();
      settings.cameraRate = host.GetCameraFrameRate();
    }
    ChangeSynchronisation(settings);
    // Reached after the change has gone through; an exception from it skips both the mark and the
    // notice.
    CurrentDocument().SetModifiedFlag(true);  // a project keeps them
    host.NotifySyncSettingsChanged();
  } catch (const std::exception& error) {
    // SyncError copies the text, which belongs to the exception.
    return DescribeSyncFailure(mode, error.what());
  } catch (...) {
    return DescribeSyncFailure(mode, nullptr);
  }
  return std::nullopt;
}

// --- The monitor ---

std::string SyncChoices::DescribeFinalRate(const std::optional<SyncInputStatus>& status) const {
  // The position in kMonitoredSources is the index into SyncInputStatus: kHiZ, for example, is
  // input 3.
  const auto monitored = std::ranges::find(kMonitoredSources, custom.inputSource);
  const size_t input =
      monitored != kMonitoredSources.end() ? monitored - kMonitoredSources.begin() : 0;
  // At 60 Hz, both edges, a multiplier of 3 and a divider of 2 give a factor of 2 * 3 / 2 = 3, so
  // 180 Hz. A divider below 1 counts as 1.
  const int edges = SourceHasTrigger() && custom.inputTrigger == kEitherEdge ? 2 : 1;
  const double multiplier = features.inputMultiplier ? custom.inputMultiplier : 1;
  return DescribeSyncInput(status, input, edges * multiplier / std::max(1, custom.inputDivider));
}

std::string DescribeSyncInput(const std::optional<SyncInputStatus>& status, size_t input,
                              double factor) {
  if (!status) return "No Monitor";
  // The order decides which reason is shown: stopped cameras hide a missing signal, and a missing
  // signal hides a range error.
  if (status->camerasStopped) return "Paused";
  if (status->editMode) return "Playback";
  if (status->noSignal[input]) return "----";
  if (status->outOfRange[input]) return "Out Of Range";
  const double rate = status->rates[input] * factor;
  if (rate >= 1e6) return Format("%.3f MHz", rate / 1e6);
  if (rate >= 1e3) return Format("%.3f kHz", rate / 1e3);
  // A rate of 0 without a flag, which GetSyncInputStatus gives for a period of 0, reads like a
  // missing signal.
  return rate == 0 ? "----" : Format("%.3f Hz", rate);
}
