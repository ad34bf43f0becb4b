#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

#include "camera-library/core/frames/object.h"
#include "camera-library/core/frames/time_code.h"
#include "camera-library/core/frames/video_mode.h"
#include "camera-library/core/toolkit/bytes.h"

namespace Vistrel {

class Bitmap;
class CompressedFrame;
class FrameCamera;

// One frame of one camera: the blobs it found, the pixel runs they were built from, perhaps an
// image and a copy of the raw packet, and when it was taken.
//
// Frames live in their camera's pool of ten and are counted by their holders; the last Release
// takes a frame back to the pool. Only the camera's input thread writes to a frame, before it is
// posted; after that its holders read. A frame without a camera belongs to whoever made it, who
// frees it with DeleteFrame.
class Frame {
 public:
  static constexpr int kMaxObjects = 500;
  static constexpr int kMaxSegments = 4000;
  static constexpr int kMaxLinks = 500;
  static constexpr std::size_t kMaxPacketBytes = 1311232;  // the largest block a device sends

  Frame();
  ~Frame();
  Frame(const Frame&) = delete;
  Frame& operator=(const Frame&) = delete;

  // Makes the frame ready for the next packet and stamps it with the present time. The image is
  // kept, and of the packet copy only the room.
  void Clear();
  // Copies what the other frame shows (blobs, runs, image, times, sync information), never its
  // reference count or its camera. Everything refers to this frame afterwards.
  void CopyContentsFrom(const Frame& other);

  void AddRef() { ++ref_count_; }
  void Release();
  int RefCount() const { return ref_count_; }

  int FrameID() const { return frame_id_; }
  void SetFrameID(int value) { frame_id_ = value; }
  eVideoMode FrameType() const { return frame_type_; }
  void SetFrameType(eVideoMode value) { frame_type_ = value; }
  // The packet failed its checks.
  bool IsInvalid() const { return invalid_; }
  void SetInvalid(bool value) { invalid_ = value; }
  FrameCamera* GetCamera() const { return camera_; }
  void SetCamera(FrameCamera* value) { camera_ = value; }
  // Seconds of the library's clock.
  double TimeStamp() const { return time_stamp_; }
  void SetTimeStamp(double value) { time_stamp_ = value; }
  int MJPEGQuality() const { return mjpeg_quality_; }
  void SetMJPEGQuality(int value) { mjpeg_quality_ = value; }

  // Blobs, runs and links. The counts are the caller's to keep within the capacities above; the
  // elements are reached without a range check.
  int ObjectCount() const { return object_count_; }
  void SetObjectCount(int value) { object_count_ = value; }
  int SegmentCount() const { return segment_count_; }
  void SetSegmentCount(int value) { segment_count_ = value; }
  int LinkCount() const { return link_count_; }
  void SetLinkCount(int value) { link_count_ = value; }
  int DrawSegmentCount() const { return draw_segment_count_; }
  void SetDrawSegmentCount(int value) { draw_segment_count_ = value; }
  cObject* Object(int index) { return &objects_[index]; }
  const cObject* Object(int index) const { return &objects_[index]; }
  Segment* GetSegment(int index) { return &segments_[index]; }
  ObjectLink* GetLink(int index) { return &links_[index]; }
  // A second run list, which decoders keep for display.
  Segment* GetDrawSegment(int index) { return &draw_segments_[index]; }
  bool IsEmpty() const { return object_count_ == 0; }
  // The last blob takes the place of the removed one.
  void RemoveObject(int index);

  // After decoding: frees an image that this type of frame doesn't have, and drops the blobs whose
  // centroid is not finite or lies under the camera's blocking mask.
  void HouseKeeping();

  // The image: one byte a pixel, row after row.
  bool IsGrayscale() const;
  // This type of frame has an image: a greyscale one or the pixels of a precision frame.
  bool KeepsImage() const;
  void PrepareFrameBuffer(std::size_t size, bool clear);
  // Fills the buffer from `data`; what `data` doesn't reach becomes 0.
  void FillFrameBuffer(Bytes data);
  void ClearGrayscale();
  bool IsGrayscaleClear() const { return grayscale_clear_; }
  void SetGrayscaleClear(bool value) { grayscale_clear_ = value; }
  std::size_t GetGrayscaleDataSize() const { return grayscale_.size(); }
  // The image, decoded now when the camera left that for later; a second reader waits for the first
  // one's decode. Null when there is none. A module must not ask for the image of such a frame in
  // its PostFrame: another holder may be decoding it already and need the module lock for that.
  std::uint8_t* GetGrayscaleData();
  // The image buffer as it is, for the decoder itself.
  std::uint8_t* GetLateDecodeBuffer() { return grayscale_.empty() ? nullptr : grayscale_.data(); }

