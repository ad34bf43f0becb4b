/*
 * Checks how a Bitmap stores colours at 8, 16, 24 and 32 bits and what its lines, shapes, texts
 * and scaling leave on the canvas. The tests draw and then compare either the raw buffer, taken
 * with Pixels, or the pattern of zero and non-zero pixels, taken with Picture. Many expected
 * results count on a new canvas being all zeros. Where one canvas serves for several pictures it
 * is cleared or initialised again in between, or the earlier drawing would show in the later one.
 */
#include "camera-library/core/frames/bitmap.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>
#include <string>
#include <utility>
#include <vector>

namespace {

using testing::ElementsAre;
using Vistrel::Bitmap;

// Tests that go through the depths by index list their expected bytes in this order.
constexpr Bitmap::ColorDepth kAllDepths[] = {Bitmap::kDepth8, Bitmap::kDepth16, Bitmap::kDepth24,
                                             Bitmap::kDepth32};

// Takes the whole buffer, including bytes that pad or separate rows, so that a stray write there
// shows up too.
std::vector<uint8_t> Pixels(const Bitmap& bitmap) {
  return {bitmap.GetBits(), bitmap.GetBits() + bitmap.BufferSize()};
}

// The canvas as text, one line a row, with '#' for every pixel that isn't 0.
std::string Picture(const Bitmap& bitmap) {
  std::string picture;
  for (int y = 0; y < bitmap.PixelHeight(); ++y) {
    for (int x = 0; x < bitmap.PixelWidth(); ++x) picture += bitmap.GetPixel(x, y) ? '#' : '.';
    picture += '\n';
  }
  return picture;
}

TEST(Bitmap, StoresAColourInTheBytesOfItsDepth) {
  // At 16 bits, red 0x11 >> 3 = 2, green 0x36 >> 2 = 13 and blue 0x33 >> 3 = 6 make 6 << 11 | 13
  // << 5 | 2 = 0x31A2, stored low byte first.
  const std::vector<uint8_t> expected[] = {
      {0x33}, {0xA2, 0x31}, {0x33, 0x36, 0x11}, {0x33, 0x36, 0x11, 0xFF}};
  // The low bits lost at 16 bits read back as 0: 2 << 3 = 0x10, 13 << 2 = 0x34, 6 << 3 = 0x30. At
  // the other depths the pixel's first byte comes back, repeated for each of its bytes.
  const int read_back[] = {0x33, 0x103430, 0x333333, 0x33333333};
  for (int i = 0; i < 4; ++i) {
    Bitmap bitmap(1, 1, 0, kAllDepths[i]);
    bitmap.PutPixel(0, 0, 0x55113633);
    EXPECT_EQ(Pixels(bitmap), expected[i]);
    EXPECT_EQ(bitmap.GetPixel(0, 0), read_back[i]);
  }
  // PutPixel set the fourth byte to 0xFF above, whereas PutPixelAlpha takes it from the colour's
  // top byte.
  Bitmap bitmap(1, 1, 0, Bitmap::kDepth32);
  bitmap.PutPixelAlpha(0, 0, 0x55113633);
  EXPECT_THAT(Pixels(bitmap), ElementsAre(0x33, 0x36, 0x11, 0x55));
}

TEST(Bitmap, KeepsRedInTheLowBitsOfAColourWord) {
  Bitmap bitmap(2, 1, 0, Bitmap::kDepth16);
  bitmap.PutPixel(0, 0, 0xFF0000);
  bitmap.PutPixel(1, 0, 0x0000FF);
  // Full red is 0x001F and full blue 0xF800. Five bits read back as 31 << 3 = 0xF8, not 0xFF.
  EXPECT_THAT(Pixels(bitmap), ElementsAre(0x1F, 0x00, 0x00, 0xF8));
  EXPECT_EQ(bitmap.GetPixel(0, 0), 0xF80000);
  EXPECT_EQ(bitmap.GetPixel(1, 0), 0x0000F8);
}

TEST(Bitmap, DrawsOnlyInsideTheCanvasAndItsRows) {
  constexpr int kWidth = 11, kHeight = 7, kGap = 5, kMargin = 64;
  std::vector<uint8_t> grey(100, 200);
  for (const Bitmap::ColorDepth depth : kAllDepths) {
    const int pixel_size = depth / 8;
    const int span = kWidth * pixel_size + kGap;
    // The canvas lies within a larger buffer of 77s, so a write before, after or between the rows
    // changes a guard byte. At 24 bits a row spans 11 * 3 + 5 = 38 bytes, of which the last 5 must
    // stay 77.
    std::vector<uint8_t> buffer(kMargin + kHeight * span + kMargin, 77);
    Bitmap bitmap(kWidth, kHeight, span, depth, buffer.data() + kMargin);
    for (const int x : {-40, -1, 0, 5, kWidth - 1, kWidth, 30}) {
      for (const int y : {-40, -1, 0, 3, kHeight - 1, kHeight, 30}) {
        bitmap.PutPixel(x, y, 0xFFFFFF);
        bitmap.PutPixelAlpha(x, y, 0xFFFFFF);
        for (const int end : {-3, 4, kWidth, 40}) {
          bitmap.HorizontalLine(x, y, end, 0xFFFFFF);
          bitmap.HorizontalLineFrom8BitSource(x, y, end, grey.data());
          bitmap.WriteLineSegment(y, x, end, 0xFFFFFF);
          bitmap.Line(x, y, end, end, 0xFFFFFF);
          bitmap.SolidRectangle(x, y, end, end, 0xFFFFFF);
          bitmap.WriteGreyscaleLine(grey.data(), y, end);
        }
        bitmap.Circle(x, y, 9, 0xFFFFFF);
        bitmap.FillCircle(x, y, 4, 0xFFFFFF);
        bitmap.Print(x, y, "Text", 0xFFFFFF);
        bitmap.PrintMedium(x, y, "Text", 0xFFFFFF);
        bitmap.PrintLarge(x, y, "Text", 0xFFFFFF);
      }
    }
    for (size_t i = 0; i < buffer.size(); ++i) {
      const int offset = static_cast<int>(i) - kMargin;
      // Without the test for offset >= 0 the bytes before the canvas would pass, since the
      // remainder of a negative number is negative or 0.
      const bool on_canvas =
          offset >= 0 && offset < kHeight * span && offset % span < kWidth * pixel_size;
      ASSERT_TRUE(on_canvas || buffer[i] == 77) << "depth " << depth << " offset " << offset;
    }
  }
}

TEST(Bitmap, ClampsHorizontalLines) {
  Bitmap bitmap(6, 3, 0, Bitmap::kDepth8);
  // Both ends belong to the line and may come in either order: 3 to -5 fills columns 0 to 3. A
  // line wholly beside the canvas must not be pulled onto its edge.
  bitmap.HorizontalLine(-5, 0, -1, 255);
  bitmap.HorizontalLine(3, 1, -5, 255);
  bitmap.HorizontalLine(4, 2, 60, 255);
  EXPECT_EQ(Picture(bitmap), "......\n####..\n....##\n");
}

TEST(Bitmap, CopiesGreyRows) {
  const uint8_t grey[] = {8, 255};
  const std::vector<uint8_t> lines[] = {{8, 255},
                                        {0x41, 0x08, 0xFF, 0xFF},
                                        {8, 8, 8, 255, 255, 255},
                                        {8, 8, 8, 255, 255, 255, 255, 255}};
  const std::vector<uint8_t> camera_rows[] = {
      {0, 0}, {0x41, 0x08, 0xDF, 0xFF}, {0, 0, 0, 0, 0, 0}, {8, 8, 8, 8, 255, 255, 255, 255}};
  for (int i = 0; i < 4; ++i) {
    Bitmap bitmap(2, 1, 0, kAllDepths[i]);
    // Pixel 0 gets grey[0] although the line starts at -3: the part cut off at the left uses up no
    // source values.
    bitmap.HorizontalLineFrom8BitSource(-3, 0, 1, grey);
    EXPECT_EQ(Pixels(bitmap), lines[i]);
    bitmap.ClearBits();
    // This call leaves 8 and 24 bits untouched and puts the grey value into the alpha byte at 32
    // bits. At 16 bits 255 becomes 0xFFDF, with 62 for green where the line above gives 63.
    bitmap.WriteGreyscaleLine(grey, 0, 2);
    EXPECT_EQ(Pixels(bitmap), camera_rows[i]);
  }
}

TEST(Bitmap, WritesSegmentsWithRedFirst) {
  Bitmap bitmap(3, 1, 0, Bitmap::kDepth32);
  // The row comes first, then the first column and the one after the last, so 2 and 3 write a
  // single pixel. Its bytes run red, green, blue, the reverse of PutPixel's.
  bitmap.WriteLineSegment(0, 2, 3, 0x112233);
  EXPECT_THAT(Pixels(bitmap), ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 0x11, 0x22, 0x33, 255));
  bitmap.ClearBits();
  bitmap.WriteLineSegment(0, 0, 4, 0x112233);
  EXPECT_EQ(Picture(bitmap), "...\n") << "an end beyond the width refuses the segment";
}

