/*
 * Binds a camera of the document to a device of the camera library and keeps its settings apart
 * from the device. Setters clamp a value, store it in settings_ and pass it on if the camera runs;
 * Start hands over the whole set, so an idle device may lag behind. Bind takes a first device,
 * Rejoin swaps in a replacement, and Release lets it go. Greyscale video puts the marker settings
 * aside and brings them back at its end. The device pointer alone is guarded by a lock, and
 * callers work on their own shared copy of it.
 */
#include "workstation/cameras/lumora_camera.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "camera-library/core/frames/camera_traits.h"
#include "camera-library/core/frames/video_mode.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/usb/usb_path.h"
#include "workstation/base/text.h"
#include "workstation/cameras/camera_pace.h"
#include "workstation/cameras/camera_profile.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/cameras/recording.h"

namespace {

constexpr int kDefaultFrameRate = 100;
constexpr int kDefaultVideoType = static_cast<int>(eVideoMode::kObject);
constexpr int kFastestSliderRate = 125;
// As many as a calibration file keeps.
constexpr size_t kMostBlockingRectangles = 256;

// The exposure that the device had set for itself when it came up, in its own unit. Later users
// find what earlier ones left.
int FirstExposure(const Vistrel::Camera& device) {
  static std::mutex mutex;
  static std::map<int, int> exposures;  // by UID, which no two devices of the process share
  std::lock_guard guard(mutex);
  // try_emplace keeps the first entry: if a device came up with 80 and an earlier user left it at
  // 200, this still returns 80.
  return exposures.try_emplace(device.UID(), device.Exposure()).first->second;
}

// With a reference, and ready to deliver; null when there is no such device that is initialised.
std::shared_ptr<Vistrel::Camera> HoldDevice(int uid) {
  Vistrel::Camera* const found = Vistrel::CameraManager::X().GetCamera(uid);
  if (found == nullptr) return nullptr;
  // The others' frames wait for this camera's, whether it sees something or not.
  found->SendEmptyFrames(true);
  // Compressed images stay as they are: decoding them would hold up the thread that receives them.
  found->SetLateMJPEGDecompression(true);
  // The deleter gives back the library's reference instead of deleting the device, and runs once
  // the last copy of the pointer is gone.
  return {found, [](Vistrel::Camera* camera) { camera->Release(); }};
}

// Leaves the target's mask alone when the sizes differ or when nothing is masked in the source, so
// an empty mask never clears another.
void CopyMask(const Vistrel::Camera& from, Vistrel::Camera& to) {
  const int width = from.BlockingMaskWidth(), height = from.BlockingMaskHeight();
  if (width != to.BlockingMaskWidth() || height != to.BlockingMaskHeight()) return;
  std::vector<uint8_t> cells(static_cast<size_t>(width) * height);
  from.GetBlockingMask(cells);
  if (std::ranges::none_of(cells, [](uint8_t cell) { return cell != 0; })) return;
  to.SetBlockingMask(cells);
  to.UpdateBlockingMask();
}

// The controller, then each hub on the way, named by the port that it is plugged into.
std::string DescribeUsbWay(const Vistrel::Camera& device) {
  const auto place = Vistrel::ParseUsbPath(device.DevicePath());
  if (!place) return {};
  std::string way = Format("USB EHCI %X\\", place->bus);
  // The last port is the camera's own and is left out. Bus 1 with ports 2 and 4 gives "USB EHCI
  // 1\Hub 2\"; a camera plugged straight into the controller gets no hub.
  for (size_t i = 0; i + 1 < place->ports.size(); ++i) way += Format("Hub %d\\", place->ports[i]);
  return way;
}

}  // namespace

// ---- The device ----

bool CLumoraCam::Bind(int uid) {
  // The new device is fetched before the old one is released, so a failed Bind leaves the camera
  // as it was.
  std::shared_ptr<Vistrel::Camera> device = HoldDevice(uid);
  if (device == nullptr) return false;
  // Must come before the lock below, since Release takes device_lock_ itself and the mutex is not
  // recursive.
  Release();
  default_exposure_ = FirstExposure(*device);
  settings_.exposure = default_exposure_;
  settings_.intensity = DefaultIntensity();
  SetId(device->Serial());
  number = device->CameraID();
  name = device->Name();
  usb_path = DescribeUsbWay(*device);
  imager_width = device->ImagerWidth();
  imager_height = device->ImagerHeight();
  std::lock_guard guard(device_lock_);
  device_ = std::move(device);
  return true;
}

