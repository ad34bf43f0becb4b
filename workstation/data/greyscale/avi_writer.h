#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "workstation/base/safe_file.h"
#include "workstation/data/greyscale/avi_file.h"
#include "workstation/data/greyscale/video_encoder.h"

namespace Vistrel {
class Bitmap;
}

// What became of a call. The numbers are those that callers from outside know.
enum class AviResult : uint32_t {
  kOk = 0,
  kOutOfMemory = 0x80044067,
  kBadArgument = 0x8004406A,
  kNoFile = 0x8004406C,  // none was created, or it is closed already
  kCantWrite = 0x8004406E,
  kCantCreate = 0x8004406F,
  kCompressionAlreadySet = 0x80044070,
  kNoCodec = 0x80044071,    // it can't compress pictures of this size
  kCancelled = 0x800440C6,  // by the user
  kAlreadyFailed = 0x800440C7,
};

// Writes grey pictures into an AVI file. The file stands in its place only when CloseAvi has
// returned kOk; a file that was there before stays until then, and for good when anything fails.
// After a failure everything answers kAlreadyFailed until CloseAvi.
class AviWriter {
 public:
  // The period is the time from one frame to the next, in seconds.
  AviResult CreateAvi(const std::string& path, double frame_period);
  // The size of the frames, and how they are compressed: one of GetVideoCodecs(). With ask_user it
  // is only proposed, and the user chooses. Without this call frames are stored as they are, at the
  // size of the first one.
  AviResult SetVideoCompression(int width, int height, std::string_view codec, bool ask_user);
  // An 8-bit picture of the file's size.
  AviResult AddFrame(const Vistrel::Bitmap& picture);
  AviResult CloseAvi();

  // One sentence about the failure for the user; empty when all is well.
  const std::string& GetError() const { return error_; }

 private:
  AviResult Fail(AviResult result, const std::string& error);
  // Runs an operation that writes.
  template <typename Operation>
  AviResult Attempt(AviResult failure, Operation&& operation);
  AviResult BeginStream(int width, int height, const VideoCodec& codec);
  void WriteUncompressed(const Vistrel::Bitmap& picture);
  void Encode(const Vistrel::Bitmap& picture);
  VideoEncoder::Output ToFile();

  std::optional<SafeFile> safe_file_;
  std::unique_ptr<AviFile> file_;  // once the frames' size is known
  std::unique_ptr<VideoEncoder> encoder_;
  uint32_t frame_period_ = 0;  // microseconds
  int width_ = 0;
  int height_ = 0;
  std::vector<uint8_t> rows_;  // one frame as the file or the encoder wants it
  bool failed_ = false;
  std::string error_;
};
