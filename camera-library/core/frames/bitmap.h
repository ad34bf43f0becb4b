#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace Vistrel {

struct BitmapFont;

// A canvas over a pixel buffer that it allocates or borrows. Drawing outside the canvas is clipped.
//
// Colours are 0x00RRGGBB. In memory a pixel is one grey byte; a little-endian word with red in its
// low, green in its middle and blue in its high bits; or the bytes blue, green, red and, at 32
// bits, alpha. Rows run top-down.
class Bitmap {
 public:
  // Bits per pixel.
  enum ColorDepth { kDepth8 = 8, kDepth16 = 16, kDepth24 = 24, kDepth32 = 32 };

  // byte_span is the distance between two rows in bytes, 0 for rows without a gap. A buffer that is
  // given is borrowed and must hold height rows; without one the bitmap allocates its own, zeroed.
  Bitmap(int width, int height, int byte_span, ColorDepth depth, uint8_t* buffer = nullptr);
  virtual ~Bitmap() = default;
  // A copy draws into the same pixels.
  Bitmap(const Bitmap&) = default;
  Bitmap& operator=(const Bitmap&) = default;

  // Starts anew with another geometry or buffer. align_rows sizes the buffer for rows of whole
  // 4-byte words, as WriteLineSegmentDIB writes them.
  void Initialize(int width, int height, int byte_span, ColorDepth depth, uint8_t* buffer = nullptr,
                  bool align_rows = false);

  // The first byte of a pixel, which must lie on the canvas.
  uint8_t& operator()(int x, int y) { return *PixelAddress(x, y); }

  int PixelWidth() const { return width_; }
  int PixelHeight() const { return height_; }
  int ByteSpan() const { return byte_span_; }
  int GetBytesPerPixel() const { return bytes_per_pixel_; }
  int GetBitsPerPixel() const { return bytes_per_pixel_ * 8; }
  uint8_t* GetBits() const { return data_; }
  int BufferSize() const { return size_; }

  void Clear(uint8_t value);
  void ClearBits() { Clear(0); }

  void PutPixel(int x, int y, int colour);
  // Takes alpha from the colour's high byte, at 32 bits.
  void PutPixelAlpha(int x, int y, int colour);
  // 0 outside the canvas. At 24 and 32 bits the blue byte, repeated in every byte of the result.
  int GetPixel(int x, int y) const;

  // From x0 to x1, both included.
  void HorizontalLine(int x0, int y, int x1, int colour);
  // The same line in grey values. The source's first byte goes to the first pixel on the canvas.
  void HorizontalLineFrom8BitSource(int x0, int y, int x1, const uint8_t* source);
  // Writes the start of a row, at 16 and 32 bits only. Nothing when count exceeds the width. At 32
  // bits alpha gets the grey value too.
  void WriteGreyscaleLine(const uint8_t* source, int y, int count);
  // Pixels x0 to x1 with red as the first byte, at 16 bits as the usual word; nothing at 8 bits,
  // for swapped ends or for an x1 beyond the width.
  void WriteLineSegment(int y, int x0, int x1, int colour);
  // The same pixels in a buffer whose rows run bottom-up and take whole 4-byte words. Alpha is left
  // as it is.
  void WriteLineSegmentDIB(int y, int x0, int x1, int colour);

  // At most 2,000 pixels.
  void Line(int x0, int y0, int x1, int y1, int colour);
  void Rectangle(int x0, int y0, int x1, int y1, int colour);
  // Includes the column x1 but not the lower of the two rows.
  void SolidRectangle(int x0, int y0, int x1, int y1, int colour);
  void Circle(int center_x, int center_y, int radius, int colour);
  void FillCircle(int center_x, int center_y, int radius, int colour);

  // Texts with their top left corner at (x, y), 6, 8 and 10 pixels a character. The small and the
  // large font have capitals only. Up to 16 bits texts are white whatever the colour.
  void Print(int x, int y, const char* text, int colour);
  // Returns the length of the text.
  int PrintMedium(int x, int y, const char* text, int colour);
  void PrintLarge(int x, int y, const char* text, int colour);

  // Fills this bitmap from the source by nearest sampling. The widths set the scale of both axes;
  // what lies below the source becomes black.
  void Resize(const Bitmap& source);

 private:
  uint8_t* PixelAddress(int x, int y) const {
    return data_ + static_cast<ptrdiff_t>(y) * byte_span_ +
           static_cast<ptrdiff_t>(x) * bytes_per_pixel_;
  }
  bool Contains(int x, int y) const { return x >= 0 && x < width_ && y >= 0 && y < height_; }
  bool ClipRow(int& x0, int y, int& x1) const;
  bool ClipSegment(int y, int& x0, int& x1) const;
  void StorePixel(uint8_t* pixel, int colour, int alpha = 255) const;
  int CalcDIBBytesPerLine() const { return (width_ * bytes_per_pixel_ + 3) / 4 * 4; }

  void CirclePoints(int center_x, int center_y, int x, int y, int colour);
  void CirclePointsFill(int center_x, int center_y, int x, int y, int colour);
  void PrintText(const BitmapFont& font, int x, int y, const char* text, int colour);
  void HorizontalCharacterLine(int x0, int y, int x1, int colour, const char* glyph_row);

  int bytes_per_pixel_;
  int width_;                              // pixels
  int height_;                             // pixels
  int byte_span_;                          // bytes from one row to the next
  int size_;                               // bytes of the whole buffer
  std::shared_ptr<uint8_t[]> own_buffer_;  // empty when the buffer is borrowed
  uint8_t* data_;
};

}  // namespace Vistrel
