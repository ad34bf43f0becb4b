/*
 * Compares colours and finds coloured areas in images for tests, and prints colours and rectangles
 * readably when an expectation fails.
 */
#pragma once

#include <gmock/gmock.h>

#include <QColor>
#include <QImage>
#include <QRect>
#include <cstdlib>
#include <ostream>

inline void PrintTo(const QColor& colour, std::ostream* out) {
  *out << colour.name().toStdString();
}
inline void PrintTo(const QRect& area, std::ostream* out) {
  *out << area.width() << " x " << area.height() << " at " << area.x() << ", " << area.y();
}

// But for a renderer's rounding.
inline bool LooksLike(const QColor& a, const QColor& b) {
  return std::abs(a.red() - b.red()) <= 3 && std::abs(a.green() - b.green()) <= 3 &&
         std::abs(a.blue() - b.blue()) <= 3;
}
MATCHER_P3(IsColour, red, green, blue, "") { return LooksLike(arg, QColor(red, green, blue)); }

// Around all pixels of this colour.
inline QRect AreaOf(const QImage& image, const QColor& colour) {
  QRect area;
  for (int y = 0; y < image.height(); ++y) {
    for (int x = 0; x < image.width(); ++x) {
      // A null rectangle united with another gives the other, so the first match starts the area,
      // and without a match it stays null.
      if (LooksLike(image.pixelColor(x, y), colour)) area |= QRect(x, y, 1, 1);
    }
  }
  return area;
}

// Around all that isn't black.
inline QRect LitArea(const QImage& image) {
  // The mask compares exactly, so even a pixel of (1, 0, 0) turns white and counts as lit.
  return AreaOf(image.createMaskFromColor(qRgb(0, 0, 0), Qt::MaskOutColor), Qt::white);
}
