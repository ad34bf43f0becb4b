/*
 * Switches cameras between finding markers and filming the scene, and keeps the setups of those
 * that should film but can't at the moment. A filming camera is marked as virtual, by which the
 * rest of the code recognises it. Setups rest in waiting, by camera id, when a project's cameras
 * are away or filming is paused; LetWaitingSceneCamerasFilm takes them out again once the device
 * is there, no pause is on and no take is under way. Cameras lent to a wizard are left out of the
 * setups.
 */
#include "workstation/cameras/scene_camera.h"

#include <algorithm>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "camera-library/core/frames/camera_traits.h"
#include "workstation/base/app_mode.h"
#include "workstation/base/text.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

namespace {

// They are away, or everybody is to find markers for a while.
SceneCameras waiting;
// Needed besides waiting, which also holds absent cameras and so can't tell whether there is a
// pause.
bool is_paused = false;
// The ids of those that film for a wizard only.
std::set<int32_t> lent;

// Null when the active camera in this slot has no device.
std::shared_ptr<CLumoraCam> GetCameraWithDevice(int slot) {
  return std::dynamic_pointer_cast<CLumoraCam>(DocGetCamera(slot));
}

// Some may have got another frame rate while this camera filmed.
void FollowMarkerCameras(CLumoraCam& camera) {
  // The first other camera that finds markers decides. If its rate is the same, the exposure stays
  // untouched; otherwise the rate is taken over and the exposure fitted, as SetFrameRate alone
  // would leave it too long. With no such camera nothing changes.
  for (int i = 0; const auto other = DocGetCamera(i, SceneItemType::kLumoraCam); ++i) {
    if (other.get() == &camera || other->IsVirtual()) continue;
    if (other->GetFrameRate() == camera.GetFrameRate()) return;
    camera.SetFrameRate(other->GetFrameRate());
    return camera.FitExposure();
  }
}

// Null when the document has no greyscale takes, so callers have to check.
CGrayscaleFrameStream* GetLiveImages() {
  CGrayscaleStreamManager* const images = CurrentDocument().GetGrayscaleTakes();
  return images != nullptr ? &images->GetLiveStream() : nullptr;
}

// The slots are those of frame groups, where a take that is played may have other cameras.
void BeginToFilm(int slot, CLumoraCam& camera) {
  // Whoever films from now on does so for good, unless MakeSceneCamera enters it again.
  lent.erase(camera.GetId());
  // Raw images are too much for the wire and the disk unless they are smaller.
  camera.SetGrayscaleMode(camera.SupportsMJPEG() ? CLumoraCam::kMJPEG : 2);
  camera.SetVirtual(true);
  DocSetGrayscaleCamera(slot, camera, true);
}

// Mode 0 comes first, because it brings back the exposure for markers, which FollowMarkerCameras
// may then have to shorten. An id left in lent has no effect, as GetSceneCameras passes over
// cameras that aren't virtual.
void FindMarkers(int slot, CLumoraCam& camera) {
  camera.SetGrayscaleMode(0);
  camera.SetVirtual(false);
  FollowMarkerCameras(camera);
  DocSetGrayscaleCamera(slot, camera, false);
}

SceneCameraSetup GetSetup(const CLumoraCam& camera) {
  SceneCameraSetup setup{.settings = camera.GetSettings(), .gain = camera.GetImagerGain()};
  const auto id = static_cast<uint32_t>(camera.GetId());
  const CGrayscaleFrameStream* const images = GetLiveImages();
  for (int i = 0; images != nullptr && i < images->GetCameraListSize(); ++i) {
    if (images->GetListCameraId(i) != id) continue;
    // The place in the list is not the slot: the divisor and interval go by slot, so it is looked
    // up. For a camera that isn't listed the defaults stay.
    setup.image_divisor = images->GetImageDivisor(images->GetListSlot(i));
    setup.frame_interval = images->GetFrameInterval(images->GetListSlot(i));
    setup.is_recorded = images->IsInRecordedList(id);
  }
  return setup;
}

// Switches to video before anything is set: settings made earlier would count as those for markers
// and come back with them.
void FilmAsBefore(int slot, CLumoraCam& camera, const SceneCameraSetup& setup) {
  BeginToFilm(slot, camera);
  const CameraSettings& settings = setup.settings;
  if (HasFixedFrameRates(camera)) camera.SetFrameRate(settings.frame_rate);  // the others' else
  camera.SetImageSettings(settings);
  camera.SetAGC(settings.agc);
  camera.SetAEC(settings.aec);
  camera.SetImagerGain(setup.gain);
  CGrayscaleFrameStream* const images = GetLiveImages();
  if (images == nullptr) return;
  if (setup.image_divisor > 0) {
    images->SetImageDivisor(slot, setup.image_divisor);
    // For raw images the divisor is the mode as well, so this replaces the 2 from BeginToFilm. A
    // compressing camera keeps its mode.
    if (!camera.SupportsMJPEG()) camera.SetGrayscaleMode(setup.image_divisor);
  }
  if (setup.frame_interval > 0) images->SetFrameInterval(slot, setup.frame_interval);
  // This toggles, so it counts on BeginToFilm having put the camera among the recorded ones.
  if (!setup.is_recorded) DocToggleGrayscaleRecording(camera.GetId());
}

}  // namespace

