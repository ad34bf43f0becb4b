// What a camera says to its device: the generic USB protocol, and the initialisation.
#include <algorithm>
#include <charconv>
#include <chrono>
#include <thread>

#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_command.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/device_images.h"

namespace Vistrel {
namespace {

enum Message : std::uint8_t {
  kResetFIFO = 0x12,
  kResetFIFODone = 0x13,
  kVideo = 0x14,
  kThreshold = 0x15,
  kReadConfig = 0x17,
  kRegisterWrite = 0x19,
  kLoadFPGA = 0x1B,
  kLoadFPGAData = 0x1C,
  kReadStatus = 0x1D,
  kNumeric = 0x1E,
  kLoadFPGAEnd = 0x20,
  kI2CWrite = 0x23,
};

enum Register : int {
  kVideoType = 3,
  kIntensity = 4,
  kControl = 5,
  kWindowLeft = 8,
  kWindowRight = 9,
  kWindowTop = 10,
  kWindowBottom = 11,
  kFrameDecimation = 12,
  kMaskControl = 21,
  kGrayscaleDecimation = 24,
  kFrameRate = 32,
};

constexpr int kMaskEnable = 0x8000;
constexpr int kMaskClear = 0x4000;
constexpr int kMaxValidations = 2;

std::uint8_t LowByte(int value) { return static_cast<std::uint8_t>(value); }

}  // namespace

// ---- Messages ----

void Camera::WriteToInput(Bytes data) {
  cInputBase* const input = input_;
  if (input == nullptr) return;
  ModuleOutgoingComm(data);
  input->Write(data);
}

void Camera::WriteMessage(std::initializer_list<int> values) {
  std::vector<std::uint8_t> message(values.size());
  std::ranges::transform(values, message.begin(), LowByte);
  WriteToInput(message);
}

// The width byte is 3, 15 or 16, as each register wants it.
void Camera::FPGARegWrite(int reg, int width_byte, int value, const char* /*name*/) {
  WriteToInput(std::array{LowByte(kRegisterWrite), LowByte(reg), LowByte(width_byte),
                          LowByte(value >> 8), LowByte(value)});
}

void Camera::WriteI2CData(int a, int b, int c) {
  WriteToInput(std::array<std::uint8_t, 6>{kI2CWrite, LowByte(a), LowByte(b), LowByte(c)});
}

void Camera::Internal_ResetFIFO() {
  WriteToInput(std::array{LowByte(kResetFIFO)});
  WriteToInput(std::array{LowByte(kResetFIFODone)});
}

void Camera::Internal_TurnVideoOn() { WriteToInput(std::array<std::uint8_t, 2>{kVideo, 0}); }

void Camera::Internal_TurnVideoOff() { WriteToInput(std::array<std::uint8_t, 2>{kVideo, 1}); }

void Camera::Internal_SetNumeric(bool on, int value) {
  WriteToInput(std::array{LowByte(kNumeric), LowByte(on ? 1 : 2), LowByte(value)});
}

// ---- Running ----

void Camera::Internal_Open(bool option) {
  cInputBase* const input = input_;
  if (input == nullptr) return;
  input->SetOpenOption(option);
  input->Open();
}

void Camera::Internal_Start() {
  Internal_ResetFIFO();
  Internal_SetIntensity(intensity_);
  Internal_TurnVideoOn();
  running_ = true;
  StallTimerReset();
  TellManagerOfStart();
}

void Camera::TellManagerOfStart() {
  if (!IsCamera() || input_ == nullptr || !CameraManager::IsActive()) return;
  CameraManager::X().NotifySyncFrameRate(this, FrameRate(), CameraManager::kStarted);
}

void Camera::Internal_Stop(bool clear_numeric) {
  running_ = false;  // again, in case a start was still queued when Stop cleared it
  Internal_TurnVideoOff();
  Internal_TurnOffIllumination();
  if (clear_numeric) Internal_SetNumeric(false, 0);
  Internal_ResetFIFO();
}

void Camera::Internal_Shutdown() {
  // The queued commands come first, or one of them might wake the device again.
  StopCommandThread();
  Internal_TurnOffIllumination();
  Internal_SetNumeric(false, 0);
  SendShutdownNotice();
  StopActivity();
  SetState(eCameraState::kDisconnected);
}

void Camera::Internal_AbortDataPipe() {
  if (cInputBase* const input = input_) input->StopReading();
}

void Camera::Internal_ResetDataPipe() {
  if (cInputBase* const input = input_) input->StartReading();
}

// ---- Settings ----

void Camera::Internal_SetExposure(int value) { exposure_ = value; }

void Camera::Internal_SetPrecisionCap(int value) { precision_cap_ = value; }

void Camera::Internal_SetShutterDelay(int microseconds) { shutter_delay_ = microseconds; }

void Camera::Internal_SetThreshold(int value) {
  threshold_ = value;
  WriteToInput(std::array{LowByte(kThreshold), LowByte(value), LowByte(!threshold_option_a_),
                          LowByte(threshold_option_b_)});
}

void Camera::Internal_SetIntensity(int /*value*/) {
  FPGARegWrite(kIntensity, 15, std::clamp<int>(intensity_, 0, 15), "Intensity");
}

void Camera::Internal_TurnOffIllumination() { FPGARegWrite(kIntensity, 15, 0, "Intensity"); }

void Camera::Internal_SetFrameRate(int frames_per_second) {
  int rate = frames_per_second;
  if (rate > 50) {
    rate = 100;
  } else if (rate > 25) {
    rate = 50;
  } else if (rate < 0) {
    rate = 25;
  }
  FPGARegWrite(kFrameRate, 16, rate, "Frame Rate");
}

void Camera::Internal_SetFrameDecimation(int value) {
  frame_decimation_ = std::clamp(value, 0, 8);
  FPGARegWrite(kFrameDecimation, 15, frame_decimation_, "Frame Decimation");
}

void Camera::Internal_SetGrayscaleDecimation(int value) {
  grayscale_decimation_ = std::clamp(value, 0, 4);
  FPGARegWrite(kGrayscaleDecimation, 15, grayscale_decimation_, "Grayscale Decimation");
  UpdateImageWindow();
}

void Camera::Internal_SetVideoType(eVideoMode /*mode*/) {
  FPGARegWrite(kVideoType, 3, static_cast<int>(video_type_.load()), "Video Type");
  UpdateImageWindow();
}

void Camera::Internal_SetAGC(bool on) {
  agc_ = on;
  Internal_SetGainControl();
}

void Camera::Internal_SetAEC(bool on) {
  aec_ = on;
  Internal_SetGainControl();
}

void Camera::Internal_SetWindow(int left, int top, int right, int bottom) {
  left = std::max(left, 0);
  top = std::max(top, 0);
  right = std::max(std::min(right, PhysicalPixelWidth() - 1), left);
  bottom = std::max(std::min(bottom, PhysicalPixelHeight() - 1), top);
  requested_window_.SetExtents(left, top, right, bottom);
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
  const Edges window = requested_window_.Extents();
  const int decimation = grayscale_decimation_;
  const bool reduced =
      video_type_ == eVideoMode::kGrayscale && (decimation == 2 || decimation == 4);
  if (!reduced) {
    SetExtents(window.left, window.top, window.right, window.bottom);
    return;
  }
  SetExtents(window.left / decimation, window.top / decimation, (window.right + 1) / decimation - 1,
             (window.bottom + 1) / decimation - 1);
}

// ---- Blocking mask ----

void Camera::WriteMaskRegister(int offset, int value) {
  FPGARegWrite(kMaskControl + offset, 16, value, offset == 0 ? "Mask Control" : "Mask Word");
}

void Camera::Internal_SetBlockingMaskChunk(int index, int word) {
  const int high_bits = (word >> 16 & 3) << 12;
  const int enable = blocking_mask_enabled_ ? kMaskEnable : 0;
  WriteMaskRegister(0, enable | high_bits | (index & 0x7FF));
  WriteMaskRegister(1, word & 0xFFFF);
}

void Camera::Internal_ClearBlockingMask() {
  WriteMaskRegister(0, kMaskClear);
  std::this_thread::sleep_for(std::chrono::milliseconds(20));  // the device clears its memory
}

void Camera::Internal_EnableBlockingMask() { WriteMaskRegister(0, kMaskEnable); }

void Camera::Internal_DisableBlockingMask() { WriteMaskRegister(0, 0); }

// ---- Initialisation ----

void Camera::Internal_ReadConfigData() {
  Internal_TurnVideoOff();
  WriteToInput(std::array{LowByte(kResetFIFO)});
  Internal_Stop(true);
  WriteToInput(std::array<std::uint8_t, 2>{kReadConfig, 1});
}

void Camera::Internal_ParseConfigData(Bytes reply) {
  if (reply.size() < kConfigReplySize) return;
  model_ = reply[1];
  sub_model_ = reply[2];
  serial_ = reply[3] << 16 | reply[4] << 8 | reply[5];
  revision_ = reply[6];
  configuration_byte_ = reply[7];
  hardware_interface_ = reply.size() >= 20 ? reply[19] : 0;
  SetModelName("Camera");
  Internal_PopulateKnownConfigInfo();
}

void Camera::Internal_PopulateKnownConfigInfo() {
  physical_pixel_width_ = 0;
  physical_pixel_height_ = 0;
  SetExtents(0, 0, 0, 0);
}

void Camera::Internal_ReadCameraStatus() {
  Internal_ResetFIFO();
  WriteToInput(std::array{LowByte(kReadStatus)});
}

void Camera::Internal_ParseCameraStatus(Bytes reply) {
  if (reply.size() < kStatusReplySize) return;
  fpga_status_flag_ = reply[5] > 1;
  if (!TestFPGAChecksum(reply)) {
    SendCommand(std::make_shared<cCommand_InitializeFPGA>());
  } else if (!fpga_status_flag_) {
    Internal_PostFPGAInitialize();
  } else {
    SendCommand(std::make_shared<cCommand_InitializeCamera>());
  }
}

bool Camera::TestFPGAChecksum(Bytes reply) {
  return custom_fpga_bits_ || ReportsBuiltInImage(reply);
}

bool Camera::ReportsImage(Bytes status, Bytes image) {
  if (status.size() < kStatusReplySize) return false;
  reported_fpga_checksum_ = static_cast<std::uint16_t>(status[3] << 8 | status[4]);
  return Checksum(image) == reported_fpga_checksum_;
}

bool Camera::ReportsBuiltInImage(Bytes status) {
  const ImageSource source = FPGAImage();
  return ReportsImage(status, DeviceImage(source.name, source.size));
}

void Camera::ContinueInitialization(bool has_image) {
  if (has_image) {
    SendCommand(std::make_shared<cCommand_InitializeCamera>());
  } else {
    SendCommand(std::make_shared<cCommand_InitializeFPGA>());
  }
}

void Camera::Internal_InitializeFPGA() {
  SendFPGAImage();
  FPGARegWrite(kControl, 16, 4096, "Control");
  Internal_ReadCameraStatus();
  WriteToInput(std::array{LowByte(kLoadFPGAEnd)});
  SendCommand(std::make_shared<cCommand_InitializeCamera>());
}

LoadedImage Camera::LoadFPGAImage() {
  LoadedImage image = LoadDeviceImage(FPGAImage());
  custom_fpga_bits_ = image.custom;
  custom_fpga_bit_difference_ = image.difference;
  return image;
}

void Camera::BeginFPGAUpload() { WriteMessage({kLoadFPGA}); }

void Camera::SendFPGAImage() {
  SetState(eCameraState::kInitializingFPGA);
  const LoadedImage loaded = LoadFPGAImage();
  BeginFPGAUpload();
  std::vector<std::uint8_t> message;
  for (Bytes image = loaded.bytes; !image.empty();) {
    const Bytes part = image.first(std::min(FPGAChunkSize(), image.size()));
    message = {kLoadFPGAData, static_cast<std::uint8_t>(part.size())};
    message.insert(message.end(), part.begin(), part.end());
    WriteToInput(message);
    image = image.subspan(part.size());
  }
}

void Camera::Internal_ValidateFPGA(Bytes reply) {
  if (reply.size() < kStatusReplySize) return;
  fpga_status_flag_ = reply[5] > 1;
  if (TestFPGAChecksum(reply)) {
    Internal_PostFPGAInitialize();
  } else {
    RetryFPGA(fpga_retries_);
  }
}

void Camera::Internal_ValidateImagerConfig(Bytes reply) {
  if (reply.size() < kStatusReplySize) return;
  fpga_status_flag_ = reply[5] > 1;
  if (fpga_status_flag_) {
    Internal_PostImagerConfig();
  } else {
    RetryFPGA(imager_retries_);
  }
}

void Camera::RetryFPGA(int& retries) {
  if (++retries < kMaxValidations) {
    SendCommand(std::make_shared<cCommand_InitializeFPGA>());
  } else {
    GiveDeviceUp();
  }
}

void Camera::Internal_PostFPGAInitialize() {
  SendCommand(std::make_shared<cCommand_InitializeCamera>());
}

void Camera::Internal_PostImagerConfig() {
  SendCommand(std::make_shared<cCommand_InitializeCamera>());
}

void Camera::Internal_InitializeCamera() {
  SetState(eCameraState::kInitializingSettings);
  FlushFrameQueue();
}

void Camera::Internal_InitializeCameraComplete() {
  SetState(eCameraState::kInitialized);
  // Nobody waits for a device object that has no device.
  if (input_ != nullptr && IsInitilized() && CameraManager::IsActive()) {
    CameraManager::X().DeviceInitialized(this);
  }
}

// ---- Hubs ----

void Camera::DetermineJunctraConnection() {
  const cInputBase* const input = input_;
  if (input == nullptr || input->ConnectionType() != InputManager::kUSB) return;
  constexpr std::size_t kSerialPrefix = 6;       // characters before the hexadecimal number
  constexpr std::uint64_t kLastOldHub = 136888;  // serial number
  const cParentDevice parent = input->ParentDevice();
  const UsbProduct* const product = FindUsbProduct(parent.id);
  if (product == nullptr) return;
  std::uint64_t serial = 0;
  if (product->device_type == kJunctraPorts && parent.serial.size() > kSerialPrefix) {
    std::from_chars(parent.serial.data() + kSerialPrefix,
                    parent.serial.data() + parent.serial.size(), serial, 16);
  }
  if (product->device_type == kJunctraPorts || product->device_type == kOrvantaPorts) {
    junctra_connectivity_ =
        serial > kLastOldHub ? eJunctraConnectivity::kNewHub : eJunctraConnectivity::kHub;
  }
}

}  // namespace Vistrel
