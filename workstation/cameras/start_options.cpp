/*
 * Brings the workstation step by step into capture mode with cameras that are connected and, if
 * asked for, running; each step looks at the present state first, so a repeated call leaves alone
 * what is done already.
 */
#include "workstation/cameras/start_options.h"

#include "workstation/base/app_mode.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

void ApplyStartOptions() {
  if (!SelectCamerasOption) return;
  if (CurrentAppMode != AppMode::kCapture) {
    // If the cameras can't be stopped, the mode stays as it is and nothing is connected.
    if (CamerasRunning && !StartStopAllCameras(false)) return;
    SetAppMode(AppMode::kCapture);
  }
  const auto have_cameras = [] { return DocGetCameraCount(SceneItemType::kLumoraCam) > 0; };
  if (!have_cameras()) ConnectCameras();
  if (have_cameras() && StartCamerasOption && !CamerasRunning) StartStopAllCameras(true);
}
