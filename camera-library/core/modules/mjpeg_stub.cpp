/*
 * Fills the frame's whole grey buffer with dark noise, then prints two centred lines of white text
 * over it if the stated image size fits the buffer. The compressed data and the camera aren't
 * used, so both may be empty or null.
 */
#include "camera-library/core/modules/mjpeg_stub.h"

#include <algorithm>
#include <random>
#include <string_view>

#include "camera-library/core/frames/bitmap.h"
#include "camera-library/core/frames/bitmap_fonts.h"
#include "camera-library/core/frames/frame.h"

namespace Vistrel {

bool cModuleMJPEGStub::PostMJPEGData(FrameCamera* /*camera*/, Bytes /*data*/, Frame* frame,
                                     int width, int height) {
  uint8_t* const image = frame->GetLateDecodeBuffer();
  const size_t size = frame->GetGrayscaleDataSize();
  thread_local std::minstd_rand random;
  // Five bits of the random number give 0 to 31, so the noise lies between 50 and 81.
  std::generate_n(image, size, [] { return static_cast<uint8_t>(50 + (random() >> 4 & 31)); });
  frame->SetGrayscaleClear(false);

  // Dividing avoids an overflow of width * height; the zero check has to come first.
  if (width <= 0 || height <= 0 || size / width < static_cast<size_t>(height)) return true;
  Bitmap bitmap(width, height, width, Bitmap::kDepth8, image);
  constexpr std::string_view kTitle = "-- JPEG Image --";
  constexpr std::string_view kReason = "(No Decoder)";
  constexpr int kWhite = 0xFFFFFF;
  bitmap.PrintLarge(width / 2 - kLargeFont.advance / 2 * static_cast<int>(kTitle.size()),
                    height / 2, kTitle.data(), kWhite);
  bitmap.PrintMedium(width / 2 - kMediumFont.advance / 2 * static_cast<int>(kReason.size()),
                     height / 2 + 20, kReason.data(), kWhite);
  return true;
}

}  // namespace Vistrel