TEST(Bitmap, WritesDibSegmentsBottomUpInWholeWords) {
  Bitmap bitmap(1, 1, 0, Bitmap::kDepth8);
  // Three pixels take 9 bytes, padded to 12 a row, hence 24 for two rows.
  bitmap.Initialize(3, 2, 0, Bitmap::kDepth24, nullptr, true);
  ASSERT_EQ(bitmap.BufferSize(), 24);
  // Here the end column is included, and an end of 3 is cut to the last column instead of refused.
  // Row 1 comes first in memory, so pixel 1 of row 0 starts at byte 12 + 3 = 15.
  bitmap.WriteLineSegmentDIB(0, 1, 1, 0x112233);
  bitmap.WriteLineSegmentDIB(1, 2, 3, 0x445566);
  for (const int y : {-1, 2}) bitmap.WriteLineSegmentDIB(y, 0, 2, 0xFFFFFF);
  EXPECT_THAT(Pixels(bitmap), ElementsAre(0, 0, 0, 0, 0, 0, 0x44, 0x55, 0x66, 0, 0, 0,  //
                                          0, 0, 0, 0x11, 0x22, 0x33, 0, 0, 0, 0, 0, 0));
}

TEST(Bitmap, DrawsLinesThroughBothEnds) {
  Bitmap bitmap(7, 4, 0, Bitmap::kDepth8);
  bitmap.Line(0, 0, 6, 3, 1);
  EXPECT_EQ(Picture(bitmap),
            "##.....\n"
            "..##...\n"
            "....##.\n"
            "......#\n");
  // From (3, 1) these ends lead left and right, up and down, along shallow, steep and vertical
  // lines.
  for (const auto& [x, y] :
       std::vector<std::pair<int, int>>{{6, 0}, {0, 3}, {4, 3}, {6, 3}, {3, 0}}) {
    bitmap.ClearBits();
    bitmap.Line(3, 1, x, y, 1);
    EXPECT_EQ(bitmap.GetPixel(3, 1), 1);
    EXPECT_EQ(bitmap.GetPixel(x, y), 1);
  }
}

