// How the Ethernet camera's fragments become frames.
#include <algorithm>
#include <cmath>
#include <span>

#include "camera-library/devices/ethernet/ethernet_camera.h"
#include "camera-library/devices/ethernet/wire.h"

namespace Vistrel {
namespace {

constexpr int kNoIndex = -1;  // never the one that is due
constexpr std::size_t kGrayscaleCapacity = 4194432;
constexpr std::size_t kGrayscaleRow = CameraRev11::kImagePixels;
// Precision and MJPEG messages have one byte of their own before their payload.
constexpr std::size_t kExtraByteOffset = wire::kFragmentHeaderSize;

std::uint16_t MessageType(Bytes message) { return ReadLittle<std::uint16_t>(message, 0); }

bool HasDecoder(Bytes message) {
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

Bytes After(Bytes message, std::size_t offset) {
  return message.subspan(std::min(offset, message.size()));
}

}  // namespace

// ---- Fragments to messages ----

void CameraRev11::HandleFragment(Bytes datagram) {
  grayscale_aggregator_.reset();
  if (datagram.size() < wire::kFragmentHeaderSize) return;
  const auto word = ReadLittle<std::uint16_t>(datagram, wire::kFragmentWordOffset);
  const int index = word & wire::kFragmentIndex;
  const auto frame_id = ReadLittle<std::int32_t>(datagram, wire::kFrameIDOffset);
  if (index == 0) message_frame_id_ = frame_id;
  // When some were lost or overtaken, the fragment that is due may come from a later frame.
  const bool belongs = frame_id == message_frame_id_;
  const Bytes bytes = index == 0 ? datagram : After(datagram, wire::kFragmentHeaderSize);
  if (!bytes.empty()) data_aggregator_.AddFragment(belongs ? index : kNoIndex, bytes);
  if (word & wire::kLastFragment) FinishMessage(data_aggregator_);
}

// A grey image is shown with white rows where fragments are missing.
void CameraRev11::HandleGrayscaleFragment(Bytes datagram) {
  if (datagram.size() < wire::kHeaderSize) return;
  if (grayscale_aggregator_ == nullptr) {
    grayscale_aggregator_ = std::make_unique<cPacketAggregator>(kGrayscaleCapacity);
  }
  cPacketAggregator& aggregator = *grayscale_aggregator_;
  const auto word = ReadLittle<std::uint16_t>(datagram, wire::kGrayscaleFragmentWordOffset);
  const int index = word & wire::kFragmentIndex;
  if (index > 0) {
    static const std::vector<std::uint8_t> white_row(kGrayscaleRow, 0xFF);
    while (!aggregator.Failed() && aggregator.NextIndex() < index) {
      aggregator.AddFragment(aggregator.NextIndex(), white_row);
    }
  }
  const Bytes bytes = index == 0 ? datagram : After(datagram, wire::kGrayscaleFragmentHeaderSize);
  if (!bytes.empty()) aggregator.AddFragment(index, bytes);
  if (word & wire::kLastFragment) FinishMessage(aggregator);
}

void CameraRev11::FinishMessage(cPacketAggregator& aggregator) {
  if (const std::optional<Bytes> message = aggregator.Finish()) PacketJunction(*message);
  aggregator.Reset();
}

// ---- Messages to frames ----

void CameraRev11::PacketJunction(Bytes message) {
  ReportFrameData();
  data_rate_.Push(static_cast<int>(message.size()));
  if (!HasDecoder(message)) return;
  const std::uint16_t type = MessageType(message);
  // What is still under way after a change of the video type is not what the user wants to see.
  if (type == wire::kSegmentFrame && VideoType() != eVideoMode::kSegment) return;
  if (type == wire::kGrayscaleFrame && VideoType() != eVideoMode::kGrayscale) return;

  Frame* frame = TakeFreeFrame();
  if (frame == nullptr) return;
  Decode(*frame, message);
  FinishLiveFrame(*frame, message);
}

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
    ProcessObjectOnlyCompressedFrame(*frame, compressed);
  }
  frame->SetTimeStamp(compressed.TimeStamp());
  return FinishReplayFrame(*frame, use_pool, holds_message ? message : Bytes());
}

// ---- Decoders ----

void CameraRev11::BeginFrame(Frame& frame, eVideoMode type, Bytes message) {
  frame.Clear();
  frame.SetFrameType(type);
  frame.SetFrameID(FrameRateFrameIDDelay() +
                   ReadLittle<std::int32_t>(message, wire::kFrameIDOffset));
}

bool CameraRev11::ProcessSegmentPacket(Frame& frame, Bytes message) {
  BeginFrame(frame, eVideoMode::kSegment, message);
  return ProcessSegmentPayload(frame, After(message, wire::kFragmentHeaderSize));
}

