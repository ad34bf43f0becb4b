#pragma once

#include <QColor>
#include <QFont>
#include <QImage>
#include <QRectF>
#include <QString>
#include <vector>

class QPainter;

namespace gfx {

// The height of a line of text in logical pixels.
enum class TextSize : int { k12 = 12, k15 = 15, k18 = 18, k24 = 24 };

struct TextMetrics {
  int height = 0;
  int average_width = 0;
};
// In the application's type.
QFont GetFont(TextSize size);
TextMetrics GetTextMetrics(TextSize size);

struct Text {
  QString text{};
  TextSize size = TextSize::k15;
  QRectF box{};  // logical pixels; it only aligns the text and never clips it
  Qt::Alignment alignment = Qt::AlignLeft | Qt::AlignTop;
  QColor colour = Qt::white;
  bool counts = false;  // figures that change while one looks
  // On a dark patch, to be read before a white body too. Without a text the patch fills the box,
  // for the texts that follow.
  bool shaded = false;
  QColor patch{0, 0, 0, 170};
};

// What a canvas has drawn, for a plain widget to paint.
struct Picture {
  QImage image;  // opaque, with its device pixel ratio
  std::vector<Text> texts;

  bool IsEmpty() const { return image.isNull(); }
  // The image at (0, 0), and the texts on top; those that count with `write_figures`, if given.
  using Writer = void (*)(QPainter&, const QRectF&, Qt::Alignment, const QString&);
  void Paint(QPainter& painter, Writer write_figures = nullptr) const;
};

}  // namespace gfx
