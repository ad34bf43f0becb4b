/*
 * Draws on small grey pictures and compares pixels. TestFrame keeps its rows from the bottom up
 * but is addressed from the top, so a mistake in turning regions or text over shows as a
 * difference. Expected pictures are filled by hand or, for the time, printed on a canvas that
 * begins at the top.
 */
#include "workstation/reference-video/frame_style.h"

#include <gmock/gmock.h>

#include "camera-library/core/frames/bitmap.h"

namespace {

constexpr int kWidth = 160, kHeight = 120;

// Rows from the bottom up, as the video library has them; (x, y) counts from the top.
struct TestFrame {
  explicit TestFrame(uint8_t grey) : bytes(3 * kWidth * kHeight, grey) {}

  // (0, 0) is the first pixel of the last row in memory, at byte 3 * 119 * 160 = 57120.
  uint8_t* Pixel(int x, int y) { return &bytes[3 * ((kHeight - 1 - y) * kWidth + x)]; }
  void Fill(int left, int top, int width, int height, uint8_t grey) {
    for (int y = top; y < top + height; ++y) std::fill_n(Pixel(left, y), 3 * width, grey);
  }
  FramePicture Get() { return {bytes, kWidth, kHeight}; }

  std::vector<uint8_t> bytes;
};

TEST(DisplayStyle, CountsWithinTheRegionAsFarAsThatLiesInThePicture) {
  // The grey of 155 equals the initial threshold, so just the part that is drawn anew turns black.
  // Of the region at y -10 with height 20, rows 0 to 9 remain.
  const struct {
    const char* what;
    FrameRegion region;
    int left, top, right, bottom;  // what becomes black
  } cases[] = {
      {"none", {}, 0, 0, kWidth, kHeight},
      {"one at the left edge counts as none", {0, 10, 20, 20}, 0, 0, kWidth, kHeight},
      {"drawn from right to left", {50, 10, -20, 20}, 0, 0, kWidth, kHeight},
      {"inside", {10, 20, 30, 40}, 10, 20, 40, 60},
      {"beyond the right and lower edge", {150, 110, 100, 100}, 150, 110, kWidth, kHeight},
      {"beyond the upper edge", {10, -10, 30, 20}, 10, 0, 40, 10},
      {"outside", {200, 10, 20, 20}, 0, 0, 0, 0},
      {"below", {10, 120, 20, 20}, 0, 0, 0, 0},
  };
  FrameStyle style;
  style.display = FrameStyle::kThreshold;
  for (const auto& c : cases) {
    TestFrame frame(155);
    ApplyDisplayStyle(style, c.region, frame.Get());
    TestFrame expected(155);
    expected.Fill(c.left, c.top, c.right - c.left, c.bottom - c.top, 0);
    EXPECT_TRUE(frame.bytes == expected.bytes) << c.what;
  }
  // One level brighter must survive, which settles on which side the threshold itself counts.
  TestFrame brighter(156);
  ApplyDisplayStyle(style, {}, brighter.Get());
  EXPECT_EQ(*brighter.Pixel(5, 5), 156);
}

TEST(DisplayStyle, ShowsContours) {
  FrameStyle style;
  // Lies between the widths of the two objects, 50 and 8, so that one contour is drawn and the
  // other left out.
  style.minimum_contour_size = 20;
  TestFrame raw(30);
  raw.Fill(20, 20, 50, 10, 220);
  raw.Fill(100, 20, 8, 10, 220);
  const auto drawn_as = [&](int32_t display) {
    TestFrame frame = raw;
    style.display = display;
    ApplyDisplayStyle(style, {}, frame.Get());
    return frame;
  };
  EXPECT_TRUE(drawn_as(FrameStyle::kRaw).bytes == raw.bytes);

  TestFrame edges = drawn_as(FrameStyle::kContours);
  EXPECT_EQ(*edges.Pixel(40, 25), 0) << "within an object";
  // The detector may put the edge on either side of the border between rows 19 and 20, so one of
  // the two is enough.
  EXPECT_EQ(std::max(*edges.Pixel(40, 19), *edges.Pixel(40, 20)), 255) << "on its edge";

  TestFrame both = drawn_as(FrameStyle::kRawAndContours);
  const auto is_blue = [&](int x, int y) {
    const uint8_t* const pixel = both.Pixel(x, y);
    return pixel[0] == 255 && pixel[1] == 0 && pixel[2] == 0;
  };
  EXPECT_TRUE(is_blue(40, 19) || is_blue(40, 20));
  EXPECT_FALSE(is_blue(104, 19) || is_blue(104, 20)) << "too narrow";
  EXPECT_EQ(*both.Pixel(40, 25), 220);
}

TEST(DisplayStyle, BearsTheSmallestRegions) {
  FrameStyle style;
  for (const int32_t display : {1, 2, 3}) {
    style.display = display;
    // A single pixel in the corner and a strip of two: smaller than the neighbourhoods that edge
    // detection looks at, which must neither throw nor touch pixels elsewhere.
    for (const FrameRegion& region : {FrameRegion{159, 119, 1, 1}, FrameRegion{1, 1, 2, 1}}) {
      TestFrame frame(200);
      ApplyDisplayStyle(style, region, frame.Get());
      OutlineRegion(region, frame.Get());
      EXPECT_EQ(*frame.Pixel(0, 60), 200);
    }
  }
}

TEST(BurnInTime, WritesUprightAndWholeIntoTheLowerRightCorner) {
  TestFrame frame(10);
  BurnInTime(FrameStyle::kSampleTime, 12.345, frame.Get());
  std::vector<uint8_t> top_down(frame.bytes.size(), 10);
  Vistrel::Bitmap canvas(kWidth, kHeight, 0, Vistrel::Bitmap::kDepth24, top_down.data());
  canvas.PrintLarge(kWidth - 100, kHeight - 20, "12.35", 0xB4B4B4);
  // Compared row by row, since the two pictures have their rows in opposite order. Text that was
  // upside down would differ here.
  for (int y = 0; y < kHeight; ++y) {
    ASSERT_TRUE(
        std::equal(frame.Pixel(0, y), frame.Pixel(0, y) + 3 * kWidth, &top_down[3 * kWidth * y]))
        << y;
  }

  TestFrame clock(10);  // ten or eleven characters of ten pixels
  BurnInTime(FrameStyle::kSystemClock, 0, clock.Get());
  // Looks for the text's grey among the bytes of the lowest 20 rows. The background of 10 can't be
  // taken for it.
  const auto has_text = [&](int left, int right) {
    for (int y = kHeight - 20; y < kHeight; ++y) {
      if (std::count(clock.Pixel(left, y), clock.Pixel(left, y) + 3 * (right - left), 0xB4) > 0) {
        return true;
      }
    }
    return false;
  };
  EXPECT_FALSE(has_text(0, kWidth - 110));
  // Ten characters begin at pixel 60 and eleven at 50. Both have their first one between 50 and
  // 70, and nothing further left.
  EXPECT_TRUE(has_text(kWidth - 110, kWidth - 90));
  EXPECT_TRUE(has_text(kWidth - 10, kWidth));

  TestFrame none(10);
  BurnInTime(FrameStyle::kNone, 0, none.Get());
  EXPECT_TRUE(none.bytes == TestFrame(10).bytes);
}

}  // namespace