// Unlike Bind, this needs the lost device, because gain and the complete mask are read from it.
// The new device is fully set up before other threads can get it through GetDevice.
bool CLumoraCam::Rejoin(int uid) {
  const std::shared_ptr<Vistrel::Camera> device = HoldDevice(uid), lost = GetDevice();
  if (device == nullptr || lost == nullptr) return false;
  // The gain is not part of CameraSettings, so ApplySettings would not bring it over.
  device->SetImagerGain(lost->ImagerGain());
  ApplySettings(*device);
  CopyMask(*lost, *device);
  if (shows_number_) device->SetNumeric(true, number);
  if (Recording::Get().IsRunning()) device->Internal_ApplicationRecordingState(true);
  {
    // The local copy in lost still holds the old device, so replacing the pointer here can't
    // trigger its release under the lock.
    std::lock_guard guard(device_lock_);
    device_ = device;
  }
  // Only after the swap, so that GetDevice already returns the new device to the listener.
  CCameraFrameListener::Get().FollowDevice(*this);
  // Starts the device directly: run_state_ still says running, so Start() would return without
  // doing anything.
  if (IsRunning()) device->Start();
  return true;
}

std::shared_ptr<Vistrel::Camera> CLumoraCam::GetDevice() const {
  std::lock_guard guard(device_lock_);
  return device_;
}

std::shared_ptr<Vistrel::Camera> CLumoraCam::GetRunningDevice() const {
  return IsRunning() ? GetDevice() : nullptr;
}

void CLumoraCam::Initialize() {
  const auto device = GetDevice();
  if (device == nullptr) return;
  // A device that reports no size leaves the image size as it was.
  if (device->PhysicalPixelWidth() > 0 && device->PhysicalPixelHeight() > 0) {
    image_width = device->PhysicalPixelWidth();
    image_height = device->PhysicalPixelHeight();
  }
  // The frame rate goes first because the exposure range, to which SetExposure clamps, depends on
  // it.
  SetFrameRate(settings_.frame_rate);
  SetThreshold(settings_.threshold);
  SetExposure(settings_.exposure);
  SetIntensity(settings_.intensity);
}

void CLumoraCam::Release() {
  if (GetDevice() == nullptr) return;
  // The camera leaves the listener while it still has its device; afterwards the number is
  // switched off, so that Stop sees shows_number_ as false.
  CCameraFrameListener::Get().RemoveCamera(*this);
  if (shows_number_) ShowNumber(false);
  Stop();
  // Declared before the guard and so destroyed after it: if this is the last reference, the device
  // is released with the lock already open.
  std::shared_ptr<Vistrel::Camera> device;
  std::lock_guard guard(device_lock_);
  device_.swap(device);
}

void CLumoraCam::CopySettings(const CCameraBase& other) {
  if (&other == this) return;
  CCameraBase::CopySettings(other);
  blocking_rectangles.clear();  // The device must learn of them, too.
  AddBlockingRectangles(other.blocking_rectangles);
  if (other.waiting_record != nullptr) ApplyCameraSettings(*other.waiting_record, *this);
  if (const auto* const bound = dynamic_cast<const CLumoraCam*>(&other)) {
    // Takes the marker settings even if the other camera sends images just now. They are only
    // stored here; the device gets them from Initialize or Start.
    settings_ = bound->GetMarkerSettings();
    const auto device = GetDevice(), lost = bound->GetDevice();
    // Two cameras that share one device share its mask already, so there is nothing to copy.
    if (device != nullptr && lost != nullptr && device != lost) CopyMask(*lost, *device);
  }
}

void CLumoraCam::Start() {
  const auto device = GetDevice();
  if (device == nullptr || IsRunning()) return;
  // Setters mostly skip an idle device, so everything that was changed since the last run is
  // handed over here, before the first frame.
  ApplySettings(*device);
  FollowCameraPace(*this);
  device->Start();
  run_state_ = RunState::kRunning;
}

