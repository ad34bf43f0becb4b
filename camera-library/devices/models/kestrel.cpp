/*
 * Sets up a Kestrel, turns its settings into register messages and decodes its packets. Setup goes
 * from configuration and status to the FPGA image, its validation, the imager check and finally
 * Internal_InitializeCamera, which writes a full set of starting values. Public setters hand a
 * command to SendCommand, while the Internal_ methods write to the device. Packets are checked
 * first; then their runs are joined into partials and those into objects. Later models reuse these
 * steps and replace single parts, such as the way a word reaches the imager.
 */
#include "camera-library/devices/models/kestrel.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include "camera-library/core/toolkit/text_compare.h"
#include "camera-library/core/toolkit/text_format.h"
#include "camera-library/devices/camera_command.h"
#include "camera-library/devices/models/model_values.h"

namespace Vistrel {
namespace {

constexpr int kKestrelWispen = 2;  // sub-model

// An input from 0 to 1 becomes value x scale + offset, so acbrightness runs from 1 to 64.
struct ImagerParameter {
  std::string_view name;
  int reg;
  float scale;
  float offset;
};
constexpr ImagerParameter kImagerParameters[] = {
    {"acbrightness", 165, 63, 1}, {"aecrate", 166, 15, 0},    {"agcrate", 169, 15, 0},
    {"aecfunc", 168, 0.34f, 0},   {"agcfunc", 171, 0.34f, 0}, {"aecshutter", 189, 2047, 0},
    {"acpixels", 176, 65535, 0},
};

}  // namespace

CameraRev7::CameraRev7(int class_revision) : UsbCamera(class_revision) {
  // The threshold and exposure are only stored here. Internal_InitializeCamera sends them, so a
  // derived class can change them before it calls that method.
  blocking_controller_ = std::make_unique<cBlockControlMask>(
      std::make_unique<cVistrelBridge>(*this), traits_.imager.width, traits_.imager.height, 3);
  threshold_ = 150;
  exposure_ = 55;
  intensity_ = 15;
}

// ---- Identity ----

int CameraRev7::CameraID() const {
  if (camera_id_valid_) return camera_id_;
  // Asking the device fills the cached number, which a const getter can't do without the cast.
  CameraRev7& self = const_cast<CameraRev7&>(*this);
  const int id = self.AskRegister(std::make_shared<cCommand_CameraID>());
  // A failed question isn't cached, so the next call asks again.
  if (id < 0) return 0;
  // The number is stored before the flag, so that a reader who sees the flag set also finds the
  // number.
  self.camera_id_ = id;
  self.camera_id_valid_ = true;
  return id;
}

void CameraRev7::SetCameraID(int id) {
  // The exchanges return the old values in the same step, so a change is reported once. A number
  // equal to the stored one only sets the flag and gives no message.
  const int previous = camera_id_.exchange(id);
  const bool was_valid = camera_id_valid_.exchange(true);
  if (id == previous) return;
  IncomingDebugMsg(
      was_valid
          ? Core::Format("Camera #%d >> Camera ID Changed %d --> %d", Serial(), previous, id)
          : Core::Format("Camera #%d >> Camera ID Initialized to: %d (from camera)", Serial(), id));
}

// ---- Frame rates ----

int CameraRev7::RateFactor() const {
  // At a full rate of 100 the factors 1, 2 and 4 stand for 100, 50 and 25 frames a second; a rate
  // of 40 falls into the group of 50.
  const int rate = FrameRate();
  return rate > 50 ? 1 : rate > 25 ? 2 : 4;
}

// With a rate of 50 and a decimation factor of 2 this is 4: ActualFrameRate gives 100 / 4 = 25,
// and frame IDs go up in steps of 4.
int CameraRev7::Divider() const { return RateFactor() * DecimationFactor(FrameDecimation()); }

// ---- Initialisation ----

void CameraRev7::Internal_ReadConfigData() {
  Internal_TurnVideoOff();
  Internal_Stop(true);
  WriteMessage({0x13});
  WriteMessage({0x17, 0x01});
}

void CameraRev7::Internal_PopulateKnownConfigInfo() {
  SetIdentity(SubModel() == kKestrelWispen ? "Kestrel:Wispen" : "Kestrel");
}

void CameraRev7::Internal_ParseCameraStatus(Bytes reply) {
  constexpr int kLastOfFirstSeries = 56203;  // serial number
  if (Serial() <= kLastOfFirstSeries) WriteI2CData(0x70, 0x00, 0x17);
  // A Wispen passes false even when its status reports a built-in image.
  ContinueInitialization(ReportsBuiltInImage(reply) && SubModel() != kKestrelWispen);
}

void CameraRev7::Internal_InitializeFPGA() {
  SendFPGAImage();
  SendCommand(std::make_shared<cCommand_ValidateFPGA>());
}

void CameraRev7::Internal_PostFPGAInitialize() {
  WriteMessage({0x20});
  SendCommand(std::make_shared<cCommand_ValidateImagerConfig>());
}

// The threshold and exposure keep their stored values, while the rate, decimation, window,
// precision cap, delay and video type go back to fixed ones. Derived classes call this first or in
// the middle and then write what differs.
void CameraRev7::Internal_InitializeCamera() {
  SetState(eCameraState::kInitializingSettings);
  threshold_option_a_ = threshold_option_b_ = false;
  // RateFactor reads the stored rate, so it has to agree with the one sent below.
  frame_rate_ = 100;
  Internal_ReduceFPNNoise();
  Internal_SetAGC(false);
  Internal_SetAEC(false);
  Internal_SetThreshold(threshold_);
  Internal_SetExposure(exposure_);
  Internal_TurnOffIllumination();
  Internal_SetFrameRate(100);
  Internal_SetFrameDecimation(0);
  Internal_ResetWindow();
  Internal_SetGrayscaleDecimation(0);
  precision_cap_ = 16000;
  shutter_delay_ = 0;
  Internal_SetPrecisionCap(precision_cap_);
  Internal_SetShutterDelay(0);
  Internal_ClearBlockingMask();
  video_type_ = eVideoMode::kSegment;
  Internal_SetVideoType(eVideoMode::kSegment);
  EndImagerWrites();
  // Comes last, so that frames queued while the settings were changing are dropped.
  FlushFrameQueue();
}

// ---- Settings ----

void CameraRev7::FPGAMaskedRegWrite(int reg, int mask, int value) {
  // The value and the mask each go as two bytes, high byte first: a mask of 0x0200 is sent as 2,
  // 0.
  WriteMessage({0x28, reg, 0x10, value >> 8, value, mask >> 8, mask});
}

// A word takes two messages, the high byte to the register itself and then the low byte to
// kLowByte. An exposure of 480, 0x01E0, goes as 1 and then 0xE0.
void CameraRev7::WriteImagerWord(int reg, int value) {
  constexpr int kLowByte = 0xF0;  // the imager's register for the second half of a word
  WriteMessage({0x23, kImagerAddress, reg, value >> 8, 0x01, 0x3C});
  WriteMessage({0x23, kImagerAddress, kLowByte, value, 0x01, 0x3C});
}

void CameraRev7::Internal_SetImagerRegister(int reg, int value) {
  // The class name makes this a non-virtual call, so models that override WriteImagerWord still
  // send the two-message form here.
  CameraRev7::WriteImagerWord(reg, value & 0xFF);
}

// Case is ignored in names, and an unknown name sends nothing and returns false. The value isn't
// clamped, so callers keep it from 0 to 1: "AGCRate" at 0.5 gives 7.5 for register 169.
bool CameraRev7::SetCameraParameter(std::string_view name, float value) {
  for (const ImagerParameter& parameter : kImagerParameters) {
    if (!CaselessStringEqual(name, parameter.name)) continue;
    SendCommand(std::make_shared<cCommand_SetImagerRegister>(
        parameter.reg, RegisterValue(value * parameter.scale + parameter.offset)));
    return true;
  }
  return false;
}

void CameraRev7::Internal_SetExposure(int value) {
  BeginImagerWrites();
  // This call is virtual: a later model can change the message and keep the bus handling around
  // it.
  WriteImagerWord(kImagerExposure, value);
  EndImagerWrites();
}

void CameraRev7::Internal_ReduceFPNNoise() {
  BeginImagerWrites();
  WriteImagerWord(0x2B, 1);
  EndImagerWrites();
}

void CameraRev7::Internal_Widescreen() {
  BeginImagerWrites();
  WriteImagerWord(0x04, 752);
  WriteImagerWord(0x01, 2);
  EndImagerWrites();
}

void CameraRev7::Internal_SetGainControl() {
  // Both automatic modes share one register, so both flags are written each time: gain alone gives
  // 2, exposure alone 1, both 3. The bus isn't taken here; CameraRev12 does that around its call.
  WriteImagerWord(kImagerGainControl, (agc_ ? 2 : 0) | (aec_ ? 1 : 0));
}

void CameraRev7::Internal_SetShutterDelay(int microseconds) {
  constexpr float kTick = 5.333f;  // microseconds
  shutter_delay_ = microseconds;
  // 800 microseconds come to about 150 ticks.
  WriteRegister(19, 15, RegisterValue(static_cast<float>(microseconds) / kTick));
}

void CameraRev7::Internal_SetPrecisionCap(int value) {
  precision_cap_ = value;
  // The register counts in eights and the remainder is dropped: 16000 is sent as 2000, and so is
  // 16007.
  WriteRegister(26, 15, value / 8);
}

void CameraRev7::Internal_SetVideoType(eVideoMode mode) {
  // Other modes are ignored without a message to the camera. CameraRev12 lets MJPEG through before
  // it gets here.
  if (mode == eVideoMode::kSegment || mode == eVideoMode::kGrayscale ||
      mode == eVideoMode::kObject || mode == eVideoMode::kPrecision) {
    UsbCamera::Internal_SetVideoType(mode);
  }
}

// The argument is unused; the stored intensity counts. Strobed values above 0 lie from 8 to 15 and
// continuous ones from 1 to 7, so step 15 writes 15 or 7, and step 0 writes 0 in both cases.
void CameraRev7::Internal_SetIntensity(int /*value*/) {
  constexpr int kContinuous[] = {0, 1, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7};
  constexpr int kStrobed[] = {0, 8, 8, 9, 9, 10, 10, 11, 11, 12, 12, 13, 13, 14, 14, 15};
  const int step = std::clamp(Intensity(), 0, 15);
  WriteRegister(4, 15, continuous_ir_ ? kContinuous[step] : kStrobed[step]);
}

void CameraRev7::SetContinuousIR(bool on) {
  if (continuous_ir_.exchange(on) == on) return;
  // The choice of continuous light is part of the intensity register, so that has to be written
  // again.
  SendCommand(std::make_shared<cCommand_SetIntensity>(Intensity()));
}

// ---- Packets ----

bool CameraRev7::ValidateIncomingFrameData(Bytes data) {
  // The eighth byte is the XOR of the seven before it, starting from 0xAA; seven zeros give 0xAA.
  // The packet must have at least eight bytes.
  if (data[7] != std::accumulate(data.begin(), data.begin() + 7, 0xAA, std::bit_xor())) {
    Health().Report(HealthMonitor::kPacketHeader, 1, "Packet Header CRC Fail");
    return false;
  }
  // The length at the end leaves out its own four bytes: a packet of 1028 bytes must end with
  // 1024.
  if (LengthTrailer(data) + 4 != data.size()) {
    Health().Report(HealthMonitor::kPacketFooter, 1, "Packet Length Fail");
    return false;
  }
  return true;
}

int CameraRev7::PacketFrameID(Bytes data) const {
  // The counter has its high byte first. At full rate nothing is added, at 50 frames a second 1
  // and at 25 it is 3.
  return FrameRateFrameIDDelay() + (data[4] << 16 | data[5] << 8 | data[6]);
}

bool CameraRev7::ProcessSegmentPayload(Frame& frame, Bytes data) {
  ReadRuns(frame, data, RunRecord::kSize, [](Bytes record, Segment& run) {
    const auto [y, start, stop] = ReadRunRecord(record);  // half pixels
    if (stop < start) return false;
    // Half pixels count from 1. A run from 5 to 8 covers columns 2 to 3, with accumulatedInt 4 and
    // accumulatedX 4 x 10 = 40. Their quotient, 10, is four times the mean column of 2.5.
    run.SetSegment((start - 1) >> 1, y, (stop - 1) >> 1);
    run.accumulatedInt = stop - start + 1;
    run.accumulatedX = run.accumulatedInt * (start + stop - 3);
    return true;
  });
  ConvertSegmentsToPartials(frame);
  ConvertSubPixelPartialsToObjects(frame);
  return true;
}

void CameraRev7::ProcessPrecisionPacket(Frame& frame, Bytes data) {
  // Only an overflow inside a record is reported; other results pass quietly.
  if (DecodePrecisionPacket(frame, data, {.packed_position = true, .unused_columns = 3}) ==
      PrecisionOverflow::kInsideRecord) {
    ReportSegmentOverflow();
  }
}

// The payload begins with four bytes, of which the first is the threshold.
PrecisionOverflow CameraRev7::DecodePrecisionPacket(Frame& frame, Bytes data,
                                                    const PrecisionFormat& format) {
  // Read once: the command thread may change it meanwhile, and the buffer must fit what follows.
  const Window window = ImageWindow();
  ErasePrecisionImage(frame, window);
  BeginPacketFrame(frame, eVideoMode::kPrecision, data);
  const Bytes payload = PayloadOf(data);
  const int threshold = ReadLittle<std::uint8_t>(payload, 0);
  // A payload shorter than four bytes leaves no records, where a fixed offset would run past its
  // end.
  const Bytes records = payload.subspan(std::min<std::size_t>(4, payload.size()));
  // An overflow doesn't end the work: the runs read so far still become objects, and the caller
  // decides what to report.
  const PrecisionOverflow overflow =
      ReadPrecisionRecords(frame, window, records, threshold, format);
  ConvertSegmentsToPartials(frame);
  ConvertPartialsToObjects(frame);
  // Needs the finished objects, and the same window and threshold with which the records were
  // read.
  RefineCentroids(frame, window, threshold);
  return overflow;
}

// ---- The Pointiva4 ----

ImageSource CameraRev8::FPGAImage() const {
  // Only the override file differs; the built-in image is the Kestrel's.
  ImageSource source = CameraRev7::FPGAImage();
  source.override_file = "camerarev8.bit";
  return source;
}

void CameraRev8::Internal_InitializeCamera() {
  constexpr int kSlowInterface = 1;
  CameraRev7::Internal_InitializeCamera();
  // The pointer is read once, so that the test and the call use the same one; without an input no
  // readers are started. They start only after the Kestrel's setup, as DefersDataReaders promises.
  if (cInputBase* const input = input_) {
    input->StartDataReaders(HardwareInterface() != kSlowInterface);
  }
  WriteRegister(34, 16, 1);
}

}  // namespace Vistrel
