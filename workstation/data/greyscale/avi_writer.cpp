/*
 * Turns a sequence of grey bitmaps into an AVI file that replaces its target only at the end.
 * CreateAvi sets up the safe file, SetVideoCompression or else the first AddFrame fixes size and
 * codec and opens the AviFile on the temporary path, and CloseAvi finishes and commits. Frames go
 * to the file directly, or through the encoder when there is one. A failure sets failed_, which
 * blocks further writing and the commit until the next CreateAvi.
 */
#include "workstation/data/greyscale/avi_writer.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "camera-library/core/frames/bitmap.h"
#include "workstation/base/archive.h"
#include "workstation/doors/host.h"

namespace {

const VideoCodec* FindCodec(std::string_view name) {
  const auto& codecs = GetVideoCodecs();
  const auto found = std::ranges::find(codecs, name, &VideoCodec::name);
  return found != codecs.end() ? &*found : nullptr;
}

std::optional<std::string> AskForCodec(std::string_view proposed) {
  std::vector<std::string> names;
  for (const VideoCodec& codec : GetVideoCodecs()) names.push_back(codec.name);
  return GetHost().ChooseVideoCodec(names, proposed);
}

[[noreturn]] void ThrowCantCompress() {
  throw ArchiveFileError("The video can't be written: an image can't be compressed.");
}

}  // namespace

AviResult AviWriter::Fail(AviResult result, const std::string& error) {
  failed_ = true;
  error_ = error;
  return result;
}

template <typename Operation>
AviResult AviWriter::Attempt(AviResult failure, Operation&& operation) {
  // Turns exceptions into results at this one place; the caller chooses the result for a file
  // problem, while a lack of memory has its own. Other exceptions pass through.
  try {
    operation();
    return AviResult::kOk;
  } catch (const std::bad_alloc&) {
    return Fail(AviResult::kOutOfMemory, "The video can't be written: there is no more memory.");
  } catch (const ArchiveError& error) {
    return Fail(failure, error.what());
  }
}

AviResult AviWriter::CreateAvi(const std::string& path, double frame_period) {
  // A file that is still open is completed first, and its result is dropped. This has to come
  // before failed_ is cleared, or a failed file would be committed.
  CloseAvi();
  constexpr double kMicroseconds = 1e6;
  constexpr double kLongest = 4e9;
  // Whole microseconds from 1 to 4e9, which fits 32 bits: 0.0125 seconds become 12500.
  frame_period_ =
      static_cast<uint32_t>(std::lround(std::clamp(frame_period * kMicroseconds, 1.0, kLongest)));
  failed_ = false;
  error_.clear();
  // When this throws, safe_file_ stays empty, and later calls answer kNoFile rather than
  // kAlreadyFailed.
  return Attempt(AviResult::kCantCreate, [&] { safe_file_.emplace(path); });
}

AviResult AviWriter::SetVideoCompression(int width, int height, std::string_view codec,
                                         bool ask_user) {
  if (!safe_file_) return AviResult::kNoFile;
  constexpr int kLargest = 0x7FFF;  // the file has 16 bits
  // A bad size is refused without Fail, so the caller may try again with another one.
  if (width < 1 || height < 1 || width > kLargest || height > kLargest) {
    return AviResult::kBadArgument;
  }
  if (failed_) return AviResult::kAlreadyFailed;
  if (file_ != nullptr) return AviResult::kCompressionAlreadySet;
  std::string chosen(codec);
  if (ask_user) {
    const std::optional<std::string> answer = AskForCodec(codec);
    // Cancelling counts as a failure, but its empty text leaves nothing to show to the user.
    if (!answer) return Fail(AviResult::kCancelled, "");
    chosen = *answer;
  }
  const VideoCodec* const found = FindCodec(chosen);
  if (found == nullptr) {
    return Fail(AviResult::kNoCodec,
                "The video can't be written: there is no codec \"" + chosen + "\".");
  }
  return BeginStream(width, height, *found);
}

