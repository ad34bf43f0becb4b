/*
 * Compresses a greyscale picture to a complete JPEG file in memory with libjpeg, then cuts out the
 * entropy-coded bytes. ScanOf finds them by stepping from segment to segment. The headers are
 * dropped, so whoever decodes the scan must know the picture's size and quantisation table by
 * other means.
 */
#include "tools/simulated-cameras/mjpeg.h"

#include <cstdio>
#include <cstdlib>
// jpeglib.h needs the two above.
#include <jpeglib.h>

#include <algorithm>

namespace simulated_cameras {
namespace {

// One table per quality index, rows of 8.
constexpr unsigned kQuantisation[4][64] = {
    {12, 8,  8,  12, 18, 30, 38, 46,  //
     9,  9,  11, 14, 20, 44, 45, 41,  //
     11, 10, 12, 18, 30, 43, 52, 42,  //
     11, 13, 17, 22, 38, 65, 60, 47,  //
     14, 17, 28, 42, 51, 82, 77, 58,  //
     18, 26, 41, 48, 61, 78, 85, 69,  //
     37, 48, 59, 65, 77, 91, 90, 76,  //
     54, 69, 71, 74, 84, 75, 77, 74},
    {10, 7,  7,  10, 16, 26, 33, 40,  //
     8,  8,  9,  12, 17, 38, 39, 36,  //
     9,  8,  10, 16, 26, 37, 45, 36,  //
     9,  11, 14, 19, 33, 57, 52, 40,  //
     12, 14, 24, 36, 44, 71, 67, 50,  //
     16, 23, 36, 42, 53, 68, 73, 60,  //
     32, 42, 51, 57, 67, 79, 78, 66,  //
     47, 60, 62, 64, 73, 65, 67, 64},
    {8,  5,  5,  8,  12, 20, 25, 30,  //
     6,  6,  7,  9,  13, 29, 30, 27,  //
     7,  6,  8,  12, 20, 28, 34, 28,  //
     7,  8,  11, 14, 25, 43, 40, 31,  //
     9,  11, 18, 28, 34, 54, 51, 38,  //
     12, 17, 27, 32, 40, 52, 56, 46,  //
     24, 32, 39, 43, 51, 60, 60, 50,  //
     36, 46, 47, 49, 56, 50, 51, 49},
    {6,  4,  4,  6,  8,  14, 18, 21,  //
     4,  4,  5,  7,  9,  20, 21, 19,  //
     5,  5,  6,  8,  14, 20, 24, 20,  //
     5,  6,  8,  10, 18, 30, 28, 22,  //
     6,  8,  13, 20, 24, 38, 36, 27,  //
     8,  12, 19, 22, 28, 36, 40, 32,  //
     17, 22, 27, 30, 36, 42, 42, 35,  //
     25, 32, 33, 34, 39, 35, 36, 35},
};

// What follows the start-of-scan segment, less the end marker.
Bytes ScanOf(std::span<const std::uint8_t> file) {
  constexpr std::uint8_t kStartOfScan = 0xDA;
  std::size_t at = 2;  // the start marker has no length
  // A marker and its length take four bytes; a file that ends before a scan starts yields an empty
  // result.
  while (at + 4 <= file.size()) {
    const std::uint8_t marker = file[at + 1];
    // The big-endian length counts its own two bytes but not the marker's. A segment that begins
    // FF DB 00 43 has length 67, so the step is 69.
    at += 2 + (file[at + 2] << 8 | file[at + 3]);
    if (marker == kStartOfScan) return Bytes(file.begin() + at, file.end() - 2);
  }
  return {};
}

}  // namespace

Bytes EncodeMjpegScan(std::span<const std::uint8_t> pixels, int width, int height,
                      int quality_index) {
  jpeg_compress_struct encoder;
  jpeg_error_mgr errors;
  encoder.err = jpeg_std_error(&errors);
  jpeg_create_compress(&encoder);
  unsigned char* file = nullptr;
  unsigned long size = 0;
  jpeg_mem_dest(&encoder, &file, &size);

  encoder.image_width = width;
  encoder.image_height = height;
  encoder.input_components = 1;
  encoder.in_color_space = JCS_GRAYSCALE;
  jpeg_set_defaults(&encoder);
  // This must follow jpeg_set_defaults, which fills the same slot with a table of its own. A scale
  // of 100 percent leaves the entries as written, and an index of 7 is clamped to 3.
  jpeg_add_quant_table(&encoder, 0, kQuantisation[std::clamp(quality_index, 0, 3)], 100, TRUE);

  jpeg_start_compress(&encoder, TRUE);
  while (encoder.next_scanline < encoder.image_height) {
    JSAMPROW row = const_cast<JSAMPROW>(&pixels[std::size_t{encoder.next_scanline} * width]);
    jpeg_write_scanlines(&encoder, &row, 1);
  }
  jpeg_finish_compress(&encoder);
  // The buffer that jpeg_mem_dest allocates has its final address and size once
  // jpeg_finish_compress has run. ScanOf copies out of it, so it can be freed below.
  Bytes scan = ScanOf({file, size});
  jpeg_destroy_compress(&encoder);
  std::free(file);
  return scan;
}

}  // namespace simulated_cameras
