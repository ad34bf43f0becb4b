/*
 * Carries out the changes that pages and wizards make to the cameras' settings, masks and
 * synchronisation. An index counts the physical cameras, and GetBoundCameras turns it into the
 * list that the setters loop over. Exposure and frame rate go further: they may be widened to all
 * cameras, and the values that the first one really took are read back for the synchronisation or
 * the host. The list is built anew on each call, so an index holds only until the cameras change.
 */
#include "workstation/cameras/camera_controls.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <set>
#include <thread>
#include <vector>

#include "camera-library/core/toolkit/error.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_manager.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/cameras/visible_spots.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

namespace {

using BoundCamera = std::shared_ptr<CLumoraCam>;

// A camera of another class counts as physical, because only a CLumoraCam can be virtual.
bool IsPhysical(const CCameraBase& camera) {
  const auto* const bound = dynamic_cast<const CLumoraCam*>(&camera);
  return bound == nullptr || !bound->IsVirtual();
}

std::vector<std::shared_ptr<CCameraBase>> GetPhysicalCameras() {
  std::vector<std::shared_ptr<CCameraBase>> cameras;
  for (int i = 0; i < DocGetCameraCount(); ++i) {
    auto camera = DocGetCamera(i);
    if (camera != nullptr && IsPhysical(*camera)) cameras.push_back(std::move(camera));
  }
  return cameras;
}

// Passes an exposure change on if the manager wants that. The present settings are read first, so
// that all but the exposure and rate go back unchanged. A refusal becomes a message and goes no
// further, so the caller carries on.
void TellSynchronisation(int exposure, int frame_rate) {
  auto& manager = Vistrel::CameraManager::X();
  if (!manager.ShouldApplySyncOnExposureChange()) return;
  Vistrel::sSyncSettings settings;
  manager.GetSyncSettings(settings);
  settings.cameraExposure = exposure;
  settings.cameraRate = frame_rate;
  try {
    ChangeSynchronisation(settings);
  } catch (const Vistrel::Error& refusal) {
    GetHost().ShowMessage(refusal.what());
  }
}

void ShowExposureRange(int exposure) {
  int minimum = 0, maximum = 0;
  if (GetCamerasExposureRange(minimum, maximum) == 0) return;
  // Both limits travel in one integer, the minimum in the lower 16 bits and the maximum in the
  // upper: 10 and 4800 give 4800 << 16 | 10 = 314572810. A limit of 70000 is cut to 65535, as it
  // would otherwise spill over. The halves are unsigned, because a maximum from 32768 up doesn't
  // fit a signed shift.
  const auto half = [](int value) { return static_cast<uint32_t>(std::clamp(value, 0, 0xFFFF)); };
  GetHost().PostMessage(HostMessage::kExposureRange, exposure,
                        static_cast<int>(half(minimum) | half(maximum) << 16));
}

template <typename Range>
int JoinRanges(int& minimum, int& maximum, Range range) {
  const auto cameras = GetBoundCameras();
  for (const BoundCamera& camera : cameras) {
    int least, most;
    ((*camera).*range)(least, most);
    // The first camera overwrites what the caller passed in, or an initial 0 would stay the
    // minimum. Ranges of 10 to 4800 and 20 to 9000 join to 10 to 9000, which not every camera can
    // reach.
    const bool is_first = camera == cameras.front();
    minimum = is_first ? least : std::min(minimum, least);
    maximum = is_first ? most : std::max(maximum, most);
  }
  return static_cast<int>(cameras.size());
}

}  // namespace

int GetPhysicalCameraCount() { return static_cast<int>(GetPhysicalCameras().size()); }

std::shared_ptr<CCameraBase> GetPhysicalCamera(int camera) {
  const auto cameras = GetPhysicalCameras();
  return camera >= 0 && camera < static_cast<int>(cameras.size()) ? cameras[camera] : nullptr;
}

