/*
 * Drives the Nodwise5: it writes settings to registers and turns four kinds of packet into frames.
 * A packet is checked for its size, header and length, then DecodePacket picks the decoder by the
 * type byte; runs become segments, partials and at last objects. Interleaved grayscale instead
 * gathers pixels over many packets in interleaved_, under a mutex, until a packet of another type
 * discards them.
 */
#include "camera-library/devices/models/nodwise5.h"

#include <algorithm>

#include "camera-library/core/toolkit/utilities.h"
#include "camera-library/devices/models/model_values.h"

namespace Vistrel {
namespace {

// Four each. IsPacketValid refuses shorter packets; without that, the subtraction in
// BeginNodwiseFrame would wrap around.
constexpr std::size_t kNodwiseEnvelope = 8;  // bytes of header and trailer

// Gives the cleared frame the packet's type and ID; returns the payload.
Bytes BeginNodwiseFrame(Frame& frame, eVideoMode type, Bytes packet) {
  frame.Clear();
  frame.SetFrameType(type);
  frame.SetFrameID(packet[0]);
  return packet.subspan(4, packet.size() - kNodwiseEnvelope);
}

}  // namespace

CameraRev9::CameraRev9(int class_revision) : UsbCamera(class_revision) {
  blocking_controller_ = std::make_unique<cBlockControlMask>(
      std::make_unique<cVistrelBridge>(*this), traits_.imager.width, traits_.imager.height, 3);
}

// ---- Initialisation ----

void CameraRev9::Internal_ReadConfigData() {
  Internal_ResetFIFO();
  WriteMessage({0x17});
}

void CameraRev9::Internal_PopulateKnownConfigInfo() {
  frame_rate_ = 120;
  exposure_ = 399;
  frame_decimation_ = grayscale_decimation_ = 0;
  SetIdentity("Nodwise5");
  Internal_SetIntensity(10);
  Internal_SetExposure(exposure_);
}

void CameraRev9::Internal_ParseCameraStatus(Bytes reply) {
  ContinueInitialization(ReportsBuiltInImage(reply));
}

void CameraRev9::Internal_InitializeCamera() {
  constexpr eStatusLEDs kStatusLights{0x33};
  SetState(eCameraState::kInitializingSettings);
  exposure_ = 399;
  Internal_SetThreshold(150);
  Internal_SetExposure(exposure_);
  Internal_SetIntensity(10);
  Internal_SetLED(kStatusLights, false);
  Internal_SetStatusIntensity(255);
  // Stored first, since Internal_SetVideoType ignores its argument and writes VideoType().
  video_type_ = eVideoMode::kBitPacked;
  Internal_SetVideoType(eVideoMode::kBitPacked);
  FlushFrameQueue();
}

// ---- Settings ----

void CameraRev9::Internal_TurnVideoOff() {
  const auto insist = [this] {
    // Named with its class, because a plain call would recurse without end.
    for (int i = 0; i < 5; ++i) UsbCamera::Internal_TurnVideoOff();
  };
  insist();
  Core::SleepMilliseconds(10);
  WriteMessage({0x12, 0x01});
  WriteMessage({0x13, 0x01});
  insist();
  Core::SleepMilliseconds(50);
}

void CameraRev9::Internal_SetExposure(int value) {
  const int rows = std::clamp(value, 0, PhysicalPixelHeight() - 1);
  WriteI2CData(0x42, 0x08, rows >> 8);
  WriteI2CData(0x42, 0x10, rows);
}

void CameraRev9::Internal_SetIntensity(int value) {
  intensity_ = value;
  // Bit 0 is set for every value above 0, and odd values count as the even one below: 10 and 11
  // both give 10 << 7 | 1 = 1281, 1 gives 1.
  FPGARegWrite(9, 16, value < 1 ? 0 : (value & ~1) << 7 | 1, "Intensity");
}

void CameraRev9::Internal_SetVideoType(eVideoMode /*mode*/) {
  FPGARegWrite(3, 16, static_cast<int>(VideoType()), "Video Type");
  UpdateImageWindow();
}

void CameraRev9::Internal_SetLED(eStatusLEDs led, bool on) {
  const int bits = static_cast<int>(led);
  Internal_SetAllLED(eStatusLEDs{on ? lights_ | bits : lights_ & ~bits});
}

void CameraRev9::Internal_SetAllLED(eStatusLEDs leds) {
  lights_ = static_cast<int>(leds) & 0xFF;
  WriteStatusLights();
}

void CameraRev9::Internal_SetStatusIntensity(int value) {
  // A higher value gives a smaller number: 255 gives 0, 64 gives 2 and 0 gives 3.
  light_dimming_ = 3 - std::clamp(value, 0, 255) / 64;
  WriteStatusLights();
}

void CameraRev9::WriteStatusLights() {
  // Lights and dimming share the register, so a change of either has to send both.
  FPGARegWrite(4, 16, light_dimming_ << 8 | lights_, "Status Lights");
}

// ---- Packets ----

bool CameraRev9::IsPacketValid(Bytes data) {
  return data.size() >= kNodwiseEnvelope && ValidateIncomingFrameData(data);
}

bool CameraRev9::ValidateIncomingFrameData(Bytes data) {
  // A header of 5, 0, 0 needs the check 0x05 ^ 0xAA = 0xAF; a payload of 12 bytes makes a packet
  // of 20.
  return data[3] == (data[0] ^ data[1] ^ data[2] ^ 0xAA) &&
         LengthTrailer(data) + kNodwiseEnvelope == data.size();
}

bool CameraRev9::DecodePacket(Frame& frame, Bytes data) {
  const eVideoMode type{data[2]};
  switch (type) {
    case eVideoMode::kInterleavedGrayscale:
      ProcessInterleavedGrayscale(frame, data);
      // Returning here keeps the collected pixels; the other cases go on to discard them.
      return true;
    case eVideoMode::kSegment:
      ProcessSegmentPacket(frame, data);
      break;
    case eVideoMode::kPrecision:
      ProcessPrecisionPacket(frame, data);
      break;
    case eVideoMode::kBitPacked:
      ProcessBitPackedPacket(frame, data);
      break;
    default:
      BeginNodwiseFrame(frame, eVideoMode::kNone, data);
      frame.SetInvalid(true);
  }
  std::lock_guard guard(interleave_mutex_);
  // Assigning a new vector gives the memory back, which clear() wouldn't, and the next interleaved
  // packet starts from zeros.
  interleaved_ = std::vector<std::uint8_t>();
  return true;
}

Frame* CameraRev9::IncomingCompressedFrame(const CompressedFrame& compressed, bool use_pool) {
  ModuleIncomingData(compressed.PacketData());
  return UsbCamera::IncomingCompressedFrame(compressed, use_pool);
}

void CameraRev9::DecodeStoredPacket(Frame& frame, Bytes data) {
  if (IsPacketValid(data)) {
    DecodePacket(frame, data);
  } else {
    RefusePacket(frame, data);
  }
}

bool CameraRev9::ProcessSegmentPacket(Frame& frame, Bytes data) {
  const Bytes payload = BeginNodwiseFrame(frame, eVideoMode::kSegment, data);
  ReadRuns(frame, payload, 4, [](Bytes record, Segment& run) {
    const auto bit = [flags = record[3]](int index) { return flags >> index & 1; };
    // Half pixels.
    const int start = record[1] | bit(7) << 8 | bit(4) << 9 | bit(1) << 10;
    const int stop = record[2] | bit(6) << 8 | bit(3) << 9 | bit(0) << 10;
    run.SetSegment(start / 2, record[0] + 256 * (bit(2) + bit(5)), stop / 2);
    return stop >= start;
  });
  ConvertSegmentsToPartials(frame);
  ConvertPartialsToObjects(frame);
  return true;
}

// A record is one big-endian number of 64 bits.
void CameraRev9::ProcessBitPackedPacket(Frame& frame, Bytes data) {
  constexpr std::size_t kRecordSize = 8;
  const Bytes payload = BeginNodwiseFrame(frame, eVideoMode::kBitPacked, data);
  const Window window = ImageWindow();
  const int width = window.Width(), height = window.Height();
  ReadRuns(frame, payload, kRecordSize, [=](Bytes record, Segment& run) {
    std::uint64_t bits = 0;
    for (const std::uint8_t byte : record.first(kRecordSize)) bits = bits << 8 | byte;
    const auto take = [&bits](int count) {
      const auto field = static_cast<int>(bits >> (64 - count));
      bits <<= count;
      return field;
    };
    // The fields are taken from the top, so the order of the calls is the layout: 10 + 9 + 10 + 20
    // + 15 = 64 bits.
    const int x = take(10), y = take(9), length = take(10);
    run.SetSegment(x, y, x + length - 1);
    run.accumulatedX = take(20);
    run.accumulatedInt = take(15);
    return length > 0 && y < height && x + length <= width;
  });
  ConvertSegmentsToPartials(frame);
  ConvertWeightedPartialsToObjects(frame);
}

// The first byte tells the first row and column; every 64th pixel of every third row follows.
void CameraRev9::ProcessInterleavedGrayscale(Frame& frame, Bytes data) {
  constexpr std::size_t kRowStep = 3, kColumnStep = 64;
  const Bytes payload = BeginNodwiseFrame(frame, eVideoMode::kInterleavedGrayscale, data);
  const std::size_t width = PhysicalPixelWidth(), height = PhysicalPixelHeight();
  const std::size_t across = width / kColumnStep;
  std::lock_guard guard(interleave_mutex_);
  interleaved_.resize(width * height);
  // At 640 x 480 a packet brings at most 10 * 160 pixels, and 3 * 64 = 192 different first bytes
  // fill the image. Testing i + 1 also keeps payload[0] from being read when there is none.
  for (std::size_t i = 0; i + 1 < payload.size() && i < across * (height / kRowStep); ++i) {
    // A first byte of 0x45 means row 1, column 5; with i = 12 the pixel lies at y = 1 + 3 = 4 and
    // x = 5 + 2 * 64 = 133.
    const std::size_t y = (payload[0] >> 6) + i / across * kRowStep;
    const std::size_t x = (payload[0] & 0x3F) + i % across * kColumnStep;
    // Two bits allow a first row of 3, whose last step reaches 3 + 159 * 3 = 480, one row past the
    // image.
    if (y < height) interleaved_[y * width + x] = payload[i + 1];
  }
  frame.PrepareFrameBuffer(interleaved_.size(), false);
  frame.FillFrameBuffer(interleaved_);
}

// The payload begins with four bytes, of which the first is the threshold.
void CameraRev9::ProcessPrecisionPacket(Frame& frame, Bytes data) {
  const Window window = ImageWindow();
  // The old pixels are erased while the frame still holds what its last packet left, before
  // BeginNodwiseFrame clears it.
  ErasePrecisionImage(frame, window);
  const Bytes payload = BeginNodwiseFrame(frame, eVideoMode::kPrecision, data);
  const int threshold = ReadLittle<std::uint8_t>(payload, 0);
  const Bytes records = payload.subspan(std::min<std::size_t>(4, payload.size()));
  if (ReadPrecisionRecords(frame, window, records, threshold,
                           {.packed_position = true, .unused_columns = 3}) !=
      PrecisionOverflow::kNone) {
    // An overflow is only reported; the runs read so far still become objects.
    ReportSegmentOverflow();
  }
  ConvertSegmentsToPartials(frame);
  ConvertPartialsToObjects(frame);
  RefineCentroids(frame, window, threshold, {.most_seen = 25, .area = 400});
}

}  // namespace Vistrel
