#include "camera-library/devices/ethernet/sync_device.h"

#include <algorithm>

#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/ethernet/wire.h"
#include "camera-library/devices/models/model_values.h"
#include "camera-library/devices/sync_settings.h"

namespace Vistrel {
namespace {

// The synchronisation message after its header, in the device's own codes.
struct SyncMessageBody {
  struct Output {
    std::int32_t enabled = 0;
    std::int32_t pulse = 0;
    std::int32_t inverted = 0;
  };
  std::int32_t mode = 0;  // 0 runs free, 1 follows an input, 2 follows goggles
  std::int32_t input = 0;
  std::int32_t trigger = 0;
  std::int32_t divider = 0;
  std::int32_t offset = 0;  // microseconds
  Output outputs[2];
  std::int32_t record_input = 0;
  std::int32_t record_edge = 0;
  std::int32_t multiplier = 0;
};
static_assert(wire::kHeaderSize + sizeof(SyncMessageBody) == 60);

// The device's code for a setting's value; `otherwise` for those that aren't listed.
std::int32_t DeviceCode(int value, std::initializer_list<std::pair<int, int>> codes,
                        int otherwise) {
  const auto found = std::ranges::find(codes, value, &std::pair<int, int>::first);
  return found != codes.end() ? found->second : otherwise;
}

SyncMessageBody::Output SyncOutput(int pulse, int polarity) {
  constexpr int kCodes[] = {8, 8, 10, 9, 8, 6, 7, 0, 1, 2, 3, 4, 5};
  return {1, kCodes[pulse >= 0 && pulse < std::ssize(kCodes) ? pulse : 0], polarity != 0};
}

SyncMessageBody CustomSyncMessage(const sSyncSettings& s) {
  return {
      .mode = s.inputSource != 0,
      .input = DeviceCode(s.inputSource, {{0, 0}, {1, 0}, {8, 1}, {10, 3}, {11, 4}, {12, 5}}, 2),
      .trigger = DeviceCode(s.inputTrigger, {{2, 2}, {4, 1}}, 0),
      .divider = s.inputDivider,
      .offset = RegisterValue(s.globalSyncOffset),
      .outputs = {SyncOutput(s.output1Pulse, s.output1Polarity),
                  SyncOutput(s.output2Pulse, s.output2Polarity)},
      .record_input = DeviceCode(s.recordTriggerSource, {{9, 2}, {10, 3}, {11, 4}}, 0),
      .record_edge = DeviceCode(s.recordTriggerEdge, {{4, 1}, {5, 2}, {6, 3}}, 0),
      .multiplier = s.inputMultiplier,
  };
}

// The cameras expose at both edges of the goggles' signal, which the outputs pass on.
SyncMessageBody GoggleSyncMessage(const sSyncSettings& s) {
  constexpr int kEitherEdge = 2, kSelectedSync = 6;
  return {
      .mode = 2,
      .input = DeviceCode(s.inputSource, {{10, 3}, {11, 4}}, 2),
      .trigger = kEitherEdge,
      .divider = 1,
      .offset = RegisterValue(s.fineTune),
      .outputs = {{1, kSelectedSync, 0}, {1, kSelectedSync, 0}},
      .multiplier = 1,
  };
}

}  // namespace

CameraRev23::CameraRev23()
    : CameraRev11(23, {.firmware = {"camerarev23.ebin", 41088},
                       .fpga = {"camerarev23.ebit", 285952},
                       .longest_message = 120000}) {}

cSyncFeatures CameraRev23::SyncFeatures() const {
  cSyncFeatures features;
  features.customSync = true;
  features.goggleSyncWithSource = true;
  features.outputCount = 2;
  features.frameRateLimit = 120;
  features.offsetInControlGroup = false;
  for (const int source : {0, 1, 8, 9, 10, 11, 12}) features.inputSources[source] = true;
  for (const int trigger : {2, 3, 4}) features.inputTriggers[trigger] = true;
  std::fill(features.outputPulses.begin() + 2, features.outputPulses.end(), true);
  features.frequencyEditable = false;
  features.recordTriggering = true;
  features.inputMonitor = true;
  features.wideDivider = true;
  features.inputMultiplier = true;
  return features;
}

void CameraRev23::SetFrameRate(int frames_per_second) {
  frame_rate_set_ = true;
  Camera::SetFrameRate(frames_per_second);
}

// ---- Messages to the device ----

void CameraRev23::Internal_InitializeCamera() {
  // The serial's top bits keep it apart from a camera with the same number.
  constexpr std::uint32_t kSerialMark = 0xC0000000;
  SetUpDevice();
  const cInputBase* const input = input_;
  SetName("Tempolink " + (input != nullptr ? input->DeviceSerialText() : std::string()));
  serial_ = static_cast<int>(static_cast<std::uint32_t>(serial_) | kSerialMark);
  ApplyManagerSyncSettings();
  CameraManager& manager = CameraManager::X();
  exposure_ = manager.MajorityExposure();
  frame_rate_ = manager.MajorityFrameRate();
  Internal_SetExposure(exposure_);
  Internal_SetFrameRate(frame_rate_);
  AnnounceDevice();
}

void CameraRev23::Internal_ApplySyncSettings(const sSyncSettings& settings,
                                             const sSyncSettings& /*previous*/) {
  SyncMessageBody body;
  if (settings.mode == eSyncMode::kCustom) body = CustomSyncMessage(settings);
  if (settings.mode == eSyncMode::kGoggles) body = GoggleSyncMessage(settings);
  std::array<std::uint8_t, wire::kHeaderSize + sizeof(body)> message{};
  WriteLittle<std::uint16_t>(message, 0, wire::kSyncSettings);
  std::memcpy(&message[wire::kHeaderSize], &body, sizeof(body));
  WriteToEthernetInput(message);
  if (!settings.ExternalSignalSetsFrameRate()) Internal_SetFrameRateExposureIntensity();
}

void CameraRev23::Internal_ApplicationRecordingState(bool recording) {
  SendMessage(wire::kRecordingState, recording);
}

void CameraRev23::Internal_SetFrameRateExposureIntensity() {
  const Timing timing = LimitTiming();
  if (timing.frame_rate > 0) {
    SendMessage(wire::kFrameRate, std::bit_cast<std::int32_t>(timing.frame_rate));
  }
  if (timing.exposure != 0) SendMessage(wire::kExposure, timing.exposure);
  SendMessage(wire::kBrightness, timing.brightness);
}

// ---- Status frames ----

bool CameraRev23::HasDecoder(Bytes message) const {
  return ReadLittle<std::uint16_t>(message, 0) == wire::kSyncDeviceStatus;
}

bool CameraRev23::ShouldPostFrame(const Frame& frame) const {
  return !frame.IsInvalid() || SendsInvalidFrames();
}

void CameraRev23::PacketJunction(Bytes message) {
  ReportFrameData();
  data_rate_.Push(static_cast<int>(message.size()));
  if (!HasDecoder(message)) return;
  Frame* frame = TakeFreeFrame();
  if (frame == nullptr) {
    while (Frame* unread = GetFrame()) unread->Release();
    frame = TakeFreeFrame();
    if (frame == nullptr) return;
  }
  ProcessTelemetryPacket(*frame, message);
  FinishLiveFrame(*frame, message);
}

void CameraRev23::ProcessTelemetryPacket(Frame& frame, Bytes message) {
  frame.Clear();
  if (message.size() < wire::kStatusSize ||
      ReadLittle<std::uint16_t>(message, wire::kStatusLength) != message.size()) {
    frame.SetInvalid(true);
    return;
  }
  const auto word = [&](std::size_t offset) { return ReadLittle<std::uint32_t>(message, offset); };
  frame.SetFrameID(static_cast<int>(word(wire::kStatusFrameID)));
  frame.SetSyncInfo(1 + (word(wire::kStatusTimeCodeValid) == 1 ? 2 : 0) +
                    (word(wire::kStatusRecording) == 1 ? 4 : 0) +
                    (word(wire::kStatusLocked) == 1 ? 8 : 0));
  frame.SetTimeCode(word(wire::kStatusTimeCode), word(wire::kStatusSubFrame));
  std::array<std::uint32_t, 6> periods;
  std::memcpy(periods.data(), &message[wire::kStatusInputPeriods], sizeof(periods));
  frame.SetSyncInputRates(periods);
  frame.SetSyncLockInfo(static_cast<int>(word(wire::kStatusLockSource)),
                        word(wire::kStatusLockPeriod), word(wire::kStatusRatesUpdated) != 0);
}

}  // namespace Vistrel
