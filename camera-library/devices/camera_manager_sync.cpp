// The camera manager's side of synchronisation: the one settings record and its way to the devices.
#include <algorithm>
#include <utility>
#include <vector>

#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_manager.h"

namespace Vistrel {
namespace {

// The values of output1Pulse that matter here. Unscoped, so that they compare with the field
// without a cast.
enum OutputPulse : int { kExposureTime = 0, kRecordingLevel = 2, kRecordingPulse = 3 };

// The sync authority that counts when there are several, or null: beside camera bars the last bar,
// else the first authority.
Camera* FindSyncAuthority(const std::vector<Camera*>& devices, bool (*accept)(const Camera&)) {
  // Asks all devices, not just the accepted ones. With a hub and a bar that is refused, the hub is
  // passed over too and the result is null.
  const bool bar_present = std::any_of(devices.begin(), devices.end(),
                                       [](const Camera* device) { return device->IsTBar(); });
  Camera* authority = nullptr;
  for (Camera* device : devices) {
    if (!device->IsSyncAuthority() || !accept(*device)) continue;
    if (!bar_present) return device;
    // Goes on after a match, so a later bar replaces an earlier one.
    if (device->IsTBar()) authority = device;
  }
  return authority;
}

bool IsRunningCamera(const Camera* device) {
  return device->IsCamera() && device->IsCameraRunning() && !device->IsDisconnected();
}

// The value that most cameras have, and among equals the one seen first; 0 without cameras. Those
// that nobody uses don't count beside running ones.
int Majority(const std::vector<Camera*>& devices, int (*value)(const Camera&)) {
  // Value and how many have it, in the order of first sight.
  std::vector<std::pair<int, int>> tally;
  const bool any_runs = std::ranges::any_of(devices, IsRunningCamera);
  for (const Camera* device : devices) {
    // With exposures 20, 30 and 30 where only the first camera runs, just the 20 is counted; with
    // none running, 30 wins.
    if (any_runs ? !IsRunningCamera(device) : !device->IsCamera()) continue;
    const int candidate = value(*device);
    const auto known = std::find_if(tally.begin(), tally.end(),
                                    [=](const auto& entry) { return entry.first == candidate; });
    if (known == tally.end()) {
      tally.emplace_back(candidate, 1);
    } else {
      ++known->second;
    }
  }
  // max_element returns the first of equal maxima, so the order of the tally settles ties: rates
  // 100, 120, 120, 100 give two entries with a count of 2, and 100 wins.
  const auto winner = std::max_element(
      tally.begin(), tally.end(), [](const auto& a, const auto& b) { return a.second < b.second; });
  return winner == tally.end() ? 0 : winner->first;
}

}  // namespace

void CameraManager::GetSyncSettings(sSyncSettings& settings) const {
  std::lock_guard guard(lock_);
  settings = sync_settings_;
}

void CameraManager::WithSyncSettings(const std::function<void(const sSyncSettings&)>& use) const {
  std::lock_guard guard(lock_);
  // Runs under the lock, so the callback must not wait for a thread that needs the manager.
  use(sync_settings_);
}

void CameraManager::ApplySyncSettings(const sSyncSettings& settings) {
  ChangeSyncSettings([&](sSyncSettings& changed) {
    changed = settings;
    // Always accepts, so even settings equal to the present ones are distributed again and
    // reported to the listener.
    return true;
  });
}

void CameraManager::ChangeSyncSettings(const std::function<bool(sSyncSettings&)>& change) {
  {
    std::lock_guard guard(lock_);
    // The callback works on a copy, so whatever it altered before returning false is dropped.
    sSyncSettings settings = sync_settings_;
    if (!change(settings)) return;
    sync_mode_ = settings.mode;
    // Stored before any device is asked, so a device that refuses by throwing leaves the new
    // settings in place.
    const sSyncSettings previous = std::exchange(sync_settings_, settings);
    // Whatever the caller passed, the bit starts out false; only UpdateRecordingBit raises it.
    // While recording goes on, its next call with true therefore counts as a change and reaches
    // the devices.
    sync_settings_.recording = false;
    DistributeSyncSettings(previous);
  }
  // Called after the block has released the lock: the listener lock comes before it in the locking
  // order, and a listener may call back into the manager.
  ToListener([](CameraManagerListener& listener) { listener.SyncSettingsChanged(); });
}

void CameraManager::UpdateRecordingBit(bool recording) {
  std::lock_guard guard(lock_);
  for (Camera* device : devices_) {
    // Every initialised device hears the state on each call, even when the settings below stay as
    // they are.
    if (device->IsInitilized()) device->Internal_ApplicationRecordingState(recording);
  }
  const bool output_shows_recording = sync_settings_.mode == eSyncMode::kCustom &&
                                      (sync_settings_.output1Pulse == kRecordingLevel ||
                                       sync_settings_.output1Pulse == kRecordingPulse);
  // In custom mode with pulse 2, a first true is stored and distributed, and a second true ends
  // here. With pulse 0 the stored bit isn't touched.
  if (!output_shows_recording || recording == sync_settings_.recording) return;
  const sSyncSettings previous = sync_settings_;
  sync_settings_.recording = recording;
  DistributeSyncSettings(previous);
}

// Every device first previews the settings, which it may change, and then applies them. Beside a
// camera bar, which paces itself, all other devices get the defaults.
void CameraManager::DistributeSyncSettings(const sSyncSettings& previous) {
  const bool bar_present = IsTBarPresent();
  const auto follows_settings = [&](const Camera& device) {
    return !bar_present || device.IsTBar();
  };
  // One record for both passes, so that what a preview changes in it is still there when it is
  // applied.
  sSyncSettings defaults;
  for (Camera* device : devices_) {
    if (!device->IsInitilized()) continue;
    if (follows_settings(*device)) {
      // Gets the stored record itself, so a device's change is seen by the devices after it and
      // remains in the manager's settings.
      device->Internal_PreviewSyncSettings(sync_settings_, previous);
    } else {
      // The previous settings are a separate copy; otherwise a preview that changes the defaults
      // would change both arguments at once.
      device->Internal_PreviewSyncSettings(defaults, sSyncSettings(defaults));
    }
  }
  // A second loop, because only after the last preview are the settings final and the same for
  // every device.
  for (Camera* device : devices_) {
    if (!device->IsInitilized()) continue;
    if (follows_settings(*device)) {
      device->Internal_ApplySyncSettings(sync_settings_, previous);
    } else {
      device->Internal_ApplySyncSettings(defaults, defaults);
    }
  }
}

void CameraManager::SoftwareTrigger() {
  std::lock_guard guard(lock_);
  for (Camera* device : devices_) {
    if (device->IsInitilized()) device->Internal_SoftwareTrigger(sync_settings_);
  }
}

cSyncFeatures CameraManager::GetSyncFeatures() const {
  std::lock_guard guard(lock_);
  // Accepts devices that aren't initialised yet, unlike SyncDeviceName, so features can be
  // reported while the name is still empty.
  const Camera* authority = FindSyncAuthority(devices_, [](const Camera&) { return true; });
  return authority != nullptr ? authority->SyncFeatures() : cSyncFeatures();
}

std::string CameraManager::SyncDeviceName() const {
  std::lock_guard guard(lock_);
  const Camera* authority =
      FindSyncAuthority(devices_, [](const Camera& device) { return device.IsInitilized(); });
  return authority != nullptr ? authority->Name() : std::string();
}

bool CameraManager::ShouldLockCameraExposures() const {
  std::lock_guard guard(lock_);
  // Exposures are locked in goggles mode, and in custom mode only when the output pulse follows
  // the exposure time.
  return sync_settings_.mode == eSyncMode::kGoggles ||
         (sync_settings_.mode == eSyncMode::kCustom &&
          sync_settings_.output1Pulse == kExposureTime);
}

bool CameraManager::ShouldForceCameraRateControls() const { return ShouldLockCameraExposures(); }

// ---- The cameras' common values ----

int CameraManager::MajorityExposure() const {
  std::lock_guard guard(lock_);
  return Majority(devices_, [](const Camera& device) { return device.Exposure(); });
}

int CameraManager::MajorityFrameRate() const {
  std::lock_guard guard(lock_);
  return Majority(devices_, [](const Camera& device) { return device.FrameRate(); });
}

void CameraManager::NotifySyncExposure(Camera* /*camera*/, int /*exposure*/) {
  std::lock_guard guard(lock_);
  // The arguments are ignored and the value is worked out afresh: if one of three cameras goes
  // from 20 to 25, the sync devices still get 20. The call takes the lock again on the same
  // thread, so the lock has to allow that.
  const int exposure = MajorityExposure();
  if (exposure == 0) return;
  for (Camera* device : devices_) {
    // Cameras are left out even if they are sync authorities, so none has its own exposure
    // overwritten by the majority's.
    if (device->IsSyncAuthority() && device->IsInitilized() && !device->IsCamera()) {
      device->SetExposure(exposure);
    }
  }
}

void CameraManager::NotifySyncFrameRate(Camera* /*camera*/, int /*rate*/, eNotifyType type) {
  std::lock_guard guard(lock_);
  const int rate = MajorityFrameRate();
  if (rate == 0) return;
  for (Camera* device : devices_) {
    // A changed value always goes through; otherwise a device without a rate yet gets one. With a
    // majority of 100 and a device already set to 120, kStarted brings it to 100, while
    // kInitialized leaves it at 120.
    const bool follows = type == kValueChanged || !device->IsFrameRateInitialized() ||
                         (type == kStarted && device->FrameRate() != rate);
    if (device->IsSyncAuthority() && device->IsInitilized() && !device->IsCamera() && follows) {
      device->SetFrameRate(rate);
    }
  }
}

}  // namespace Vistrel
