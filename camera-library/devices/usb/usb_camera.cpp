#include "camera-library/devices/usb/usb_camera.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <thread>

#include "camera-library/devices/camera_command.h"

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
  kFrameDecimation = 12,
  kMaskControl = 21,
  kGrayscaleDecimation = 24,
  kFrameRate = 32,
};

constexpr int kMaskEnable = 0x8000;
constexpr int kMaskClear = 0x4000;
constexpr int kMaxValidations = 2;

enum ReplyType : int { kIgnoredReply = 0x00, kFrameData = 0x10 };

}  // namespace

// ---- Messages ----

void UsbCamera::WriteToInput(Bytes data) {
  cInputBase* const input = input_;
  if (input == nullptr) return;
  ModuleOutgoingComm(data);
  input->Write(data);
}

void UsbCamera::WriteMessage(std::initializer_list<int> values) {
  std::vector<std::uint8_t> message(values.size());
  std::ranges::transform(values, message.begin(),
                         [](int value) { return static_cast<std::uint8_t>(value); });
  WriteToInput(message);
}

// The width byte is 3, 15 or 16, as each register wants it.
void UsbCamera::FPGARegWrite(int reg, int width_byte, int value, const char* /*name*/) {
  WriteMessage({kRegisterWrite, reg, width_byte, value >> 8, value});
}

void UsbCamera::WriteI2CData(int a, int b, int c) { WriteMessage({kI2CWrite, a, b, c, 0, 0}); }

void UsbCamera::Internal_ResetFIFO() {
  WriteMessage({kResetFIFO});
  WriteMessage({kResetFIFODone});
}

void UsbCamera::Internal_TurnVideoOn() { WriteMessage({kVideo, 0}); }

void UsbCamera::Internal_TurnVideoOff() { WriteMessage({kVideo, 1}); }

void UsbCamera::Internal_SetNumeric(bool on, int value) {
  WriteMessage({kNumeric, on ? 1 : 2, value});
}

// ---- Answers ----

int UsbCamera::FPGARegRead(int reg) {
  return std::max(AskRegister(std::make_shared<cCommand_RegRead>(reg)), 0);
}

int UsbCamera::AskRegister(const std::shared_ptr<cCommand_RegRead>& command) {
  SendCommand(command);
  for (int waited = 0; waited < 200 && !command->IsComplete(); waited += 10) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return command->Value();
}

void UsbCamera::IncomingComm(Bytes data) {
  ModuleIncomingComm(data);
  if (data.size() < 2) return;
  const int type = data[1] & 0xF0;
  if (type == kIgnoredReply) return;
  if (type == kFrameData) {
    PacketJunction(data);
    data_rate_.Push(static_cast<int>(data.size()));
    return;
  }

  // Devices answer in order: commands that are older than the one answered get no reply any more.
  const Bytes reply = data.subspan(1);
  while (const std::shared_ptr<cCameraCommand> command = response_queue_.Peek()) {
    const bool answered = command->ExpectedResponsePacketType() == type;
    if (answered && reply.size() < command->MinimumReplySize()) return;
    response_queue_.Pop();
    if (answered) Attempt([&] { command->CameraResponse(reply); });
    command->ForceComplete();
    if (answered) return;
  }
}

// ---- Running ----

void UsbCamera::Internal_Start() {
  Internal_ResetFIFO();
  Internal_SetIntensity(intensity_);
  Internal_TurnVideoOn();
  StallTimerReset();
  Camera::Internal_Start();
}

void UsbCamera::Internal_Stop(bool clear_numeric) {
  Camera::Internal_Stop(clear_numeric);
  Internal_TurnVideoOff();
  Internal_TurnOffIllumination();
  if (clear_numeric) Internal_SetNumeric(false, 0);
  Internal_ResetFIFO();
}

void UsbCamera::PutToRest() {
  const cInputBase* const input = input_;
  if (input == nullptr) return;
  if (input->IsDisconnected()) {
    CloseInput();
    SetState(eCameraState::kDisconnected);
    return;
  }
  if (!IsDisconnected()) Reinitialize();
}

void UsbCamera::Reinitialize() {
  running_ = false;
  Send<cCommand_Stop>(true);
  ClearBlockingMask();
  SetState(eCameraState::kInitializingSettings);
  Send<cCommand_InitializeCamera>();
}

// ---- Settings ----

void UsbCamera::Internal_SetThreshold(int value) {
  threshold_ = value;
  WriteMessage({kThreshold, value, !threshold_option_a_, threshold_option_b_});
}

void UsbCamera::Internal_SetIntensity(int /*value*/) {
  FPGARegWrite(kIntensity, 15, std::clamp<int>(intensity_, 0, 15), "Intensity");
}

void UsbCamera::Internal_TurnOffIllumination() { FPGARegWrite(kIntensity, 15, 0, "Intensity"); }

