// From a USB packet to a frame's blobs: the device sends runs of bright pixels, ready-made sums or
// an image.
#include <algorithm>
#include <array>
#include <span>

#include "camera-library/devices/blob_decoding.h"
#include "camera-library/devices/usb/usb_camera.h"

namespace Vistrel {
namespace {

constexpr std::size_t kHeaderAndTrailer = 12;  // bytes

// Byte 1 of a packet: its type and whether the footer goes without a check.
constexpr int kPacketTypeMask = 0x3F;
constexpr int kNoFooterCheck = 0x80;
// Some models' recordings have MJPEG packets of this type.
constexpr eVideoMode kSecondMJPEGType{7};

eVideoMode PacketType(Bytes packet) { return eVideoMode{packet[1] & kPacketTypeMask}; }

int BigEndian24(int high, int middle, int low) { return high << 16 | middle << 8 | low; }

// Reads one run, whose ends the device gives in half pixels. False when it ends before it starts.
bool DecodeRun(Bytes record, Segment& run) {
  const auto [y, start, stop] = ReadRunRecord(record);
  if (stop < start) return false;
  run.SetSegment(start / 2, y, stop / 2);
  run.accumulatedInt = stop - start + 1;
  run.accumulatedX = run.accumulatedInt * (start + stop);
  return true;
}

// The sums that a device has formed for one blob. A blob that was merged into another one has no
// weight, and the number of the other one in the low byte of its y sum.
struct BlobRecord {
  static constexpr std::size_t kSize = 8;  // bytes
  static constexpr int kLargestSum = 0xFFFFFF;
  static constexpr int kLargestWeight = 0xFFFF;

  int x;
  int y;
  int weight;

  bool IsMerged() const { return weight == 0 && MergedInto() != 0; }
  int MergedInto() const { return y & 0xFF; }
  bool IsSaturated() const {
    return x == kLargestSum || y == kLargestSum || weight == kLargestWeight;
  }

