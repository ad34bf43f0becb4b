/*
 * Checks the bare scan from the receiver's side. WrapAsFile puts headers and an end marker around
 * it, Decode reads the result with libjpeg, and the test compares the pixels with the picture that
 * went in. The table is written out again here, so that decoding does not lean on the encoder's
 * copy.
 */
#include "tools/simulated-cameras/mjpeg.h"

#include <gtest/gtest.h>

#include <cstdio>
// jpeglib.h needs the one above.
#include <jpeglib.h>

#include <cmath>

namespace simulated_cameras {
namespace {

// Both sizes are multiples of 8, so no block needs padding, and both fit in the low byte of their
// two-byte header fields.
constexpr int kWidth = 200;
constexpr int kHeight = 104;

// The coarsest table, as a host has it.
constexpr std::uint8_t kHostTable[8][8] = {
    {12, 8, 8, 12, 18, 30, 38, 46},   {9, 9, 11, 14, 20, 44, 45, 41},
    {11, 10, 12, 18, 30, 43, 52, 42}, {11, 13, 17, 22, 38, 65, 60, 47},
    {14, 17, 28, 42, 51, 82, 77, 58}, {18, 26, 41, 48, 61, 78, 85, 69},
    {37, 48, 59, 65, 77, 91, 90, 76}, {54, 69, 71, 74, 84, 75, 77, 74}};

// Table by table the way a host rebuilds a file around a scan. The decoder brings the standard
// Huffman tables itself.
Bytes WrapAsFile(const Bytes& scan) {
  // The segment's length of 67 is 2 for itself, 1 for the table's number and 64 for the entries.
  Bytes file{0xFF, 0xD8, 0xFF, 0xDB, 0, 67, 0};
  for (int diagonal = 0; diagonal < 15; ++diagonal) {
    for (int step = 0; step <= diagonal; ++step) {
      // JPEG stores a table in zigzag order: odd diagonals run downwards, even ones upwards. As
      // row and column, diagonal 1 gives (0, 1), (1, 0) and diagonal 2 gives (2, 0), (1, 1), (0,
      // 2).
      const int row = diagonal % 2 ? step : diagonal - step;
      const int column = diagonal - row;
      if (row < 8 && column < 8) file.push_back(kHostTable[row][column]);
    }
  }
  const Bytes frame_and_scan_headers{0xFF, 0xC0, 0,    11, 8, 0, kHeight, 0, kWidth, 1,  1, 0x11,
                                     0,    0xFF, 0xDA, 0,  8, 1, 1,       0, 0,      63, 0};
  file.insert(file.end(), frame_and_scan_headers.begin(), frame_and_scan_headers.end());
  file.insert(file.end(), scan.begin(), scan.end());
  file.insert(file.end(), {0xFF, 0xD9});
  return file;
}

Bytes Decode(const Bytes& file) {
  jpeg_decompress_struct decoder;
  jpeg_error_mgr errors;
  decoder.err = jpeg_std_error(&errors);
  jpeg_create_decompress(&decoder);
  jpeg_mem_src(&decoder, file.data(), file.size());
  jpeg_read_header(&decoder, TRUE);
  jpeg_start_decompress(&decoder);
  Bytes pixels(std::size_t{decoder.output_width} * decoder.output_height);
  while (decoder.output_scanline < decoder.output_height) {
    JSAMPROW row = &pixels[std::size_t{decoder.output_scanline} * decoder.output_width];
    jpeg_read_scanlines(&decoder, &row, 1);
  }
  jpeg_finish_decompress(&decoder);
  // libjpeg counts damaged scan data as a warning and still delivers pixels, so the count has to
  // be checked.
  EXPECT_EQ(errors.num_warnings, 0);
  jpeg_destroy_decompress(&decoder);
  return pixels;
}

TEST(EncodeMjpegScan, AHostRebuildsThePictureFromTheScanAndItsOwnTables) {
  Bytes picture(kWidth * kHeight);
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      // The values stay between 7 and 247, so none of them wraps in the conversion to a byte.
      picture[y * kWidth + x] =
          static_cast<std::uint8_t>(127 + 80 * std::sin(x / 7.0) + 40 * std::cos(y / 5.0));
    }
  }
  const Bytes decoded = Decode(WrapAsFile(EncodeMjpegScan(picture, kWidth, kHeight, 0)));
  ASSERT_EQ(decoded.size(), picture.size());
  double squares = 0;
  for (std::size_t i = 0; i < picture.size(); ++i) squares += std::pow(decoded[i] - picture[i], 2);
  EXPECT_LT(std::sqrt(squares / static_cast<double>(picture.size())), 6);

  // Starting from 0 also requires the coarsest scan to hold something; after that, a higher index
  // has to give a longer scan.
  std::size_t coarser = 0;
  for (int quality = 0; quality < 4; ++quality) {
    const std::size_t size = EncodeMjpegScan(picture, kWidth, kHeight, quality).size();
    EXPECT_GT(size, coarser);
    coarser = size;
  }
}

}  // namespace
}  // namespace simulated_cameras
