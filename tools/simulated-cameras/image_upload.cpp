/*
 * Follows one image upload through its begin, chunk and end messages, and sums up length and
 * checksum without keeping the data.
 */
#include "tools/simulated-cameras/image_upload.h"

#include <zlib.h>

namespace simulated_cameras {

std::optional<ImageUpload::Summary> ImageUpload::Take(ByteView message) {
  constexpr std::size_t kPieceHeaderSize = 16;
  switch (Read32(message, 4)) {
    case kUploadBegin:
      *this = ImageUpload();
      begun_ = true;
      return std::nullopt;
    case kUploadChunk: {
      const ByteView piece = message.subspan(kPieceHeaderSize);
      received_.length += piece.size();
      // Carrying the sum on gives the same CRC as one call over the whole image.
      received_.crc32 = static_cast<std::uint32_t>(
          ::crc32(received_.crc32, piece.data(), static_cast<uInt>(piece.size())));
      return std::nullopt;
    }
    default:
      // A second end finds begun_ cleared and reports nothing.
      if (!begun_) return std::nullopt;
      begun_ = false;
      complete_ = true;
      return received_;
  }
}

}  // namespace simulated_cameras