std::vector<BoundCamera> GetBoundCameras(int camera) {
  std::vector<BoundCamera> chosen;
  for (int i = 0; const auto& physical : GetPhysicalCameras()) {
    auto bound = std::dynamic_pointer_cast<CLumoraCam>(physical);
    // The place also counts cameras that aren't a CLumoraCam, so it agrees with GetPhysicalCamera.
    // An index that fits no place, such as -2, gives an empty list.
    if (bound != nullptr && (camera == -1 || camera == i)) chosen.push_back(std::move(bound));
    ++i;
  }
  return chosen;
}

// ---- Settings ----

CameraSettings GetCommonCameraSettings() {
  const auto cameras = GetBoundCameras();
  return cameras.empty() ? CameraSettings() : cameras.front()->GetSettings();
}

void SetCameraThreshold(int camera, int value) {
  for (const BoundCamera& chosen : GetBoundCameras(camera)) chosen->SetThreshold(value);
}

void SetCameraExposure(int camera, int exposure, int frame_rate) {
  // An index that reaches nothing mustn't be widened to all cameras. The check also makes front()
  // valid below, since widening can only add cameras.
  if (GetBoundCameras(camera).empty()) return;
  if (Vistrel::CameraManager::X().ShouldLockCameraExposures()) camera = -1;
  const auto chosen = GetBoundCameras(camera);
  for (const BoundCamera& each : chosen) each->SetExposure(exposure);
  // Read back, because the camera may settle on another exposure than the wish, which can also be
  // kDefault.
  const int applied = chosen.front()->GetSettings().exposure;
  TellSynchronisation(applied, frame_rate);
  ShowExposureRange(applied);
}

void SetCameraIntensity(int camera, int value) {
  for (const BoundCamera& chosen : GetBoundCameras(camera)) chosen->SetIntensity(value);
}

void SetCameraFrameRate(int camera, int frames_per_second) {
  if (GetBoundCameras(camera).empty() || !MayChangeFrameRate()) return;
  if (Vistrel::CameraManager::X().ShouldForceCameraRateControls()) camera = -1;
  const auto chosen = GetBoundCameras(camera);
  for (const BoundCamera& each : chosen) {
    each->SetFrameRate(frames_per_second);
    // After the rate, because the possible exposures depend on it.
    each->FitExposure();
  }
  const CameraSettings& applied = chosen.front()->GetSettings();
  GetHost().PostMessage(HostMessage::kFrameRate, applied.frame_rate, 1);
  ShowExposureRange(applied.exposure);
}

void ApplyFrameRate(int frames_per_second, bool fit_exposures) {
  if (!MayChangeFrameRate()) return;
  for (int i = 0; const auto camera = DocGetCamera(i, SceneItemType::kLumoraCam, false); ++i) {
    // The cast relies on DocGetCamera giving only items of the type asked for.
    auto& bound = static_cast<CLumoraCam&>(*camera);
    if (bound.IsVirtual() && HasFixedFrameRates(bound)) continue;  // It films at a rate of its own.
    bound.SetFrameRate(frames_per_second);
    if (fit_exposures) bound.FitExposure();
  }
  SetUpFrameTimes();
}

void SetCameraLEDMode(int camera, bool on, bool strobed) {
  for (const BoundCamera& chosen : GetBoundCameras(camera)) chosen->SetLEDMode(on, strobed);
}

void SetCameraNumericLEDs(int camera, bool on) {
  for (const BoundCamera& chosen : GetBoundCameras(camera)) chosen->ShowNumber(on);
}

void SetCameraIRFilter(int camera, bool on) {
  for (const BoundCamera& chosen : GetBoundCameras(camera)) chosen->SetIRFilter(on);
}

void SetCameraHighPower(int camera, bool on) {
  for (const BoundCamera& chosen : GetBoundCameras(camera)) chosen->SetHighPower(on);
}

void SetCameraVideoType(int camera, int type) {
  for (const BoundCamera& chosen : GetBoundCameras(camera)) chosen->SetVideoType(type);
}

