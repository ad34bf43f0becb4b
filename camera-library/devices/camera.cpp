// A camera's life, its settings and its users. How the settings get to the device is in
// camera_engine.cpp.
#include "camera-library/devices/camera.h"

#include <algorithm>
#include <utility>

#include "camera-library/core/math/distortion_model.h"
#include "camera-library/devices/camera_command.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/uid_authority.h"

namespace Vistrel {
namespace {

// SetName cuts longer text to this length without telling the caller.
constexpr std::size_t kMaxNameLength = 127;

// The values run on from 8, so left is 8, right 9, top 10 and bottom 11. That isn't the left, top,
// right, bottom order of the methods' arguments.
enum WindowRegister : int { kWindowLeft = 8, kWindowRight, kWindowTop, kWindowBottom };

// A free-standing device object must not start a search for devices by telling nobody.
template <typename Notify>
void TellManager(Notify&& notify) {
  if (CameraManager::IsActive()) notify(CameraManager::X());
}

}  // namespace

// ---- Life ----

Camera::Camera(int class_revision)
    : traits_(TraitsOf(class_revision)), uid_(UIDAuthority::X().NextUID()) {
  Health().InverseReport(HealthMonitor::kAlive, "Camera Is Dead");
}

// The parts of the derived classes are already gone here, so their threads must have ended
// earlier. After DeleteCamera this call finds the work done and changes nothing.
Camera::~Camera() { StopActivity(); }

void DeleteCamera(Camera* camera) {
  if (camera == nullptr) return;
  // Has to come before the delete: the command thread calls virtual operations, which need the
  // whole object, derived parts included.
  camera->EndCalls();
  delete camera;
}

void Camera::StopActivity() {
  StopCommandThread();
  // A second caller waits here until the first is done, so whoever returns can rely on the input
  // being detached. The command thread has ended by now, so no command is still using the input.
  std::call_once(input_detached_, [this] {
    cInputBase* const input = input_;
    // Another device object may have taken the input over.
    if (input != nullptr && input->Listener() == this) {
      // CloseInput reads `input_` itself, which is why the field is cleared only at the end.
      CloseInput();
      input->SetListener(nullptr);
    }
    input_ = nullptr;
  });
}

void Camera::CloseInput() {
  cInputBase* const input = input_;
  // The null test comes first, so a call without an input doesn't use up the one close. The
  // exchange lets just one of several callers through.
  if (input != nullptr && !input_closed_.exchange(true)) input->Close();
}

void Camera::Release() {
  bool rested = false;
  // With 2 users this just counts down to 1. With 1, the device is put to rest first and the count
  // drops to 0 afterwards. If somebody takes a reference meanwhile, the exchange fails, `users` is
  // read anew and the loop goes round; `rested` keeps it from putting the device to rest twice. At
  // 0 nothing happens, so surplus calls can't make the count negative.
  for (int users = reference_count_; users > 0;) {
    if (users == 1 && !std::exchange(rested, true)) {
      started_ = false;
      PutToRest();
    }
    if (reference_count_.compare_exchange_weak(users, users - 1)) return;
  }
}

void Camera::Shutdown() {
  // Users who still call Release later find 0 and return, so they don't put a device to rest that
  // has been shut down.
  reference_count_ = 0;
  Internal_Shutdown();
}

void Camera::SetState(eCameraState state) {
  // A failed exchange loads the current state into `previous`, and the loop tests it again. A
  // disconnect that comes in between is therefore seen and not overwritten.
  eCameraState previous = state_;
  while (previous != eCameraState::kDisconnected &&
         !state_.compare_exchange_weak(previous, state)) {
  }
}

// ---- Identity ----

std::string Camera::Name() const {
  std::lock_guard guard(text_mutex_);
  return name_;
}

void Camera::SetName(std::string_view name) {
  std::lock_guard guard(text_mutex_);
  name_ = name.substr(0, kMaxNameLength);
}

void Camera::SetModelName(std::string_view family) {
  // The text is made once from the present serial number, so `serial_` must be stored before. With
  // serial 1234 the name ends in " #1234".
  SetName(std::string(family) + " #" + std::to_string(Serial()));
}

std::string Camera::DevicePath() const {
  // Read once into a local, since another thread may clear `input_` between the test and the use.
  cInputBase* const input = input_;
  return input != nullptr ? input->DevicePath() : std::string();
}

int Camera::ConnectionType() const {
  cInputBase* const input = input_;
  return input != nullptr ? input->ConnectionType() : InputManager::kNone;
}

const char* Camera::GetRegisterMap(int index) const {
  // Null has two sources: an index outside 0 to 255, and an entry that no model has filled in.
  return index >= 0 && index < static_cast<int>(register_names_.size()) ? register_names_[index]
                                                                        : nullptr;
}

cSyncFeatures Camera::SyncFeatures() const { return {}; }

void Camera::GetDistortionModel(Core::DistortionModel& model) const {
  if (!traits_.lens) return;
  model.enabled = true;
  // The optical centre is taken as the middle of the imager, in whole pixels: a width of 1280
  // gives 640, and 1281 does too.
  model.cx = PhysicalPixelWidth() / 2;
  model.cy = PhysicalPixelHeight() / 2;
  model.fx = traits_.lens->fx;
  model.fy = traits_.lens->fy;
  model.k1 = traits_.lens->k1;
  model.k2 = traits_.lens->k2;
  model.k3 = traits_.lens->k3;
}

void Camera::CalcWindow(int& left, int& top, int& right, int& bottom) const {
  // The edges that come in are ignored; the answer here is the whole imager. Edges are inclusive,
  // so 1280 columns end at 1279.
  left = top = 0;
  right = PhysicalPixelWidth() - 1;
  bottom = PhysicalPixelHeight() - 1;
}

void Camera::SetImagerSize(int width, int height) {
  physical_pixel_width_ = width;
  physical_pixel_height_ = height;
  SetExtents(0, 0, width - 1, height - 1);
  // The requested window must follow too, or the next UpdateImageWindow would bring back the edges
  // of the former size.
  requested_window_.SetExtents(0, 0, width - 1, height - 1);
}

// ---- The manager ----

// A device's threads may get here while the manager is still being made; they wait for it then.
CameraManager* Camera::Manager() const {
  return input_ != nullptr || CameraManager::IsActive() ? CameraManager::Ptr() : nullptr;
}

void Camera::ApplyManagerSyncSettings() {
  // Attempt catches a refusal inside the callback, so the exception doesn't pass through the
  // manager. The default settings stand in as the previous ones.
  const auto apply = [this](const sSyncSettings& settings) {
    Attempt([&] { Internal_ApplySyncSettings(settings, sSyncSettings()); });
  };
  if (const CameraManager* manager = Manager()) {
    manager->WithSyncSettings(apply);
  } else {
    apply(sSyncSettings());
  }
}

// ---- Settings that are stored here and sent by the command thread ----

// A command that still waits may have another value than the stored one.
bool Camera::IsNews(Setting<int>& asked, const Setting<int>& stored, int value) {
  // The new wish is recorded whatever the answer. Say 160 is stored and 200 is still queued:
  // asking for 160 equals the stored value, but the last wish was 200, so it counts as news and is
  // sent after the 200. Without that second test the device would end at 200. A first call with
  // the stored value is no news, as nothing was asked before.
  const int last = asked.exchange(value);
  return stored != value || (last != value && last != kNothingAsked);
}

void Camera::SetExposure(int value) {
  if (!IsNews(asked_exposure_, exposure_, value)) return;
  // Stored before the manager is told and the command queued, so both find the new value in
  // Exposure().
  exposure_ = value;
  if (IsCamera()) {
    TellManager([&](CameraManager& manager) { manager.NotifySyncExposure(this, value); });
  }
  Send<cCommand_SetExposure>(value);
}

void Camera::SetFrameRate(int frames_per_second) {
  // Storing and comparing are one step, so of two threads that set the same new rate only one
  // sends it. The field starts at 100; asking a fresh camera for 100 sends nothing.
  if (frame_rate_.exchange(frames_per_second) == frames_per_second) return;
  if (IsCamera()) {
    TellManager([&](CameraManager& manager) {
      manager.NotifySyncFrameRate(this, frames_per_second, CameraManager::kValueChanged);
    });
  }
  Send<cCommand_SetFrameRate>(frames_per_second);
}

void Camera::SetIntensity(int value) {
  if (!IsNews(asked_intensity_, intensity_, value)) return;
  intensity_ = value;
  Send<cCommand_SetIntensity>(value);
}

void Camera::SetImagerGain(eImagerGain gain) {
  // The command carries no value and its operation takes none, so the field must hold the new gain
  // before the command is queued.
  if (imager_gain_.exchange(gain) == gain) return;
  Send<cCommand_SetImagerGain>();
}

void Camera::SetVideoType(eVideoMode mode) {
  // Stored and sent even when the mode is unchanged. UpdateImageWindow goes by this field.
  video_type_ = mode;
  Send<cCommand_SetVideoType>(mode);
}

void Camera::SetIRFilter(bool on) {
  ir_filter_ = on;
  Send<cCommand_SetIRFilter>(on);
}

sObjectModeSettings Camera::ObjectModeSettings() const {
  std::lock_guard guard(text_mutex_);
  return object_mode_settings_;
}

void Camera::SetObjectModeSettings(const sObjectModeSettings& settings) {
  {
    // The inner block gives the lock back before the command is queued.
    std::lock_guard guard(text_mutex_);
    object_mode_settings_ = settings;
  }
  Send<cCommand_SetObjectModeSettings>(settings);
}

// ---- Settings that the command thread stores ----

void Camera::SetThreshold(int value) {
  // Nothing is stored here but the wish: until the command thread has done its part, Threshold()
  // returns the old value.
  if (!IsNews(asked_threshold_, threshold_, value)) return;
  Send<cCommand_SetThreshold>(value);
}

void Camera::SetPrecisionCap(int value) {
  if (!IsNews(asked_precision_cap_, precision_cap_, value)) return;
  Send<cCommand_SetPrecisionCap>(value);
}

void Camera::SetShutterDelay(int microseconds) {
  if (!IsNews(asked_shutter_delay_, shutter_delay_, microseconds)) return;
  Send<cCommand_SetShutterDelay>(microseconds);
}

// This setter and the plain ones below compare nothing, so a repeated value is queued again.
void Camera::SetFrameDecimation(int value) { Send<cCommand_SetFrameDecimation>(value); }

void Camera::SetGrayscaleDecimation(int value) { Send<cCommand_SetGrayscaleDecimation>(value); }

void Camera::SetMJPEGQuality(int quality) { Send<cCommand_SetMJPEGQuality>(quality); }

void Camera::SetAGC(bool on) { Send<cCommand_SetAGC>(on); }

void Camera::SetAEC(bool on) { Send<cCommand_SetAEC>(on); }

void Camera::SetLED(eStatusLEDs led, bool on) { Send<cCommand_SetLED>(led, on); }

void Camera::SetAllLED(eStatusLEDs leds) { Send<cCommand_SetAllLED>(leds); }

void Camera::SetStatusIntensity(int value) { Send<cCommand_SetStatusIntensity>(value); }

void Camera::SetNumeric(bool on, int value) { Send<cCommand_SetNumeric>(on, value); }

void Camera::SetWindow(int left, int top, int right, int bottom) {
  Send<cCommand_SetWindow>(left, top, right, bottom);
}

// The size is read now, on the caller's thread, not when the command runs. Going through the
// virtual SetWindow keeps a model's own version in play.
void Camera::ResetWindow() { SetWindow(0, 0, PhysicalPixelWidth() - 1, PhysicalPixelHeight() - 1); }

void Camera::FlashFirmware(const std::string& file_name) {
  Send<cCommand_FlashFirmware>(file_name);
}

void Camera::Start() {
  // This is the user's wish and holds at once; `running_` follows only when the command thread
  // reaches Internal_Start.
  started_ = true;
  Send<cCommand_Start>();
}

void Camera::Stop(bool clear_numeric) {
  started_ = false;
  // Cleared without waiting for the queue, so from here on ExpectFrameID accepts any frame.
  running_ = false;
  camera_id_valid_ = false;
  Send<cCommand_Stop>(clear_numeric);
}

// ---- On the command thread ----

void Camera::Internal_Open(bool option) {
  cInputBase* const input = input_;
  if (input == nullptr) return;
  input->SetOpenOption(option);
  input->Open();
}

void Camera::Internal_Start() {
  // Must be set before the manager is told, because only running cameras count for the rate of the
  // sync devices.
  running_ = true;
  TellManagerOfStart();
}

// Again, in case a start was still queued when Stop cleared it.
void Camera::Internal_Stop(bool /*clear_numeric*/) { running_ = false; }

void Camera::TellManagerOfStart() {
  if (!IsCamera() || input_ == nullptr || !CameraManager::IsActive()) return;
  CameraManager::X().NotifySyncFrameRate(this, FrameRate(), CameraManager::kStarted);
}

void Camera::Internal_Shutdown() {
  // The queued commands come first, or one of them might wake the device again.
  StopCommandThread();
  // With the command thread gone, these writes come from the caller's thread and no queued command
  // can undo them. The input must still be open for them and for the notice, so StopActivity comes
  // after.
  Internal_TurnOffIllumination();
  Internal_SetNumeric(false, 0);
  SendShutdownNotice();
  StopActivity();
  // Last, because this state is final and no later SetState gets past it.
  SetState(eCameraState::kDisconnected);
}

void Camera::Internal_AbortDataPipe() {
  if (cInputBase* const input = input_) input->StopReading();
}

void Camera::Internal_ResetDataPipe() {
  if (cInputBase* const input = input_) input->StartReading();
}

void Camera::Internal_SetAGC(bool on) {
  // Both switches feed one operation that takes no argument, so the field is stored before the
  // call.
  agc_ = on;
  Internal_SetGainControl();
}

void Camera::Internal_SetAEC(bool on) {
  aec_ = on;
  Internal_SetGainControl();
}

void Camera::Internal_SetWindow(int left, int top, int right, int bottom) {
  // Edges of -5 and 2000 on 1280 columns become 0 and 1279. A right edge below the left one is
  // raised to it: 100 and 50 give 100 and 100, a window one column wide, so it is never empty.
  left = std::max(left, 0);
  top = std::max(top, 0);
  right = std::max(std::min(right, PhysicalPixelWidth() - 1), left);
  bottom = std::max(std::min(bottom, PhysicalPixelHeight() - 1), top);
  requested_window_.SetExtents(left, top, right, bottom);
  // The registers count from 1, the edges from 0: columns 0 to 1279 are written as 1 and 1280.
  FPGARegWrite(kWindowLeft, 15, left + 1, "Window Left");
  FPGARegWrite(kWindowRight, 15, right + 1, "Window Right");
  FPGARegWrite(kWindowTop, 15, top + 1, "Window Top");
  FPGARegWrite(kWindowBottom, 15, bottom + 1, "Window Bottom");
  UpdateImageWindow();
}

void Camera::Internal_ResetWindow() {
  Internal_SetWindow(0, 0, PhysicalPixelWidth() - 1, PhysicalPixelHeight() - 1);
}

void Camera::UpdateImageWindow() {
  // Only the delivered window changes; the requested one is kept and applies again once this is
  // called in another mode.
  if (video_type_ == eVideoMode::kMJPEG && !IsWindowingSupporting()) {  // always the whole imager
    SetExtents(0, 0, PhysicalPixelWidth() - 1, PhysicalPixelHeight() - 1);
    return;
  }
  const Edges window = requested_window_.Extents();
  const int decimation = grayscale_decimation_;
  // Any other decimation, 0 included, leaves the window at full size, which also keeps the
  // divisions below from dividing by zero.
  const bool reduced =
      video_type_ == eVideoMode::kGrayscale && (decimation == 2 || decimation == 4);
  if (!reduced) {
    SetExtents(window.left, window.top, window.right, window.bottom);
    return;
  }
  // The right and bottom edges are inclusive, so 1 is added before dividing and taken off again.
  // With decimation 4, columns 8 to 647 become 2 to 161: 640 columns turn into 160.
  SetExtents(window.left / decimation, window.top / decimation, (window.right + 1) / decimation - 1,
             (window.bottom + 1) / decimation - 1);
}

void Camera::Internal_InitializeCameraComplete() {
  SetState(eCameraState::kInitialized);
  // Nobody waits for a device object that has no device.
  if (input_ != nullptr && IsInitilized() && CameraManager::IsActive()) {
    CameraManager::X().DeviceInitialized(this);
  }
}

// ---- Blocking mask ----

void Camera::AddBlockingRectangle(int x1, int y1, int x2, int y2) {
  if (blocking_controller_) blocking_controller_->AddRectangle(x1, y1, x2, y2);
}

void Camera::RemoveBlockingRectangle(int x1, int y1, int x2, int y2) {
  if (blocking_controller_) blocking_controller_->RemoveRectangle(x1, y1, x2, y2);
}

void Camera::SetBitMaskPixel(int x, int y, bool on) {
  if (blocking_controller_) blocking_controller_->SetCell(x, y, on);
}

void Camera::ClearBlockingMask() {
  if (blocking_controller_) blocking_controller_->Clear();
}

void Camera::GetBlockingMask(std::span<std::uint8_t> cells) const {
  // Without a controller `cells` keeps what the caller put in.
  if (blocking_controller_) blocking_controller_->GetMask(cells);
}

void Camera::SetBlockingMask(Bytes cells) {
  if (blocking_controller_) blocking_controller_->SetMask(cells);
}

void Camera::UpdateBlockingMask() {
  if (blocking_controller_) blocking_controller_->Update();
}

void Camera::SetEnableBlockingMask(bool on) {
  // The wish is stored even when there is no controller. The flag starts as true, so switching the
  // mask on for a fresh camera doesn't call Enable.
  if (blocking_mask_enabled_.exchange(on) == on || !blocking_controller_) return;
  if (on) {
    blocking_controller_->Enable();
  } else {
    blocking_controller_->Disable();
  }
}

int Camera::BlockingMaskWidth() const {
  return blocking_controller_ ? blocking_controller_->CellsAcross() : 0;
}

int Camera::BlockingMaskHeight() const {
  return blocking_controller_ ? blocking_controller_->CellsDown() : 0;
}

int Camera::BlockingGrid() const { return blocking_controller_ ? blocking_controller_->Grid() : 0; }

bool Camera::IsBlocked(int x, int y) const {
  return blocking_controller_ && blocking_controller_->IsBlocked(x, y);
}

// ---- Frames ----

bool Camera::ExpectFrameID(int id) {
  if (!running_) return true;
  // The difference is cut to a signed byte, so it survives a wrap: from 254 to 2 is -252, whose
  // low byte is 4. With a step of 2 that frame is expected, with 3 it is not. A step below 1 is
  // turned away first, as the remainder can't be taken by 0.
  const int step = FrameIDStep();
  if (step < 1 || IsStalled()) return false;
  // Of both only the low byte is sure to be comparable.
  return static_cast<std::int8_t>(id - LatestFrameID()) % step == 0;
}

bool Camera::HasWaitingData() {
  cInputBase* const input = Input();
  return input != nullptr && input->HasWaitingData(0);
}

std::optional<double> Camera::ArrivalTime() {
  cInputBase* const input = input_;
  return input != nullptr ? input->ArrivalTime() : std::nullopt;
}

void Camera::ProcessObjectOnlyCompressedFrame(Frame& frame, const CompressedFrame& compressed) {
  StartFrame(frame, eVideoMode::kObject, compressed.FrameID());
  camera_id_ = compressed.CameraID();
  compressed.CopyObjectsTo(frame);
}

// ---- Input ----

void Camera::KeepInput(cInputBase& input) { kept_input_ = input.weak_from_this().lock(); }

void Camera::AttachInput(cInputBase* input) {
  // Takes shared ownership before the plain pointer becomes visible to other threads.
  KeepInput(*input);
  input_ = input;
  // Listening begins before the open command is queued, so what the input reports while opening
  // reaches this camera. The initialisation is queued after the open, as it needs an open input.
  input->SetListener(this);
  Send<cCommand_Open>(DefersDataReaders());
  QueueInitialization();
}

void Camera::TransferInput(Camera* previous, cInputBase* input) {
  // The former owner loses its pointer first, so its StopActivity finds no input and can't close
  // the one handed over. No open is queued, since the input is open already.
  if (previous != nullptr) previous->input_ = nullptr;
  KeepInput(*input);
  input_ = input;
  input->SetListener(this);
  QueueInitialization();
}

void Camera::PrepareForSuspend() {
  if (cInputBase* const input = input_) input->Suspend();
}

void Camera::ResumeFromSuspend() {
  if (cInputBase* const input = input_) input->Resume();
}

void Camera::IncomingXACTError() {
  Health().Report(HealthMonitor::kHostControllerError, 30, "Host Controller Error");
  // Only noted here; this call itself restarts nothing.
  host_error_pending_ = true;
}

void Camera::SendVirtualConfigurationData(const cVirtualConfigurationData& data) {
  // The data goes in before the state changes, so whoever sees the camera initialised also finds
  // its size and settings.
  TakeConfiguration(data);
  SetState(eCameraState::kInitialized);
}

void Camera::TakeConfiguration(const cVirtualConfigurationData& data) {
  SetName(data.name);
  model_ = 0;
  sub_model_ = 0;
  serial_ = data.serial;
  revision_ = data.revision;
  configuration_byte_ = 0;
  hardware_interface_ = 0;
  // Written straight into the fields, with no command queued. The wishes stay untouched, so on a
  // fresh object SetExposure(55) is no news and sends nothing.
  exposure_ = 55;
  threshold_ = 160;
  intensity_ = 15;
  // A camera number of 0 counts as none given and leaves the present number and its validity
  // alone.
  if (data.cameraID != 0) {
    camera_id_ = data.cameraID;
    camera_id_valid_ = true;
  }
  SetImagerSize(data.width, data.height);
}

}  // namespace Vistrel