TEST(Bitmap, StopsLinesAfterTwoThousandPixels) {
  // The canvas is wider than 2000 pixels, so that the limit ends the line and not the edge.
  Bitmap bitmap(2500, 1, 0, Bitmap::kDepth8);
  bitmap.Line(0, 0, 5000, 0, 1);
  EXPECT_EQ(Picture(bitmap), std::string(2000, '#') + std::string(500, '.') + "\n");
}

TEST(Bitmap, DrawsShapes) {
  Bitmap bitmap(7, 7, 0, Bitmap::kDepth24);
  bitmap.Circle(3, 3, 3, 0xFFFFFF);
  EXPECT_EQ(Picture(bitmap),
            "..###..\n"
            ".#...#.\n"
            "#.....#\n"
            "#.....#\n"
            "#.....#\n"
            ".#...#.\n"
            "..###..\n");
  bitmap.ClearBits();
  bitmap.FillCircle(3, 3, 3, 0xFFFFFF);
  EXPECT_EQ(Picture(bitmap),
            "..###..\n"
            ".#####.\n"
            "#######\n"
            "#######\n"
            "#######\n"
            ".#####.\n"
            "..###..\n");
  bitmap.Initialize(6, 4, 0, Bitmap::kDepth8);
  bitmap.Rectangle(1, 0, 4, 3, 1);
  EXPECT_EQ(Picture(bitmap), ".####.\n.#..#.\n.#..#.\n.####.\n");
  bitmap.ClearBits();
  // The corners may come in either order. Column 4 is filled but row 3 is not, whereas Rectangle
  // above draws its last row as well.
  bitmap.SolidRectangle(4, 3, 0, 0, 1);
  EXPECT_EQ(Picture(bitmap), "#####.\n#####.\n#####.\n......\n");
}

// Whether any pixel of the cell at (x, 0) has the text's colour.
bool HasGlyph(const Bitmap& bitmap, int x, int width) {
  for (int i = x; i < x + width; ++i) {
    for (int y = 0; y < bitmap.PixelHeight(); ++y) {
      // The callers pass colour 0 at 8 bits, where the text is expected as 255. That tells it from
      // the black outline, 0, and from the background, 9.
      if (bitmap.GetPixel(i, y) == 255) return true;
    }
  }
  return false;
}

