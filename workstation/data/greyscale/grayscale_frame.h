#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "camera-library/core/frames/compressed_frame.h"
#include "camera-library/core/frames/time_code.h"
#include "camera-library/core/frames/video_mode.h"
#include "workstation/data/greyscale/decoder_camera.h"

class CArchive;
class CMoCapArchive;

namespace Vistrel {
class Bitmap;
class Frame;
}  // namespace Vistrel

// The pixels of a texture while it is being filled: blue, green, red and alpha, a byte each.
struct TexturePixels {
  uint8_t* pixels = nullptr;
  int width = 0;
  int height = 0;
  ptrdiff_t pitch = 0;  // bytes from one row to the next
};

// One camera's image. It is made by one thread and only read once it is in a stream.
class CGrayscaleFrame {
 public:
  // Copies the image out of a camera frame. What came compressed stays so, as long as the frame
  // kept its packet. Frames without an image change nothing.
  void SetFromFrame(Vistrel::Frame& frame);

  // Scales the image into the bitmap. False when there is none or it can't be decoded; compressed
  // frames need their camera's decoder.
  bool Draw(const DecoderCamera* decoder, Vistrel::Bitmap& bitmap) const;
  // Fills so many columns and rows of the texture, the image upside down. False for the same
  // reasons, and when the texture is finer than the image or too small.
  bool FillTexture(const DecoderCamera* decoder, const TexturePixels& texture, int columns,
                   int rows) const;
  GrayscalePicture Decode(const DecoderCamera* decoder) const;

  // Whether there is anything to decode.
  bool HasImage() const { return compressed_ != nullptr || data_ != nullptr; }
  eVideoMode GetFrameType() const { return frame_type_; }
  int GetFrameID() const { return frame_id_; }        // the camera's own
  float GetTimeStamp() const { return time_stamp_; }  // seconds, the camera frame's

  void Store(CArchive& archive) const;
  // Reads an image of a take, whose frame-record version says how its compressed frames are stored.
  // Throws when it is damaged.
  void Load(CMoCapArchive& archive, int frame_record_version);

 private:
  using Data = std::shared_ptr<const std::vector<uint8_t>>;

  void SetPixels(const uint8_t* pixels, size_t size);
  GrayscalePicture DecodeJpeg() const;

  Data data_;  // grey pixels; for type kMJPEG a JPEG file, which only the oldest takes hold
  std::shared_ptr<const Vistrel::CompressedFrame> compressed_;
  eVideoMode frame_type_ = eVideoMode::kNone;
  int32_t width_ = 0;
  int32_t height_ = 0;
  int32_t frame_id_ = 0;
  float time_stamp_ = 0;
};

// The images of all cameras at one instant, each in its camera's slot.
class CGrayscaleFrameSet {
 public:
  using Image = std::shared_ptr<const CGrayscaleFrame>;
  static constexpr int kMaxSlots = 256;

  // Seconds.
  float GetTimeStamp() const { return time_stamp_; }
  void SetTimeStamp(float value) { time_stamp_ = value; }
  const Vistrel::sTimeCode& GetTimecode() const { return timecode_; }

  // Null for a camera without an image.
  Image GetImage(int slot) const;
  void SetImage(int slot, Image image);

  // Stores the images of these slots, the time counted from the start time.
  void Store(CArchive& archive, const std::vector<int>& slots, float start_time) const;
  void Load(CMoCapArchive& archive, int frame_record_version);
  // The least that a set takes in a file of this version, in bytes.
  static size_t LeastSize(int version) { return version >= 3 ? 9 : 8; }

 private:
  std::vector<std::pair<int, Image>> images_;  // with their slots, in no order
  float time_stamp_ = 0;
  Vistrel::sTimeCode timecode_;
};
