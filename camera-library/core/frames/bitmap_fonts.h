#pragma once

namespace Vistrel {

// A font of fixed cells with one character per pixel, row by row: '0' leaves the pixel as it is,
// '1' is black and '2' the text's colour.
struct BitmapFont {
  int cell_width;  // pixels, as are the next two
  int cell_height;
  int advance;          // from one character's left edge to the next one's
  int first_character;  // codes of the first and the last glyph
  int last_character;
  const char* glyphs;
};

extern const BitmapFont kSmallFont;   // capitals, digits and punctuation only
extern const BitmapFont kMediumFont;  // all printable ASCII characters
extern const BitmapFont kLargeFont;   // capitals, digits and punctuation only

}  // namespace Vistrel