TEST(Bitmap, HasAGlyphForEveryCharacterOfAFont) {
  Bitmap bitmap(10, 15, 0, Bitmap::kDepth8);
  std::set<std::vector<uint8_t>> glyphs;
  for (char c = 33; c < 127; ++c) {
    const char text[] = {c, '\0'};
    // The small and large fonts draw small letters as capitals and must draw nothing for the codes
    // 123 to 126.
    const bool capital_font = c <= 96 || (c >= 'a' && c <= 'z');
    bitmap.Clear(9);
    bitmap.Print(0, 0, text, 0);
    EXPECT_EQ(HasGlyph(bitmap, 0, 10), capital_font) << c;
    bitmap.Clear(9);
    bitmap.PrintLarge(0, 0, text, 0);
    EXPECT_EQ(HasGlyph(bitmap, 0, 10), capital_font) << c;
    bitmap.Clear(9);
    EXPECT_EQ(bitmap.PrintMedium(0, 0, text, 0), 1);
    EXPECT_TRUE(HasGlyph(bitmap, 0, 10)) << c;
    // Looks for duplicates in the medium font only, since in the others 'a' and 'A' share a glyph.
    EXPECT_TRUE(glyphs.insert(Pixels(bitmap)).second) << c << " looks like another character";
  }
}

TEST(Bitmap, AdvancesOverCharactersWithoutGlyph) {
  Bitmap text(80, 15, 0, Bitmap::kDepth8), letters(80, 15, 0, Bitmap::kDepth8);
  // The space and \x80 count as printed and take up their cells: with 8 pixels for each character,
  // 'z' starts at 2 + 3 * 8 = 26.
  EXPECT_EQ(text.PrintMedium(2, 0, "a \x80z", 0), 4);
  letters.PrintMedium(2, 0, "a", 0);
  letters.PrintMedium(26, 0, "z", 0);
  EXPECT_EQ(Pixels(text), Pixels(letters));

  text.ClearBits();
  text.PrintLarge(2, 0, "ab", 0);
  letters.ClearBits();
  letters.PrintLarge(2, 0, "A", 0);
  letters.PrintLarge(12, 0, "B", 0);
  EXPECT_EQ(Pixels(text), Pixels(letters));
}

TEST(Bitmap, PrintsTextsInTheirColourOverABlackOutline) {
  Bitmap bitmap(8, 12, 0, Bitmap::kDepth32);
  bitmap.Clear(100);
  bitmap.PrintMedium(0, 0, "l", 0x0000C8);
  std::set<int> values;
  for (int y = 0; y < 12; ++y) {
    for (int x = 0; x < 8; ++x) {
      // The call operator refers to the pixel's first byte, here blue with 0xC8 = 200, and alpha
      // lies three bytes on. Untouched pixels keep 100 in both.
      values.insert(bitmap(x, y));
      EXPECT_EQ((&bitmap(x, y))[3], bitmap(x, y) == 100 ? 100 : 255) << "alpha";
    }
  }
  EXPECT_THAT(values, ElementsAre(0, 100, 200));
}

TEST(Bitmap, ResizesByNearestPixelAndNeverLeavesTheSource) {
  Bitmap source(4, 4, 0, Bitmap::kDepth8);
  for (int i = 0; i < 16; ++i) source(i % 4, i / 4) = static_cast<uint8_t>(i + 1);
  Bitmap half(2, 2, 0, Bitmap::kDepth8);
  // Halving takes columns 0 and 2 of rows 0 and 2: 1, 3, 9 and 11.
  half.Resize(source);
  EXPECT_THAT(Pixels(half), ElementsAre(1, 3, 9, 11));

  Bitmap tall(2, 4, 3, Bitmap::kDepth8);
  tall.Clear(99);
  // The width sets the step for both directions, 4 / 2 = 2, so the four rows ask for source rows
  // 0, 2, 4 and 6. The last two don't exist and become 0, while the gap byte after each row keeps
  // its 99.
  tall.Resize(source);
  EXPECT_THAT(Pixels(tall), ElementsAre(1, 3, 99, 9, 11, 99, 0, 0, 99, 0, 0, 99));
}

TEST(Bitmap, SharesItsPixelsWithCopies) {
  auto original = std::make_unique<Bitmap>(2, 1, 0, Bitmap::kDepth8);
  Bitmap copy = *original;
  // Written after copying, so a copy with pixels of its own would miss the 5.
  original->PutPixel(1, 0, 5);
  EXPECT_EQ(copy.GetPixel(1, 0), 5);
  original.reset();
  EXPECT_EQ(copy.GetPixel(1, 0), 5) << "the pixels live as long as anyone draws on them";
}

}  // namespace
