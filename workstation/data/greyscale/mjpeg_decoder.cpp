#include "workstation/data/greyscale/mjpeg_decoder.h"

#include <csetjmp>
#include <cstddef>
#include <cstdio>
// Needs size_t and FILE declared.
#include <jpeglib.h>

namespace Vistrel {
namespace {

// libjpeg reports an error by a call that must not return.
struct JpegFile {
  JpegFile() {
    info.err = jpeg_std_error(&errors);
    info.client_data = this;
    errors.error_exit = [](j_common_ptr info) {
      std::longjmp(static_cast<JpegFile*>(info->client_data)->give_up, 1);
    };
    errors.output_message = [](j_common_ptr) {};
  }
  ~JpegFile() { jpeg_destroy_decompress(&info); }
  JpegFile(const JpegFile&) = delete;
  JpegFile& operator=(const JpegFile&) = delete;

  jpeg_decompress_struct info{};
  jpeg_error_mgr errors{};
  std::jmp_buf give_up;
};

// Nothing here may need a destructor, since an error jumps out of it.
bool ReadPicture(JpegFile& file, Bytes jpeg, uint8_t* picture, JDIMENSION width,
                 JDIMENSION height) {
  if (setjmp(file.give_up)) return false;
  jpeg_decompress_struct& info = file.info;
  jpeg_create_decompress(&info);
  jpeg_mem_src(&info, jpeg.data(), jpeg.size());
  jpeg_read_header(&info, TRUE);
  if (info.image_width != width || info.image_height != height) return false;
  info.out_color_space = JCS_GRAYSCALE;
  jpeg_start_decompress(&info);
  while (info.output_scanline < height) {
    JSAMPROW row = picture + size_t{info.output_scanline} * width;
    jpeg_read_scanlines(&info, &row, 1);
  }
  // Warnings stand for stretches that libjpeg had to make up.
  return file.errors.num_warnings == 0;
}

}  // namespace

bool cModuleIPPDecompressor::DecodeFrame(Bytes jpeg, std::span<uint8_t> picture, int width,
                                         int height) {
  if (jpeg.empty() || width < 1 || height < 1) return false;
  if (picture.size() < static_cast<size_t>(width) * static_cast<size_t>(height)) return false;
  JpegFile file;
  return ReadPicture(file, jpeg, picture.data(), static_cast<JDIMENSION>(width),
                     static_cast<JDIMENSION>(height));
}

}  // namespace Vistrel
