/*
 * Gives application modules their access to the workstation: calls on the host become changes to
 * the document's cameras, to global capture state, or messages sent through GetHost. A module
 * fetches the host through GetModuleHost, which falls back on the singleton when no substitute is
 * set. Calibrations pass through ActiveCameraOf, which finds the document's camera by the device's
 * serial number. A wanding runs from StartWandRecording through StopCameras to FinishWanding,
 * whose last message ends the recording that the first one began.
 */
#include "workstation/calibration-modules/modules/module_interface.h"

#include <atomic>

#include "camera-library/core/math/distortion_model.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_manager.h"
#include "workstation/base/app_mode.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_page_settings.h"
#include "workstation/cameras/camera_preview.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/data/scene/lens_fit.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

namespace {

// Not owned: whoever sets a host keeps it alive until another or null takes its place.
std::atomic<cModuleInterface*> other_module_host{nullptr};

// Null when the device has no active camera.
std::shared_ptr<CCameraBase> ActiveCameraOf(const Vistrel::Camera* device) {
  return device != nullptr ? DocFindCamera(device->Serial(), true) : nullptr;
}

}  // namespace

cModuleInterface& GetModuleHost() {
  // One load into a local: with a second read, another thread could set null between the test and
  // the dereference.
  cModuleInterface* const other = other_module_host;
  return other != nullptr ? *other : cModuleInterface::X();
}

void SetModuleHost(cModuleInterface* host) { other_module_host = host; }

// --- Cameras ---

Vistrel::Camera* cModuleInterface::GetGroupCamera(int /*group*/, int index) {
  const auto bound = std::dynamic_pointer_cast<CLumoraCam>(DocGetCamera(index));
  return bound != nullptr ? bound->GetDevice().get() : nullptr;
}

int cModuleInterface::GetCameraExposure() { return GetCommonCameraSettings().exposure; }

int cModuleInterface::GetCameraFrameRate() { return GetCommonCameraSettings().frame_rate; }

bool cModuleInterface::SetCameraCalibration(Vistrel::Camera* camera,
                                            const Core::DistortionModel& lens,
                                            const std::array<float, 3>& position,
                                            const std::array<float, 9>& orientation,
                                            float /*residual*/) {
  const auto active = ActiveCameraOf(camera);
  if (active == nullptr) return false;
  // This calibrates the camera alone; GetCameraCalibration still fails until the document counts
  // as calibrated too.
  active->SetCalibrationFromParts(camera->Width(), camera->Height(), lens,
                                  {position[0], position[1], position[2]}, orientation);
  return true;
}

bool cModuleInterface::GetCameraCalibration(Vistrel::Camera* camera, Core::DistortionModel& lens,
                                            std::array<double, 3>& position,
                                            std::array<double, 9>& orientation) {
  const auto active = ActiveCameraOf(camera);
  // On failure the three outputs keep what the caller had in them.
  if (!DocIsCalibrated() || active == nullptr || !active->calibrated) return false;
  const auto& stored = active->lens.m;
  lens.cx = stored[0][2];
  lens.cy = stored[1][2];
  lens.fx = stored[0][0];
  lens.fy = stored[1][1];
  // Here row 3 holds radial coefficients that can be copied as they are. In both branches
  // lens.enabled stays as the caller set it.
  if (active->calibrated_from_parts) {
    lens.k1 = stored[3][0];
    lens.k2 = stored[3][1];
    lens.k3 = stored[3][2];
    lens.p1 = active->tangential[0];
    lens.p2 = active->tangential[1];
  } else {
    // The coefficients of a calibration with one marker distort where these undo that.
    const auto [k1, k2, k3] = FitLens(*active);
    lens.k1 = k1;
    lens.k2 = k2;
    lens.k3 = k3;
  }
  position = {active->position.x, active->position.y, active->position.z};
  // The rows of a camera's pose point right, up and forward.
  constexpr double kAxisSign[3] = {-1, 1, -1};
  // Pose rows become columns, with right and forward negated. A camera looking along x has the
  // forward row (1, 0, 0), so column 2 becomes (-1, 0, 0), which is backward.
  for (int axis = 0; axis < 3; ++axis) {
    for (int i = 0; i < 3; ++i)
      orientation[3 * i + axis] = kAxisSign[axis] * active->pose.m[axis][i];
  }
  return true;
}

void cModuleInterface::BlockVisiblePoints() {
  if (!MayChangeCameras()) return;
  SetCameraImageMode(-1, false);  // images show no points
  ::BlockVisiblePoints(-1, nullptr, CameraPageSettings().block_border);
}

// --- Wanding ---

void cModuleInterface::StartWandRecording() {
  constexpr int kWandMarkers = 3;
  WandOverlayMode = WandOverlay::kThreeMarkers;
  ExpectedObjectCount = kWandMarkers;
  GetHost().SendMessage(HostMessage::kRecordWandData, 1);
}

void cModuleInterface::StopCameras() { GetHost().SendMessage(HostMessage::kStartStopCameras, 0); }

void cModuleInterface::FinishWanding() {
  StartStopAllCameras(true);
  GetHost().SendMessage(HostMessage::kWandingDone);
  GetHost().SendMessage(HostMessage::kRecordWandData, 0);
}

bool cModuleInterface::SetReconstructionResidual(float residual) {
  // Whole millimetres, with the fraction cut off: 0.01 m is sent as 10, 0.0005 m as 0.
  GetHost().SendMessage(HostMessage::kSetResidual, static_cast<int>(residual * 1000));
  return false;
}

// --- Synchronisation ---

bool cModuleInterface::IsSyncAuthorityPresent() {
  return Vistrel::CameraManager::X().IsSyncAuthorityPresent();
}

bool cModuleInterface::GetSyncInputStatus(SyncInputStatus& status) {
  constexpr uint32_t kNoSignal = 1U << 30;
  constexpr uint32_t kOutOfRange = 1U << 31;
  constexpr double kTicksPerSecond = 1e8;
  const auto words = DocGetSyncInputPeriods();
  // Without a report, status stays untouched.
  if (!words) return false;
  for (size_t input = 0; input < words->size(); ++input) {
    // The low 30 bits count ticks of 10 ns and the top two are flags, so 1000000 gives 1e8 /
    // 1000000 = 100 Hz. A flag doesn't suppress the rate, and a period of 0 gives 0 instead of a
    // division by zero.
    const uint32_t word = (*words)[input];
    const uint32_t period = word & ~(kNoSignal | kOutOfRange);
    status.rates[input] = period != 0 ? static_cast<float>(kTicksPerSecond / period) : 0;
    status.noSignal[input] = (word & kNoSignal) != 0;
    status.outOfRange[input] = (word & kOutOfRange) != 0;
  }
  status.camerasStopped = !CamerasRunning;
  status.editMode = CurrentAppMode == AppMode::kEdit;
  return true;
}

void cModuleInterface::NotifySyncSettingsChanged() {
  GetHost().SendMessage(HostMessage::kSyncSettingsChanged);
}
