/*
 * Compresses a picture in memory with libjpeg, asking the caller for one row at a time from the
 * top.
 */
#include "tools/simulated-video/jpeg.h"

#include <cstdio>
#include <cstdlib>
// It needs FILE.
#include <jpeglib.h>

namespace simulated_video {

std::vector<uint8_t> EncodeJpeg(int width, int height,
                                const std::function<const Colour*(int y)>& row) {
  jpeg_error_mgr errors;
  jpeg_compress_struct codec{};
  // The standard handler ends the process on a fatal error, so no call below is checked.
  codec.err = jpeg_std_error(&errors);
  jpeg_create_compress(&codec);
  unsigned char* jpeg = nullptr;
  unsigned long size = 0;
  jpeg_mem_dest(&codec, &jpeg, &size);
  codec.image_width = width;
  codec.image_height = height;
  codec.input_components = 3;
  codec.in_color_space = JCS_RGB;
  jpeg_set_defaults(&codec);
  jpeg_set_quality(&codec, 90, TRUE);
  // The default of 2 would halve the colour's vertical resolution too; now only the horizontal one
  // is halved.
  codec.comp_info[0].v_samp_factor = 1;
  jpeg_start_compress(&codec, TRUE);
  for (int y = 0; y < height; ++y) {
    auto* samples = const_cast<uint8_t*>(reinterpret_cast<const uint8_t*>(row(y)));
    jpeg_write_scanlines(&codec, &samples, 1);
  }
  jpeg_finish_compress(&codec);
  jpeg_destroy_compress(&codec);
  std::vector<uint8_t> bytes(jpeg, jpeg + size);
  // libjpeg allocated it with malloc and leaves it to the caller.
  std::free(jpeg);
  return bytes;
}

}  // namespace simulated_video