AviResult AviWriter::BeginStream(int width, int height, const VideoCodec& codec) {
  // encoder_ stays null for uncompressed video, and AddFrame goes by that.
  if (codec.compression != 0) {
    encoder_ = VideoEncoder::Create(codec, width, height, frame_period_);
    if (encoder_ == nullptr) {
      return Fail(AviResult::kNoCodec, "The video can't be written: " + codec.name +
                                           " can't compress images of this size.");
    }
  }
  width_ = width;
  height_ = height;
  return Attempt(AviResult::kCantWrite, [&] {
    const AviFormat format{width, height, frame_period_, codec.handler, codec.compression};
    file_ = std::make_unique<AviFile>(safe_file_->GetTemporaryPath(), format);
  });
}

AviResult AviWriter::AddFrame(const Vistrel::Bitmap& picture) {
  if (!safe_file_) return AviResult::kNoFile;
  if (failed_) return AviResult::kAlreadyFailed;
  const int width = picture.PixelWidth(), height = picture.PixelHeight();
  if (width < 1 || height < 1 || picture.GetBitsPerPixel() != 8) return AviResult::kBadArgument;
  // The last codec of the list has to be the one that stores frames as they are.
  if (file_ == nullptr) {
    const AviResult result =
        SetVideoCompression(width, height, GetVideoCodecs().back().name, false);
    if (result != AviResult::kOk) return result;
  }
  if (width != width_ || height != height_) return AviResult::kBadArgument;
  return Attempt(AviResult::kCantWrite, [&] {
    if (encoder_ != nullptr) {
      Encode(picture);
    } else {
      WriteUncompressed(picture);
    }
  });
}

void AviWriter::WriteUncompressed(const Vistrel::Bitmap& picture) {
  const size_t row_size = AviRowSize(width_);
  rows_.assign(row_size * height_, 0);
  for (int row = 0; row < height_; ++row) {
    const uint8_t* const source = picture.GetBits() + ptrdiff_t{row} * picture.ByteSpan();
    // The file wants the bottom row first: with 20 rows, row 0 of the picture lands at row 19. The
    // bytes beyond width_ keep the zeros from above.
    std::copy_n(source, width_, &rows_[(height_ - 1 - row) * row_size]);
  }
  file_->AddFrame(rows_, true);
}

void AviWriter::Encode(const Vistrel::Bitmap& picture) {
  // Unlike the uncompressed form, the encoder gets rows from the top and without padding.
  rows_.resize(static_cast<size_t>(width_) * height_);
  for (int row = 0; row < height_; ++row) {
    const uint8_t* const source = picture.GetBits() + ptrdiff_t{row} * picture.ByteSpan();
    std::copy_n(source, width_, &rows_[static_cast<size_t>(row) * width_]);
  }
  if (!encoder_->Encode(rows_, ToFile())) ThrowCantCompress();
}

VideoEncoder::Output AviWriter::ToFile() {
  return [this](std::span<const uint8_t> data, bool is_key_frame) {
    file_->AddFrame(data, is_key_frame);
  };
}

AviResult AviWriter::CloseAvi() {
  if (!safe_file_) return AviResult::kNoFile;
  AviResult result = failed_ ? AviResult::kAlreadyFailed : AviResult::kOk;
  if (!failed_ && file_ != nullptr) {
    result = Attempt(AviResult::kCantWrite, [this] {
      // The encoder may still hand over frames here, so it has to finish before the file's indexes
      // are written. The commit comes last, when the file is complete and closed. Without any
      // stream nothing is committed, and the result is still kOk.
      if (encoder_ != nullptr && !encoder_->Finish(ToFile())) ThrowCantCompress();
      file_->Close();
      safe_file_->Commit();
    });
  }
  // The AviFile goes before the safe file, so that its descriptor on the temporary file is closed
  // first.
  file_.reset();
  encoder_.reset();
  safe_file_.reset();
  return result;
}
