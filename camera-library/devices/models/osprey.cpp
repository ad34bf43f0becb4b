/*
 * Adapts CameraRev12 to the Osprey, replacing what differs in upload, registers, sync timing,
 * window and packet payloads. The setters for exposure and frame rate write the stored values, so
 * the fields have to be set before the call. Rate and decimation also determine a timing register,
 * which is why changing them can apply the sync settings again. The window ties packets to
 * settings: run positions are relative to it, and interleaved rows gather over eight phases in a
 * locked buffer that a window change clears.
 */
#include "camera-library/devices/models/osprey.h"

#include <algorithm>
#include <utility>

#include "camera-library/core/toolkit/utilities.h"
#include "camera-library/devices/camera_command.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/models/model_values.h"

namespace Vistrel {
namespace {

constexpr int kOspreyMJPEG = 7;  // its number for the video type, and a second packet type

// What register 56 wants at a frame rate, between the values that are known for every fifth one
// from 30 to 120. A slower camera gets the one for 30.
int OspreyTiming(float rate) {
  constexpr int kTimings[] = {3080, 2580, 2205, 1911, 1676, 1484, 1327, 1187, 1076, 974,
                              885,  804,  738,  676,  622,  569,  525,  483,  442,  442};
  constexpr float kSlowest = 30, kFastest = 120;
  // A rate of 62.5 gives place 6.5 and 1327 - 45 - 70 = 1212. At 120 the index is 18, and the
  // repeated last value keeps kTimings[i + 1] inside the table.
  const float place = rate > kSlowest ? (std::min(rate, kFastest) - kSlowest) / 5 : 0;
  const int i = static_cast<int>(place);
  return RegisterValue(kTimings[i] - 45 + (place - i) * (kTimings[i + 1] - kTimings[i]));
}

// Leaves nothing of an older picture in the frame.
void RefuseImage(Frame& frame) {
  frame.SetInvalid(true);
  frame.PrepareFrameBuffer(0, false);
}

}  // namespace

CameraRev21::CameraRev21(int class_revision) : CameraRev12(class_revision) {
  blocking_controller_ = std::make_unique<cBlockControlUSBBurst>(
      std::make_unique<cVistrelBridge>(*this), traits_.imager.width, traits_.imager.height, 1);
  frame_rate_ = 120;
  revision_ = 21;
  SetModuleSendCommData(true);
}

// ---- Frame rates ----

int CameraRev21::MaximumExposureValue() const {
  constexpr int kReadoutTime = 833;  // microseconds
  const int rate = FrameRate();
  // At 120 frames a second 8333 - 833 leaves 7500 microseconds; a rate of 0 must not divide.
  return rate > 0 ? 1000000 / rate - kReadoutTime : MinimumExposureValue();
}

int CameraRev21::ActualFrameRate() const {
  // Integer division: 120 with a decimation of 7 gives 15. A decimation other than 1, 3, 7 or 15
  // leaves the rate as it is.
  return FrameRate() / DecimationFactor(FrameDecimation());
}

int CameraRev21::FrameIDStep() const { return DecimationFactor(FrameDecimation()); }

bool CameraRev21::IsStalled() const {
  constexpr double kStalled = 0.05;  // seconds without a packet
  // In other sync modes a pause may come from outside, so it doesn't count as a stall. IsActive is
  // asked first, so that X() is reached only with an active manager.
  const bool paces_itself =
      !CameraManager::IsActive() || CameraManager::X().SyncMode() == eSyncMode::kDefault;
  return paces_itself && StallTimerElapsed() > kStalled;
}

// ---- Initialisation ----

std::uint16_t CameraRev21::Checksum(Bytes data) const {
  std::uint8_t sum = 0, sum_of_sums = 0;
  for (const std::uint8_t byte : data) {
    // Both sums wrap at 256. The bytes 1, 2, 3 give sums of 1, 3, 6 and 1, 4, 10, so 0x0A06; the
    // second sum makes the order of the bytes count.
    sum += byte;
    sum_of_sums += sum;
  }
  return static_cast<std::uint16_t>(sum_of_sums << 8 | sum);
}

void CameraRev21::Internal_ReadConfigData() {
  WriteMessage({0x13});
  WriteMessage({0x17, 0x01});
}

void CameraRev21::Internal_PopulateKnownConfigInfo() {
  SetIdentity(IsFilterSwitchAvailable() ? "Osprey FS" : "Osprey");
}

// Every start uploads the image, whatever the device says that it has.
void CameraRev21::Internal_ParseCameraStatus(Bytes reply) {
  ReportsImage(reply, LoadFPGAImage().bytes);
  ContinueInitialization(false);
}

void CameraRev21::BeginFPGAUpload() {
  WriteMessage({0x1B, 0x0F, 0xA0});
  Core::SleepMilliseconds(10);
}

void CameraRev21::Internal_PostFPGAInitialize() {
  Internal_SetImagerRegister(8, 153);
  Internal_SetImagerRegister(9, 9);
  Internal_SetImagerRegister(10, 2457);
  Core::SleepMilliseconds(5);
  CameraRev12::Internal_PostFPGAInitialize();
}

void CameraRev21::Internal_ValidateImagerConfig(Bytes reply) {
  constexpr std::size_t kStatusWithVersions = 12;  // bytes
  if (reply.size() == kStatusWithVersions) {
    // The 16 bits split into 3, 4, 5 and 4 from the top: 0x2A53 becomes version 1.5.5.3.
    const auto field = [bits = reply[8] << 8 | reply[9]](int shift, int count) {
      return static_cast<std::uint8_t>(bits >> shift & ((1 << count) - 1));
    };
    firmware_version_ = {reply[6], reply[7], 0, 0};
    fpga_version_ = {field(13, 3), field(9, 4), field(4, 5), field(0, 4)};
  }
  CameraRev12::Internal_ValidateImagerConfig(reply);
}

void CameraRev21::Internal_InitializeCamera() {
  CameraRev12::Internal_InitializeCamera();
  if (!HasLight()) {
    intensity_ = 0;
    Internal_SetIntensity(0);
  }
  // The field comes before the call here and below, as Internal_SetExposure and
  // Internal_SetFrameRate ignore their arguments and read what is stored.
  exposure_ = 500;
  Internal_SetExposure(500);
  frame_rate_ = 120;
  Internal_SetFrameRate(120);
  if (CameraManager* manager = Manager()) {
    manager->NotifySyncFrameRate(this, 120, CameraManager::kValueChanged);
  }
  video_type_ = eVideoMode::kSegment;
  Internal_SetVideoType(eVideoMode::kSegment);
  Internal_SetImagerGain();
}

// ---- Settings ----

void CameraRev21::FPGARegWrite(int reg, int width_byte, int value, const char* /*name*/) {
  constexpr int kLightRegister = 4;
  // Dropping these writes here spares the callers, the base class among them, from asking what the
  // camera has.
  if (reg == cCommand_CameraID::kCameraIDRegister || (reg == kLightRegister && !HasLight())) return;
  UsbCamera::FPGARegWrite(reg, width_byte, value, "----");
}

void CameraRev21::Internal_SetImagerRegister(int reg, int value) {
  WriteMessage({0x21, reg >> 8, reg, value >> 8, value, 0x1E});
}

void CameraRev21::Internal_SetExposure(int /*value*/) { WriteRegister(17, 15, exposure_); }

void CameraRev21::Internal_SetFrameRate(int /*frames_per_second*/) {
  const int rate = FrameRate();
  // The period in microseconds, 8333 for 120. Rates below 2 send 0.
  WriteRegister(18, 15, rate < 2 ? 0 : 1000000 / rate);
  // Register 56 depends on FrameRate() only without a Junctra; with one, the internal sync
  // frequency takes its place.
  if (JunctraConnectivity() == eJunctraConnectivity::kNone) ApplyManagerSyncSettings();
}

void CameraRev21::Internal_SetFrameDecimation(int value) {
  frame_decimation_ = std::clamp(value, 0, 255);
  WriteRegister(12, 15, frame_decimation_);
  // Needed with or without a Junctra, since the decimation divides whichever rate is in use.
  ApplyManagerSyncSettings();
}

void CameraRev21::Internal_ApplySyncSettings(const sSyncSettings& settings,
                                             const sSyncSettings& /*previous*/) {
  const float rate = JunctraConnectivity() != eJunctraConnectivity::kNone
                         ? settings.internalSyncFrequency
                         : static_cast<float>(FrameRate());
  WriteRegister(56, 16, OspreyTiming(rate / DecimationFactor(FrameDecimation())));
  const bool steady = settings.mode == eSyncMode::kDefault ||
                      (settings.mode == eSyncMode::kCustom && settings.inputSource == 0);
  WriteRegister(63, 16, !steady);
}

void CameraRev21::SetIntensity(int value) {
  if (HasLight()) CameraRev12::SetIntensity(value);
}

void CameraRev21::Internal_SetIntensity(int value) {
  Internal_TurnOnIllumination();
  CameraRev12::Internal_SetIntensity(value);
}

void CameraRev21::Internal_SetImagerGain() {
  // A higher gain gives a lower number: 0 gives 0x1E3, 2 and above give 0x1E1.
  Internal_SetImagerRegister(204, (3 - std::clamp(static_cast<int>(ImagerGain()), 0, 2)) | 0x1E0);
}

void CameraRev21::Internal_SetMJPEGQuality(int quality) {
  mjpeg_quality_ = quality;
  // Four steps: 1 to 25 give 0, 26 to 50 give 1, and 76 to 100 give 3. The field mjpeg_quality_
  // keeps the number unclamped.
  mjpeg_quality_index_ = (std::clamp(quality, 1, 100) - 1) / 25;
  WriteRegister(5, 16, mjpeg_quality_index_);
}

void CameraRev21::Internal_SetIRFilter(bool on) {
  if (IsFilterSwitchEnabled()) FPGAMaskedRegWrite(46, 1, on);
}

void CameraRev21::Internal_SetVideoType(eVideoMode mode) {
  const int type = mode == eVideoMode::kMJPEG ? kOspreyMJPEG : static_cast<int>(mode);
  if (type < 0 || type > kOspreyMJPEG || mode == eVideoMode::kBitPacked) return;
  WriteRegister(3, 16, type);
  UpdateImageWindow();
}

// ---- The window ----

void CameraRev21::CalcWindow(int& left, int& top, int& right, int& bottom) const {
  const auto align = [](int& first, int& last, int size) {
    if (last < first) std::swap(first, last);
    // Widens to whole blocks of eight: 20 and 13 are swapped and become 8 to 23.
    // Internal_SetWindow relies on this when it sends left / 8.
    first = std::clamp(first, 0, size - 1) & ~7;
    last = std::clamp(last, 0, size - 1) | 7;
  };
  align(left, right, PhysicalPixelWidth());
  align(top, bottom, PhysicalPixelHeight());
}

void CameraRev21::SetWindow(int left, int top, int right, int bottom) {
  ClearInterleavedData();
  CameraRev12::SetWindow(left, top, right, bottom);
}

void CameraRev21::Internal_SetWindow(int left, int top, int right, int bottom) {
  CalcWindow(left, top, right, bottom);
  requested_window_.SetExtents(left, top, right, bottom);
  UpdateImageWindow();
  // The masked right edge is a multiple of 8, so times 32 puts right / 8 into the upper byte: 8 to
  // 23 gives 16 * 32 | 1 = 0x201.
  Internal_SetImagerRegister(256, (right & ~7) * 32 | left / 8);
  Internal_SetImagerRegister(257, top);
  Internal_SetImagerRegister(258, bottom);
  WriteRegister(14, 16, right | (left / 8 & 1) << 15);
  WriteRegister(15, 16, bottom);
  // Once more, as packets of the old window may have come in since SetWindow cleared the buffer.
  ClearInterleavedData();
}

// ---- Blocking mask ----

void CameraRev21::Internal_ClearBlockingMask() {
  WriteRegister(kMaskRegister, 16, 259);
  Core::SleepMilliseconds(7);  // the device clears its memory
}

void CameraRev21::Internal_SendBlockingUpdateChunk(int index, const std::vector<std::uint8_t>& data,
                                                   bool /*last*/) {
  // Stands before the test for empty data, so that an empty first chunk still clears the device's
  // mask.
  if (index == 0) Internal_ClearBlockingMask();
  if (data.empty()) return;
  std::vector<std::uint8_t> message(3 + data.size());
  message[0] = 0x29;
  message[1] = 0x1A;
  // Counts pairs of bytes, so this one byte suffices for up to 511 bytes of data.
  message[2] = static_cast<std::uint8_t>(data.size() / 2);
  std::ranges::copy(data, message.begin() + 3);
  WriteToInput(message);
}

// ---- Packets ----

void CameraRev21::PacketJunction(Bytes data) {
  constexpr double kLongPause = 2;  // seconds, after which unread frames are of no use
  if (IsCameraRunning()) {
    // Has to be read before StallTimerReset, which starts the time anew. Frames taken out by
    // GetFrame must be released.
    if (StallTimerElapsed() > kLongPause) {
      while (Frame* stale = GetFrame()) stale->Release();
    }
    StallTimerReset();
  }
  CameraRev12::PacketJunction(data);
}

void CameraRev21::ReadSwitches(Bytes data) {
  const bool down = data[2] & 1;
  // The exchange stores the new state and returns the old one, so a press is told once: 0, 1, 1,
  // 0, 1 makes two calls.
  if (!std::exchange(button_down_, down) && down) ListenerButtonPressed();
}

bool CameraRev21::DecodePacket(Frame& frame, Bytes data) {
  if ((data[1] & 0x3F) != kOspreyMJPEG) return CameraRev12::DecodePacket(frame, data);
  ProcessMJPEGPacket(frame, data);
  return true;
}

bool CameraRev21::ProcessSegmentPayload(Frame& frame, Bytes data) {
  // The window is copied once, so that a change on another thread can't shift runs in the middle
  // of a packet.
  ReadRuns(frame, data, RunRecord::kSize, [window = Extents()](Bytes record, Segment& run) {
    const auto [y, start, stop] = ReadRunRecord(record);
    run.SetSegment(start + window.left, y + window.top, stop + window.left);
    return stop >= start;
  });
  ConvertSegmentsToPartials(frame);
  ConvertPartialsToObjects(frame);
  return true;
}

void CameraRev21::ProcessGrayscalePayload(Frame& frame, Bytes data) {
  if (std::ssize(data) != traits_.imager.width * traits_.imager.height) {
    RefuseImage(frame);
    return;
  }
  frame.PrepareFrameBuffer(data.size(), false);
  frame.FillFrameBuffer(data);
}

// The trailer may stand in the last record's reserved bytes.
void CameraRev21::ProcessObjectPacket(Frame& frame, Bytes data) {
  BeginPacketFrame(frame, eVideoMode::kObject, data);
  ProcessObjectPayload(frame, data.subspan(PacketHeaderSize()));
}

void CameraRev21::ProcessObjectPayload(Frame& frame, Bytes data) {
  ReadObjectRecords(frame, data);
  for (int i = 0; i < frame.ObjectCount(); ++i) {
    cObject& object = *frame.Object(i);
    object.SetRoundness(std::min(object.Roundness(), 1.0f));
  }
}

void CameraRev21::ProcessObjectOnlyCompressedFrame(Frame& frame,
                                                   const CompressedFrame& compressed) {
  SetCameraID(compressed.CameraID());
  CameraRev12::ProcessObjectOnlyCompressedFrame(frame, compressed);
}

void CameraRev21::ProcessPrecisionPacket(Frame& frame, Bytes data) {
  DecodePrecisionPacket(frame, data, {.unused_columns = 3, .limits_records = true});
}

// After four bytes, of which the first is the phase, the payload holds every eighth row.
void CameraRev21::ProcessInterleavedGrayscale(Frame& frame, Bytes data) {
  constexpr std::size_t kPhases = 8, kPrefix = 4;
  BeginPacketFrame(frame, eVideoMode::kInterleavedGrayscale, data);
  const Window window = ImageWindow();
  const std::size_t width = window.Width(), height = window.Height();
  const Bytes payload = PayloadOf(data);
  // For 16 x 16 that is 4 + 16 * 2 = 36 bytes. The test also guarantees that payload[0] exists.
  if (payload.size() != kPrefix + width * (height / kPhases)) {
    RefuseImage(frame);
    return;
  }
  std::lock_guard guard(interleave_mutex_);
  interleaved_.resize(width * height);
  Bytes rows = payload.subspan(kPrefix);
  // Phase 1 fills rows 1 and 9 of 16. The test of y keeps a large phase inside the image, that of
  // rows ends the loop with the data.
  for (std::size_t y = payload[0]; y < height && !rows.empty(); y += kPhases) {
    std::ranges::copy(rows.first(width), interleaved_.begin() + y * width);
    rows = rows.subspan(width);
  }
  frame.PrepareFrameBuffer(interleaved_.size(), false);
  frame.FillFrameBuffer(interleaved_);
}

void CameraRev21::ClearInterleavedData() {
  std::lock_guard guard(interleave_mutex_);
  std::ranges::fill(interleaved_, 0);
}

CameraRev12::ImageSize CameraRev21::MJPEGImageSize() const {
  const Window window = ImageWindow();
  return {window.Width(), window.Height()};
}

// ---- The Wispen variant ----

void CameraRev27::Internal_ParseCameraStatus(Bytes reply) {
  // Here the reply counts, and an image that the device already has can stay.
  ContinueInitialization(ReportsImage(reply, LoadFPGAImage().bytes));
}

}  // namespace Vistrel
