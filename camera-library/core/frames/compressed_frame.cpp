/*
 * Turns a Frame into a form that can be stored, and reads that form back. A CompressedFrame made
 * from a frame keeps either the raw packet or detached copies of the blobs; Save writes them
 * behind a header, and Load reads everything in the same order. The stored fields carry no names
 * or tags, so a change on one side needs its counterpart on the other, and a new version if older
 * files are to stay readable. Data that ends early and negative sizes lead to the same exception.
 * CopyObjectsTo and CopySegmentsTo hand the records on to a frame.
 */
#include "camera-library/core/frames/compressed_frame.h"

#include <algorithm>
#include <cstring>

#include "camera-library/core/frames/frame_camera.h"
#include "camera-library/core/toolkit/error.h"
#include "camera-library/core/toolkit/serializer.h"

namespace Vistrel {
namespace {

// Bits of the stored flags, which say what optional parts follow them; with 3 the time code comes
// first, then the synchronisation data.
constexpr std::uint8_t kSyncInfoValid = 1;
constexpr std::uint8_t kTimeCodeValid = 2;

// Sizes in the stored form, not those of the structs in memory. A blob's last field, the label,
// starts at 48 and ends the record at 52; a run's fields end at 16, and 8 zero bytes follow.
constexpr int kObjectRecordBytes = 52;
constexpr int kSegmentRecordBytes = 24;

[[noreturn]] void ThrowCorrupt() { throw Error("corrupt compressed frame"); }

// All reading goes through here: the stream itself can't always say how much it still holds.
void ReadExactly(Core::cSerializer& stored, std::span<std::uint8_t> target) {
  if (stored.ReadData(target.data(), target.size()) != target.size()) ThrowCorrupt();
}

template <typename T>
T Read(Core::cSerializer& stored) {
  // The type decides how many bytes are consumed, so it must be as wide as what Save wrote: one
  // wrong width shifts all later fields.
  std::array<std::uint8_t, sizeof(T)> bytes;
  ReadExactly(stored, bytes);
  return ReadLittle<T>(bytes, 0);
}

bool ReadBool(Core::cSerializer& stored) { return Read<std::uint8_t>(stored) == 1; }

int ReadCount(int value) {
  // A negative packet size would otherwise become an enormous std::size_t.
  if (value < 0) ThrowCorrupt();
  return value;
}

// Grows in pieces while bytes really arrive, so that a corrupt size can't claim memory.
std::vector<std::uint8_t> ReadPacket(Core::cSerializer& stored, std::size_t size) {
  // A size of 150000 is read as 65536, 65536 and 18928 bytes. If a corrupt size asks for gigabytes
  // and little data is left, the first short piece throws.
  constexpr std::size_t kPiece = 1 << 16;
  std::vector<std::uint8_t> packet;
  while (packet.size() < size) {
    const std::size_t begin = packet.size();
    packet.resize(std::min(size, begin + kPiece));
    ReadExactly(stored, std::span(packet).subspan(begin));
  }
  return packet;
}

}  // namespace

// Without options, or with the value 0, the packet is kept. Frame numbers are cut to 16 bits:
// 40000 becomes -25536.
CompressedFrame::CompressedFrame(Frame& frame, const CompressedFrameOptions* options)
    : frame_id_(static_cast<std::int16_t>(frame.FrameID())),
      invalid_(frame.IsInvalid()),
      frame_type_(frame.FrameType()),
      time_stamp_(frame.TimeStamp()),
      sync_flags_(frame.SyncInfo()),
      time_code_word_(frame.time_code_word_),
      sub_frame_(frame.sub_frame_),
      lock_source_(frame.lock_source_),
      lock_period_(frame.lock_period_),
      sync_rates_updated_(frame.sync_rates_updated_),
      compression_type_(options == nullptr || options->value == 0 ? kPacket : kObjectOnly) {
  // Without a camera the serial number, revision and camera id stay 0, as does an id that the
  // camera doesn't hold for valid.
  if (const FrameCamera* camera = frame.GetCamera()) {
    serial_ = camera->Serial();
    revision_ = static_cast<std::int16_t>(camera->Revision());
    if (camera->CameraIDValid()) camera_id_ = camera->CameraID();
  }
  if (sync_flags_ & kSyncInfoValid) sync_input_periods_ = frame.sync_input_periods_;

  // The blobs are left out here, as they can be had from the packet again.
  if (compression_type_ == kPacket) {
    packet_ = frame.packet_;
    return;
  }
  objects_.reserve(frame.ObjectCount());
  for (int i = 0; i < frame.ObjectCount(); ++i) {
    frame.Object(i)->Roundness();  // stays in the record, since the pixels go
    objects_.push_back(*frame.Object(i));
    // The copy may outlive the frame, so it must not keep pointing there. CopyObjectsTo ties it to
    // its new frame.
    objects_.back().PurgeReferences();
    objects_.back().SetFrameRef(nullptr);
  }
}

CompressedFrame::CompressedFrame(Core::cSerializer& stored, int version) { Load(stored, version); }

CompressedFrame::CompressedFrame(Bytes stored, int version) {
  Core::cSerializer stream;
  // Goes through a stream of its own, so that both constructors share one reader.
  stream.WriteData(stored.data(), stored.size());
  Load(stream, version);
}

// Writes the current version even for a frame that was loaded from an older form, so the result
// has to be loaded as one with a header. Without flags, packet, blobs and runs it takes 39 bytes:
// 2 for the header and 37 for the part that all versions share. A time code adds 8 and
// synchronisation data 33.
void CompressedFrame::Save(Core::cSerializer& out) const {
  out.WriteByte(kCurrentVersion);
  out.WriteByte(sync_flags_);
  if (sync_flags_ & kTimeCodeValid) {
    out.WriteInt(static_cast<std::int32_t>(time_code_word_));
    out.WriteInt(static_cast<std::int32_t>(sub_frame_));
  }
  if (sync_flags_ & kSyncInfoValid) {
    for (std::uint32_t period : sync_input_periods_) {
      out.WriteInt(static_cast<std::int32_t>(period));
    }
    out.WriteInt(lock_source_);
    out.WriteInt(static_cast<std::int32_t>(lock_period_));
    out.WriteBool(sync_rates_updated_);
  }
  out.WriteInt(frame_id_);
  out.WriteBool(invalid_);
  out.WriteShort(static_cast<int>(frame_type_));
  out.WriteShort(revision_);
  out.WriteDouble(time_stamp_);
  out.WriteInt(serial_);
  out.WriteInt(compression_type_);
  out.WriteInt(static_cast<std::int32_t>(packet_.size()));
  // The data pointer of an empty vector may be null, so it isn't passed on.
  if (!packet_.empty()) out.WriteData(packet_.data(), packet_.size());
  out.WriteShort(ObjectCount());
  out.WriteShort(camera_id_);
  for (const cObject& object : objects_) SaveObject(object, out);
  out.WriteInt(SegmentCount());
  for (const Segment& segment : segments_) SaveSegment(segment, out);
}

int CompressedFrame::Save(std::uint8_t* buffer, int size) const {
  // A negative size would turn into a huge one in the cast below.
  if (size <= 0) return 0;
  Core::cSerializer stream;
  Save(stream);
  // A buffer that is too small gets the beginning only. A result equal to the size therefore
  // doesn't tell whether the form was complete.
  return static_cast<int>(stream.ReadData(buffer, static_cast<std::size_t>(size)));
}

void CompressedFrame::Load(Core::cSerializer& stored, int version) {
  // The argument tells only whether there is a header; the layout then follows from the byte in
  // the data. Headerless data starts at the frame number and leaves flags, time code and
  // synchronisation data at 0.
  if (version != kHeaderless) {
    const int format = Read<std::uint8_t>(stored);
    if (format != 2 && format != kCurrentVersion) ThrowCorrupt();
    sync_flags_ = Read<std::uint8_t>(stored);
    if (sync_flags_ & kTimeCodeValid) {
      time_code_word_ = Read<std::uint32_t>(stored);
      sub_frame_ = Read<std::uint32_t>(stored);
    }
    if (sync_flags_ & kSyncInfoValid) {
      for (std::uint32_t& period : sync_input_periods_) period = Read<std::uint32_t>(stored);
      // Format 2 ends after the six periods. Reading on would take the frame number for the lock
      // source.
      if (format == kCurrentVersion) {
        lock_source_ = Read<std::int32_t>(stored);
        lock_period_ = Read<std::uint32_t>(stored);
        sync_rates_updated_ = ReadBool(stored);
      }
    }
  }
  LoadVersion1(stored);
}

// Reads the part that all versions end with; the header, if there is one, must have been consumed
// before.
void CompressedFrame::LoadVersion1(Core::cSerializer& stored) {
  frame_id_ = static_cast<std::int16_t>(Read<std::int32_t>(stored));
  invalid_ = ReadBool(stored);
  frame_type_ = static_cast<eVideoMode>(Read<std::int16_t>(stored));
  revision_ = Read<std::int16_t>(stored);
  time_stamp_ = Read<double>(stored);
  serial_ = Read<std::int32_t>(stored);
  compression_type_ = Read<std::int32_t>(stored);
  packet_ = ReadPacket(stored, ReadCount(Read<std::int32_t>(stored)));
  const int object_count = ReadCount(Read<std::int16_t>(stored));
  camera_id_ = Read<std::int16_t>(stored);
  // No memory is reserved for the stated count. With 1000 blobs announced and 104 bytes left, two
  // are read and the third throws.
  for (int i = 0; i < object_count; ++i) objects_.push_back(LoadObject(stored));
  const int segment_count = ReadCount(Read<std::int32_t>(stored));
  for (int i = 0; i < segment_count; ++i) segments_.push_back(LoadSegment(stored));
}

// The records have room for 4-byte pointers, which mean nothing outside the frame and stay 0.

void CompressedFrame::SaveObject(const cObject& object, Core::cSerializer& out) {
  // Starts as zeros, so the pointer places and the gaps at 19, 46 and 47 always hold the same
  // bytes. The offsets must agree with those in LoadObject.
  std::array<std::uint8_t, kObjectRecordBytes> record{};
  record[16] = object.partialObject;
  record[17] = object.dimensionsValid;
  record[18] = object.roundnessValid;
  WriteLittle(record, 20, object.roundness);
  WriteLittle(record, 24, object.ySum);
  WriteLittle(record, 28, object.xSum);
  WriteLittle(record, 32, object.weight);
  WriteLittle(record, 36, object.divisor);
  WriteLittle(record, 38, object.left);
  WriteLittle(record, 40, object.right);
  WriteLittle(record, 42, object.top);
  WriteLittle(record, 44, object.bottom);
  WriteLittle(record, 48, object.label);
  out.WriteData(record.data(), record.size());
}

cObject CompressedFrame::LoadObject(Core::cSerializer& stored) {
  std::array<std::uint8_t, kObjectRecordBytes> record;
  ReadExactly(stored, record);
  cObject object;
  // Any value but 0 counts as true here, while ReadBool accepts only 1.
  object.partialObject = record[16] != 0;
  object.dimensionsValid = record[17] != 0;
  object.roundnessValid = record[18] != 0;
  object.roundness = ReadLittle<float>(record, 20);
  object.ySum = ReadLittle<std::int32_t>(record, 24);
  object.xSum = ReadLittle<std::int32_t>(record, 28);
  object.weight = ReadLittle<std::int32_t>(record, 32);
  object.divisor = ReadLittle<std::int16_t>(record, 36);
  object.left = ReadLittle<std::int16_t>(record, 38);
  object.right = ReadLittle<std::int16_t>(record, 40);
  object.top = ReadLittle<std::int16_t>(record, 42);
  object.bottom = ReadLittle<std::int16_t>(record, 44);
  object.label = ReadLittle<std::int32_t>(record, 48);
  return object;
}

void CompressedFrame::SaveSegment(const Segment& segment, Core::cSerializer& out) {
  // The gap at 6 and the pointers from 16 on stay 0; LoadSegment skips both and sets the pointers
  // to null.
  std::array<std::uint8_t, kSegmentRecordBytes> record{};
  WriteLittle(record, 0, segment.startY);
  WriteLittle(record, 2, segment.startX);
  WriteLittle(record, 4, segment.length);
  WriteLittle(record, 8, segment.accumulatedX);
  WriteLittle(record, 12, segment.accumulatedInt);
  out.WriteData(record.data(), record.size());
}

Segment CompressedFrame::LoadSegment(Core::cSerializer& stored) {
  std::array<std::uint8_t, kSegmentRecordBytes> record;
  ReadExactly(stored, record);
  return {.startY = ReadLittle<std::int16_t>(record, 0),
          .startX = ReadLittle<std::int16_t>(record, 2),
          .length = ReadLittle<std::int16_t>(record, 4),
          .accumulatedX = ReadLittle<std::int32_t>(record, 8),
          .accumulatedInt = ReadLittle<std::int32_t>(record, 12),
          .next = nullptr,
          .object = nullptr};
}

int CompressedFrame::MemorySize() const {
  // Counts stored record sizes, so the result doesn't depend on how large pointers are: a packet
  // of 1000 bytes gives 1112, ten blobs without a packet 112 + 520 = 632.
  constexpr int kFixedPart = 112;
  return kFixedPart + kObjectRecordBytes * ObjectCount() + kSegmentRecordBytes * SegmentCount() +
         static_cast<int>(packet_.size());
}

void CompressedFrame::CopyObjectsTo(Frame& frame) const {
  const int count = std::min(ObjectCount(), Frame::kMaxObjects);
  for (int i = 0; i < count; ++i) {
    *frame.Object(i) = objects_[i];
    // Has to follow the assignment, which overwrites the blob's link to its frame with the stored
    // one.
    frame.Object(i)->SetFrameRef(&frame);
  }
  // Replaces the frame's former count, so blobs it held beyond the new one no longer count.
  frame.SetObjectCount(count);
}

void CompressedFrame::CopySegmentsTo(Frame& frame) const {
  const int count = std::min(SegmentCount(), Frame::kMaxSegments);
  // Relies on the frame's runs lying one after another in memory from the first one on.
  std::copy_n(segments_.begin(), count, frame.GetSegment(0));
  frame.SetSegmentCount(count);
}

void DeleteCompressedFrame(CompressedFrame* frame) { delete frame; }

}  // namespace Vistrel
