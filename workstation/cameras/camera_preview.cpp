/*
 * Finds the points, picture and state that can be shown for a camera slot, and switches physical
 * cameras between objects and greyscale images. The state queries build on IsLiveCamera: once it
 * has said yes, the camera is a CLumoraCam with a device, so the callers cast statically and use
 * the device without another check. SetCameraImageMode asks the same before it calls
 * SwitchImageMode, which keeps the camera, the document and a greyscale recording in step.
 */
#include "workstation/cameras/camera_preview.h"

#include <chrono>

#include "camera-library/devices/camera.h"
#include "workstation/base/app_mode.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

namespace {

// Instants at which no camera sees anything leave no frame, so the last one stays the current one.
bool IsOutdatedLiveFrame(const C2DPointSetArray& frame) {
  // A frame without an arrival time never counts as too old; only stopped cameras make it
  // outdated.
  constexpr std::chrono::milliseconds kLongestPause{500};
  const auto arrival = frame.GetArrival();
  return !CamerasRunning ||
         (arrival && std::chrono::steady_clock::now() - *arrival > kLongestPause);
}

void SwitchImageMode(int slot, CLumoraCam& camera, bool image) {
  constexpr int kRawDecimation = 2;  // whole raw images are too much for the wire
  const int image_mode = camera.SupportsMJPEG() ? CLumoraCam::kMJPEG : kRawDecimation;
  camera.SetGrayscaleMode(image ? image_mode : 0);
  DocSetGrayscaleCamera(slot, camera, image);
  // As it is toggled only while enabled, a recording can only end here, whichever way the camera
  // is switched.
  if (DocIsGrayscaleRecordingEnabled(camera.GetId())) DocToggleGrayscaleRecording(camera.GetId());
}

}  // namespace

std::shared_ptr<const CS2DPointSet> GetShownPoints(int slot) {
  const auto frame = DocGet2DCurrentFrame();
  if (frame == nullptr || frame->GetAt(slot) == nullptr) return nullptr;
  if (CurrentAppMode == AppMode::kCapture && IsOutdatedLiveFrame(*frame)) return nullptr;
  // Shares ownership of the whole frame but points at one camera's set, so the points stay valid
  // for the caller when the document moves on to another frame.
  return {frame, frame->GetAt(slot)};
}

GrayscalePicture GetShownPicture(int slot) {
  CGrayscaleStreamManager* const images = CurrentDocument().GetGrayscaleTakes();
  return images != nullptr ? images->GetPicture(slot) : GrayscalePicture();
}

bool IsLiveCamera(const CCameraBase& camera) {
  const auto* const bound = dynamic_cast<const CLumoraCam*>(&camera);
  return CurrentAppMode == AppMode::kCapture && bound != nullptr && bound->GetDevice() != nullptr;
}

bool IsDisconnectedCamera(const CCameraBase& camera) {
  return IsLiveCamera(camera) &&
         static_cast<const CLumoraCam&>(camera).GetDevice()->IsDisconnected();
}

int CountDisconnectedCameras() {
  int count = 0;
  for (int slot = 0; const auto camera = DocGetCamera(slot); ++slot) {
    count += IsDisconnectedCamera(*camera);
  }
  return count + Recording::Get().IsVideoAway();
}

bool IsInImageMode(const CCameraBase& camera) {
  return IsLiveCamera(camera) && static_cast<const CLumoraCam&>(camera).GetGrayscaleMode() != 0;
}

void SetCameraImageMode(int camera, bool image) {
  // The slot counts all cameras, the place only physical ones: with a virtual camera in slot 0 and
  // physical ones in slots 1 and 2, camera 1 means slot 2.
  for (int slot = 0, place = -1; const auto each = DocGetCamera(slot); ++slot) {
    if (each->IsVirtual()) continue;
    if (++place != camera && camera != -1) continue;
    // Cameras that already do what is wanted are passed over, so a repeated call doesn't end a
    // recording.
    if (!IsLiveCamera(*each) || IsInImageMode(*each) == image) continue;
    SwitchImageMode(slot, static_cast<CLumoraCam&>(*each), image);
  }
}