void ChangeSynchronisation(const Vistrel::sSyncSettings& settings) {
  auto& manager = Vistrel::CameraManager::X();
  Vistrel::sSyncSettings previous;
  manager.GetSyncSettings(previous);
  try {
    manager.ApplySyncSettings(settings);
  } catch (...) {
    // A second refusal is swallowed here, so that the throw below still passes on the first one.
    try {
      manager.ApplySyncSettings(previous);
    } catch (const Vistrel::Error&) {
      // The manager has them again, and that is what everybody asks.
    }
    throw;
  }
}

// ---- Masked parts of the image ----

namespace {

// Listens to one camera for as long as it exists.
class SpotWatch {
 public:
  // The device gets a pointer to a member, so this object may be neither copied nor moved. The
  // destructor detaches it before spots_ goes.
  explicit SpotWatch(BoundCamera camera)
      : camera_(std::move(camera)), device_(camera_->GetDevice()) {
    if (device_ != nullptr) device_->AttachModule(&spots_);
  }
  ~SpotWatch() {
    if (device_ != nullptr) device_->RemoveModule(&spots_);
  }
  SpotWatch(const SpotWatch&) = delete;
  SpotWatch& operator=(const SpotWatch&) = delete;

  void BlockSpots(std::array<int, 2> margins) {
    camera_->AddBlockingRectangles(spots_.GetRectangles(margins));
  }

 private:
  BoundCamera camera_;
  std::shared_ptr<Vistrel::Camera> device_;
  VisibleSpots spots_;
};

}  // namespace

void BlockVisiblePoints(int camera, const BlockingRectangle* rectangle,
                        std::array<int, 2> margins) {
  constexpr std::chrono::milliseconds kLookingTime{500};
  if (!MayMaskCameras()) return;
  const auto chosen = GetBoundCameras(camera);
  CurrentDocument().SetModifiedFlag(true);  // the project's calibration file holds it
  if (rectangle != nullptr) {
    for (const BoundCamera& each : chosen) each->AddBlockingRectangles({rectangle, 1});
    return;
  }
  if (chosen.empty()) return;
  const WaitCursor wait;
  // A deque grows without moving its elements, so the pointers given to the devices stay valid.
  // All watches listen during the same half second, however many cameras there are.
  std::deque<SpotWatch> watches;
  for (const BoundCamera& each : chosen) watches.emplace_back(each);
  std::this_thread::sleep_for(kLookingTime);
  for (SpotWatch& watch : watches) watch.BlockSpots(margins);
}

void ClearCameraBlocking(int camera) {
  CurrentDocument().SetModifiedFlag(true);
  for (const BoundCamera& chosen : GetBoundCameras(camera)) chosen->ClearBlocking();
}

// ---- What the cameras can do ----

bool AnyCameraHasFilterSwitch(int camera) {
  return std::ranges::any_of(GetBoundCameras(camera),
                             [](const BoundCamera& c) { return c->IsFilterSwitchAvailable(); });
}

bool AnyCameraHasHighPowerMode(int camera) {
  return std::ranges::any_of(GetBoundCameras(camera),
                             [](const BoundCamera& c) { return c->IsHighPowerModeAvailable(); });
}

int GetCamerasExposureRange(int& minimum, int& maximum) {
  return JoinRanges(minimum, maximum, &CLumoraCam::GetExposureRange);
}

int GetCamerasFrameRateRange(int& minimum, int& maximum) {
  return JoinRanges(minimum, maximum, &CLumoraCam::GetFrameRateRange);
}

bool AreCamerasSynchronised() {
  std::set<int32_t> numbers;
  for (int i = 0; const auto camera = DocGetCamera(i, SceneItemType::kLumoraCam); ++i) {
    // The insertion fails for a number already seen: 1, 2, 2 ends at the third camera. No camera
    // or a single one counts as synchronised.
    if (!numbers.insert(camera->number).second) return false;
  }
  return true;
}
