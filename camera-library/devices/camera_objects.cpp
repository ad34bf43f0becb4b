#include <algorithm>
#include <array>
#include <span>

#include "camera-library/devices/blob_decoding.h"
#include "camera-library/devices/camera.h"

// From a packet's payload to blobs: the device sends runs of bright pixels, ready-made sums or an
// image.
namespace Vistrel {
namespace {

constexpr std::size_t kHeaderAndTrailer = 12;  // bytes

int BigEndian24(int high, int middle, int low) { return high << 16 | middle << 8 | low; }

void StartFrame(Frame& frame, eVideoMode type, int id) {
  frame.Clear();
  frame.SetFrameType(type);
  frame.SetFrameID(id);
}

// Reads one run, whose ends the device gives in half pixels. False when it ends before it starts.
bool DecodeRun(Bytes record, Segment& run) {
  const auto [y, start, stop] = ReadRunRecord(record);
  if (stop < start) return false;
  run.SetSegment(start / 2, y, stop / 2);
  run.accumulatedInt = stop - start + 1;
  run.accumulatedX = run.accumulatedInt * (start + stop);
  return true;
}

// Gives every run of a frame a blob: that of the first run above it which it touches, corners
// included, or a new one. Where it touches further runs, their blobs are linked to its own.
class RunJoiner {
 public:
  explicit RunJoiner(Frame& frame) : frame_(frame) {}

  void Join() {
    for (int i = 0; i < frame_.SegmentCount(); ++i) {
      Segment& run = *frame_.GetSegment(i);
      if (i == 0 || run.startY > row_.y) OpenRow(i, run.startY);
      run.object = nullptr;
      JoinRunsAbove(run);
      if (run.object == nullptr) OpenBlob(run);
      ExtendRow(run);
    }
    frame_.SetLinkCount(link_count_);
    frame_.SetObjectCount(blob_count_);
  }

 private:
  // Runs of one image row, in the device's order.
  struct Row {
    int begin = 0;  // index of the first run
    int end = 0;    // index past the last run
    int y = 0;
    // Neither starts nor ends ever go back to the left. Then the runs that touch another one lie
    // side by side, and most of the row needn't be looked at.
    bool ordered = true;
  };

  void OpenRow(int first_run, int y) {
    above_ = row_;
    row_ = Row{first_run, first_run, y, true};
    candidate_ = above_.begin;
  }

  void ExtendRow(const Segment& run) {
    if (row_.end > row_.begin) {
      const Segment& left = *frame_.GetSegment(row_.end - 1);
      const bool goes_on = run.startX >= left.startX && run.StopX() >= left.StopX();
      row_.ordered = row_.ordered && goes_on;
    }
    ++row_.end;
  }

  void JoinRunsAbove(Segment& run) {
    if (above_.y + 1 != run.startY) return;
    for (int i = FirstCandidate(run); i < above_.end; ++i) {
      const Segment& above = *frame_.GetSegment(i);
      const bool is_right_of_run = above.startX - 1 > run.StopX();
      if (is_right_of_run && above_.ordered) break;
      if (is_right_of_run || IsLeftOf(above, run) || above.object == nullptr) continue;
      if (run.object == nullptr) {
        above.object->AddSegment(&run);
      } else if (link_count_ < Frame::kMaxLinks) {
        frame_.GetLink(link_count_++)->SetLink(run.object, above.object);
      }
    }
  }

  // Index of the first run above that may touch this one.
  int FirstCandidate(const Segment& run) {
    if (!above_.ordered) return above_.begin;
    if (run.startX < candidate_start_) candidate_ = above_.begin;
    candidate_start_ = run.startX;
    while (candidate_ < above_.end && IsLeftOf(*frame_.GetSegment(candidate_), run)) ++candidate_;
    return candidate_;
  }

  // True when even the corners don't touch.
  static bool IsLeftOf(const Segment& above, const Segment& run) {
    return above.StopX() + 1 < run.startX;
  }

  void OpenBlob(Segment& run) {
    if (blob_count_ == Frame::kMaxObjects) return;
    cObject& blob = *frame_.Object(blob_count_++);
    blob.Clear();
    blob.AddSegment(&run);
  }

