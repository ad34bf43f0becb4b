#include "camera-library/core/modules/jpeg_decompressor.h"

#include <csetjmp>
#include <cstddef>
#include <cstdio>
// Needs size_t and FILE declared.
#include <jpeglib.h>

#include <algorithm>
#include <span>

#include "camera-library/core/frames/camera_traits.h"
#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/frame_camera.h"

namespace Vistrel {

// clang-format off
const QuantTable QuantTableOrder = {
     0,  1,  5,  6, 14, 15, 27, 28,
     2,  4,  7, 13, 16, 26, 29, 42,
     3,  8, 12, 17, 25, 30, 41, 43,
     9, 11, 18, 24, 31, 40, 44, 53,
    10, 19, 23, 32, 39, 45, 52, 54,
    20, 22, 33, 38, 46, 51, 55, 60,
    21, 34, 37, 47, 50, 56, 59, 61,
    35, 36, 48, 49, 57, 58, 62, 63};

const QuantTable MJPEGHighQualityQuantTable = {
     6,  4,  4,  6,  8, 14, 18, 21,
     4,  4,  5,  7,  9, 20, 21, 19,
     5,  5,  6,  8, 14, 20, 24, 20,
     5,  6,  8, 10, 18, 30, 28, 22,
     6,  8, 13, 20, 24, 38, 36, 27,
     8, 12, 19, 22, 28, 36, 40, 32,
    17, 22, 27, 30, 36, 42, 42, 35,
    25, 32, 33, 34, 39, 35, 36, 35};

const QuantTable MJPEGStandardQualityQuantTable = {
     8,  5,  5,  8, 12, 20, 25, 30,
     6,  6,  7,  9, 13, 29, 30, 27,
     7,  6,  8, 12, 20, 28, 34, 28,
     7,  8, 11, 14, 25, 43, 40, 31,
     9, 11, 18, 28, 34, 54, 51, 38,
    12, 17, 27, 32, 40, 52, 56, 46,
    24, 32, 39, 43, 51, 60, 60, 50,
    36, 46, 47, 49, 56, 50, 51, 49};

const QuantTable MJPEGLowQualityQuantTable = {
    10,  7,  7, 10, 16, 26, 33, 40,
     8,  8,  9, 12, 17, 38, 39, 36,
     9,  8, 10, 16, 26, 37, 45, 36,
     9, 11, 14, 19, 33, 57, 52, 40,
    12, 14, 24, 36, 44, 71, 67, 50,
    16, 23, 36, 42, 53, 68, 73, 60,
    32, 42, 51, 57, 67, 79, 78, 66,
    47, 60, 62, 64, 73, 65, 67, 64};

const QuantTable MJPEGMinQualityQuantTable = {
    12,  8,  8, 12, 18, 30, 38, 46,
     9,  9, 11, 14, 20, 44, 45, 41,
    11, 10, 12, 18, 30, 43, 52, 42,
    11, 13, 17, 22, 38, 65, 60, 47,
    14, 17, 28, 42, 51, 82, 77, 58,
    18, 26, 41, 48, 61, 78, 85, 69,
    37, 48, 59, 65, 77, 91, 90, 76,
    54, 69, 71, 74, 84, 75, 77, 74};

namespace {

// Everything in front of the scan of a baseline greyscale image. The quantisation table and the size
// are filled in for each image.
constexpr std::array<uint8_t, 328> kJpegHeader = {
    0xFF, 0xD8,
    // JFIF 1.1 without thumbnail
    0xFF, 0xE0, 0x00, 0x10, 'J', 'F', 'I', 'F', 0x00, 0x01, 0x01, 0x00, 0x00, 0x01, 0x00, 0x01, 0x00, 0x00,
    // Quantisation table 0 with 8-bit values
    0xFF, 0xDB, 0x00, 0x43, 0x00,
    0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
    0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
    // Frame: 8 bits a pixel, height, width, one component
    0xFF, 0xC0, 0x00, 0x0B, 0x08, 0, 0, 0, 0, 0x01, 0x01, 0x11, 0x00,
    // The standard's Huffman table for the mean of a luminance block
    0xFF, 0xC4, 0x00, 0x1F, 0x00, 0x00, 0x01, 0x05, 0x01, 0x01, 0x01, 0x01, 0x01, 0x01, 0x00, 0x00,
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x01, 0x02, 0x03, 0x04, 0x05, 0x06, 0x07, 0x08, 0x09, 0x0A,
    0x0B,
    // The standard's Huffman table for the other coefficients
    0xFF, 0xC4, 0x00, 0xB5, 0x10, 0x00, 0x02, 0x01, 0x03, 0x03, 0x02, 0x04, 0x03, 0x05, 0x05, 0x04,
    0x04, 0x00, 0x00, 0x01, 0x7D, 0x01, 0x02, 0x03, 0x00, 0x04, 0x11, 0x05, 0x12, 0x21, 0x31, 0x41,
    0x06, 0x13, 0x51, 0x61, 0x07, 0x22, 0x71, 0x14, 0x32, 0x81, 0x91, 0xA1, 0x08, 0x23, 0x42, 0xB1,
    0xC1, 0x15, 0x52, 0xD1, 0xF0, 0x24, 0x33, 0x62, 0x72, 0x82, 0x09, 0x0A, 0x16, 0x17, 0x18, 0x19,
    0x1A, 0x25, 0x26, 0x27, 0x28, 0x29, 0x2A, 0x34, 0x35, 0x36, 0x37, 0x38, 0x39, 0x3A, 0x43, 0x44,
    0x45, 0x46, 0x47, 0x48, 0x49, 0x4A, 0x53, 0x54, 0x55, 0x56, 0x57, 0x58, 0x59, 0x5A, 0x63, 0x64,
    0x65, 0x66, 0x67, 0x68, 0x69, 0x6A, 0x73, 0x74, 0x75, 0x76, 0x77, 0x78, 0x79, 0x7A, 0x83, 0x84,
    0x85, 0x86, 0x87, 0x88, 0x89, 0x8A, 0x92, 0x93, 0x94, 0x95, 0x96, 0x97, 0x98, 0x99, 0x9A, 0xA2,
    0xA3, 0xA4, 0xA5, 0xA6, 0xA7, 0xA8, 0xA9, 0xAA, 0xB2, 0xB3, 0xB4, 0xB5, 0xB6, 0xB7, 0xB8, 0xB9,
    0xBA, 0xC2, 0xC3, 0xC4, 0xC5, 0xC6, 0xC7, 0xC8, 0xC9, 0xCA, 0xD2, 0xD3, 0xD4, 0xD5, 0xD6, 0xD7,
    0xD8, 0xD9, 0xDA, 0xE1, 0xE2, 0xE3, 0xE4, 0xE5, 0xE6, 0xE7, 0xE8, 0xE9, 0xEA, 0xF1, 0xF2, 0xF3,
    0xF4, 0xF5, 0xF6, 0xF7, 0xF8, 0xF9, 0xFA,
    // Start of the scan
    0xFF, 0xDA, 0x00, 0x08, 0x01, 0x01, 0x00, 0x00, 0x3F, 0x00};
// clang-format on
constexpr size_t kQuantTableOffset = 25;
constexpr size_t kHeightOffset = 94;
constexpr size_t kWidthOffset = 96;
constexpr std::array<uint8_t, 2> kEndOfImage = {0xFF, 0xD9};

constexpr size_t kFirstScratchSize = 65536;
constexpr size_t kMaximumScratchSize = 2097152;

const QuantTable& QuantTableFor(int camera_revision, int quality) {
  if (!TraitsOf(camera_revision).has_four_jpeg_qualities) {
    return quality > 50 ? MJPEGHighQualityQuantTable : MJPEGStandardQualityQuantTable;
  }
  if (quality > 75) return MJPEGHighQualityQuantTable;
  if (quality > 50) return MJPEGStandardQualityQuantTable;
  if (quality > 25) return MJPEGLowQualityQuantTable;
  return MJPEGMinQualityQuantTable;
}

void StoreBigEndian(uint8_t* target, int value) {
  target[0] = static_cast<uint8_t>(value >> 8);
  target[1] = static_cast<uint8_t>(value);
}

// libjpeg reports an error by a call that must not return.
struct JpegReader {
  JpegReader() {
    info.err = jpeg_std_error(&errors);
    info.client_data = this;
    errors.error_exit = [](j_common_ptr info) {
      info->err->output_message(info);
      std::longjmp(static_cast<JpegReader*>(info->client_data)->give_up, 1);
    };
  }
  ~JpegReader() { jpeg_destroy_decompress(&info); }
  JpegReader(const JpegReader&) = delete;
  JpegReader& operator=(const JpegReader&) = delete;

