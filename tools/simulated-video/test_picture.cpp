/*
 * Paints a test picture and encodes it as raw YUY2 or as JPEG. The upper half spells the picture's
 * number in sixteen black or white bars, the lower half sets a fixed patch beside the signature
 * colour. Both encoders compute one row per half and repeat it down the height.
 */
#include "tools/simulated-video/test_picture.h"

#include <cmath>

namespace simulated_video {
namespace {

// A picture has only two different rows.
std::vector<Colour> RowOf(const TestPicture& picture, bool upper) {
  std::vector<Colour> row(picture.width);
  for (int x = 0; x < picture.width; ++x) {
    // The leftmost bar is the highest bit: at width 640, x = 0 to 39 select bit 15 and x = 600 to
    // 639 bit 0.
    const uint8_t bar = picture.number >> (15 - x * 16 / picture.width) & 1 ? 255 : 0;
    const Colour patch = x < picture.width / 2 ? Colour{200, 100, 50} : picture.signature;
    row[x] = upper ? Colour{bar, bar, bar} : patch;
  }
  return row;
}

std::vector<uint8_t> ToYuy2(const std::vector<Colour>& row) {
  std::vector<uint8_t> bytes;
  for (size_t x = 0; x < row.size(); ++x) {
    const auto [red, green, blue] = row[x];
    const double luma = 0.299 * red + 0.587 * green + 0.114 * blue;
    // Two neighbours share their chroma: the even pixel supplies the blue difference, the odd one
    // the red.
    const double chroma = x % 2 == 0 ? (blue - luma) / 1.772 : (red - luma) / 1.402;
    bytes.push_back(std::lround(16 + luma * 219 / 255));
    bytes.push_back(std::lround(128 + chroma * 224 / 255));
  }
  return bytes;
}

}  // namespace

std::vector<uint8_t> TestPicture::AsYuy2() const {
  const std::vector<uint8_t> rows[] = {ToYuy2(RowOf(*this, false)), ToYuy2(RowOf(*this, true))};
  std::vector<uint8_t> bytes;
  bytes.reserve(rows[0].size() * height);
  for (int y = 0; y < height; ++y) {
    // The comparison serves as the index: true picks rows[1], the upper one.
    const std::vector<uint8_t>& row = rows[y < height / 2];
    bytes.insert(bytes.end(), row.begin(), row.end());
  }
  return bytes;
}

std::vector<uint8_t> TestPicture::AsJpeg() const {
  const std::vector<Colour> rows[] = {RowOf(*this, false), RowOf(*this, true)};
  return EncodeJpeg(width, height, [&](int y) { return rows[y < height / 2].data(); });
}

}  // namespace simulated_video
