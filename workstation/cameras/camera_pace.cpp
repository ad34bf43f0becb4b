/*
 * Works out how fast a camera counts frame IDs and how many frames it delivers, and passes both on
 * to the capture. For a USB camera the ID rate is the synchronisation's internal frequency or,
 * failing that, the rate of its hardware or the chosen one; the ID step then divides it. Other
 * cameras run as chosen.
 */
#include "workstation/cameras/camera_pace.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "camera-library/core/frames/camera_traits.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_manager.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/doors/doc.h"

namespace {

// In Hz, when a hub or bar paces this USB camera with it.
std::optional<float> InternalSyncFrequency(const Vistrel::Camera& device) {
  if (!Vistrel::CameraManager::IsActive()) return {};
  const Vistrel::CameraManager& manager = Vistrel::CameraManager::X();
  if (manager.IsTBarPresent() && !device.IsTBar()) return {};  // the settings are the bar's then
  Vistrel::sSyncSettings settings;
  manager.GetSyncSettings(settings);
  const bool is_internal =
      settings.mode == eSyncMode::kCustom && !settings.ExternalSignalSetsFrameRate();
  // Written as a negation so that NaN is refused along with zero and negative values.
  if (!is_internal || !(settings.internalSyncFrequency > 0)) return {};
  return settings.internalSyncFrequency;
}

}  // namespace

CameraPace GetCameraPace(const CLumoraCam& camera) {
  const int chosen = camera.GetFrameRate();
  const auto device = camera.GetDevice();
  if (device == nullptr || !device->IsUSB()) return {static_cast<float>(chosen), chosen};

  const bool counts_frames = Vistrel::TraitsOf(device->Revision()).counts_frames_sent;
  const bool has_fixed_rate = !counts_frames && device->HardwareFrameRate() > 0;
  const auto own = static_cast<float>(has_fixed_rate ? device->HardwareFrameRate() : chosen);
  const float ids = InternalSyncFrequency(*device).value_or(own);
  // A hardware rate of 120 with a step of 2 gives 120 IDs but 60 frames a second; a step of 0
  // counts as 1. Comparing floats exactly works here, because an unpaced camera gets own itself as
  // its ID rate.
  return {.ids_per_second = ids,
          .frames_per_second = static_cast<int>(
              std::lround(ids / static_cast<float>(std::max(device->FrameIDStep(), 1)))),
          // The synchroniser believes such a camera's own rate.
          .ids_tell_time = !counts_frames || ids == own,
          .counts_as_chosen = !has_fixed_rate,
          .is_adjustable = !device->IsTBar()};
}

void FollowCameraPace(const CLumoraCam& camera) {
  // Compares addresses, so another object with the same id can't set the pace for the camera in
  // use.
  if (camera.IsVirtual() || DocFindCamera(camera.GetId(), true).get() != &camera) return;
  const CameraPace pace = GetCameraPace(camera);
  CaptureFrameRate = pace.frames_per_second;
  CCameraFrameListener::Get().GetSynchroniser().SetFrameRate(pace.ids_per_second);
}