void CLumoraCam::Stop() {
  // Must be fetched before the state changes, since GetRunningDevice gives null for an idle
  // camera.
  const auto device = GetRunningDevice();
  run_state_ = RunState::kIdle;
  if (device != nullptr) device->Stop(!shows_number_);
}

// This state counts as running, so setters still reach the device. EndCalibrationCollection
// changes it back only if Stop has not set it to idle.
void CLumoraCam::BeginCalibrationCollection(int /*seconds*/) { run_state_ = RunState::kCollecting; }

// ---- Settings ----

void CLumoraCam::ApplySettings(Vistrel::Camera& device) const {
  device.SetFrameRate(settings_.frame_rate);
  device.SetExposure(settings_.exposure);
  device.SetThreshold(settings_.threshold);
  ApplyLEDs(device);
  device.SetIRFilter(settings_.ir_filter);
  if (device.IsHighPowerModeAvailable()) device.SetHighPowerMode(settings_.high_power);
  if (device.IsAGCAvailable()) device.SetAGC(settings_.agc);
  if (device.IsAECAvailable()) device.SetAEC(settings_.aec);
  ApplyVideoMode(device);
}

void CLumoraCam::ApplyLEDs(Vistrel::Camera& device) const {
  if (device.IsContinuousIRAvailable()) device.SetContinuousIR(!settings_.leds_strobed);
  // Dark LEDs are an intensity of 0 on the device only. The stored value, say 15, survives and
  // returns when they are switched on.
  device.SetIntensity(settings_.leds_on ? settings_.intensity : 0);
}

void CLumoraCam::ApplyVideoMode(Vistrel::Camera& device) const {
  if (grayscale_mode_ == kMJPEG) {
    device.SetVideoType(eVideoMode::kMJPEG);
  } else if (grayscale_mode_ > 0) {
    device.SetGrayscaleDecimation(grayscale_mode_);
    device.SetVideoType(eVideoMode::kGrayscale);
  } else {
    device.SetVideoType(static_cast<eVideoMode>(settings_.video_type));
  }
  // Ethernet cameras lower theirs for compressed images, and leave it there.
  device.SetFrameRate(settings_.frame_rate);
}

// Without a device the value is kept unclamped; Initialize passes it through here again once there
// is one.
void CLumoraCam::SetThreshold(int value) {
  if (const auto device = GetDevice()) {
    value = std::clamp(value, device->MinimumThreshold(), device->MaximumThreshold());
  }
  settings_.threshold = value;
  if (const auto device = GetRunningDevice()) device->SetThreshold(value);
}

void CLumoraCam::SetExposure(int value) {
  // Has to precede the clamp, which would turn the -1 of kDefault into the device's minimum.
  if (value == kDefault) value = default_exposure_;
  if (GetDevice() != nullptr) {
    int minimum, maximum;
    GetExposureRange(minimum, maximum);
    value = std::clamp(value, minimum, maximum);
  }
  settings_.exposure = value;
  if (const auto device = GetRunningDevice()) device->SetExposure(value);
}

void CLumoraCam::SetIntensity(int value) {
  if (value == kDefault) value = DefaultIntensity();
  if (const auto device = GetDevice()) {
    value = std::clamp(value, device->MinimumIntensity(), device->MaximumIntensity());
  }
  settings_.intensity = value;
  // Goes through ApplyLEDs, so that a new intensity doesn't light LEDs that are switched off.
  if (const auto device = GetRunningDevice()) ApplyLEDs(*device);
}

void CLumoraCam::SetFrameRate(int frames_per_second) {
  if (frames_per_second == kDefault) frames_per_second = kDefaultFrameRate;
  if (const auto device = GetDevice()) {
    frames_per_second = std::clamp(frames_per_second, device->MinimumFrameRateValue(),
                                   device->MaximumFrameRateValue());
    // Also while it is idle, because the range of its exposure depends on it.
    device->SetFrameRate(frames_per_second);
  }
  settings_.frame_rate = frames_per_second;
  // Without this, the end of greyscale video would bring back the old rate: 100 set for markers
  // and 120 set during video must end as 120. A camera that films the scene keeps its marker rate
  // instead.
  if (marker_settings_ && !IsVirtual()) marker_settings_->frame_rate = frames_per_second;
  FollowCameraPace(*this);
}