void UsbCamera::Internal_SetFrameRate(int frames_per_second) {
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

void UsbCamera::Internal_SetFrameDecimation(int value) {
  frame_decimation_ = std::clamp(value, 0, 8);
  FPGARegWrite(kFrameDecimation, 15, frame_decimation_, "Frame Decimation");
}

void UsbCamera::Internal_SetGrayscaleDecimation(int value) {
  grayscale_decimation_ = std::clamp(value, 0, 4);
  FPGARegWrite(kGrayscaleDecimation, 15, grayscale_decimation_, "Grayscale Decimation");
  UpdateImageWindow();
}

void UsbCamera::Internal_SetVideoType(eVideoMode /*mode*/) {
  FPGARegWrite(kVideoType, 3, static_cast<int>(video_type_.load()), "Video Type");
  UpdateImageWindow();
}

// ---- Blocking mask ----

void UsbCamera::WriteMaskRegister(int offset, int value) {
  FPGARegWrite(kMaskControl + offset, 16, value, offset == 0 ? "Mask Control" : "Mask Word");
}

void UsbCamera::Internal_SetBlockingMaskChunk(int index, int word) {
  const int high_bits = (word >> 16 & 3) << 12;
  const int enable = blocking_mask_enabled_ ? kMaskEnable : 0;
  WriteMaskRegister(0, enable | high_bits | (index & 0x7FF));
  WriteMaskRegister(1, word & 0xFFFF);
}

void UsbCamera::Internal_ClearBlockingMask() {
  WriteMaskRegister(0, kMaskClear);
  std::this_thread::sleep_for(std::chrono::milliseconds(20));  // the device clears its memory
}

void UsbCamera::Internal_EnableBlockingMask() { WriteMaskRegister(0, kMaskEnable); }

void UsbCamera::Internal_DisableBlockingMask() { WriteMaskRegister(0, 0); }

// ---- Initialisation ----

void UsbCamera::QueueInitialization() {
  Send<cCommand_TurnVideoOff>();
  Send<cCommand_ReadConfigData>();
  Send<cCommand_ReadCameraStatus>();
}

void UsbCamera::Internal_ReadConfigData() {
  Internal_TurnVideoOff();
  WriteMessage({kResetFIFO});
  Internal_Stop(true);
  WriteMessage({kReadConfig, 1});
}

void UsbCamera::Internal_ParseConfigData(Bytes reply) {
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

void UsbCamera::Internal_PopulateKnownConfigInfo() {
  physical_pixel_width_ = 0;
  physical_pixel_height_ = 0;
  SetExtents(0, 0, 0, 0);
}

void UsbCamera::SetIdentity(std::string_view family) {
  SetImagerSize(traits_.imager.width, traits_.imager.height);
  SetModelName(family);
}

void UsbCamera::Internal_ReadCameraStatus() {
  Internal_ResetFIFO();
  WriteMessage({kReadStatus});
}

void UsbCamera::Internal_ParseCameraStatus(Bytes reply) {
  if (reply.size() < kStatusReplySize) return;
  fpga_status_flag_ = reply[5] > 1;
  const bool has_image = TestFPGAChecksum(reply);
  if (has_image && !fpga_status_flag_) {
    Internal_PostFPGAInitialize();
  } else {
    ContinueInitialization(has_image);
  }
}

bool UsbCamera::TestFPGAChecksum(Bytes reply) {
  return custom_fpga_bits_ || ReportsBuiltInImage(reply);
}

bool UsbCamera::ReportsImage(Bytes status, Bytes image) {
  if (status.size() < kStatusReplySize) return false;
  reported_fpga_checksum_ = static_cast<std::uint16_t>(status[3] << 8 | status[4]);
  return Checksum(image) == reported_fpga_checksum_;
}

bool UsbCamera::ReportsBuiltInImage(Bytes status) {
  const ImageSource source = FPGAImage();
  return ReportsImage(status, DeviceImage(source.name, source.size));
}

void UsbCamera::ContinueInitialization(bool has_image) {
  if (has_image) {
    Send<cCommand_InitializeCamera>();
  } else {
    Send<cCommand_InitializeFPGA>();
  }
}

void UsbCamera::Internal_InitializeFPGA() {
  SendFPGAImage();
  FPGARegWrite(kControl, 16, 4096, "Control");
  Internal_ReadCameraStatus();
  WriteMessage({kLoadFPGAEnd});
  Send<cCommand_InitializeCamera>();
}

LoadedImage UsbCamera::LoadFPGAImage() {
  LoadedImage image = LoadDeviceImage(FPGAImage());
  custom_fpga_bits_ = image.custom;
  custom_fpga_bit_difference_ = image.difference;
  return image;
}

void UsbCamera::BeginFPGAUpload() { WriteMessage({kLoadFPGA}); }

void UsbCamera::SendFPGAImage() {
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

void UsbCamera::Internal_ValidateFPGA(Bytes reply) {
  if (reply.size() < kStatusReplySize) return;
  fpga_status_flag_ = reply[5] > 1;
  if (TestFPGAChecksum(reply)) {
    Internal_PostFPGAInitialize();
  } else {
    RetryFPGA(fpga_retries_);
  }
}

void UsbCamera::Internal_ValidateImagerConfig(Bytes reply) {
  if (reply.size() < kStatusReplySize) return;
  fpga_status_flag_ = reply[5] > 1;
  if (fpga_status_flag_) {
    Internal_PostImagerConfig();
  } else {
    RetryFPGA(imager_retries_);
  }
}

void UsbCamera::RetryFPGA(int& retries) {
  if (++retries < kMaxValidations) {
    ContinueInitialization(false);
  } else {
    GiveDeviceUp();
  }
}

void UsbCamera::Internal_InitializeCamera() {
  SetState(eCameraState::kInitializingSettings);
  FlushFrameQueue();
}

std::uint16_t UsbCamera::Checksum(Bytes data) const {
  std::uint32_t sum = 0;
  for (const std::uint8_t byte : data) sum = (sum + byte) ^ (std::uint32_t{byte} << 4);
  return static_cast<std::uint16_t>(sum);
}

// ---- Hubs ----

void UsbCamera::DetermineJunctraConnection() {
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