  // Takes the other blob in, as far as there is room in the sums.
  void Merge(BlobRecord& other, int own_number) {
    if (!IsSaturated()) {
      x = std::min(x + other.x, kLargestSum);
      y = std::min(y + other.y, kLargestSum);
      weight = std::min(weight + other.weight, kLargestWeight);
    }
    other.y = (other.y & ~0xFF) | own_number;
    other.weight = 0;
  }
};

BlobRecord DecodeBlob(Bytes record) {
  return {BigEndian24(record[1], record[0], record[3]),
          BigEndian24(record[2], record[5], record[4]), record[7] << 8 | record[6]};
}

// The number (from 1) of the blob that this one has become a part of, or its own. 0 when the device
// names a blob that isn't there.
int WholeBlobNumber(std::span<const BlobRecord> blobs, int number) {
  constexpr int kMaxSteps = 256;  // more can only be a circle
  for (int step = 0; step <= kMaxSteps; ++step) {
    if (number < 1 || number > static_cast<int>(blobs.size())) return 0;
    const BlobRecord& blob = blobs[number - 1];
    if (!blob.IsMerged()) return number;
    number = blob.MergedInto();
  }
  return 0;
}

void MergeBlobs(std::span<BlobRecord> blobs, int master, int slave) {
  master = WholeBlobNumber(blobs, master);
  slave = WholeBlobNumber(blobs, slave);
  if (master == 0 || slave == 0 || master == slave) return;
  blobs[master - 1].Merge(blobs[slave - 1], master);
}

}  // namespace

// ---- Packets ----

void UsbCamera::IncomingData(Bytes data) {
  ModuleIncomingData(data);
  PacketJunction(data);
}

void UsbCamera::PacketJunction(Bytes data) {
  ReportFrameData();
  if (!running_) return;
  data_rate_.Push(static_cast<int>(data.size()));
  Frame* frame = TakeFreeFrame();
  if (frame == nullptr) return;

  if (!IsPacketValid(data)) {
    RefusePacket(*frame, data);
  } else {
    ReadSwitches(data);
    if (!DecodePacket(*frame, data)) {
      ReleaseFrame(frame);
      return;
    }
  }
  FinishLiveFrame(*frame, data);
}

void UsbCamera::ReadSwitches(Bytes data) {
  switch_state_ = (data[0] & 1 ? 8 : 0) + (data[0] & 2 ? 4 : 0);
}

bool UsbCamera::IsPacketValid(Bytes data) {
  return data.size() >= kHeaderAndTrailer && ValidateIncomingFrameData(data);
}

bool UsbCamera::ValidateIncomingFrameData(Bytes data) {
  if (data[2] != (data[0] ^ data[1] ^ data[3] ^ 0xAA)) {
    Health().Report(HealthMonitor::kPacketHeader, 1, "Packet Header CRC Fail");
    return false;
  }
  const Bytes footer = data.last(8);
  if (!(data[1] & kNoFooterCheck) && footer[2] != (footer[0] ^ footer[1] ^ footer[3] ^ 0x0F)) {
    Health().Report(HealthMonitor::kPacketFooter, 1, "Packet Footer CRC Fail");
    return false;
  }
  return true;
}

void UsbCamera::RefusePacket(Frame& frame, Bytes data) {
  Health().Report(HealthMonitor::kInvalidPacket, 1, "Invalid Packet Received");
  frame.Clear();
  if (data.size() >= 4) frame.SetFrameType(eVideoMode::kNone);
  frame.SetInvalid(true);
}

bool UsbCamera::DecodePacket(Frame& frame, Bytes data) {
  switch (PacketType(data)) {
    case eVideoMode::kSegment:
      ProcessSegmentPacket(frame, data);
      return true;
    case eVideoMode::kGrayscale:
      ProcessGrayscalePacket(frame, data);
      return true;
    case eVideoMode::kObject:
      ProcessObjectPacket(frame, data);
      return true;
    case eVideoMode::kInterleavedGrayscale:
      ProcessInterleavedGrayscale(frame, data);
      return true;
    case eVideoMode::kPrecision:
      ProcessPrecisionPacket(frame, data);
      return true;
    case eVideoMode::kMJPEG:
      ProcessMJPEGPacket(frame, data);
      return true;
    default:
      return false;
  }
}

Frame* UsbCamera::IncomingCompressedFrame(const CompressedFrame& compressed, bool use_pool) {
  data_rate_.Push(static_cast<int>(compressed.PacketData().size()));
  ReportFrameData();
  Frame* frame = TakeReplayFrame(use_pool);
  if (frame == nullptr) return nullptr;

  if (HoldsPacket(compressed)) {
    DecodeStoredPacket(*frame, compressed.PacketData());
  } else {
    ProcessObjectOnlyCompressedFrame(*frame, compressed);
  }
  frame->SetTimeStamp(compressed.TimeStamp());
  return FinishReplayFrame(*frame, use_pool);
}

void UsbCamera::DecodeStoredPacket(Frame& frame, Bytes data) {
  if (!IsPacketValid(data)) {
    RefusePacket(frame, data);
  } else if (PacketType(data) == kSecondMJPEGType) {
    ProcessMJPEGPacket(frame, data);
    frame.SetFrameType(eVideoMode::kMJPEG);
  } else if (PacketType(data) == eVideoMode::kInterleavedGrayscale || !DecodePacket(frame, data)) {
    // One packet holds only some rows of an interleaved image; the other types are unknown.
    frame.Clear();
    frame.SetFrameType(eVideoMode::kNone);
    frame.SetInvalid(true);
  }
}

Bytes UsbCamera::PayloadOf(Bytes data) const {
  return data.subspan(PacketHeaderSize(), data.size() - kHeaderAndTrailer);
}

void UsbCamera::BeginPacketFrame(Frame& frame, eVideoMode type, Bytes data) {
  SetCameraID(data[0]);
  StartFrame(frame, type, PacketFrameID(data));
}

bool UsbCamera::ProcessSegmentPacket(Frame& frame, Bytes data) {
  BeginPacketFrame(frame, eVideoMode::kSegment, data);
  return ProcessSegmentPayload(frame, PayloadOf(data));
}

void UsbCamera::ProcessGrayscalePacket(Frame& frame, Bytes data) {
  BeginPacketFrame(frame, eVideoMode::kGrayscale, data);
  if (ValidateIncomingGrayscaleData(data)) {
    ProcessGrayscalePayload(frame, PayloadOf(data));
  } else {
    frame.SetInvalid(true);
  }
}

void UsbCamera::ProcessObjectPacket(Frame& frame, Bytes data) {
  BeginPacketFrame(frame, eVideoMode::kObject, data);
  ProcessObjectPayload(frame, PayloadOf(data));
}

void UsbCamera::ProcessPrecisionPacket(Frame& frame, Bytes data) {
  SetCameraID(data[0]);
  StartFrame(frame, eVideoMode::kPrecision, BigEndian24(data[4], data[5], data[6]));
}

// ---- Images ----

bool UsbCamera::ValidateIncomingGrayscaleData(Bytes data) {
  const Window window = ImageWindow();
  const std::size_t pixels = std::size_t{window.Width()} * window.Height();
  if (data.size() == pixels + kHeaderAndTrailer) return true;
  Health().Report(HealthMonitor::kGrayscaleSize, 1, "Grayscale Packet Size Fail");
  return false;
}

void UsbCamera::ProcessGrayscalePayload(Frame& frame, Bytes data) {
  const Window window = ImageWindow();
  frame.PrepareFrameBuffer(std::size_t{window.Width()} * window.Height(), false);
  frame.FillFrameBuffer(data);
}

// ---- Runs ----

bool UsbCamera::ProcessSegmentPayload(Frame& frame, Bytes data) {
  ReadRuns(frame, data, RunRecord::kSize, DecodeRun);
  ConvertSegmentsToPartials(frame);
  ConvertSubPixelPartialsToObjects(frame);
  return true;
}

// ---- Ready-made sums ----

void UsbCamera::ProcessObjectPayload(Frame& frame, Bytes data) {
  constexpr std::size_t kCountsSize = 4, kLinkSize = 4;  // bytes
  const int blob_count = ReadLittle<std::int16_t>(data, 0);
  const int link_count = ReadLittle<std::int16_t>(data, 2);
  if (blob_count < 0 || link_count < 0 ||
      data.size() != kCountsSize + blob_count * BlobRecord::kSize + link_count * kLinkSize) {
    frame.SetInvalid(true);
    return;
  }

  // Links name blobs by one byte, so those that a frame has no room for are never part of one.
  std::array<BlobRecord, Frame::kMaxObjects> records;
  const std::span blobs(records.data(), std::min(blob_count, Frame::kMaxObjects));
  const Bytes blob_data = data.subspan(kCountsSize);
  for (std::size_t i = 0; i < blobs.size(); ++i) {
    blobs[i] = DecodeBlob(blob_data.subspan(i * BlobRecord::kSize, BlobRecord::kSize));
  }
  const Bytes links = blob_data.subspan(blob_count * BlobRecord::kSize);
  for (std::size_t at = 0; at < links.size(); at += kLinkSize) {
    MergeBlobs(blobs, links[at + 2], links[at + 3]);
  }
  frame.SetLinkCount(std::min(link_count, Frame::kMaxLinks));

  int object_count = 0;
  for (const BlobRecord& blob : blobs) {
    if (blob.IsMerged()) continue;
    cObject& object = *frame.Object(object_count++);
    object.Clear();
    object.ProcessObjectData(blob.x, blob.y, blob.weight);
  }
  frame.SetObjectCount(object_count);
  if (blobs.size() == Frame::kMaxObjects) {
    Health().Report(HealthMonitor::kObjectOverflow, 1, "Object Overflow");
  }
}

}  // namespace Vistrel
