/*
 * Draws shapes, text and scaled images into a pixel buffer of 8, 16, 24 or 32 bits. Initialize
 * sets the geometry and the buffer that the drawing methods work from. Lines, rectangles and
 * circles are reduced to single pixels or horizontal runs, which are clipped first and then stored
 * by StorePixel, where the depths differ. Circles come from a walk over one octant that is
 * mirrored, and text from character cells drawn row by row. WriteLineSegmentDIB does its own
 * addressing, because its rows run bottom-up.
 */
#include "camera-library/core/frames/bitmap.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "camera-library/core/frames/bitmap_fonts.h"

namespace Vistrel {

namespace {

// Keeps the upper 5, 6 and 5 bits of red, green and blue: 0xFF8000 becomes 31 plus 32 shifted by
// 5, or 0x041F.
uint16_t ColourWord(int colour) {
  const int red = colour >> 16 & 0xFF, green = colour >> 8 & 0xFF, blue = colour & 0xFF;
  return static_cast<uint16_t>(red >> 3 | green >> 2 << 5 | blue >> 3 << 11);
}

// Storing byte by byte keeps the order the same on every platform and needs no aligned address.
void StoreWord(uint8_t* pixel, int word) {
  pixel[0] = static_cast<uint8_t>(word);
  pixel[1] = static_cast<uint8_t>(word >> 8);
}

// Calls draw_points(x, y) for each point of one octant, from the top (0, radius) on.
template <typename DrawPoints>
void WalkCircle(int radius, DrawPoints draw_points) {
  int x = 0;
  int y = radius;
  // The sign tells whether the next point stays on the same row. Radius 3 starts at -1 and visits
  // (0, 3), (1, 3) and (2, 2).
  int decision = (5 - 4 * radius) / 4;
  draw_points(x, y);
  while (x < y) {
    if (decision < 0) {
      decision += 2 * x + 3;
    } else {
      decision += 2 * x + 5 - 2 * y;
      --y;
    }
    ++x;
    draw_points(x, y);
  }
}

int ToUpper(int character) {
  return character >= 'a' && character <= 'z' ? character - 'a' + 'A' : character;
}

}  // namespace

Bitmap::Bitmap(int width, int height, int byte_span, ColorDepth depth, uint8_t* buffer) {
  Initialize(width, height, byte_span, depth, buffer);
}

void Bitmap::Initialize(int width, int height, int byte_span, ColorDepth depth, uint8_t* buffer,
                        bool align_rows) {
  width_ = width;
  height_ = height;
  bytes_per_pixel_ = depth / 8;
  byte_span_ = byte_span == 0 ? width * bytes_per_pixel_ : byte_span;
  // Needs the width and pixel size set above. Three pixels at 24 bits take 9 bytes a row, or 12
  // when aligned, while byte_span_ stays 9.
  size_ = height * (align_rows ? std::max(byte_span_, CalcDIBBytesPerLine()) : byte_span_);
  own_buffer_ = buffer ? nullptr : std::make_shared<uint8_t[]>(size_);
  data_ = buffer ? buffer : own_buffer_.get();
}

// Covers the gaps between rows too.
void Bitmap::Clear(uint8_t value) { std::fill_n(data_, size_, value); }

void Bitmap::StorePixel(uint8_t* pixel, int colour, int alpha) const {
  if (bytes_per_pixel_ == 2) {
    StoreWord(pixel, ColourWord(colour));
    return;
  }
  for (int i = 0; i < std::min(bytes_per_pixel_, 3); ++i) {
    pixel[i] = static_cast<uint8_t>(colour >> (8 * i));
  }
  if (bytes_per_pixel_ == 4) pixel[3] = static_cast<uint8_t>(alpha);
}

void Bitmap::PutPixel(int x, int y, int colour) {
  if (Contains(x, y)) StorePixel(PixelAddress(x, y), colour);
}

void Bitmap::PutPixelAlpha(int x, int y, int colour) {
  if (Contains(x, y)) StorePixel(PixelAddress(x, y), colour, colour >> 24);
}

int Bitmap::GetPixel(int x, int y) const {
  if (!Contains(x, y)) return 0;
  const uint8_t* const pixel = PixelAddress(x, y);
  switch (bytes_per_pixel_) {
    case 2: {
      const int word = pixel[0] | pixel[1] << 8;
      // The bits dropped on storing come back as 0: a red of 255 reads as 248.
      return (word & 0x1F) << 19 | (word >> 5 & 0x3F) << 10 | (word >> 11) << 3;
    }
    case 3:
      return pixel[0] * 0x010101;
    case 4:
      // Unsigned, since a byte from 128 on would overflow an int here.
      return static_cast<int>(pixel[0] * 0x01010101u);
    default:
      return pixel[0];
  }
}

// Orders the ends and clamps them to the canvas. False when nothing of the line is on it.
bool Bitmap::ClipRow(int& x0, int y, int& x1) const {
  if (x0 > x1) std::swap(x0, x1);
  if (y < 0 || y >= height_ || x1 < 0 || x0 >= width_) return false;
  x0 = std::max(x0, 0);
  x1 = std::min(x1, width_ - 1);
  return true;
}

void Bitmap::HorizontalLine(int x0, int y, int x1, int colour) {
  if (!ClipRow(x0, y, x1)) return;
  for (int x = x0; x <= x1; ++x) StorePixel(PixelAddress(x, y), colour);
}

void Bitmap::HorizontalLineFrom8BitSource(int x0, int y, int x1, const uint8_t* source) {
  if (!ClipRow(x0, y, x1)) return;
  if (bytes_per_pixel_ == 1) {
    // The source needs to hold only as many bytes as there are pixels left after clipping.
    std::memcpy(PixelAddress(x0, y), source, x1 - x0 + 1);
    return;
  }
  for (int x = x0; x <= x1; ++x) StorePixel(PixelAddress(x, y), *source++ * 0x010101);
}

void Bitmap::WriteGreyscaleLine(const uint8_t* source, int y, int count) {
  if (y < 0 || y >= height_ || count > width_) return;
  for (int x = 0; x < count; ++x) {
    uint8_t* const pixel = PixelAddress(x, y);
    // A grey of 0 to 31 goes in at bits 0, 6 and 11, so 255 becomes 31 * 2113 = 0xFFDF. The lowest
    // bit of green stays 0.
    if (bytes_per_pixel_ == 2) StoreWord(pixel, source[x] / 8 * (1 + 64 + 2048));
    if (bytes_per_pixel_ == 4) std::fill_n(pixel, 4, source[x]);
  }
}

// The order is checked first, because ClipRow would swap the ends. An x1 equal to the width still
// passes and is clamped.
bool Bitmap::ClipSegment(int y, int& x0, int& x1) const {
  return x0 <= x1 && x1 <= width_ && ClipRow(x0, y, x1);
}

void Bitmap::WriteLineSegment(int y, int x0, int x1, int colour) {
  if (bytes_per_pixel_ == 1 || !ClipSegment(y, x0, x1)) return;
  // StorePixel writes the low byte first, so red and blue change places here. The 16-bit word
  // already has red in its low bits.
  const int red_first = (colour >> 16 & 0xFF) | (colour & 0xFF00) | (colour & 0xFF) << 16;
  for (int x = x0; x <= x1; ++x) {
    StorePixel(PixelAddress(x, y), bytes_per_pixel_ == 2 ? colour : red_first);
  }
}

void Bitmap::WriteLineSegmentDIB(int y, int x0, int x1, int colour) {
  if (!ClipSegment(y, x0, x1)) return;
  const int row = (height_ - y - 1) * CalcDIBBytesPerLine();
  for (int x = x0; x <= x1; ++x) {
    const int offset = row + x * bytes_per_pixel_;
    // A buffer sized without align_rows can be too short: four rows of 9 bytes hold 36, but the
    // row for y = 0 would start at 3 * 12 = 36.
    if (offset + bytes_per_pixel_ > size_) return;
    if (bytes_per_pixel_ == 2) {
      StoreWord(data_ + offset, ColourWord(colour));
      continue;
    }
    for (int i = 0; i < std::min(bytes_per_pixel_, 3); ++i) {
      data_[offset + i] = static_cast<uint8_t>(colour >> (16 - 8 * i));
    }
  }
}

void Bitmap::Line(int x0, int y0, int x1, int y1, int colour) {
  constexpr int kMaximumPixels = 2000;
  const int step_x = x1 >= x0 ? 1 : -1;
  const int step_y = y1 >= y0 ? 1 : -1;
  const int length_x = std::abs(x1 - x0);
  const int length_y = std::abs(y1 - y0);
  const bool steep = length_y > length_x;
  const int major = std::max(length_x, length_y);
  const int minor = std::min(length_x, length_y);
  // Half of a negative number, rounded down; a division would round towards 0.
  int error = minor + ((-major - (x1 >= x0 ? 1 : 2)) >> 1);
  // Pixels off the canvas count too. A single point has a major length of 0 and still gets its
  // pixel.
  for (int count = std::min(major + 1, kMaximumPixels); count > 0; --count) {
    PutPixel(x0, y0, colour);
    // From (0, 0) to (4, 2) the error starts at -1, and the line changes rows after x = 1 and x =
    // 3.
    if (error >= 0) {
      (steep ? x0 : y0) += steep ? step_x : step_y;
      error -= major;
    }
    error += minor;
    (steep ? y0 : x0) += steep ? step_y : step_x;
  }
}

void Bitmap::Rectangle(int x0, int y0, int x1, int y1, int colour) {
  Line(x0, y0, x1, y0, colour);
  Line(x0, y1, x1, y1, colour);
  Line(x0, y0, x0, y1, colour);
  Line(x1, y0, x1, y1, colour);
}

void Bitmap::SolidRectangle(int x0, int y0, int x1, int y1, int colour) {
  const int end = std::min(std::max(y0, y1), height_);
  // Clamping the rows spares the loop those off the canvas, and HorizontalLine clips the columns.
  for (int y = std::max(std::min(y0, y1), 0); y < end; ++y) HorizontalLine(x0, y, x1, colour);
}

void Bitmap::Circle(int center_x, int center_y, int radius, int colour) {
  WalkCircle(radius, [&](int x, int y) { CirclePoints(center_x, center_y, x, y, colour); });
}

void Bitmap::FillCircle(int center_x, int center_y, int radius, int colour) {
  WalkCircle(radius, [&](int x, int y) { CirclePointsFill(center_x, center_y, x, y, colour); });
}

// The points of one octant, mirrored into all eight. Some coincide where octants meet.
void Bitmap::CirclePoints(int center_x, int center_y, int x, int y, int colour) {
  // The walk can overshoot the diagonal by one: radius 1 ends at (1, 0), which only mirrors (0,
  // 1).
  if (x > y) return;
  for (const int side : {-1, 1}) {
    PutPixel(center_x - x, center_y + side * y, colour);
    PutPixel(center_x + x, center_y + side * y, colour);
    PutPixel(center_x - y, center_y + side * x, colour);
    PutPixel(center_x + y, center_y + side * x, colour);
  }
}

void Bitmap::CirclePointsFill(int center_x, int center_y, int x, int y, int colour) {
  if (x > y) return;
  for (const int side : {-1, 1}) {
    HorizontalLine(center_x - x, center_y + side * y, center_x + x, colour);
    HorizontalLine(center_x - y, center_y + side * x, center_x + y, colour);
  }
}

void Bitmap::Print(int x, int y, const char* text, int colour) {
  PrintText(kSmallFont, x, y, text, colour);
}

int Bitmap::PrintMedium(int x, int y, const char* text, int colour) {
  PrintText(kMediumFont, x, y, text, colour);
  return static_cast<int>(std::strlen(text));
}

void Bitmap::PrintLarge(int x, int y, const char* text, int colour) {
  PrintText(kLargeFont, x, y, text, colour);
}

void Bitmap::PrintText(const BitmapFont& font, int x, int y, const char* text, int colour) {
  const bool capitals_only = font.last_character < 'a';
  for (; *text; ++text, x += font.advance) {
    // Without the cast, bytes above 127 would be negative where char is signed.
    const int code = static_cast<unsigned char>(*text);
    const int character = capitals_only ? ToUpper(code) : code;
    // The loop still advances x, so a character that the font lacks leaves a gap.
    if (character < font.first_character || character > font.last_character) continue;
    const char* row =
        font.glyphs + (character - font.first_character) * font.cell_width * font.cell_height;
    for (int r = 0; r < font.cell_height; ++r, row += font.cell_width) {
      HorizontalCharacterLine(x, y + r, x + font.cell_width - 1, colour, row);
    }
  }
}

void Bitmap::HorizontalCharacterLine(int x0, int y, int x1, int colour, const char* glyph_row) {
  // Kept from before the clipping, so that text starting at x = -2 begins with the third column of
  // its glyph.
  const int left = x0;
  if (!ClipRow(x0, y, x1)) return;
  const int foreground = bytes_per_pixel_ > 2 ? colour : 0xFFFFFF;
  for (int x = x0; x <= x1; ++x) {
    const char code = glyph_row[x - left];
    // A '0' leaves the canvas as it is, a '1' draws black and any other code the foreground.
    if (code != '0') StorePixel(PixelAddress(x, y), code == '1' ? 0 : foreground);
  }
}

void Bitmap::Resize(const Bitmap& source) {
  const float scale = static_cast<float>(source.width_) / static_cast<float>(width_);
  for (int y = 0; y < height_; ++y) {
    const int source_y = static_cast<int>(scale * static_cast<float>(y));
    for (int x = 0; x < width_; ++x) {
      const int source_x = static_cast<int>(scale * static_cast<float>(x));
      uint8_t* const pixel = PixelAddress(x, y);
      // Equal depths copy the bytes, alpha included. Otherwise GetPixel converts, so a source of
      // 24 or 32 bits turns grey, and a point outside the source gives 0.
      if (source.bytes_per_pixel_ == bytes_per_pixel_ && source.Contains(source_x, source_y)) {
        std::memcpy(pixel, source.PixelAddress(source_x, source_y), bytes_per_pixel_);
      } else {
        StorePixel(pixel, source.GetPixel(source_x, source_y));
      }
    }
  }
}

}  // namespace Vistrel
