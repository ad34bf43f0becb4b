/*
 * Encodes the spots that a camera sees as the datagrams of one frame, in the format that the host
 * asked for. Encode makes the payload by frame type, for all but object frames from a picture that
 * Draw paints into an image kept between frames. Split then cuts the payload into pieces, and
 * Fragment or FragmentPicture supplies the header of each.
 */
#include "tools/simulated-cameras/frame_encoder.h"

#include <algorithm>
#include <bit>

#include "tools/simulated-cameras/mjpeg.h"

namespace simulated_cameras {
namespace {

constexpr std::size_t kHeaderSize = 24;
constexpr std::size_t kPictureHeaderSize = 22;
// With the header and those of UDP and IP this fills an Ethernet frame.
constexpr std::size_t kPieceSize = 1448;
// Shares a word with the fragment's index, so an index must stay below 0x8000. Three fragments
// carry 0, 1 and 0x8002.
constexpr std::uint16_t kLastFragment = 0x8000;

// Calls make_header(fragment word) for every piece and puts the piece behind the header.
template <typename MakeHeader>
std::vector<Bytes> Split(ByteView payload, std::size_t piece_size, MakeHeader make_header) {
  // Rounds up: 3000 bytes in pieces of 1448 give three, the last of 104. An empty payload still
  // gives one datagram, so a frame without spots is sent too.
  const std::size_t count =
      std::max<std::size_t>(1, (payload.size() + piece_size - 1) / piece_size);
  std::vector<Bytes> datagrams;
  datagrams.reserve(count);
  for (std::size_t i = 0; i < count; ++i) {
    const auto last = i + 1 == count ? kLastFragment : std::uint16_t{0};
    Bytes datagram = make_header(static_cast<std::uint16_t>(i | last));
    const std::size_t start = i * piece_size;
    const ByteView piece = payload.subspan(start, std::min(piece_size, payload.size() - start));
    datagram.insert(datagram.end(), piece.begin(), piece.end());
    datagrams.push_back(std::move(datagram));
  }
  return datagrams;
}

// A word with the top bit set opens a row, and pairs of first and last column follow. Row 5 with
// runs 10 to 12 and 20 to 21 becomes 0x8005, 10, 12, 20, 21.
Bytes EncodeSegments(const SpotImage& image) {
  constexpr std::uint16_t kRowMark = 0x8000;
  Bytes payload;
  int row = -1;
  for (const PixelRun& run : image.Runs(SpotImage::outline_level())) {
    if (run.row != row) Append16(payload, static_cast<std::uint16_t>(run.row | kRowMark));
    row = run.row;
    Append16(payload, static_cast<std::uint16_t>(run.first));
    Append16(payload, static_cast<std::uint16_t>(run.last));
  }
  return payload;
}

Bytes EncodePrecision(const SpotImage& image, std::uint8_t threshold) {
  Bytes payload{threshold};
  for (const PixelRun& run : image.Runs(1)) {
    Append16(payload, static_cast<std::uint16_t>(run.first));
    Append16(payload, static_cast<std::uint16_t>(run.row));
    const auto pixels = image.pixels().subspan(
        static_cast<std::size_t>(run.row) * image.width() + run.first, run.last - run.first + 1);
    payload.insert(payload.end(), pixels.begin(), pixels.end());
    // The zero ends the run, so no pixel within it may be zero; hence the runs at level 1.
    payload.push_back(0);
  }
  return payload;
}

Bytes EncodeMjpeg(const SpotImage& image, const FrameFormat& format) {
  const int quality = format.mjpeg_quality;
  // With two tables, indices 0 and 1 use table 2, and 2 and 3 use table 3. The payload starts with
  // the index, not the table.
  const int table = format.two_mjpeg_tables ? 2 + quality / 2 : quality;
  Bytes payload = EncodeMjpegScan(image.pixels(), image.width(), image.height(), table);
  payload.insert(payload.begin(), static_cast<std::uint8_t>(quality));
  return payload;
}

}  // namespace

std::vector<Bytes> Fragment(MessageType type, std::uint32_t frame_id, ByteView payload) {
  return Split(payload, kPieceSize, [&](std::uint16_t fragment) {
    Bytes header(kHeaderSize);
    header.reserve(kHeaderSize + kPieceSize);
    Write16(header, 0, type);
    Write16(header, 18, fragment);
    Write32(header, 20, frame_id);
    return header;
  });
}

std::vector<Bytes> FragmentPicture(ByteView pixels, int width) {
  constexpr std::size_t kLongestPiece = 832;
  const std::size_t piece_size = std::min<std::size_t>(width, kLongestPiece);
  return Split(pixels, piece_size, [](std::uint16_t fragment) {
    Bytes header(kPictureHeaderSize);
    Write16(header, 0, kGreyscaleFrame);
    Write16(header, 2, fragment);
    return header;
  });
}

Bytes EncodeObjects(std::span<const Sighting> sightings) {
  constexpr float kRound = 1;
  Bytes payload;
  for (const Sighting& sighting : sightings) {
    Append32(payload, std::bit_cast<std::uint32_t>(static_cast<float>(sighting.centre.x)));
    Append32(payload, std::bit_cast<std::uint32_t>(static_cast<float>(sighting.centre.y)));
    Append32(payload, std::bit_cast<std::uint32_t>(kRound));
    // An area of 2 is sent as 510; the lower bound keeps a tiny spot from being sent as 0.
    Append32(payload, static_cast<std::uint32_t>(std::max(1.0, sighting.area * 255)));
    Append32(payload, 0);
  }
  return payload;
}

std::vector<Bytes> FrameEncoder::Encode(const FrameFormat& format, std::uint32_t frame_id,
                                        std::span<const Sighting> sightings) {
  switch (format.type) {
    case kObjectFrame:
      return Fragment(format.type, frame_id, EncodeObjects(sightings));
    case kPrecisionFrame:
      return Fragment(format.type, frame_id, EncodePrecision(Draw(sightings), format.threshold));
    case kMjpegFrame:
      return Fragment(format.type, frame_id, EncodeMjpeg(Draw(sightings, light_), format));
    case kGreyscaleFrame:
      return FragmentPicture(Draw(sightings, light_).pixels(), width_);
    default:
      // Any other type goes out as a segment frame and says so in its header.
      return Fragment(kSegmentFrame, frame_id, EncodeSegments(Draw(sightings)));
  }
}

const SpotImage& FrameEncoder::Draw(std::span<const Sighting> sightings, double light) {
  // Encode asks for light 0 or light_, so after the first frame the image is rebuilt only on a
  // change between the two. The reference returned shows this frame only until the next call.
  if (!image_ || image_->light() != light) image_.emplace(width_, height_, light);
  image_->Clear();
  for (const Sighting& sighting : sightings) image_->Draw(sighting);
  return *image_;
}

}  // namespace simulated_cameras