  Frame& frame_;
  Row above_;
  Row row_;
  // The runs above before this index end left of column candidate_start_.
  int candidate_ = 0;
  int candidate_start_ = 0;
  int link_count_ = 0;
  int blob_count_ = 0;
};

// The blob that this one has become a part of, or itself. Shortens the way for the next search.
cObject* WholeBlob(cObject* blob) {
  while (cObject* next = blob->AggregationObject()) {
    if (next->AggregationObject() != nullptr) {
      blob->SetAggregationObject(next->AggregationObject());
    }
    blob = next;
  }
  return blob;
}

void MergeLinkedBlobs(Frame& frame) {
  for (int i = 0; i < frame.LinkCount(); ++i) {
    const ObjectLink& link = *frame.GetLink(i);
    WholeBlob(link.GetMaster())->AddSegmentList(WholeBlob(link.GetSlave()));
  }
}

// Fills the places of merged blobs with whole ones from the end.
void RemovePartialBlobs(Frame& frame) {
  int gap = 0;
  int last = frame.ObjectCount() - 1;
  for (;;) {
    while (last >= 0 && frame.Object(last)->PartialObject()) --last;
    while (gap < last && !frame.Object(gap)->PartialObject()) ++gap;
    if (gap >= last) break;
    *frame.Object(gap) = *frame.Object(last);
    frame.Object(last)->SetPartialObject(true);
  }
  frame.SetObjectCount(last + 1);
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

Bytes Camera::PayloadOf(Bytes data) const {
  return data.subspan(PacketHeaderSize(), data.size() - kHeaderAndTrailer);
}

void Camera::BeginPacketFrame(Frame& frame, eVideoMode type, Bytes data) {
  SetCameraID(data[0]);
  StartFrame(frame, type, PacketFrameID(data));
}

bool Camera::ProcessSegmentPacket(Frame& frame, Bytes data) {
  BeginPacketFrame(frame, eVideoMode::kSegment, data);
  return ProcessSegmentPayload(frame, PayloadOf(data));
}

void Camera::ProcessGrayscalePacket(Frame& frame, Bytes data) {
  BeginPacketFrame(frame, eVideoMode::kGrayscale, data);
  if (ValidateIncomingGrayscaleData(data)) {
    ProcessGrayscalePayload(frame, PayloadOf(data));
  } else {
    frame.SetInvalid(true);
  }
}

void Camera::ProcessObjectPacket(Frame& frame, Bytes data) {
  BeginPacketFrame(frame, eVideoMode::kObject, data);
  ProcessObjectPayload(frame, PayloadOf(data));
}

void Camera::ProcessPrecisionPacket(Frame& frame, Bytes data) {
  SetCameraID(data[0]);
  StartFrame(frame, eVideoMode::kPrecision, BigEndian24(data[4], data[5], data[6]));
}

void Camera::ProcessBitPackedPacket(Frame& frame, Bytes data) {
  SetCameraID(data[0]);
  StartFrame(frame, eVideoMode::kBitPacked, BigEndian24(data[4], data[5], data[6]));
}

// ---- Images ----

bool Camera::ValidateIncomingGrayscaleData(Bytes data) {
  const Window window = ImageWindow();
  const std::size_t pixels = std::size_t{window.Width()} * window.Height();
  if (data.size() == pixels + kHeaderAndTrailer) return true;
  Health().Report(HealthMonitor::kGrayscaleSize, 1, "Grayscale Packet Size Fail");
  return false;
}

void Camera::ProcessGrayscalePayload(Frame& frame, Bytes data) {
  const Window window = ImageWindow();
  frame.PrepareFrameBuffer(std::size_t{window.Width()} * window.Height(), false);
  frame.FillFrameBuffer(data);
}

// ---- Runs ----

bool Camera::ProcessSegmentPayload(Frame& frame, Bytes data) {
  ReadRuns(frame, data, RunRecord::kSize, DecodeRun);
  ConvertSegmentsToPartials(frame);
  ConvertSubPixelPartialsToObjects(frame);
  return true;
}

void Camera::ReportSegmentOverflow() {
  Health().Report(HealthMonitor::kSegmentOverflow, 1, "Segment Overflow");
}

void Camera::ConvertSegmentsToPartials(Frame& frame) {
  if (frame.SegmentCount() == 0) {
    frame.SetObjectCount(0);
    return;
  }
  RunJoiner(frame).Join();
  if (frame.LinkCount() == Frame::kMaxLinks) {
    Health().Report(HealthMonitor::kAggregationOverflow, 1, "Aggregation Overflow");
  }
  if (frame.ObjectCount() == Frame::kMaxObjects) {
    Health().Report(HealthMonitor::kObjectOverflow, 1, "Object Overflow");
  }
}

void Camera::ConvertPartialsToObjects(Frame& frame) {
  ConvertPartials(frame, &cObject::ProcessLineSegments);
}

void Camera::ConvertWeightedPartialsToObjects(Frame& frame) {
  ConvertPartials(frame, &cObject::ProcessWeightedLineSegments);
}

void Camera::ConvertSubPixelPartialsToObjects(Frame& frame) {
  ConvertPartials(frame, &cObject::ProcessSubPixelLineSegments);
}

void Camera::ConvertPartials(Frame& frame, void (cObject::*finish)()) {
  if (frame.ObjectCount() == 0) return;
  MergeLinkedBlobs(frame);
  RemovePartialBlobs(frame);
  for (int i = 0; i < frame.ObjectCount(); ++i) (frame.Object(i)->*finish)();
}

// ---- Ready-made sums ----

void Camera::ProcessObjectPayload(Frame& frame, Bytes data) {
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

void Camera::ProcessObjectOnlyCompressedFrame(Frame& frame, const CompressedFrame& compressed) {
  StartFrame(frame, eVideoMode::kObject, compressed.FrameID());
  camera_id_ = compressed.CameraID();
  compressed.CopyObjectsTo(frame);
}

}  // namespace Vistrel
