#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "camera-library/core/frames/frame.h"
#include "camera-library/core/toolkit/bytes.h"

namespace Core {
class cSerializer;
}

namespace Vistrel {

// 0 keeps the raw packet; any other value keeps only the blobs.
struct CompressedFrameOptions {
  int value = 0;
};

// A frame in its storable form: either its raw packet, which the camera decodes again later, or
// only its blobs. Camera::DecompressFrame makes a frame of it.
class CompressedFrame {
 public:
  enum CompressedFrameTypes : int { kObjectOnly = 1, kPacket = 2 };

  // The version byte that files without a header of their own stand for.
  static constexpr int kHeaderless = 1;
  static constexpr int kCurrentVersion = 3;

  explicit CompressedFrame(Frame& frame, const CompressedFrameOptions* options = nullptr);
  // Both throw Vistrel::Error "corrupt compressed frame" when the stored form can't be one.
  CompressedFrame(Core::cSerializer& stored, int version);
  CompressedFrame(Bytes stored, int version);

  void Save(Core::cSerializer& out) const;
  // Copies at most `size` bytes of the stored form; returns how many.
  int Save(std::uint8_t* buffer, int size) const;

  // Bytes that the frame counts for when many are kept: its fixed part and its records.
  int MemorySize() const;

  int CompressionType() const { return compression_type_; }
  bool IsInvalid() const { return invalid_; }
  double TimeStamp() const { return time_stamp_; }
  int FrameID() const { return frame_id_; }  // cut to 16 bits, signed
  eVideoMode FrameType() const { return frame_type_; }
  int Serial() const { return serial_; }
  int Revision() const { return revision_; }
  int CameraID() const { return camera_id_; }
  int SegmentCount() const { return static_cast<int>(segments_.size()); }
  int ObjectCount() const { return static_cast<int>(objects_.size()); }
  Bytes PacketData() const { return packet_; }

  // Puts the stored blobs into the frame, as many as it has room for, owned by the frame and
  // without runs.
  void CopyObjectsTo(Frame& frame) const;
  // The same for stored runs, which only old recordings hold. They belong to no blob yet.
  void CopySegmentsTo(Frame& frame) const;

 private:
  void Load(Core::cSerializer& stored, int version);
  void LoadVersion1(Core::cSerializer& stored);
  static void SaveObject(const cObject& object, Core::cSerializer& out);
  static cObject LoadObject(Core::cSerializer& stored);
  static void SaveSegment(const Segment& segment, Core::cSerializer& out);
  static Segment LoadSegment(Core::cSerializer& stored);

  std::vector<cObject> objects_;
  std::vector<Segment> segments_;
  std::vector<std::uint8_t> packet_;
  std::int16_t revision_ = 0;
  std::int16_t frame_id_ = 0;
  bool invalid_ = false;
  eVideoMode frame_type_ = eVideoMode::kSegment;
  double time_stamp_ = 0;  // seconds
  int serial_ = 0;
  int camera_id_ = 0;
  std::uint8_t sync_flags_ = 0;
  std::uint32_t time_code_word_ = 0;
  std::uint32_t sub_frame_ = 0;
  std::array<std::uint32_t, 6> sync_input_periods_{};  // 10 ns
  int lock_source_ = 0;
  std::uint32_t lock_period_ = 0;  // 10 ns
  bool sync_rates_updated_ = false;
  int compression_type_ = kPacket;
};

// Frees a compressed frame; null is ignored.
void DeleteCompressedFrame(CompressedFrame* frame);

}  // namespace Vistrel
