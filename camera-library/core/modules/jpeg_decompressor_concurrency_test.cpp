/*
 * Decodes flat grey scans on four threads through one shared decompressor, fifty times each, and
 * compares every result with the grey that its own thread expects. A frame belongs to one thread,
 * so what they share is the decompressor with its scratch buffer, and the camera.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/frame_camera.h"
#include "camera-library/core/modules/jpeg_decompressor.h"
#include "camera-library/core/testing/grey_jpeg_scan_for_tests.h"

namespace Vistrel {
namespace {

// Frames of one camera may be decoded late, by whoever asks for their image first.
TEST(JpegDecompressorConcurrency, KeepsTheImagesOfSeveralThreadsApart) {
  constexpr int kWidth = 160, kHeight = 120;
  FrameCamera camera;
  cModuleIJGDecompressor decompressor;
  // Declared last, so its destructor joins the threads while the decompressor and camera still
  // exist.
  std::vector<std::jthread> threads;
  for (const int level : {8, 10, 12, 14}) {
    threads.emplace_back([&, level] {
      const auto frame = std::make_unique<Frame>();
      frame->PrepareFrameBuffer(kWidth * kHeight, false);
      const std::vector<uint8_t> scan = GreyJpegScan(kWidth, kHeight, level);
      // Level 8 gives 128 plus the table's first value, level 12 one and a half times that offset.
      const std::vector<uint8_t> expected(
          kWidth * kHeight,
          static_cast<uint8_t>(128 + level * MJPEGStandardQualityQuantTable[0] / 8));
      for (int i = 0; i < 50; ++i) {
        decompressor.PostMJPEGData(&camera, scan, frame.get(), kWidth, kHeight);
        const uint8_t* image = frame->GetLateDecodeBuffer();
        ASSERT_TRUE(std::equal(expected.begin(), expected.end(), image));
      }
    });
  }
}

}  // namespace
}  // namespace Vistrel
