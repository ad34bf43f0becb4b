#include "workstation/cameras/capture_control.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <set>

#include "camera-library/devices/camera_manager.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_pace.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/cameras/recording.h"
#include "workstation/cameras/time_base.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

// ---- The frame rate ----

bool MayChangeFrameRate() { return Recording::Get().IsKept(); }

bool ExternalSignalSetsFrameRate() {
  if (!Vistrel::CameraManager::IsActive()) return false;
  Vistrel::sSyncSettings settings;
  Vistrel::CameraManager::X().GetSyncSettings(settings);
  return settings.ExternalSignalSetsFrameRate();
}

std::optional<int> GetRateOfExternalSignal() {
  if (!CamerasRunning || !ExternalSignalSetsFrameRate()) return {};
  const auto measured = static_cast<int>(std::lround(DocGet2DMeasuredFrameRate()));
  return measured > 0 ? std::optional(measured) : std::nullopt;
}

void SetUpFrameTimes() {
  // With an external signal nobody knows how much time lies between two frame IDs.
  bool ids_tell_time = !ExternalSignalSetsFrameRate();
  // Nor when some kinds of cameras count faster than others. What one camera is set to says little:
  // those that follow the chosen rate are timed by the fastest.
  std::set<float> counts;  // IDs per second
  float chosen_count = 0;
  for (const auto& camera : GetBoundCameras()) {
    FollowCameraPace(*camera);
    const CameraPace pace = GetCameraPace(*camera);
    ids_tell_time = ids_tell_time && pace.ids_tell_time;
    if (pace.counts_as_chosen) {
      chosen_count = std::max(chosen_count, pace.ids_per_second);
    } else {
      counts.insert(pace.ids_per_second);
    }
  }
  if (chosen_count > 0) counts.insert(chosen_count);
  ids_tell_time = ids_tell_time && counts.size() <= 1;
  CCameraFrameListener::Get().GetSynchroniser().SetTimeStampMode(
      ids_tell_time ? Vistrel::cModuleSync::kFromFrameID : Vistrel::cModuleSync::kFromFrames);
}

// ---- Running ----

bool MayMaskCameras() { return Recording::Get().IsKept() || Recording::Get().IsScratch(); }

bool MayInterruptTake() {
  const Recording& recording = Recording::Get();
  recording.Settle();
  return !recording.IsRunning() || recording.IsScratch() || GetHost().MayEndTake();
}

bool MayChangeCameras() {
  Recording::Get().Settle();
  if (MayMaskCameras()) return true;
  GetHost().ShowMessage("The main window is recording a take. End it first.");
  return false;
}

bool StartStopAllCameras(bool start) {
  Recording& recording = Recording::Get();
  std::optional<FrameGroupPause> pause;
  if (start) {
    DocResumeLiveData();
    TakeBackReturnedCameras();
    CCameraFrameListener::Get().ExpectFrames();
  } else {
    if (!MayInterruptTake()) return false;
    // Somebody's countdown may begin another one meanwhile.
    while (recording.Settle() && recording.IsRunning()) recording.End(false);
    // They stop one after the other, and what only some of them have seen would stay in sight.
    pause.emplace();
  }
  bool any = false;
  for (int i = 0; const auto camera = DocGetCamera(i, SceneItemType::kLumoraCam); ++i) {
    auto& bound = static_cast<CLumoraCam&>(*camera);
    start ? bound.Start() : bound.Stop();
    any = true;
  }
  DocStartAllCameras(start);
  CamerasRunning = start && any;
  if (start) SetUpFrameTimes();
  ResetTimeBase();
  recording.FollowScenePreview();

  GetHost().EnableFileButtons(!CamerasRunning);
  ShowCameraStatus();
  GetHost().PostMessage(HostMessage::kSynchronised, AreCamerasSynchronised());
  return true;
}

void FollowSyncSettings() {
  if (C2DStreamManager* const takes = CurrentDocument().Get2DTakes()) {
    takes->SetTriggered(TriggerTimesTakes());
  }
  if (Recording::Get().IsRunning()) {
    CCameraFrameListener::Get().GetSynchroniser().SetTimeStampMode(
        Vistrel::cModuleSync::kFromFrames);
    return;
  }
  SetUpFrameTimes();
  ResetTimeBase();
}

// ---- Recording ----

bool SetRecordingState(bool on, bool scratch) {
  Recording& recording = Recording::Get();
  if (recording.Settle()) on ? recording.Begin(scratch) : recording.End();
  recording.Settle();
  return !on || recording.IsRunning();
}

bool TriggerTimesTakes() {
  if (!Vistrel::CameraManager::IsActive()) return false;
  const Vistrel::sSyncSettings usual;
  Vistrel::sSyncSettings settings;
  Vistrel::CameraManager::X().GetSyncSettings(settings);
  // A device that can't trigger recordings is given the source 0.
  const int trigger = settings.recordTriggerSource;
  return trigger != 0 && trigger != usual.recordTriggerSource;
}

std::optional<double> GetTimeInTake() {
  const std::optional<double> start = CurrentDocument().Get2DTakes()->GetRecordingStart();
  if (start) return std::max(GetCaptureTime() - *start, 0.0);
  // Without a trigger, the device only has yet to say that it was told.
  return TriggerTimesTakes() ? std::nullopt : std::optional(0.0);
}