void CLumoraCam::SetLEDMode(bool on, bool strobed) {
  settings_.leds_on = on;
  settings_.leds_strobed = strobed;
  if (const auto device = GetRunningDevice()) ApplyLEDs(*device);
}

void CLumoraCam::SetIRFilter(bool on) {
  settings_.ir_filter = on;
  if (const auto device = GetRunningDevice()) device->SetIRFilter(on);
}

void CLumoraCam::SetHighPower(bool on) {
  settings_.high_power = on;
  const auto device = GetRunningDevice();
  if (device != nullptr && device->IsHighPowerModeAvailable()) device->SetHighPowerMode(on);
}

// Uses the setters, so each value is clamped to this device even if the settings come from a
// different model.
void CLumoraCam::SetImageSettings(const CameraSettings& settings) {
  SetExposure(settings.exposure);
  SetThreshold(settings.threshold);
  SetIntensity(settings.intensity);
  SetLEDMode(settings.leds_on, settings.leds_strobed);
  SetIRFilter(settings.ir_filter);
  SetHighPower(settings.high_power);
}

void CLumoraCam::SetAGC(bool on) {
  settings_.agc = on;
  const auto device = GetRunningDevice();
  if (device != nullptr && device->IsAGCAvailable()) device->SetAGC(on);
}

void CLumoraCam::SetAEC(bool on) {
  settings_.aec = on;
  const auto device = GetRunningDevice();
  if (device != nullptr && device->IsAECAvailable()) device->SetAEC(on);
}

void CLumoraCam::SetVideoType(int type) {
  if (type == kDefault) type = kDefaultVideoType;
  const bool finds_markers = type == static_cast<int>(eVideoMode::kSegment) ||
                             type == static_cast<int>(eVideoMode::kObject) ||
                             type == static_cast<int>(eVideoMode::kPrecision);
  if (!finds_markers) return;
  // Must come before the type is stored, because leaving greyscale replaces settings_ as a whole
  // and would overwrite the new type.
  SetGrayscaleMode(0);
  settings_.video_type = type;
  if (const auto device = GetRunningDevice()) ApplyVideoMode(*device);
}

void CLumoraCam::SetGrayscaleMode(int mode) {
  if (mode == grayscale_mode_ || (mode == kMJPEG && !SupportsMJPEG())) return;
  // Only the first step away from markers fills this. Going from 0 to 2 and then to kMJPEG keeps
  // the values from before the 2.
  if (!marker_settings_) marker_settings_ = settings_;
  grayscale_mode_ = mode;
  // There is always something to take back: mode 0 gets here only from another mode, and entering
  // that one filled marker_settings_. The exchange empties it for the next time.
  if (mode == 0) settings_ = *std::exchange(marker_settings_, {});
  if (const auto device = GetRunningDevice()) {
    ApplyVideoMode(*device);
    // Light and exposure may have been changed for the images, so the device needs the whole set
    // again. On the way into video settings_ is unchanged, and the mode suffices.
    if (mode == 0) ApplySettings(*device);
  }
  if (mode == 0) FitExposure();  // the frame rate may be another one by now
}

// Goes to the device even while it is idle and is stored nowhere else, so without a device the
// call has no effect. Steps outside 0 to 2 are ignored.
void CLumoraCam::SetImagerGain(int step) {
  const auto device = GetDevice();
  if (device != nullptr && step >= 0 && step <= 2) {
    device->SetImagerGain(static_cast<eImagerGain>(step));
  }
}

int CLumoraCam::GetImagerGain() const {
  const auto device = GetDevice();
  return device != nullptr ? static_cast<int>(device->ImagerGain()) : 0;
}

void CLumoraCam::ShowNumber(bool on) {
  shows_number_ = on;
  // Sent to an idle device as well, unlike most settings.
  if (const auto device = GetDevice()) device->SetNumeric(on, on ? number : 0);
}