  jpeg_decompress_struct info{};
  jpeg_error_mgr errors{};
  std::jmp_buf give_up;
};

// Reads rows until the image is complete, an error occurs or the data turns out damaged. Nothing
// here may need a destructor, since an error jumps out of it.
void ReadRows(JpegReader& reader, Bytes jpeg, std::span<uint8_t> image) {
  if (setjmp(reader.give_up)) return;
  jpeg_decompress_struct& info = reader.info;
  jpeg_create_decompress(&info);
  jpeg_mem_src(&info, jpeg.data(), jpeg.size());
  jpeg_read_header(&info, TRUE);
  jpeg_start_decompress(&info);
  if (size_t{info.output_width} * info.output_height > image.size()) {
    std::fputs("out of memory\n", stdout);
    return;
  }
  while (info.output_scanline < info.output_height) {
    // Rows come in bands of one block's height. After the band in which the data broke off, libjpeg
    // would make up the rest.
    if (reader.errors.num_warnings > 0 && info.output_scanline % DCTSIZE == 0) return;
    JSAMPROW row = image.data() + size_t{info.output_scanline} * info.output_width;
    jpeg_read_scanlines(&info, &row, 1);
  }
}

// The number of bytes at the start of the image that are filled.
size_t Decode(Bytes jpeg, std::span<uint8_t> image) {
  JpegReader reader;
  ReadRows(reader, jpeg, image);
  return size_t{reader.info.output_scanline} * reader.info.output_width;
}

}  // namespace

cModuleIJGDecompressor::cModuleIJGDecompressor() { scratch_.reserve(kFirstScratchSize); }

bool cModuleIJGDecompressor::PostMJPEGData(FrameCamera* camera, Bytes data, Frame* frame, int width,
                                           int height) {
  const std::span image(frame->GetLateDecodeBuffer(), frame->GetGrayscaleDataSize());
  size_t decoded = 0;
  if (data.size() <= kMaximumScratchSize - kJpegHeader.size() - kEndOfImage.size()) {
    std::lock_guard guard(mutex_);
    BuildJpeg(QuantTableFor(camera->Revision(), frame->MJPEGQuality()), data, width, height);
    decoded = Decode(scratch_, image);
  }
  // The buffer may still hold an older picture.
  std::ranges::fill(image.subspan(decoded), 0);
  frame->SetGrayscaleClear(false);
  return true;
}

void cModuleIJGDecompressor::BuildJpeg(const QuantTable& table, Bytes scan, int width, int height) {
  scratch_.assign(kJpegHeader.begin(), kJpegHeader.end());
  for (size_t i = 0; i < table.size(); ++i) {
    scratch_[kQuantTableOffset + QuantTableOrder[i]] = table[i];
  }
  StoreBigEndian(&scratch_[kHeightOffset], height);
  StoreBigEndian(&scratch_[kWidthOffset], width);
  scratch_.insert(scratch_.end(), scan.begin(), scan.end());
  scratch_.insert(scratch_.end(), kEndOfImage.begin(), kEndOfImage.end());
}

}  // namespace Vistrel
