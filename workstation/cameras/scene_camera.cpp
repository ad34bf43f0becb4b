#include "workstation/cameras/scene_camera.h"

#include <memory>

#include "camera-library/core/frames/camera_traits.h"
#include "workstation/base/app_mode.h"
#include "workstation/base/text.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

namespace {

// Null when the active camera in this slot has no device.
std::shared_ptr<CLumoraCam> GetCameraWithDevice(int slot) {
  return std::dynamic_pointer_cast<CLumoraCam>(DocGetCamera(slot));
}

// Some may have got another frame rate while this camera filmed.
void FollowMarkerCameras(CLumoraCam& camera) {
  for (int i = 0; const auto other = DocGetCamera(i, SceneItemType::kLumoraCam); ++i) {
    if (other.get() == &camera || other->IsVirtual()) continue;
    if (other->GetFrameRate() == camera.GetFrameRate()) return;
    camera.SetFrameRate(other->GetFrameRate());
    return camera.FitExposure();
  }
}

}  // namespace

bool MakeSceneCamera(int slot) {
  const std::shared_ptr<CLumoraCam> camera = GetCameraWithDevice(slot);
  if (camera == nullptr) return false;
  // Raw images are too much for the wire and the disk unless they are smaller and fewer.
  const bool is_compressed = camera->SupportsMJPEG();
  camera->KeepMarkerSettings();
  camera->SetGrayscaleMode(is_compressed ? CLumoraCam::kMJPEG : 2);
  camera->SetVirtual(true);
  DocSetGrayscaleCamera(slot, *camera, true);
  DocSetGrayscaleSizeDecimation(slot, is_compressed ? 1 : 2);
  DocSetGrayscaleFrameDecimation(slot, is_compressed ? 1 : 4);
  GetHost().RefreshViews(CurrentAppMode);
  return true;
}

bool RevertSceneCamera(int slot) {
  const std::shared_ptr<CLumoraCam> camera = GetCameraWithDevice(slot);
  if (camera == nullptr) return false;
  camera->SetGrayscaleMode(0);
  camera->TakeMarkerSettingsBack();
  camera->SetVirtual(false);
  FollowMarkerCameras(*camera);
  DocSetGrayscaleCamera(slot, *camera, false);
  GetHost().RefreshViews(CurrentAppMode);
  return true;
}

bool WouldCrowdUsbController(int slot) {
  const std::shared_ptr<CLumoraCam> camera = GetCameraWithDevice(slot);
  if (camera == nullptr || camera->SupportsMJPEG() || camera->usb_path.empty()) return false;
  for (int i = 0; const auto other = DocGetCamera(i); ++i) {
    if (i != slot && CaselessStringEqual(other->usb_path, camera->usb_path)) return true;
  }
  return false;
}

bool HasFixedFrameRates(const CLumoraCam& camera) {
  return Vistrel::TraitsOf(camera.GetRevision()).has_fixed_frame_rates;
}

void SetSceneCameraFrameRate(CLumoraCam& camera, int frames_per_second) {
  if (!MayChangeFrameRate()) return;
  camera.SetFrameRate(frames_per_second);
  if (HasFixedFrameRates(camera)) return;
  GetHost().SendMessage(HostMessage::kFrameRate, camera.GetFrameRate(), 1);
  FitSceneCameraExposure(camera);
}

void FitSceneCameraExposure(CLumoraCam& camera) {
  if (!HasFixedFrameRates(camera)) camera.SetExposure(camera.GetSettings().exposure);
}

void SetSceneCameraSizeDecimation(CLumoraCam& camera, int size) {
  DocSetCameraGrayscaleSizeDecimation(camera.GetId(), size);
  if (camera.GetGrayscaleMode() != CLumoraCam::kMJPEG) camera.SetGrayscaleMode(size);
}
