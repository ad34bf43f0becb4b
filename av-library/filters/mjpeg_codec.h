// Pictures to baseline JPEG and back, one at a time. Pictures are laid out as kPictureCaps says.
#pragma once

#include <atomic>
#include <fstream>
#include <memory>
#include <span>

#include "av-library/common/gstreamer.h"

namespace mediaweave {

class MJPEGEncoderCore {
 public:
  // Opens the performance log when `logging` is on, and numbers the stills from 0 again.
  void Initialize(PictureSize size);
  // Valid until the next call. Empty when coding failed.
  std::span<const uint8_t> Encode(std::span<const uint8_t> picture);

  // These may change on any thread.
  std::atomic<int> quality = 85;
  std::atomic<bool> logging = false;
  std::atomic<bool> stills = true;  // every coded frame also becomes a file in the state folder

 private:
  PictureSize size_;
  std::unique_ptr<uint8_t[]> coded_;
  std::ofstream log_;
  int still_count_ = 0;
};

class MJPEGDecoderCore {
 public:
  // Null for a JPEG that is damaged or of another size.
  Ref<GstBuffer> Decode(std::span<const uint8_t> jpeg, PictureSize size);

  bool logging = true;

 private:
  void Log(const std::string& line);

  std::ofstream log_;  // opened with its first line
};

}  // namespace mediaweave
