// How the Ethernet camera's fragments become frames.
#include <algorithm>
#include <cmath>
#include <span>

#include "camera-library/devices/blob_decoding.h"
#include "camera-library/devices/ethernet/ethernet_camera.h"
#include "camera-library/devices/ethernet/wire.h"

namespace Vistrel {
namespace {

constexpr int kNoIndex = -1;  // never the one that is due
constexpr std::size_t kGrayscaleCapacity = 4194432;
// One fragment of a grey image holds one row, so a row of this length stands in for one lost
// fragment.
constexpr std::size_t kGrayscaleRow = CameraRev11::kImagePixels;
// Precision and MJPEG messages have one byte of their own before their payload.
constexpr std::size_t kExtraByteOffset = wire::kFragmentHeaderSize;

std::uint16_t MessageType(Bytes message) { return ReadLittle<std::uint16_t>(message, 0); }

// An offset past the end is clamped, so a cut message gives an empty payload. Calling subspan with
// it directly would be undefined behaviour.
Bytes After(Bytes message, std::size_t offset) {
  return message.subspan(std::min(offset, message.size()));
}

}  // namespace

// ---- Fragments to messages ----

void CameraRev11::HandleFragment(Bytes datagram) {
  // An ordinary fragment means that the grey stream is over or interrupted, so a half-built grey
  // image is dropped along with its large buffer.
  grayscale_aggregator_.reset();
  if (datagram.size() < wire::kFragmentHeaderSize) return;
  const auto word = ReadLittle<std::uint16_t>(datagram, wire::kFragmentWordOffset);
  const int index = word & wire::kFragmentIndex;
  const auto frame_id = ReadLittle<std::int32_t>(datagram, wire::kFrameIDOffset);
  // Fragment 0 decides which frame is being assembled, and the later ones are compared with its
  // ID.
  if (index == 0) message_frame_id_ = frame_id;
  // When some were lost or overtaken, the fragment that is due may come from a later frame.
  const bool belongs = frame_id == message_frame_id_;
  // The first fragment keeps its header, so the joined message still has its type and frame ID at
  // the usual offsets for PacketJunction and the decoders. Later fragments add their payload
  // alone.
  const Bytes bytes = index == 0 ? datagram : After(datagram, wire::kFragmentHeaderSize);
  // A fragment of another frame is still passed on, but under an index that can't match, so its
  // bytes never join this message.
  if (!bytes.empty()) data_aggregator_.AddFragment(belongs ? index : kNoIndex, bytes);
  // The flag ends the message even if something is missing; whether it is complete is decided by
  // Finish.
  if (word & wire::kLastFragment) FinishMessage(data_aggregator_);
}

// A grey image is shown with white rows where fragments are missing.
void CameraRev11::HandleGrayscaleFragment(Bytes datagram) {
  if (datagram.size() < wire::kHeaderSize) return;
  // The buffer is made when the first grey fragment arrives, because it is large and the other
  // video types don't need it.
  if (grayscale_aggregator_ == nullptr) {
    grayscale_aggregator_ = std::make_unique<cPacketAggregator>(kGrayscaleCapacity);
  }
  cPacketAggregator& aggregator = *grayscale_aggregator_;
  const auto word = ReadLittle<std::uint16_t>(datagram, wire::kGrayscaleFragmentWordOffset);
  const int index = word & wire::kFragmentIndex;
  if (index > 0) {
    static const std::vector<std::uint8_t> white_row(kGrayscaleRow, 0xFF);
    // When rows 0, 1 and 3 arrive, the next index is 2 as row 3 comes in, so one white row goes in
    // before it. Testing Failed as well ends the loop if the aggregator stops accepting rows, as
    // the next index might then never reach the target.
    while (!aggregator.Failed() && aggregator.NextIndex() < index) {
      aggregator.AddFragment(aggregator.NextIndex(), white_row);
    }
  }
  // Row 0 brings its header along, which ProcessGrayscalePacket skips later.
  const Bytes bytes = index == 0 ? datagram : After(datagram, wire::kGrayscaleFragmentHeaderSize);
  if (!bytes.empty()) aggregator.AddFragment(index, bytes);
  if (word & wire::kLastFragment) FinishMessage(aggregator);
}

// The message is a view, not a copy, so the aggregator is reset after PacketJunction is done with
// it. The reset also happens when Finish yields nothing, so that the remains can't spoil the next
// message.
void CameraRev11::FinishMessage(cPacketAggregator& aggregator) {
  if (const std::optional<Bytes> message = aggregator.Finish()) PacketJunction(*message);
  aggregator.Reset();
}

// ---- Messages to frames ----

bool CameraRev11::HasDecoder(Bytes message) const {
  // The type can't be read from a message shorter than the header.
  if (message.size() < wire::kHeaderSize) return false;
  switch (MessageType(message)) {
    case wire::kSegmentFrame:
    case wire::kGrayscaleFrame:
    case wire::kPrecisionFrame:
    case wire::kMJPEGFrame:
    case wire::kObjectFrame:
      return true;
    default:
      return false;
  }
}

void CameraRev11::PacketJunction(Bytes message) {
  // The rates count messages that are dropped further down too, as they came over the wire all the
  // same.
  ReportFrameData();
  data_rate_.Push(static_cast<int>(message.size()));
  if (!HasDecoder(message)) return;
  const std::uint16_t type = MessageType(message);
  // What is still under way after a change of the video type is not what the user wants to see.
  if (type == wire::kSegmentFrame && VideoType() != eVideoMode::kSegment) return;
  if (type == wire::kGrayscaleFrame && VideoType() != eVideoMode::kGrayscale) return;

  // Without a free frame the message is dropped, not queued.
  Frame* frame = TakeFreeFrame();
  if (frame == nullptr) return;
  Decode(*frame, message);
  FinishLiveFrame(*frame, message);
}

// Live and replayed messages both come through here, after HasDecoder has accepted them. A new
// type must be added to both switches, or a frame would be finished that no decoder has begun.
void CameraRev11::Decode(Frame& frame, Bytes message) {
  switch (MessageType(message)) {
    case wire::kSegmentFrame:
      ProcessSegmentPacket(frame, message);
      break;
    case wire::kGrayscaleFrame:
      ProcessGrayscalePacket(frame, message);
      break;
    case wire::kPrecisionFrame:
      ProcessPrecisionPacket(frame, message);
      break;
    case wire::kMJPEGFrame:
      ProcessMJPEGPacket(frame, message);
      break;
    case wire::kObjectFrame:
      ProcessObjectPacket(frame, message);
      break;
    default:
      break;
  }
}

// Replays a stored frame. Unlike PacketJunction it doesn't compare the message with the current
// video type. It returns null if there is no decoder or no frame to fill.
Frame* CameraRev11::IncomingCompressedFrame(const CompressedFrame& compressed, bool use_pool) {
  const Bytes message = compressed.PacketData();
  data_rate_.Push(static_cast<int>(message.size()));
  ReportFrameData();
  const bool holds_message = HoldsPacket(compressed);
  if (holds_message && !HasDecoder(message)) return nullptr;

  Frame* frame = TakeReplayFrame(use_pool);
  if (frame == nullptr) return nullptr;
  if (holds_message) {
    Decode(*frame, message);
  } else {
    // Without a packet there is nothing to decode, so the frame is built from the stored objects.
    ProcessObjectOnlyCompressedFrame(*frame, compressed);
  }
  // The frame bears the time of its recording, not that of the replay.
  frame->SetTimeStamp(compressed.TimeStamp());
  return FinishReplayFrame(*frame, use_pool, holds_message ? message : Bytes());
}

// ---- Decoders ----

void CameraRev11::BeginFrame(Frame& frame, eVideoMode type, Bytes message) {
  StartFrame(frame, type,
             FrameRateFrameIDDelay() + ReadLittle<std::int32_t>(message, wire::kFrameIDOffset));
}

// The payload is a list of 16-bit words. One with its top bit set starts a row; otherwise two
// words give the first and last column of a run. So 0x8005, 10, 13 is a run from column 10 to 13
// in row 5.
void CameraRev11::ProcessSegmentPacket(Frame& frame, Bytes message) {
  BeginFrame(frame, eVideoMode::kSegment, message);
  const Bytes payload = After(message, wire::kFragmentHeaderSize);
  constexpr std::uint16_t kNewRow = 0x8000;
  constexpr std::size_t kWord = 2;
  int row = 0, count = 0;
  for (std::size_t at = 0; at + kWord <= payload.size(); at += kWord) {
    const auto word = ReadLittle<std::uint16_t>(payload, at);
    if (word & kNewRow) {
      row = word & ~kNewRow;
      continue;
    }
    at += kWord;
    // A first column without its last one is the end of a cut message.
    if (at + kWord > payload.size()) break;
    const int last = ReadLittle<std::uint16_t>(payload, at);
    // As the run can't end before it starts, checking the last column against the width covers the
    // first one too.
    if (last >= traits_.imager.width || last < word) continue;
    frame.GetSegment(count++)->SetSegment(word, row, last);
    // Stops before the next run would need a segment beyond the frame's limit; the runs read so
    // far are still used.
    if (count == Frame::kMaxSegments) {
      ReportSegmentOverflow();
      break;
    }
  }
  frame.SetSegmentCount(count);
  ConvertSegmentsToPartials(frame);
  ConvertPartialsToObjects(frame);
}

void CameraRev11::ProcessObjectPacket(Frame& frame, Bytes message) {
  BeginFrame(frame, eVideoMode::kObject, message);
  ReadObjectRecords(frame, After(message, wire::kFragmentHeaderSize));
}

void CameraRev11::ProcessGrayscalePacket(Frame& frame, Bytes message) {
  BeginFrame(frame, eVideoMode::kGrayscale, message);
  frame.SetFrameID(0);  // Grey images aren't numbered.
  const Window window = ImageWindow();
  frame.PrepareFrameBuffer(static_cast<std::size_t>(window.Width()) * window.Height(), false);
  frame.FillFrameBuffer(After(message, wire::kGrayscaleFragmentHeaderSize));
}

void CameraRev11::ProcessMJPEGPacket(Frame& frame, Bytes message) {
  BeginFrame(frame, eVideoMode::kMJPEG, message);
  constexpr int kQualities[] = {25, 50, 75, 100};
  // The byte is an index into the table, so 2 means 75. For a missing or larger one the quality is
  // left alone.
  if (message.size() > kExtraByteOffset && message[kExtraByteOffset] < std::size(kQualities)) {
    frame.SetMJPEGQuality(kQualities[message[kExtraByteOffset]]);
  }
  frame.PrepareFrameBuffer(static_cast<std::size_t>(PhysicalPixelWidth()) * PhysicalPixelHeight(),
                           false);
  if (LateMJPEGDecompression()) {
    // The whole message is stored, header included, because LateProcessMJPEGPacket hands it to
    // DecodeMJPEG, which skips the header itself.
    frame.FillPacketData(message);
  } else {
    DecodeMJPEG(frame, message);
  }
}

void CameraRev11::LateProcessMJPEGPacket(Frame* frame) {
  DecodeMJPEG(*frame, {frame->PacketData(), static_cast<std::size_t>(frame->PacketDataSize())});
}

void CameraRev11::DecodeMJPEG(Frame& frame, Bytes message) {
  const Bytes image = After(message, kExtraByteOffset + 1);
  const int width = PhysicalPixelWidth(), height = PhysicalPixelHeight();
  // A module gets the first chance to decode the image; the camera's own decompressor is used if
  // it declines.
  if (!ModulePostMJPEGData(image, frame, width, height)) {
    decompressor_.PostMJPEGData(this, image, &frame, width, height);
  }
}

void CameraRev11::ProcessPrecisionPacket(Frame& frame, Bytes message) {
  // Read once: the command thread may change it meanwhile, and the buffer must fit what follows.
  const Window window = ImageWindow();
  // Frames are used again, so the old image is wiped first, while the frame still holds what it
  // held before BeginFrame.
  ErasePrecisionImage(frame, window);
  BeginFrame(frame, eVideoMode::kPrecision, message);
  const int threshold = ReadLittle<std::uint8_t>(message, kExtraByteOffset);
  // An overflow is reported, but the frame goes on with the records that were kept.
  if (ReadPrecisionRecords(frame, window, After(message, kExtraByteOffset + 1), threshold, {}) !=
      PrecisionOverflow::kNone) {
    ReportSegmentOverflow();
  }
  ConvertSegmentsToPartials(frame);
  ConvertPartialsToObjects(frame);
  // Comes last because it improves the objects that the two conversions have just made.
  RefineCentroids(frame, window, threshold);
}

}  // namespace Vistrel
