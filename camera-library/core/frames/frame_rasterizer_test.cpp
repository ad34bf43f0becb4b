/*
 * Checks the drawing of a frame pixel by pixel. A test sets up the frame and the camera, paints
 * the picture it expects with the bitmap's own line, circle and print functions, and lets
 * Difference draw the frame and name the first pixel that deviates. The fixture already puts the
 * camera hook's pixel into the expected picture, so tests add just what is special to them.
 * Positions are written out as numbers, which pins the layout.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "camera-library/core/frames/bitmap.h"
#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/frame_camera.h"

namespace Vistrel {
namespace {

constexpr int kWidth = 640, kHeight = 200;

struct DrawnCamera : FrameCamera {
  // Extents are inclusive, so the last column is 639 for a width of 640.
  DrawnCamera() { window.SetExtents(0, 0, kWidth - 1, kHeight - 1); }
  std::string Name() const override { return "Lumora #12"; }
  int CameraID() const override { return 7; }
  bool CameraIDValid() const override { return identified; }
  eCameraState State() const override { return eCameraState::kInitialized; }
  bool CustomFPGABits() const override { return identified; }
  // A fraction, printed as a percentage: 0.125 becomes "12.5%".
  double CustomFPGABitDifference() const override { return 0.125; }
  int Exposure() const override { return 50; }
  int Threshold() const override { return 200; }
  int Intensity() const override { return 15; }
  bool TextOverlay() const override { return texts; }
  bool MarkerOverlay() const override { return numbers; }
  int ObjectColor() const override { return 0x123456; }
  Window ImageWindow() const override { return window; }
  float DataRate() const override { return 12345; }
  // One pixel in a colour of its own shows that the hook was called, and called after the
  // background was painted.
  void ModuleFrameRasterize(Frame*, Bitmap& bitmap) override { bitmap.PutPixel(0, 0, 0xABCDEF); }

  // The tests flip these before drawing. `identified` switches both the camera ID and the custom
  // bitstream line.
  bool identified = true;
  bool texts = false;
  bool numbers = false;
  Window window;
};

struct ExpectedText {
  char size;  // small, medium or large
  int x, y;
  std::string text;
  int colour;
};

class FrameRasterizer : public testing::Test {
 protected:
  FrameRasterizer() {
    frame_->Clear();
    frame_->SetCamera(&camera_);
    frame_->SetTimeStamp(1.5);
    expected_.PutPixel(0, 0, 0xABCDEF);
  }

  void ExpectTexts(const std::vector<ExpectedText>& texts) {
    for (const auto& [size, x, y, text, colour] : texts) {
      // Texts are painted in list order; a size letter other than these three would draw nothing.
      if (size == 's') expected_.Print(x, y, text.c_str(), colour);
      if (size == 'm') expected_.PrintMedium(x, y, text.c_str(), colour);
      if (size == 'l') expected_.PrintLarge(x, y, text.c_str(), colour);
    }
  }

  // Empty when the frame is drawn as expected, else the first pixel that differs.
  std::string Difference() {
    Bitmap drawn(kWidth, kHeight, 0, Bitmap::kDepth32);
    // The fill differs from the black of the expected picture, so a pixel that Rasterize fails to
    // write is noticed.
    drawn.Clear(0x55);
    frame_->Rasterize(drawn);
    for (int y = 0; y < kHeight; ++y) {
      for (int x = 0; x < kWidth; ++x) {
        // Compares the three colour bytes; the fourth byte of a 32-bit pixel may differ.
        if (!std::equal(&drawn(x, y), &drawn(x, y) + 3, &expected_(x, y))) {
          return "at " + std::to_string(x) + ", " + std::to_string(y);
        }
      }
    }
    return "";
  }

  // Declared before the frame that points to it, so the camera is destroyed after the frame.
  DrawnCamera camera_;
  std::unique_ptr<Frame> frame_ = std::make_unique<Frame>();
  Bitmap expected_{kWidth, kHeight, 0, Bitmap::kDepth32};
};

TEST_F(FrameRasterizer, WritesWhatFrameAndCameraSay) {
  camera_.texts = true;
  frame_->SetFrameID(7);
  frame_->SetLinkCount(3);
  frame_->SetInvalid(true);
  // A duration of 0 never runs out, so the text can't vanish before the frame is drawn.
  camera_.Health().Report(HealthMonitor::kSegmentOverflow, 0, "Segment Overflow");
  ExpectTexts({
      {'m', 15, kHeight - 25, "Segment Overflow", 0xFFFFFF},
      {'l', 5, 5, "Segment Mode", 0xFFFFFF},
      {'m', 16, 23, "Data    12.3KB/s", 0xFFBEBE},
      {'m', 16, 34, "Time    1.50s", 0xFFBEBE},
      {'m', 16, 48, "FrameID 007", 0xFFBEBE},
      {'m', 16, 59, "Objects 000", 0xFFBEBE},
      {'m', 16, 70, "Segment 0000", 0xFFBEBE},
      {'m', 16, 81, "Merge   0003", 0xFFBEBE},
      {'m', 16, 103, "Empty Frame", 0xFF8C8C},
      {'m', 16, 114, "Corrupt Frame", 0xFF8C8C},
      {'l', 640 - 100 - 5, 5, "Lumora #12", 0xFFFFFF},
      {'m', 640 - 8 * 22 - 15, 23, "12.5% Custom Bitstream", 0xFFBEBE},
      {'m', 640 - 8 * 11 - 15, 34, "Initialized", 0xFFBEBE},
      {'m', 640 - 8 * 13 - 15, 45, "Camera ID   7", 0xFFBEBE},
      {'m', 640 - 8 * 13 - 15, 59, "Exposure   50", 0xFFBEBE},
      {'m', 640 - 8 * 13 - 15, 70, "Threshold 200", 0xFFBEBE},
      {'m', 640 - 8 * 13 - 15, 81, "Intensity  15", 0xFFBEBE},
  });
  EXPECT_EQ(Difference(), "");
}

TEST_F(FrameRasterizer, WritesLessForANarrowGreyscaleImage) {
  camera_.texts = true;
  camera_.identified = false;
  // 419 - 100 + 1 = 320 is below 640, so the name is in the medium font and the state follows at
  // 19. The left edge of 100 must not shift any text.
  camera_.window.SetExtents(100, 0, 419, 199);  // 320 pixels wide
  frame_->SetFrameType(eVideoMode::kGrayscale);
  ExpectTexts({
      {'l', 5, 5, "Grayscale Mode", 0xFFFFFF},
      {'m', 16, 23, "Data    12.3KB/s", 0xFFBEBE},
      {'m', 16, 34, "Time    1.50s", 0xFFBEBE},
      {'m', 16, 48, "FrameID 000", 0xFFBEBE},
      {'m', 16, 59, "Empty Frame", 0xFF8C8C},
      {'m', 320 - 80 - 5, 5, "Lumora #12", 0xFFFFFF},
      {'m', 320 - 8 * 11 - 15, 19, "Initialized", 0xFFBEBE},
      {'m', 320 - 8 * 13 - 15, 33, "Exposure   50", 0xFFBEBE},
      {'m', 320 - 8 * 13 - 15, 44, "Threshold 200", 0xFFBEBE},
      {'m', 320 - 8 * 13 - 15, 55, "Intensity  15", 0xFFBEBE},
  });
  EXPECT_EQ(Difference(), "");
}

TEST_F(FrameRasterizer, DrawsBlobsWhereTheyLieInTheWindow) {
  camera_.numbers = true;
  // The window is as large as the bitmap but starts at (20, 10), so a forgotten offset shows up.
  camera_.window.SetExtents(20, 10, 659, 209);
  frame_->SetFrameType(eVideoMode::kObject);
  frame_->GetSegment(0)->SetSegment(30, 15, 39);
  frame_->SetSegmentCount(1);
  // Centre (120, 60) lands at (100, 50), and the area of 100 gives a radius of 5.64, drawn as 5.
  frame_->Object(0)->SetObject(120, 60, 100, 1024);
  frame_->SetObjectCount(1);

  expected_.HorizontalLine(10, 5, 19, 0x123456);
  expected_.FillCircle(100, 50, 5, 0x123456);
  ExpectTexts({{'s', 100 - 3, 50 - 3, "0", 0xFFFFFF}});
  EXPECT_EQ(Difference(), "");
}

TEST_F(FrameRasterizer, ShowsTheImageWithoutRunsInPrecisionMode) {
  frame_->SetFrameType(eVideoMode::kPrecision);
  frame_->GetSegment(0)->SetSegment(30, 15, 39);
  frame_->SetSegmentCount(1);
  // The size has to equal the window's, or the background would be black instead of the image.
  frame_->PrepareFrameBuffer(kWidth * kHeight, true);
  frame_->GetGrayscaleData()[50 * kWidth + 100] = 200;
  // Gray 200 fills all three channels: 0xC8C8C8. The run set above is left out of the expected
  // picture on purpose.
  expected_.PutPixel(100, 50, 200 * 0x010101);
  EXPECT_EQ(Difference(), "");
}

TEST_F(FrameRasterizer, DrawsIntoBuffersOfKnownDepthsOnly) {
  std::vector<std::uint8_t> buffer(kWidth * kHeight * 4, 0x55);
  const std::vector<std::uint8_t> untouched = buffer;
  // No bitmap has 12 bits per pixel, so not a byte may change.
  frame_->Rasterize(kWidth, kHeight, 0, 12, buffer.data());
  EXPECT_EQ(buffer, untouched);
  frame_->Rasterize(kWidth, kHeight, 0, 24, buffer.data());
  // Byte 3 begins the second pixel, beside the one the hook paints. At 3 bytes per pixel the
  // picture ends after 384000 bytes, and the byte behind it keeps its fill.
  EXPECT_EQ(buffer[3], 0);
  EXPECT_EQ(buffer[kWidth * kHeight * 3], 0x55);
}

TEST_F(FrameRasterizer, NeedsNoCamera) {
  frame_->SetCamera(nullptr);
  // Without the camera its hook isn't called either, so the fixture's pixel is wiped from the
  // expected picture.
  expected_.Clear(0);
  EXPECT_EQ(Difference(), "");
}

}  // namespace
}  // namespace Vistrel
