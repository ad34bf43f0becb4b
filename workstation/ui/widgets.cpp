/*
 * Makes the small shared controls and draws text with digits of equal width. LayOutFigures walks
 * through a text once, hands each piece and its place to a callback and returns the width.
 * FiguresWidth runs it with a callback that does nothing, DrawFigures with one that paints, so
 * measuring and drawing can't disagree. FigureLabel takes its size from the first and its picture
 * from the second.
 */
#include "workstation/ui/widgets.h"

#include <QFontMetricsF>
#include <QPainter>
#include <QtMath>
#include <algorithm>

#include "workstation/ui/icons.h"

QLabel* MakeLabel(const QString& text, Theme::Role role) {
  auto* const label = new QLabel;
  // Set before the text, so that the text isn't examined for markup first.
  label->setTextFormat(Qt::PlainText);
  label->setText(text);
  Theme::SetRole(label, role);
  return label;
}

QLabel* MakeEmptyHint(const QString& text) {
  QLabel* const label = MakeLabel(text, Theme::Role::kDim);
  label->setAlignment(Qt::AlignCenter);
  label->setWordWrap(true);
  label->setMargin(Theme::kPanelMargin);
  return label;
}

CCustomButton::CCustomButton(const QString& icon, const QString& tool_tip,
                             const QString& checked_icon) {
  setIcon(ThemeIcon(icon));
  setIconSize({Theme::kIconSize, Theme::kIconSize});
  setToolTip(tool_tip);
  setAccessibleName(tool_tip);
  // The button can be reached by keyboard, but a click on it leaves the focus where it was.
  setFocusPolicy(Qt::TabFocus);
  if (checked_icon.isEmpty()) return;
  setCheckable(true);
  // Captures copies of both icon names, because the connection outlives the constructor's
  // arguments.
  connect(this, &QToolButton::toggled, this,
          [=, this](bool checked) { setIcon(ThemeIcon(checked ? checked_icon : icon)); });
}

// Inter has such digits, but Qt can't ask a font for them before version 6.7.
namespace {

qreal DigitWidth(const QFontMetricsF& metrics) {
  qreal widest = 0;
  for (char digit = '0'; digit <= '9'; ++digit) {
    widest = std::max(widest, metrics.horizontalAdvance(QChar(digit)));
  }
  return widest;
}

// Gives each digit and each stretch of other text its place, counted from the left end. Returns the
// whole width.
template <typename Place>
qreal LayOutFigures(const QFontMetricsF& metrics, const QString& text, Place place) {
  // With digits 8 wide at most, a "1" that is 6 wide and a colon of 3, "1:23" is laid out so: "1"
  // at 1, ":" at 8, the places of "2" and "3" from 11 and 19, and 27 is returned. Another digit in
  // a place moves nothing behind it.
  const qreal digit_width = DigitWidth(metrics);
  qreal x = 0;
  for (qsizetype begin = 0; begin < text.size();) {
    const bool is_digit = text[begin].isDigit();
    // A digit is a piece by itself; other text runs on to the next digit, so its letters keep
    // their usual spacing.
    qsizetype end = begin + 1;
    while (!is_digit && end < text.size() && !text[end].isDigit()) ++end;
    const QString piece = text.mid(begin, end - begin);
    const qreal width = metrics.horizontalAdvance(piece);
    // A narrow digit stands in the middle of its place.
    place(is_digit ? x + (digit_width - width) / 2 : x, piece);
    x += is_digit ? digit_width : width;
    begin = end;
  }
  return x;
}

}  // namespace

qreal FiguresWidth(const QFont& font, const QString& text) {
  return LayOutFigures(QFontMetricsF(font), text, [](qreal, const QString&) {});
}

void DrawFigures(QPainter& painter, const QRectF& area, Qt::Alignment alignment,
                 const QString& text) {
  const QFontMetricsF metrics(painter.font());
  // Negative when the text is wider than the area. It then sticks out on the left if aligned
  // right, and on both sides if centred.
  const qreal spare_width = area.width() - FiguresWidth(painter.font(), text);
  const qreal spare_height = area.height() - metrics.height();
  const qreal left = area.left() + (alignment & Qt::AlignRight     ? spare_width
                                    : alignment & Qt::AlignHCenter ? spare_width / 2
                                                                   : 0);
  const qreal top = area.top() + (alignment & Qt::AlignBottom    ? spare_height
                                  : alignment & Qt::AlignVCenter ? spare_height / 2
                                                                 : 0);
  LayOutFigures(metrics, text, [&](qreal x, const QString& piece) {
    // drawText takes the baseline, so the ascent is added to the top of the line.
    painter.drawText(QPointF(left + x, top + metrics.ascent()), piece);
  });
}

FigureLabel::FigureLabel(const QString& text) {
  setTextFormat(Qt::PlainText);
  setText(text);
}

QSize FigureLabel::sizeHint() const {
  const int height = QLabel::sizeHint().height();
  // Rounded up, since a whole number below the width would cut off the last digit.
  return {qCeil(FiguresWidth(font(), text())), height};
}

void FigureLabel::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  DrawFigures(painter, contentsRect(), alignment(), text());
}
