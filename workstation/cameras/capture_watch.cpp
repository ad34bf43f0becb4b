/*
 * While the cameras run, this compares the frame listener's health and the recording state with
 * what was shown last, and posts to the status bar when they differ. WatchCapture drives it: it
 * first lets returned devices take their places again, then reads the health once and decides from
 * that. The shown_ variables are plain statics that ShowCameraStatus and WatchCapture share
 * without a lock, so both must stay on one thread.
 */
#include "workstation/cameras/capture_watch.h"

#include <algorithm>
#include <memory>
#include <optional>

#include "camera-library/core/toolkit/precision_time_base.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_list.h"
#include "camera-library/devices/camera_manager.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/cameras/recording.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

namespace {

// What the status bar was told last; nothing of the groups since the cameras were started or
// stopped.
int shown_trouble = 0;  // as ShowCameraStatus tells it
bool shown_recording = false;
// Empty differs from both true and false, so the next look posts the synchronisation state
// whatever it is.
std::optional<bool> shown_in_step;

// Packs the trouble into one int above the state's byte. One missing camera with the number 17
// gives 0x100 + 17 * 0x10000 = 0x110100. With two or more missing no slot is chosen, so the number
// stays 0.
int DescribeTrouble(const CCameraFrameListener::Health& health) {
  const int slot = health.missing_cameras == 0   ? health.late_slot
                   : health.missing_cameras == 1 ? health.missing_slot
                                                 : -1;
  const auto camera = slot >= 0 ? DocGetCamera(slot) : nullptr;
  // The limits keep the parts from running into each other: 0xFF counts end below kMissingNumber,
  // and 0x3FFF numbers end below kNothingComes.
  return kMissingCamera * std::min(health.missing_cameras, 0xFF) +
         kMissingNumber * (camera != nullptr ? std::clamp(camera->number, 0, 0x3FFF) : 0) +
         (health.nothing_comes ? kNothingComes : 0);
}

// Whether the cameras are to keep step with something outside, like the studio's film cameras, and
// can't: the signal is missing, or the device that passes it on.
bool LacksExternalSignal(const CCameraFrameListener::Health& health) {
  if (!ExternalSignalSetsFrameRate()) return false;
  const Vistrel::CameraManager& manager = Vistrel::CameraManager::X();
  return manager.SyncDeviceName().empty() ||
         (health.runs_free && manager.SyncMode() == eSyncMode::kCustom);
}

// A take that waits for its trigger isn't recorded yet.
bool IsRecording() { return Recording::Get().IsRunning() && GetTimeInTake().has_value(); }

}  // namespace

void TakeBackReturnedCameras() {
  for (int i = 0; const auto camera = DocGetCamera(i, SceneItemType::kLumoraCam); ++i) {
    auto& lost = static_cast<CLumoraCam&>(*camera);
    const auto device = lost.GetDevice();
    if (device == nullptr || !device->IsDisconnected()) continue;
    // The device is looked up by serial number, because the one that comes back is another object
    // with its own UID.
    const auto uid = FindReadyDevice(Vistrel::CameraList(), static_cast<int>(lost.GetId()));
    if (uid) lost.Rejoin(*uid);
  }
  DocTakeBackLibraryCameras();
}

std::optional<int> FindReadyDevice(const Vistrel::DeviceSnapshot& present, int serial) {
  for (int i = 0; i < present.Count(); ++i) {
    // A device that is listed but not initialised yet gives nothing, so WatchCapture simply tries
    // again at its next look.
    if (present[i].State() == eCameraState::kInitialized && present[i].Serial() == serial) {
      return present[i].UID();
    }
  }
  return {};
}

void ShowCameraStatus() {
  const bool present = DocGetCameraCount(SceneItemType::kLumoraCam) > 0;
  shown_recording = IsRecording();
  const int state = shown_recording  ? kCamerasRecording
                    : CamerasRunning ? kCamerasStarted
                    : present        ? kCamerasStopped
                                     : kNoCameras;
  // The synchronisation pane is told again at the next comparison, even if its state is the same
  // as before.
  shown_in_step.reset();
  shown_trouble = CamerasRunning ? DescribeTrouble(CCameraFrameListener::Get().GetHealth()) : 0;
  ShowStatus(StatusPane::kCameras, state + shown_trouble);
}

void WatchCapture() {
  constexpr double kPause = 0.25;  // seconds
  static cPrecisionTimeBase last_look;
  if (!CamerasRunning || last_look.Elapsed() < kPause) return;
  last_look.CatchUp();
  Recording::Get().KeepFilmsInStep();
  TakeBackReturnedCameras();
  const CCameraFrameListener::Health health = CCameraFrameListener::Get().GetHealth();
  // ShowCameraStatus reads the health anew and stores what it showed, so a change between the two
  // readings is noticed at the next look.
  if (DescribeTrouble(health) != shown_trouble || IsRecording() != shown_recording) {
    ShowCameraStatus();
  }
  const bool in_step = health.in_step && AreCamerasSynchronised() && !LacksExternalSignal(health);
  if (in_step != shown_in_step) ShowStatus(StatusPane::kSynchronisation, in_step);
  shown_in_step = in_step;
}
