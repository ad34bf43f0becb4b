#include "camera-library/devices/ethernet/ethernet_camera.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <random>

#include "camera-library/core/toolkit/error.h"
#include "camera-library/core/toolkit/text_compare.h"
#include "camera-library/core/toolkit/utilities.h"
#include "camera-library/devices/camera_command.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/device_images.h"
#include "camera-library/devices/ethernet/wire.h"
#include "camera-library/devices/startup_settings.h"

namespace Vistrel {
namespace {

constexpr int kDefaultExposure = 500;  // microseconds
constexpr int kDefaultFrameRate = 120;
constexpr int kDefaultIntensity = 12;
constexpr int kDefaultThreshold = 200;
constexpr int kDefaultMJPEGQuality = 25;
constexpr int kFastestMJPEGRate = 125;

// The imager needs this long between two exposures, in microseconds.
constexpr float kReadoutTime = 200;

float LongestExposure(float frame_rate) { return 1000000.0f / frame_rate - kReadoutTime; }

std::string ModelName(int sub_model) { return sub_model != 0 ? "Harrier:Wispen" : "Harrier"; }

}  // namespace

CameraRev11::CameraRev11()
    : CameraRev11(11, {.firmware = {"camerarev11.ebin", 58344},
                       .fpga = {"camerarev11.ebit", 1056640},
                       .longest_message = 120000}) {}

CameraRev11::CameraRev11(int class_revision, const Hardware& hardware)
    : Camera(class_revision), hardware_(hardware), data_aggregator_(hardware.longest_message) {
  blocking_controller_ = std::make_unique<cBlockControlRLE>(
      std::make_unique<cVistrelBridge>(*this), traits_.imager.width, traits_.imager.height, 1);
}

int CameraRev11::MaximumExposureValue() const {
  const int frame_rate = FrameRate();
  return frame_rate > 0 ? static_cast<int>(LongestExposure(static_cast<float>(frame_rate)))
                        : MinimumExposureValue();
}

int CameraRev11::FrameIDRate() const {
  const int fastest =
      CameraManager::IsActive() ? CameraManager::X().EthernetFastestCameraRate() : 0;
  return std::max(fastest, FrameRate());
}

int CameraRev11::FrameIDStep() const {
  const int frame_rate = FrameRate();
  return frame_rate > 0 ? FrameIDRate() / frame_rate : 0;
}

// ---- Settings that queue a command ----

void CameraRev11::SetCameraID(int id) { SendCommand(std::make_shared<cCommand_SetCameraID>(id)); }

void CameraRev11::SetFrameRate(int frames_per_second) {
  if (frames_per_second > 0) Camera::SetFrameRate(frames_per_second);
}

void CameraRev11::SetContinuousIR(bool on) {
  continuous_ir_ = on;
  SendCommand(std::make_shared<cCommand_SetContinuousIR>(on));
}

void CameraRev11::SetQuietMode(bool on) {
  quiet_mode_ = on;
  SendCommand(std::make_shared<cCommand_SetQuietMode>(on));
}

// ---- Connection ----

void CameraRev11::AttachInput(cInputBase* input) {
  // A synchronisation device takes the rate of most cameras, also of those that are still loading.
  frame_rate_ = kDefaultFrameRate;
  Camera::AttachInput(input);
}

void CameraRev11::QueueInitialization() { SendCommand(std::make_shared<cCommand_LoadFirmware>()); }

void CameraRev11::WriteToEthernetInput(Bytes data) {
  if (cInputBase* input = input_) input->Write(data);
}

void CameraRev11::PutToRest() {
  cInputBase* const input = input_;
  if (input == nullptr) return;
  if (input->IsDisconnected() || IsDisconnected()) {
    input->Close();
    return;
  }
  running_ = false;
  SendCommand(std::make_shared<cCommand_Stop>(true));
  ClearBlockingMask();
  SetState(eCameraState::kInitialized);
}

void CameraRev11::IncomingDisconnect() {
  Camera::IncomingDisconnect();
  // A device may fall silent while the manager goes; nothing may make a new one then.
  if (CameraManager::IsActive()) CameraManager::X().RemoveEthernetRate(UID());
}

// Replies are matched by the receive thread, so no command is waited for.
void CameraRev11::RunCommand(const std::shared_ptr<cCameraCommand>& command) {
  if (command->IsExpectingResponse() && IsAnswering()) response_queue_.Push(command);
  ExecuteCommand(*command);
}

// ---- What the device sends, on the receive thread ----

void CameraRev11::IncomingData(Bytes datagram) {
  ModuleIncomingData(datagram);
  if (datagram.size() < wire::kHeaderSize) return;
  const auto type = ReadLittle<std::uint16_t>(datagram, 0);
  const std::uint8_t flags = datagram[wire::kFlagsOffset];

  if (type <= wire::kLastResponseType && (flags & wire::kResponse) == wire::kResponse) {
    HandleResponse(datagram);
    return;
  }
  if (type == wire::kTelemetry && (flags & wire::kFromHost) == 0) {
    HandleTelemetry(datagram);
    return;
  }
  switch (type) {
    case wire::kWholeMessage:
      PacketJunction(datagram);
      return;
    case wire::kDebugText: {
      const Bytes text = datagram.subspan(wire::kHeaderSize);
      const auto end = std::find(text.begin(), text.end(), 0);
      IncomingDebugMsg({reinterpret_cast<const char*>(text.data()),
                        static_cast<std::size_t>(end - text.begin())});
      return;
    }
    case wire::kSegmentFrame:
    case wire::kObjectFrame:
    case wire::kPrecisionFrame:
    case wire::kMJPEGFrame:
      HandleFragment(datagram);
      return;
    case wire::kGrayscaleFrame:
      HandleGrayscaleFragment(datagram);
      return;
    case wire::kSyncDeviceStatus:
      PacketJunction(datagram);
      break;
    default:
      break;
  }
  out_of_band_rate_.Push(static_cast<int>(datagram.size()));
  IncomingComm(datagram);
}

void CameraRev11::IncomingComm(Bytes datagram) {
  if (ReadLittle<std::uint16_t>(datagram, 0) == wire::kButton) ListenerButtonPressed();
}

void CameraRev11::HandleResponse(Bytes datagram) {
  const std::shared_ptr<cCameraCommand> command = response_queue_.Peek();
  if (command == nullptr) return;
  command->CameraResponse(datagram);
  if (command->IsComplete()) response_queue_.Pop();
}

void CameraRev11::HandleTelemetry(Bytes datagram) {
  if (datagram.size() < wire::kTelemetrySize) return;
  const auto version = [&](std::size_t offset) {
    std::array<std::uint8_t, 4> bytes;
    std::copy_n(datagram.begin() + offset, bytes.size(), bytes.begin());
    return bytes;
  };
  constexpr float kFanSpeedUnit = 0.125f;
  IncomingTelemetryFanSpeed(
      static_cast<float>(ReadLittle<std::uint32_t>(datagram, wire::kTelemetryFanSpeed)) *
      kFanSpeedUnit);
  IncomingTelemetryCameraTemp(ReadLittle<float>(datagram, wire::kTelemetryTemperature));
  IncomingTelemetryMasterMAC(
      {reinterpret_cast<const char*>(datagram.data()) + wire::kTelemetryMasterMAC, 6},
      datagram[wire::kTelemetryIsMaster] == 1);
  boot_loader_version_ = version(wire::kTelemetryBootLoader);
  firmware_version_ = version(wire::kTelemetryFirmware);
  fpga_version_ = version(wire::kTelemetryFPGA);

  constexpr std::uint8_t kReceipt[] = {wire::kTelemetry, 0, wire::kReceipt, 0};
  if (cInputBase* input = input_) input->WriteDirect(kReceipt);
}

void CameraRev11::IncomingTelemetryFanSpeed(float speed) {
  fan_speed_ = speed;
  fan_speed_valid_ = true;
}

// The device reports exactly 0 while it has no reading.
void CameraRev11::IncomingTelemetryCameraTemp(float celsius) {
  temperature_ = celsius;
  temperature_valid_ = celsius != 0;
}

// ---- Messages to the device ----

void CameraRev11::SendMessage(std::uint16_t type, std::int32_t value) {
  std::array<std::uint8_t, 8> message{};
  WriteLittle(message, 0, type);
  WriteLittle(message, wire::kValueOffset, value);
  WriteToEthernetInput(message);
}

void CameraRev11::SendMessage(std::uint16_t type, std::int32_t first, std::int32_t second) {
  std::array<std::uint8_t, 12> message{};
  WriteLittle(message, 0, type);
  WriteLittle(message, wire::kValueOffset, first);
  WriteLittle(message, wire::kValueOffset + 4, second);
  WriteToEthernetInput(message);
}

void CameraRev11::Internal_Start() {
  SendMessage(wire::kRun, 1);
  running_ = true;
  ReportRate(FrameRate());
  TellManagerOfStart();
}

void CameraRev11::Internal_Stop(bool /*clear_numeric*/) {
  SendMessage(wire::kRun, 0);
  running_ = false;
  ReportRate(0);
}

// The others skip frame IDs for the fastest camera, so one that doesn't run must not count, nor one
// that was lost meanwhile.
void CameraRev11::ReportRate(int frame_rate) {
  if (!IsCamera() || !CameraManager::IsActive()) return;
  CameraManager& manager = CameraManager::X();
  // Not by the serial number: a device that has restarted gets its new object before the old one
  // notices the silence.
  if (running_ && frame_rate > 0) manager.ReportEthernetRate(UID(), frame_rate);
  if (!running_ || IsDisconnected()) manager.RemoveEthernetRate(UID());
}

void CameraRev11::Internal_SetExposure(int /*value*/) { Internal_SetFrameRateExposureIntensity(); }
void CameraRev11::Internal_SetFrameRate(int /*rate*/) { Internal_SetFrameRateExposureIntensity(); }

void CameraRev11::Internal_SetIntensity(int value) {
  intensity_ = value;
  Internal_SetFrameRateExposureIntensity();
}

void CameraRev11::Internal_TurnOffIllumination() { Internal_SetIntensity(0); }

CameraRev11::Timing CameraRev11::LimitTiming() {
  if (video_type_ == eVideoMode::kMJPEG && frame_rate_ > kFastestMJPEGRate)
    frame_rate_ = kFastestMJPEGRate;
  const float frame_rate = static_cast<float>(std::max(frame_rate_.load(), 0));
  int exposure = exposure_;
  if (frame_rate > 0) {
    exposure =
        static_cast<int>(std::min(LongestExposure(frame_rate), static_cast<float>(exposure)));
  }
  constexpr float kBrightnessPerIntensity = 6.733333f, kFullBrightness = 100;
  const int wanted = static_cast<int>(
      std::clamp(static_cast<float>(intensity_) * kBrightnessPerIntensity, 0.0f, kFullBrightness));
  int brightness = compute_brightness(frame_rate, exposure, wanted);
  if (intensity_ > 0 && brightness == 0) brightness = 1;
  return {frame_rate, exposure, brightness};
}

void CameraRev11::Internal_SetFrameRateExposureIntensity() {
  const auto [frame_rate, exposure, brightness] = LimitTiming();
  if (frame_rate <= 0) return;
  // An object without a device, for a recording perhaps, must not slow the live cameras down.
  if (input_ == nullptr) return;
  SendMessage(wire::kFrameRate, std::bit_cast<std::int32_t>(frame_rate));
  ReportRate(static_cast<int>(frame_rate));
  SendMessage(wire::kExposure, exposure);
  SendMessage(wire::kBrightness, brightness);
}

int CameraRev11::compute_brightness(float frame_rate, int exposure, int wanted) {
  constexpr float kLargestMeanPower = 1700;
  const float duty = static_cast<float>(exposure) / 1000000.0f * frame_rate;
  const auto power = [](int level) {
    if (level <= 0) return 0.0f;
    const float l = static_cast<float>(level);
    return (4.018f * l + 98.734f) * (153.28f * l + 49004.0f) / 1000.0f;
  };
  while (wanted > 0 && power(wanted) * duty > kLargestMeanPower) --wanted;

  const float limit =
      (1156.7f * std::pow(frame_rate, 0.0754f) -
       70.316f * std::pow(frame_rate, 0.1985f) * std::log(static_cast<float>(exposure)) - 98.734f) /
      4.018f;
  if (!(limit >= 1)) return 0;
  return std::min(wanted, limit > 100 ? 100 : static_cast<int>(limit));
}

// The frame rate's limit depends on the video type, so a change to or from compressed images sends
// the rate again: before the device changes over to them, and after it has come back.
void CameraRev11::Internal_SetVideoType(eVideoMode mode) {
  const auto message_type = [=]() -> std::int32_t {
    switch (mode) {
      case eVideoMode::kGrayscale:
        return wire::kGrayscaleFrame;
      case eVideoMode::kObject:
        return wire::kObjectFrame;
      case eVideoMode::kPrecision:
        return wire::kPrecisionFrame;
      case eVideoMode::kMJPEG:
        return wire::kMJPEGFrame;
      default:
        return wire::kSegmentFrame;
    }
  }();
  const bool to_mjpeg = mode == eVideoMode::kMJPEG;
  const bool was_mjpeg = sent_video_type_ == eVideoMode::kMJPEG;
  const bool wanted_mjpeg = video_type_ == eVideoMode::kMJPEG;
  sent_video_type_ = mode;
  if (to_mjpeg && !was_mjpeg) Internal_SetFrameRateExposureIntensity();
  SendMessage(wire::kVideoType, message_type);
  UpdateImageWindow();
  if (!to_mjpeg && (was_mjpeg || wanted_mjpeg)) Internal_SetFrameRateExposureIntensity();
}

void CameraRev11::Internal_SetMJPEGQuality(int quality) {
  const int index = quality > 75 ? 3 : quality > 50 ? 2 : quality > 25 ? 1 : 0;
  SendMessage(wire::kMJPEGQuality, index);
  mjpeg_quality_ = quality;
  mjpeg_quality_index_ = index;
}

void CameraRev11::Internal_SetThreshold(int value) {
  threshold_ = value;
  SendMessage(wire::kThreshold, value);
}

void CameraRev11::Internal_SetNumeric(bool on, int value) {
  SendMessage(wire::kNumeric, on ? value : 0);
}

void CameraRev11::Internal_SetIRFilter(bool /*on*/) {
  if (CameraManager::X().IsFilterSwitchEnabled()) SendMessage(wire::kIRFilter, IRFilter());
}

void CameraRev11::Internal_SetHibernation(bool on) { SendMessage(wire::kHibernation, on ? 0 : 1); }
void CameraRev11::Internal_SetContinuousIR(bool on) { SendMessage(wire::kContinuousIR, on); }

void CameraRev11::Internal_SetQuietMode(bool on) {
  constexpr int kQuiet = 3, kNormal = 1;
  SendMessage(wire::kQuietMode, static_cast<std::int32_t>(wire::kQuietModeGuard),
              on && application_records_ ? kQuiet : kNormal);
}

void CameraRev11::Internal_ApplicationRecordingState(bool recording) {
  if (application_records_.exchange(recording) == recording) return;
  SendCommand(std::make_shared<cCommand_SetQuietMode>(QuietMode()));
}

void CameraRev11::Internal_SetObjectModeSettings(const sObjectModeSettings& settings) {
  std::uint16_t type = wire::kFirstObjectModeSetting;
  for (const int value : settings.values) SendMessage(type++, value);
}

void CameraRev11::Internal_ApplySyncSettings(const sSyncSettings& settings,
                                             const sSyncSettings& previous) {
  const bool external = settings.ExternalSignalSetsFrameRate();
  if (external != previous.ExternalSignalSetsFrameRate())
    SendMessage(wire::kExternalSync, external);
  if (!external) Internal_SetFrameRateExposureIntensity();
}

// ---- Blocking mask ----

void CameraRev11::UpdateBlockingMask() {
  if (VideoType() == eVideoMode::kGrayscale) blocking_controller_->Clear();
  blocking_controller_->Update();
}

void CameraRev11::Internal_SendBlockingUpdateChunk(int index, const std::vector<std::uint8_t>& data,
                                                   bool last) {
  if (index == 0) SendMessage(wire::kBlockingMask, wire::kBegin);
  if (!data.empty()) {
    std::vector<std::uint8_t> message(8 + data.size());
    WriteLittle<std::uint16_t>(message, 0, wire::kBlockingMask);
    WriteLittle<std::int32_t>(message, wire::kValueOffset, wire::kData);
    std::copy(data.begin(), data.end(), message.begin() + 8);
    WriteToEthernetInput(message);
  }
  if (last) SendMessage(wire::kBlockingMask, wire::kEnd);
}

void CameraRev11::Internal_ClearBlockingMask() {
  SendMessage(wire::kBlockingMask, wire::kClearMask);
}
void CameraRev11::Internal_EnableBlockingMask() {
  SendMessage(wire::kBlockingMask, wire::kEnableMask);
}
void CameraRev11::Internal_DisableBlockingMask() {
  SendMessage(wire::kBlockingMask, wire::kDisableMask);
}

// ---- Initialisation ----

void CameraRev11::Upload(std::uint16_t type, Bytes image) {
  std::vector<std::uint8_t> chunk;
  while (!image.empty()) {
    const Bytes part = image.first(std::min(image.size(), wire::kUploadChunkSize));
    image = image.subspan(part.size());
    chunk.assign(wire::kUploadHeaderSize, 0);
    WriteLittle(chunk, 0, type);
    WriteLittle<std::int32_t>(chunk, 4, wire::kData);
    WriteLittle(chunk, 12, static_cast<std::int32_t>(part.size()));
    chunk.insert(chunk.end(), part.begin(), part.end());
    WriteToEthernetInput(chunk);
  }
}

void CameraRev11::Internal_LoadFirmware() {
  SetState(eCameraState::kLoadingFirmware);
  const LoadedImage image = LoadDeviceImage(hardware_.firmware);
  custom_firmware_ = image.custom;
  custom_firmware_difference_ = image.difference;
  SendMessage(wire::kLoadFirmware, wire::kBegin);
  Upload(wire::kLoadFirmware, image.bytes);
  SendMessage(wire::kLoadFirmware, wire::kEnd);
  SendCommand(std::make_shared<cCommand_InitializeFPGA>());
}

void CameraRev11::Internal_InitializeFPGA() {
  SetState(eCameraState::kInitializingFPGA);
  const LoadedImage image = LoadDeviceImage(hardware_.fpga);
  custom_fpga_bits_ = image.custom;
  custom_fpga_bit_difference_ = image.difference;
  const bool marked = image.bytes.size() <= wire::kLargestMarkedFPGAImage;
  SendMessage(wire::kLoadFPGA, wire::kBegin,
              marked ? static_cast<int>(wire::kFPGAUploadMarker) : 0);
  Upload(wire::kLoadFPGA, image.bytes);
  SendMessage(wire::kLoadFPGA, wire::kEnd, 0);
  Internal_InitializeCamera();
}

void CameraRev11::Internal_InitializeCamera() {
  SetUpDevice();
  AnnounceDevice();
}

void CameraRev11::SetUpDevice() {
  std::string serial_text;
  if (const cInputBase* input = input_) {
    revision_ = input->DeviceRevision();
    sub_model_ = input->DeviceSubModel();
    serial_text = input->DeviceSerialText();
    if (serial_text.size() > 2) serial_ = std::atoi(serial_text.c_str() + 2);
  }
  model_ = 0;
  CameraManager& manager = CameraManager::X();
  sSyncSettings sync_settings;
  manager.GetSyncSettings(sync_settings);
  Internal_ApplySyncSettings(sync_settings, sSyncSettings());

  SetImagerSize(traits_.imager.width, traits_.imager.height);
  configuration_byte_ = hardware_interface_ = camera_id_ = 0;
  camera_id_valid_ = false;
  exposure_ = kDefaultExposure;
  frame_rate_ = kDefaultFrameRate;
  SetName(ModelName(sub_model_) + " " + serial_text);

  Internal_SetIntensity(kDefaultIntensity);
  Internal_SetThreshold(kDefaultThreshold);
  Internal_SetExposure(kDefaultExposure);
  Internal_SetFrameRate(kDefaultFrameRate);
  Internal_SetMJPEGQuality(kDefaultMJPEGQuality);
  manager.NotifySyncExposure(this, exposure_);
  manager.NotifySyncFrameRate(this, frame_rate_, CameraManager::kInitialized);

  Internal_SetVideoType(eVideoMode::kPrecision);
  // The device sleeps until it is started.
  Internal_SetHibernation(!cVistrelStartupSettings::X().IsDevelopmentEnabled());
  Internal_SetContinuousIR(false);
  Internal_SetQuietMode(false);
  Internal_SetObjectModeSettings(ObjectModeSettings());

  FlushFrameQueue();
}

void CameraRev11::AnnounceDevice() {
  CameraManager::X().ProcessCameraIDs();
  announcement_due_ = true;
  cInputBase* const input = input_;
  const bool has_all = input == nullptr || !input->HasCommandsOnTheWay();
  if (has_all && announcement_due_.exchange(false)) Internal_InitializeCameraComplete();
}

void CameraRev11::CommandsArrived() {
  if (!announcement_due_.exchange(false)) return;
  SendCommand(std::make_shared<cCommand_Call<&Camera::Internal_InitializeCameraComplete>>());
}

void CameraRev11::Internal_ReadCameraStatus() { SendMessage(wire::kStatusRequest, 0); }

// A device that reports its status has started anew and needs its images again.
void CameraRev11::Internal_ParseCameraStatus(Bytes /*reply*/) {
  SendCommand(std::make_shared<cCommand_LoadFirmware>());
}

// ---- Maintenance ----

bool CameraRev11::Internal_FlashFirmware(const std::string& file_name) {
  constexpr std::size_t kLengthOffset = 20;
  std::vector<std::uint8_t> image = ReadImageFile(file_name);
  if (image.empty()) throw Error("Unable to locate firmware file: " + file_name);
  if (image.size() < kLengthOffset + 4) throw Error("Not a firmware file: " + file_name);
  WriteLittle(image, kLengthOffset, static_cast<std::int32_t>(image.size()));
  SetState(eCameraState::kLoadingFirmware);
  SendMessage(wire::kFlashFirmware, wire::kBegin);
  Upload(wire::kFlashFirmware, image);
  SendMessage(wire::kFlashFirmware, wire::kEnd);
  Internal_HardReset();
  return true;
}

void CameraRev11::Internal_FlashSettings(int serial, int value, int flag) {
  constexpr int kLargestSerial = 999999;
  if (serial < 0 || serial > kLargestSerial) throw Error("A serial number has at most six digits");
  std::array<std::uint8_t, 84> block{};
  WriteLittle<std::uint16_t>(block, 0, wire::kFactorySettings);
  WriteLittle(block, 4, 4);
  std::snprintf(reinterpret_cast<char*>(&block[8]), 8, "M%06d", serial);
  WriteLittle(block, 24, 5);
  block[29] = 0x25;
  block[30] = 2;
  block[31] = static_cast<std::uint8_t>(serial >> 16);
  block[32] = static_cast<std::uint8_t>(serial >> 8);
  block[33] = static_cast<std::uint8_t>(serial);
  WriteLittle(block, 44, 6);
  WriteLittle(block, 48, value);
  WriteLittle(block, 64, 7);
  WriteLittle(block, 68, flag == 1 ? 1 : 0);
  WriteToEthernetInput(block);
}

void CameraRev11::SendReset(std::int32_t kind) {
  const cInputBase* input = input_;
  if (input == nullptr) return;
  std::array<std::uint8_t, 8 + wire::kIdentitySize> message{};
  WriteLittle<std::uint16_t>(message, 0, wire::kDeviceLevel);
  WriteLittle(message, wire::kValueOffset, kind);
  const std::string identity = input->DeviceSerialText();
  std::copy_n(identity.begin(), std::min(identity.size(), wire::kIdentitySize),
              message.begin() + 8);
  WriteToEthernetInput(message);
}

void CameraRev11::Internal_HardReset() { SendReset(wire::kHardReset); }
void CameraRev11::Internal_SoftReset() { SendReset(wire::kSoftReset); }

void CameraRev11::FPGARegWrite(int reg, int /*width_byte*/, int value, const char* /*name*/) {
  SendMessage(wire::kWriteRegister, reg & 0xFF, value);
}

int CameraRev11::FPGARegRead(int reg) {
  SendMessage(wire::kReadRegister, reg);
  return 0;  // The device shows the value on its console only.
}

void CameraRev11::SPIRegWrite(int reg, int value) { SendMessage(wire::kWriteSPI, reg, value); }

void CameraRev11::BeginPacketTest(int count) {
  constexpr int kLargestEcho = 1445;  // bytes
  echo_successes_ = echo_failures_ = 0;
  std::minstd_rand random(static_cast<unsigned>(UID()));
  for (int i = 0; i < count; ++i) {
    std::vector<std::uint8_t> data(random() % (kLargestEcho + 1));
    std::generate(data.begin(), data.end(),
                  [&] { return static_cast<std::uint8_t>(random() >> 8); });
    SendCommand(std::make_shared<cCommand_Echo>(std::move(data)));
  }
}

void CameraRev11::Internal_Echo(const std::vector<std::uint8_t>& data) {
  std::vector<std::uint8_t> message(wire::kHeaderSize);
  message.insert(message.end(), data.begin(), data.end());
  WriteToEthernetInput(message);
}

void CameraRev11::Message(std::string_view text) {
  if (CaselessStringEqual(text, "PacketTestedSuccess")) ++echo_successes_;
  if (CaselessStringEqual(text, "PacketTestedFail")) ++echo_failures_;
}

void CameraRev11::PacketTestResults(int& successes, int& failures) const {
  successes = echo_successes_;
  failures = echo_failures_;
}

}  // namespace Vistrel