bool MakeSceneCamera(int slot, bool on_loan) {
  const std::shared_ptr<CLumoraCam> camera = GetCameraWithDevice(slot);
  if (camera == nullptr) return false;
  BeginToFilm(slot, *camera);
  // Only after BeginToFilm, which would take the id out again.
  if (on_loan) lent.insert(camera->GetId());
  CurrentDocument().SetModifiedFlag(true);  // a project keeps it
  GetHost().RefreshViews(CurrentAppMode);
  return true;
}

bool RevertSceneCamera(int slot) {
  const std::shared_ptr<CLumoraCam> camera = GetCameraWithDevice(slot);
  if (camera == nullptr) return false;
  FindMarkers(slot, *camera);
  CurrentDocument().SetModifiedFlag(true);
  GetHost().RefreshViews(CurrentAppMode);
  return true;
}

SceneCameras GetSceneCameras() {
  // Starts with those that wait, so a project saved during a pause or without its devices keeps
  // them. A camera that films replaces its waiting entry.
  SceneCameras cameras = waiting;
  for (int i = 0; const auto camera = DocGetCamera(i, SceneItemType::kLumoraCam, false); ++i) {
    if (!camera->IsVirtual() || lent.contains(camera->GetId())) continue;
    cameras[camera->GetId()] = GetSetup(static_cast<const CLumoraCam&>(*camera));
  }
  return cameras;
}

// Replaces the earlier ones and switches nothing; that is left to LetWaitingSceneCamerasFilm.
void SetWaitingSceneCameras(SceneCameras cameras) { waiting = std::move(cameras); }

void LetWaitingSceneCamerasFilm() {
  if (waiting.empty() || is_paused || !Recording::Get().IsKept()) return;
  bool any = false;
  for (int slot = 0; const int32_t serial : SerialsInUse()) {
    const auto camera = std::dynamic_pointer_cast<CLumoraCam>(DocFindCamera(serial, false));
    const bool is_there = camera != nullptr && camera->GetDevice() != nullptr;
    // Taking the entry out lets each camera be restored once, so later changes aren't overwritten.
    // Those without a device stay in waiting for another call.
    if (const auto entry = is_there ? waiting.extract(serial) : SceneCameras::node_type()) {
      FilmAsBefore(slot, *camera, entry.mapped());
      any = true;
    }
    // Counts also the serials that were passed over, because slots are positions among all that
    // are in use.
    ++slot;
  }
  if (any) GetHost().RefreshViews(CurrentAppMode);
}

// Ending a pause only clears the flag; the cameras film again with the next
// LetWaitingSceneCamerasFilm. A second pause loses nothing, since GetSceneCameras includes those
// already waiting. Lent cameras go on filming.
void PauseSceneCameras(bool pause) {
  is_paused = pause;
  if (!pause) return;
  waiting = GetSceneCameras();
  const std::vector<int32_t> in_use = SerialsInUse();
  bool any = false;
  for (const auto& [serial, setup] : waiting) {
    const auto camera = std::dynamic_pointer_cast<CLumoraCam>(DocFindCamera(serial, false));
    if (camera == nullptr || !camera->IsVirtual()) continue;
    const auto slot = std::ranges::find(in_use, serial) - in_use.begin();
    FindMarkers(static_cast<int>(slot), *camera);
    any = true;
  }
  if (any) GetHost().RefreshViews(CurrentAppMode);
}

// Only raw images matter here. Any other camera on the same USB path is enough, whether it films
// or not.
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
  // Where the rate isn't fixed it concerns the other cameras too. What is sent is the rate the
  // camera has accepted, which may be lower: 500 becomes 250 in its tests.
  GetHost().SendMessage(HostMessage::kFrameRate, camera.GetFrameRate(), 1);
  FitSceneCameraExposure(camera);
}

void FitSceneCameraExposure(CLumoraCam& camera) {
  // Setting the same exposure again isn't idle: SetExposure cuts it to what the present frame rate
  // allows.
  if (!HasFixedFrameRates(camera)) camera.SetExposure(camera.GetSettings().exposure);
}

void SetSceneCameraSizeDecimation(CLumoraCam& camera, int size) {
  DocSetCameraGrayscaleSizeDecimation(camera.GetId(), size);
  // For raw images the size is the mode. A compressing camera must keep kMJPEG, so there only the
  // document learns the size.
  if (camera.GetGrayscaleMode() != CLumoraCam::kMJPEG) camera.SetGrayscaleMode(size);
}
