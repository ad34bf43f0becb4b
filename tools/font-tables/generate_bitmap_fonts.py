#!/usr/bin/env python3
"""Writes the glyph tables of the camera library's built-in fonts to the standard output.

Usage: generate_bitmap_fonts.py [FOLDER] > camera-library/core/frames/bitmap_fonts.cpp

FOLDER holds the public-domain "fixed" fonts of the X Window System as 5x8.pcf.gz, 6x12.pcf.gz and
9x15.pcf.gz. Debian's package xfonts-base installs them into the default folder.
"""

import gzip
import pathlib
import struct
import sys

DEFAULT_FOLDER = "/usr/share/fonts/X11/misc"
FIRST_CHARACTER = 33

# name, source, cell width and height, advance, left edge of the glyph in its cell, last character
FONTS = [
    ("kSmallFont", "5x8", 7, 8, 6, 1, 96),
    ("kMediumFont", "6x12", 8, 12, 8, 1, 127),
    ("kLargeFont", "9x15", 10, 15, 10, 0, 96),
]


class PcfFont:
    """A compiled font of the one layout that the package uses.

    Numbers are big-endian but for the tables' format words, metrics are single bytes, and bitmap
    rows are padded to 4 bytes with their leftmost pixel in the highest bit.
    """

    ACCELERATORS, METRICS, BITMAPS, ENCODINGS = 2, 4, 8, 32
    FORMATS = {ACCELERATORS: 0x10E, METRICS: 0x10E, BITMAPS: 0x0E, ENCODINGS: 0x0E}

    def __init__(self, path):
        self.data = gzip.open(path).read()
        self.tables = {}
        for i in range(struct.unpack_from("<I", self.data, 4)[0]):
            kind, table_format, _, start = struct.unpack_from("<4I", self.data, 8 + 16 * i)
            self.tables[kind] = start
            if self.FORMATS.get(kind, table_format) != table_format:
                sys.exit(f"{path}: unexpected layout of table {kind}")
        (self.ascent,) = self.read(self.ACCELERATORS, 12, "i")

    def read(self, table, offset, layout):
        return struct.unpack_from(">" + layout, self.data, self.tables[table] + offset)

    def pixels(self, character):
        """The set pixels as (column, row), with row 0 at the top of the font's line."""
        (glyph,) = self.read(self.ENCODINGS, 14 + 2 * character, "H")
        if glyph == 0xFFFF:
            return set()
        metrics = self.read(self.METRICS, 6 + 5 * glyph, "5B")
        left, right, _, ascent, descent = (value - 128 for value in metrics)
        (glyph_count,) = self.read(self.BITMAPS, 4, "I")
        (offset,) = self.read(self.BITMAPS, 8 + 4 * glyph, "I")
        first_row = 24 + 4 * glyph_count + offset
        rows = self.read(self.BITMAPS, first_row, f"{ascent + descent}I")
        return {
            (left + column, self.ascent - ascent + row)
            for row, bits in enumerate(rows)
            for column in range(right - left)
            if bits >> (31 - column) & 1
        }


def cell(pixels, width, height):
    """The glyph in white ('2') with a black outline ('1') as far as the cell has room for it."""

    def code(x, y):
        if (x, y) in pixels:
            return "2"
        around = {(x + dx, y + dy) for dx in (-1, 0, 1) for dy in (-1, 0, 1)}
        return "1" if around & pixels else "0"

    return "".join(code(x, y) for y in range(height) for x in range(width))


def main():
    folder = pathlib.Path(sys.argv[1] if len(sys.argv) > 1 else DEFAULT_FOLDER)
    print("// Made by tools/font-tables/generate_bitmap_fonts.py from the public-domain fixed fonts of")
    print("// the X Window System. Change the script, not this file.")
    print('#include "camera-library/core/frames/bitmap_fonts.h"\n')
    print("namespace Vistrel {\n\n// clang-format off")
    for name, source, width, height, advance, left, last in FONTS:
        font = PcfFont(folder / f"{source}.pcf.gz")
        print(f"\nconst BitmapFont {name} = {{{width}, {height}, {advance}, {FIRST_CHARACTER}, {last},")
        for character in range(FIRST_CHARACTER, last + 1):
            pixels = {(x + left, y) for x, y in font.pixels(character)}
            print(f'    "{cell(pixels, width, height)}"  // {character}')
        print("};")
    print("\n// clang-format on\n\n}  // namespace Vistrel")


if __name__ == "__main__":
    main()