// ---- What the device can do ----

void CLumoraCam::GetExposureRange(int& minimum, int& maximum) const {
  const auto device = GetDevice();
  minimum = device != nullptr ? device->MinimumExposureValue() : settings_.exposure;
  // The maximum is raised to the minimum if it lies below, because std::clamp needs ordered
  // bounds: a reported 5 to 3 becomes 5 to 5. Without a device both ends are the present exposure.
  maximum = device != nullptr ? std::max(device->MaximumExposureValue(), minimum) : minimum;
}

void CLumoraCam::GetFrameRateRange(int& minimum, int& maximum) const {
  const auto device = GetDevice();
  minimum = device != nullptr ? device->MinimumFrameRateValue() : settings_.frame_rate;
  maximum = device != nullptr ? device->MaximumFrameRateValue() : settings_.frame_rate;
  // A device that reaches 250 shows 125 here, while SetFrameRate asks the device itself and still
  // accepts 250.
  maximum = std::min(maximum, kFastestSliderRate);
}

void CLumoraCam::FitExposure() {
  // Fixed frame rates count only for a device without a model name; a named one is fitted like the
  // others.
  const bool has_fixed_range =
      Vistrel::TraitsOf(GetRevision()).has_fixed_frame_rates && !HasNamedModel();
  if (IsVirtual() || has_fixed_range || GetDevice() == nullptr) return;
  int minimum, maximum;
  GetExposureRange(minimum, maximum);
  const int fitting = std::clamp(settings_.exposure, minimum, maximum);
  // SetExposure is called only for a value out of range, so a fitting one causes no traffic to the
  // device.
  if (fitting != settings_.exposure) SetExposure(fitting);
}

bool CLumoraCam::IsFilterSwitchAvailable() const {
  const auto device = GetDevice();
  return device != nullptr && device->IsFilterSwitchAvailable();
}

bool CLumoraCam::IsHighPowerModeAvailable() const {
  const auto device = GetDevice();
  return device != nullptr && device->IsHighPowerModeAvailable();
}

bool CLumoraCam::IsWithoutAutomaticControl() const {
  return !Vistrel::TraitsOf(GetRevision()).has_automatic_control;
}

bool CLumoraCam::SupportsMJPEG() const {
  const auto device = GetDevice();
  return device != nullptr && device->IsMJPEGAvailable();
}

DecoderCamera::Model CLumoraCam::GetDecoderModel() const {
  return {GetRevision(), GetId(), image_width, image_height};
}

int CLumoraCam::GetRevision() const {
  const auto device = GetDevice();
  // Revision 0 stands for an unbound camera, and the traits are then looked up with it.
  return device != nullptr ? device->Revision() : 0;
}

bool CLumoraCam::HasNamedModel() const {
  const auto device = GetDevice();
  return device != nullptr && !device->Name().starts_with("Camera #");
}

// ---- Masked parts of the image ----

void CLumoraCam::AddBlockingRectangles(std::span<const BlockingRectangle> rectangles) {
  // The inner minimum keeps the unsigned subtraction from wrapping if the list is already too
  // long. With 250 present and 10 given, room is 6 and the last 4 are dropped.
  const size_t room =
      kMostBlockingRectangles - std::min(blocking_rectangles.size(), kMostBlockingRectangles);
  rectangles = rectangles.first(std::min(rectangles.size(), room));
  blocking_rectangles.insert(blocking_rectangles.end(), rectangles.begin(), rectangles.end());
  const auto device = GetDevice();
  if (device == nullptr || rectangles.empty()) return;
  // Only the rectangles just accepted are sent, as the device has the earlier ones. The mask is
  // updated once, after the last.
  for (const BlockingRectangle& r : rectangles) {
    device->AddBlockingRectangle(r.left, r.top, r.right, r.bottom);
  }
  device->UpdateBlockingMask();
}

// Empties the list even without a device, so that the rectangles don't count against the limit any
// more.
void CLumoraCam::ClearBlocking() {
  blocking_rectangles.clear();
  if (const auto device = GetDevice()) {
    device->ClearBlockingMask();
    device->UpdateBlockingMask();
  }
}