bool CameraRev11::ProcessSegmentPayload(Frame& frame, Bytes payload) {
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
    if (at + kWord > payload.size()) break;
    const int last = ReadLittle<std::uint16_t>(payload, at);
    if (last >= kImagePixels || last < word) continue;
    frame.GetSegment(count++)->SetSegment(word, row, last);
    if (count == Frame::kMaxSegments) {
      Health().Report(HealthMonitor::kSegmentOverflow, 1, "Segment Overflow");
      break;
    }
  }
  frame.SetSegmentCount(count);
  ConvertSegmentsToPartials(frame);
  ConvertPartialsToObjects(frame);
  return false;
}

void CameraRev11::ProcessObjectPacket(Frame& frame, Bytes message) {
  BeginFrame(frame, eVideoMode::kObject, message);
  ProcessObjectPayload(frame, After(message, wire::kFragmentHeaderSize));
}

void CameraRev11::ProcessObjectPayload(Frame& frame, Bytes payload) {
  constexpr std::size_t kRecordSize = 20;
  constexpr int kDivisor = 1024;
  constexpr float kAreaUnit = 255;
  const int count = static_cast<int>(
      std::min(payload.size() / kRecordSize, static_cast<std::size_t>(Frame::kMaxObjects)));
  for (int i = 0; i < count; ++i) {
    const Bytes record = payload.subspan(i * kRecordSize, kRecordSize);
    const float area = static_cast<float>(ReadLittle<std::int32_t>(record, 12)) / kAreaUnit;
    cObject& object = *frame.Object(i);
    object.Clear();
    object.SetObject(ReadLittle<float>(record, 0), ReadLittle<float>(record, 4), area, kDivisor);
    object.SetRoundness(ReadLittle<float>(record, 8));
  }
  frame.SetObjectCount(count);
}

void CameraRev11::ProcessGrayscalePacket(Frame& frame, Bytes message) {
  BeginFrame(frame, eVideoMode::kGrayscale, message);
  frame.SetFrameID(0);  // Grey images aren't numbered.
  ProcessGrayscalePayload(frame, After(message, wire::kGrayscaleFragmentHeaderSize));
}

void CameraRev11::ProcessGrayscalePayload(Frame& frame, Bytes payload) {
  const Window window = ImageWindow();
  frame.PrepareFrameBuffer(static_cast<std::size_t>(window.Width()) * window.Height(), false);
  frame.FillFrameBuffer(payload);
}

