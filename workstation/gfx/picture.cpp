/*
 * Picks fonts by line height and paints an image with its texts on top.
 */
#include "workstation/gfx/picture.h"

#include <QFontMetrics>
#include <QGuiApplication>
#include <QPainter>

namespace gfx {

QFont GetFont(TextSize size) {
  constexpr double kLettersOfLine = 13.0 / 15;  // Qt wants the size of the letters
  QFont font = QGuiApplication::font();
  // A line of 15 pixels gets letters of 13.
  font.setPixelSize(qRound(static_cast<int>(size) * kLettersOfLine));
  return font;
}

TextMetrics GetTextMetrics(TextSize size) {
  const QFontMetrics metrics(GetFont(size));
  // A type's own average counts its widest symbols too.
  return {metrics.height(), metrics.horizontalAdvance(QLatin1Char('x'))};
}

void Picture::Paint(QPainter& painter, Writer write_figures) const {
  painter.drawImage(QPointF(0, 0), image);
  painter.save();
  for (const Text& text : texts) {
    painter.setFont(GetFont(text.size));
    painter.setPen(text.colour);
    if (text.shaded) {
      const QRectF letters = painter.boundingRect(text.box, text.alignment.toInt(), text.text);
      // An empty text has no letters to measure, so its whole box is filled; otherwise the patch
      // is 3 wider on the left and right.
      const QRectF patch = text.text.isEmpty() ? text.box : letters.adjusted(-3, 0, 3, 0);
      painter.fillRect(patch, text.patch);
    }
    // Without a writer, figures are drawn like other text, which may run past its box.
    if (text.counts && write_figures != nullptr) {
      write_figures(painter, text.box, text.alignment, text.text);
    } else {
      painter.drawText(text.box, text.alignment.toInt() | Qt::TextDontClip, text.text);
    }
  }
  painter.restore();
}

}  // namespace gfx