  // A copy of the raw packet. Filling it with nothing frees it; a packet above kMaxPacketBytes is
  // not kept.
  void FillPacketData(Bytes data);
  std::uint8_t* PacketData() { return packet_.empty() ? nullptr : packet_.data(); }
  int PacketDataSize() const { return static_cast<int>(packet_.size()); }

  // Timecode and synchronisation as the device reported them.
  void SetTimeCode(std::uint32_t word, std::uint32_t second);
  sTimeCode TimeCode() const;
  void SetSyncInfo(std::uint8_t value) { sync_info_ = value; }
  std::uint8_t SyncInfo() const { return sync_info_; }
  bool IsSynchInfoValid() const { return sync_info_ & 1; }
  bool IsTimeCodeValid() const { return (sync_info_ & 3) == 3; }
  bool IsRecording() const { return (sync_info_ & 5) == 5; }
  bool IsExternalLocked() const { return (sync_info_ & 9) == 9; }
  void SetSyncInputRates(std::span<const std::uint32_t> periods);
  // Period of a synchronisation input (0 to 5) in units of 10 ns.
  std::uint32_t SyncInputPeriod(int index) const { return sync_input_periods_[index]; }
  void SetSyncLockInfo(int source, std::uint32_t period, bool rates_updated);
  int LockSource() const { return lock_source_; }
  // Hz; 0 when the device is not locked.
  float LockFrequency() const;
  bool SyncRatesUpdated() const { return sync_rates_updated_; }

  // How sharp the image is, smoothed over the frames of this buffer; 0 without a usable image.
  double CalculateFocusValue();

  // Only clears the frame: a stored one is decoded by Camera::DecompressFrame.
  void PopulateFrom(const CompressedFrame& compressed);

  // Draws the frame with the camera's overlays.
  void Rasterize(Bitmap& bitmap);
  void Rasterize(int width, int height, int byte_span, int bits_per_pixel, std::uint8_t* buffer);

 private:
  friend class CompressedFrame;

  void CopyBlobsFrom(const Frame& other);
  void DecodeLate();
  bool IsUsable(const cObject& object) const;

  std::array<cObject, kMaxObjects> objects_;
  std::array<Segment, kMaxSegments> segments_;
  std::array<ObjectLink, kMaxLinks> links_;
  std::array<Segment, kMaxSegments> draw_segments_;
  int object_count_ = 0;
  int segment_count_ = 0;
  int link_count_ = 0;
  int draw_segment_count_ = 0;

  std::atomic<int> ref_count_{0};
  int frame_id_ = 0;
  bool invalid_ = true;
  eVideoMode frame_type_ = eVideoMode::kNone;
  FrameCamera* camera_ = nullptr;
  double time_stamp_ = 0;   // seconds
  double focus_value_ = 0;  // smoothed

  std::vector<std::uint8_t> packet_;
  std::vector<std::uint8_t> grayscale_;
  bool grayscale_clear_ = false;  // the image is known to be all zero
  // Held while a reader decodes the image. Recursive, because a decoder may ask for the image that
  // it is to fill.
  mutable std::recursive_mutex late_decode_mutex_;
  bool late_decode_done_ = false;
  int mjpeg_quality_ = 0;

  std::uint8_t sync_info_ = 0;  // bits: 0 valid, 1 timecode valid, 2 recording, 3 externally locked
  std::uint32_t time_code_word_ = 0;
  std::uint32_t sub_frame_ = 0;
  std::uint8_t time_code_flag_ = 0;
  std::array<std::uint32_t, 6> sync_input_periods_{};  // 10 ns
  int lock_source_ = 0;
  std::uint32_t lock_period_ = 0;  // 10 ns
  bool sync_rates_updated_ = false;
};

// Frees a frame that the caller made; null is ignored.
void DeleteFrame(Frame* frame);

}  // namespace Vistrel