void CameraRev11::ProcessMJPEGPacket(Frame& frame, Bytes message) {
  BeginFrame(frame, eVideoMode::kMJPEG, message);
  constexpr int kQualities[] = {25, 50, 75, 100};
  if (message.size() > kExtraByteOffset && message[kExtraByteOffset] < std::size(kQualities)) {
    frame.SetMJPEGQuality(kQualities[message[kExtraByteOffset]]);
  }
  frame.PrepareFrameBuffer(static_cast<std::size_t>(PhysicalPixelWidth()) * PhysicalPixelHeight(),
                           false);
  if (LateMJPEGDecompression()) {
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
  if (!ModulePostMJPEGData(image, frame, width, height)) {
    decompressor_.PostMJPEGData(this, image, &frame, width, height);
  }
}

// ---- Precision frames: runs of grey pixels, kept as an image ----

void CameraRev11::ProcessPrecisionPacket(Frame& frame, Bytes message) {
  // Read once: the command thread may change it meanwhile, and the buffer must fit what follows.
  const Window window = ImageWindow();
  // Only what the last precision frame of this buffer drew has to be cleared, not the whole image.
  if (frame.FrameType() == eVideoMode::kPrecision && !frame.IsInvalid()) {
    const std::span<std::uint8_t> image(frame.GetLateDecodeBuffer(), frame.GetGrayscaleDataSize());
    const std::size_t width = window.Width();
    for (int i = 0; i < frame.DrawSegmentCount(); ++i) {
      const Segment& run = *frame.GetDrawSegment(i);
      const std::size_t begin = std::min(run.startY * width + run.startX, image.size());
      const std::size_t length =
          std::min(static_cast<std::size_t>(run.length), image.size() - begin);
      std::ranges::fill(image.subspan(begin, length), 0);
    }
    // A full list may lack some of what was drawn.
    frame.SetGrayscaleClear(frame.DrawSegmentCount() < Frame::kMaxSegments);
  }
  BeginFrame(frame, eVideoMode::kPrecision, message);
  frame.PrepareFrameBuffer(static_cast<std::size_t>(window.Width()) * window.Height(), false);
  frame.ClearGrayscale();

  ParsePrecisionRecords(frame, window, message);
  frame.SetGrayscaleClear(false);
  ConvertSegmentsToPartials(frame);
  ConvertPartialsToObjects(frame);
  RefineCentroids(frame, window, message.size() > kExtraByteOffset ? message[kExtraByteOffset] : 0);
}

// Each record is a column, a row and the grey values from there on, ended by 0. They are copied
// into the image, and the stretches above the threshold become runs. A record outside the image
// ends the message.
void CameraRev11::ParsePrecisionRecords(Frame& frame, const Window& window, Bytes message) {
  constexpr std::size_t kShortestRecord = 5;
  constexpr std::size_t kLongestRun = 30000;  // a run counts its pixels in 16 bits
  const std::size_t width = window.Width(), height = window.Height();
  std::uint8_t* const image = frame.GetLateDecodeBuffer();
  const int threshold = message.size() > kExtraByteOffset ? message[kExtraByteOffset] : 0;
  int segments = 0, draw_segments = 0;

  const auto set_run = [&](Segment& run, std::size_t x, std::size_t y, std::size_t length) {
    const int first = static_cast<int>(x);
    run.SetSegment(first, static_cast<int>(y),
                   first + static_cast<int>(std::min(length, kLongestRun)) - 1);
  };
  Bytes rest = After(message, kExtraByteOffset + 1);
  while (rest.size() >= kShortestRecord && segments < Frame::kMaxSegments) {
    const std::size_t x = ReadLittle<std::uint16_t>(rest, 0);
    const std::size_t y = ReadLittle<std::uint16_t>(rest, 2);
    rest = rest.subspan(4);
    if (x >= width || y >= height) break;

    const std::size_t length = std::ranges::find(rest, 0) - rest.begin();
    const std::size_t in_row = std::min(length, width - x);
    std::copy_n(rest.begin(), in_row, image + y * width + x);
    for (std::size_t i = 0; i < in_row && segments < Frame::kMaxSegments;) {
      if (rest[i] <= threshold) {
        ++i;
        continue;
      }
      const std::size_t start = i;
      while (i < in_row && rest[i] > threshold) ++i;
      // A run that is still open at the row's end has the length that the device reported.
      set_run(*frame.GetSegment(segments++), x + start, y, (i == in_row ? length : i) - start);
    }
    const std::size_t read = std::min(length + 1, rest.size());  // with the closing 0
    if (draw_segments < Frame::kMaxSegments) {
      set_run(*frame.GetDrawSegment(draw_segments++), x, y, read);
    }
    rest = rest.subspan(read);
  }
  if (segments == Frame::kMaxSegments) {
    Health().Report(HealthMonitor::kSegmentOverflow, 1, "Segment Overflow");
  }
  frame.SetSegmentCount(segments);
  frame.SetDrawSegmentCount(draw_segments);
}

// Replaces the centroids of small blobs by intensity-weighted ones, which also count the dim pixels
// at their edge.
void CameraRev11::RefineCentroids(Frame& frame, const Window& window, int threshold) {
  constexpr int kMostRefined = 100;
  constexpr float kLargestRefinedArea = 1024;
  constexpr int kMargin = 2;  // a pixel's neighbourhood reaches this far
  constexpr int kDivisor = 255;
  const int width = window.Width(), height = window.Height();
  const std::uint8_t* const image = frame.GetLateDecodeBuffer();

  const auto beside_bright_pixel = [&](int x, int y) {
    for (int row = y - kMargin; row <= y + kMargin; ++row) {
      const std::uint8_t* const first = image + row * width + x - kMargin;
      if (std::any_of(first, first + 2 * kMargin + 1,
                      [=](int value) { return value >= threshold; })) {
        return true;
      }
    }
    return false;
  };
  int refined = 0;
  for (int i = 0; i < frame.ObjectCount() && refined < kMostRefined; ++i) {
    cObject& object = *frame.Object(i);
    if (!(object.Area() < kLargestRefinedArea)) continue;
    ++refined;
    const int left = std::max(object.Left() - kMargin, kMargin);
    const int right = std::min(object.Right() + kMargin + 1, width - kMargin - 1);
    const int top = std::max(object.Top() - kMargin, kMargin);
    const int bottom = std::min(object.Bottom() + kMargin + 1, height - kMargin - 1);
    // The rectangle around a long thin blob may hold much more than the blob itself.
    std::int64_t x_sum = 0, y_sum = 0, weight = 0;
    for (int y = top; y <= bottom; ++y) {
      for (int x = left; x <= right; ++x) {
        const std::uint8_t value = image[y * width + x];
        if (value == 0 || (value <= threshold && !beside_bright_pixel(x, y))) continue;
        const int w = intensity_table_[value];
        x_sum += x * w;
        y_sum += y * w;
        weight += w;
      }
    }
    // A blob at the very edge or darker than the noise floor keeps the centroid of its runs.
    if (weight > 0) object.SetSums(x_sum, y_sum, weight, kDivisor);
  }
}

}  // namespace Vistrel
