/*
 * Adds to the Kestrel what the R2 and Merlin models do differently: the light's power, the IR
 * filter, MJPEG video and pacing by a hub. Setup first finds out whether a hub is connected, since
 * the power depends on it, then runs the Kestrel's steps and overrides some of their values. MJPEG
 * packets are either decoded at once or kept in the frame for LateProcessMJPEGPacket, and both
 * ways end in DecodeMJPEG. The Merlin classes mostly choose an image and a name.
 */
#include "camera-library/devices/models/kestrel_r2.h"

#include <algorithm>

#include "camera-library/devices/camera_command.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/models/model_values.h"
#include "camera-library/devices/startup_settings.h"

namespace Vistrel {
namespace {

constexpr eStatusLEDs kMerlinLight{32};

}  // namespace

// ---- Initialisation ----

void CameraRev12::Internal_ParseConfigData(Bytes reply) {
  constexpr std::size_t kPowerOffset = 19;
  constexpr int kUsualLowPower = 106;
  // Replies of 19 bytes or fewer have no power byte, and 106 is used.
  low_power_setting_ = reply.size() > kPowerOffset ? reply[kPowerOffset] : kUsualLowPower;
  // The base class sees at most the first 19 bytes, so the power byte never reaches its parser.
  UsbCamera::Internal_ParseConfigData(reply.first(std::min(reply.size(), kPowerOffset)));
}

void CameraRev12::Internal_PopulateKnownConfigInfo() {
  SetIdentity(IsFilterSwitchAvailable() ? "Kestrel:R2 FS" : "Kestrel:R2");
}

void CameraRev12::Internal_ParseCameraStatus(Bytes reply) {
  // An override file rules out the built-in image even when the camera reports one.
  ContinueInitialization(ReportsBuiltInImage(reply) && !HasOverrideFile(FPGAImage()));
}

void CameraRev12::Internal_InitializeFPGA() {
  // A camera that is already set up only gets the image again and returns to its initialized
  // state: no validation is asked for and no settings are written.
  if (!IsInitilized()) {
    CameraRev7::Internal_InitializeFPGA();
    return;
  }
  SendFPGAImage();
  SetState(eCameraState::kInitialized);
}

void CameraRev12::Internal_InitializeCamera() {
  constexpr int kFirstNewerBoard = 142898;  // serial number
  constexpr int kExposureTimePulse = 0;
  // The board and the hub connection must be known before Internal_SetHighPowerMode, which reads
  // both.
  newer_board_ = Serial() >= kFirstNewerBoard;
  DetermineJunctraConnection();
  Internal_SetHighPowerMode(IsHighPowerModeAvailable());
  // Set before the Kestrel's setup, which sends the stored exposure.
  exposure_ = 50;
  CameraRev7::Internal_InitializeCamera();
  ir_filter_ = true;
  Internal_SetIRFilter(true);
  Internal_SetContinuousIR(false);
  Internal_SetMJPEGQuality(50);
  // Comes after the Kestrel's setup, which has already sent the stored threshold, and replaces it.
  Internal_SetThreshold(200);
  ApplyManagerSyncSettings();

  // Goggles are timed for one exposure and rate, which a camera that comes later must share.
  sSyncSettings settings;
  // Without a manager the settings keep their default mode, and the goggle branch is skipped.
  if (const CameraManager* manager = Manager()) manager->GetSyncSettings(settings);
  if (settings.mode == eSyncMode::kGoggles && settings.output1Pulse == kExposureTimePulse) {
    // Internal_SetExposure only writes to the imager, so the stored value has to be set as well.
    exposure_ = settings.cameraExposure;
    frame_rate_ = settings.cameraRate;
    Internal_SetExposure(settings.cameraExposure);
    Internal_SetFrameRate(settings.cameraRate);
  }
}

// ---- Settings ----

void CameraRev12::SetHighPowerMode(bool on) {
  SendCommand(std::make_shared<cCommand_SetHighPowerMode>(on));
}

// A smaller value gives more light.
void CameraRev12::Internal_SetHighPowerMode(bool on) {
  const auto low = static_cast<float>(LowPowerSetting());
  // With the usual low power of 106, high is about 47.5 on a newer board and 64.9 on an older one.
  const float high = newer_board_ ? 0.278f * low + 18 : 0.433f * low + 19;
  // Without a hub the request is refused, and HighPowerMode goes on returning false.
  high_power_ = on && IsHighPowerModeAvailable();
  const auto power = static_cast<std::uint8_t>(RegisterValue(high_power_ ? high + 0.5f : low));
  // The message goes out only when the byte changes, so repeated calls cost nothing on the bus.
  if (sent_power_.exchange(power) != power) WriteMessage({0x23, 0x5C, power, power});
}

void CameraRev12::WriteWordAt(int address, int reg, int value) {
  // One message carries both bytes, high byte first, where the Kestrel needs two.
  WriteMessage({0x26, address, reg, value >> 8, value, 0x1E});
}

void CameraRev12::Internal_SetGainControl() {
  BeginImagerWrites();
  // The Kestrel's version doesn't take the bus, and its virtual WriteImagerWord call comes back to
  // this class.
  CameraRev7::Internal_SetGainControl();
  EndImagerWrites();
}

void CameraRev12::Internal_SetMJPEGQuality(int quality) {
  mjpeg_quality_ = quality;
  // The camera knows two qualities: 50 and below write 0, anything higher 1.
  WriteRegister(5, 16, quality > 50);
}

bool CameraRev12::IsFilterSwitchEnabled() {
  return cVistrelStartupSettings::X().IsFilterSwitchEnabled();
}

void CameraRev12::Internal_SetIRFilter(bool on) {
  if (IsFilterSwitchEnabled()) WriteRegister(6, 16, on);
}

void CameraRev12::Internal_SetIntensity(int /*value*/) {
  constexpr int kStrobed = 16;
  // Strobing adds 16 to the level: 15 is written as 31, or as 15 with continuous light. Unlike the
  // Kestrel's, a strobed level of 0 is not written as 0.
  WriteRegister(4, 15, std::clamp(Intensity(), 0, 15) + (continuous_ir_ ? 0 : kStrobed));
}

void CameraRev12::Internal_SetVideoType(eVideoMode mode) {
  // Goes straight to UsbCamera, because the Kestrel's version would ignore MJPEG.
  if (mode == eVideoMode::kMJPEG) {
    UsbCamera::Internal_SetVideoType(mode);
  } else {
    CameraRev7::Internal_SetVideoType(mode);
  }
}

void CameraRev12::Internal_SetFrameRate(int frames_per_second) {
  // Rates below 25, 0 included, are raised to 25.
  UsbCamera::Internal_SetFrameRate(std::max(frames_per_second, 25));
}

void CameraRev12::Internal_ApplySyncSettings(const sSyncSettings& settings,
                                             const sSyncSettings& /*previous*/) {
  // With goggles the link decides: the hub paces the camera unless syncLink is 1. In other modes
  // the link doesn't matter, and only the default mode leaves the camera unpaced.
  const bool paced_by_hub = settings.mode == eSyncMode::kGoggles
                                ? settings.syncLink != 1
                                : settings.mode != eSyncMode::kDefault;
  WriteRegister(23, 16, paced_by_hub);
}

// ---- MJPEG ----

void CameraRev12::ProcessMJPEGPacket(Frame& frame, Bytes data) {
  BeginPacketFrame(frame, eVideoMode::kMJPEG, data);
  frame.SetMJPEGQuality(MJPEGPacketQuality(data));
  const ImageSize size = MJPEGImageSize();
  // One byte for each pixel. The buffer is prepared now even when decoding waits.
  frame.PrepareFrameBuffer(static_cast<std::size_t>(size.width) * size.height, false);
  if (LateMJPEGDecompression()) {
    frame.FillPacketData(data);
  } else {
    DecodeMJPEG(frame, data, size);
  }
}

void CameraRev12::LateProcessMJPEGPacket(Frame* frame) {
  // DecodeMJPEG cuts off the header, so a packet shorter than that must not reach it.
  if (frame->PacketDataSize() < PacketHeaderSize()) return;
  DecodeMJPEG(*frame, {frame->PacketData(), static_cast<std::size_t>(frame->PacketDataSize())},
              MJPEGImageSize());
}

void CameraRev12::DecodeMJPEG(Frame& frame, Bytes data, ImageSize size) {
  const Bytes scan = data.subspan(PacketHeaderSize());
  // A module may take the picture; the camera's own decompressor runs only when none did.
  if (!ModulePostMJPEGData(scan, frame, size.width, size.height)) {
    decompressor_.PostMJPEGData(this, scan, &frame, size.width, size.height);
  }
}

// ---- The Merlins ----

void CameraRev15::Internal_PopulateKnownConfigInfo() {
  SetIdentity(IsFilterSwitchAvailable() ? "Merlin:R2 FS" : "Merlin:R2");
}

void MerlinCamera::Internal_SetLED(eStatusLEDs led, bool on) {
  if (led == kMerlinLight) WriteRegister(33, 16, on);
}

void MerlinCamera::Internal_SetAllLED(eStatusLEDs leds) {
  Internal_SetLED(kMerlinLight, leds == kMerlinLight);
}

// Only the lowest bit counts: 3 switches the output on and 2 switches it off.
void MerlinCamera::Internal_SetAUX(int value) { WriteRegister(34, 16, value & 1); }

ImageSource CameraRev14::FPGAImage() const {
  return IsOrvanta() ? kOrvantaImage : ImageSource{"camerarev14.bit", 151613};
}

void CameraRev14::Internal_PopulateKnownConfigInfo() {
  SetIdentity(IsOrvanta() ? "Orvanta Merlin" : "Merlin:Wispen");
}

void CameraRev14::Internal_ApplySyncSettings(const sSyncSettings& settings,
                                             const sSyncSettings& previous) {
  // The Wispen form ignores sync settings and leaves register 23 alone.
  if (IsOrvanta()) CameraRev12::Internal_ApplySyncSettings(settings, previous);
}

}  // namespace Vistrel
