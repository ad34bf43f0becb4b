#pragma once

#include <QLabel>
#include <QToolButton>

#include "workstation/ui/theme.h"

class QPainter;

// Small controls that all windows share.

// Its text is never taken for markup.
QLabel* MakeLabel(const QString& text, Theme::Role role = Theme::Role::kPlain);
// The dim line in the middle of an empty place that says what belongs there.
QLabel* MakeEmptyHint(const QString& text);

// A button without words. With a second icon it is a check button that shows that one while it is
// checked.
class CCustomButton : public QToolButton {
 public:
  CCustomButton(const QString& icon, const QString& tool_tip, const QString& checked_icon = {});
};

// Draws one line of text whose digits are all equally wide, so that it doesn't jitter while it
// counts.
void DrawFigures(QPainter& painter, const QRectF& area, Qt::Alignment alignment,
                 const QString& text);
qreal FiguresWidth(const QFont& font, const QString& text);

// A label that is drawn in that way.
class FigureLabel : public QLabel {
 public:
  explicit FigureLabel(const QString& text = {});
  QSize sizeHint() const override;
  QSize minimumSizeHint() const override { return sizeHint(); }

 protected:
  void paintEvent(QPaintEvent* event) override;
};
