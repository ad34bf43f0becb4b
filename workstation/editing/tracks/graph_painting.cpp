/*
 * Paints the graph in two layers. PaintCurves puts the grid, the curves, the selected runs and the
 * sample marks into the image curves_, and paintEvent calls it only when that image is stale or
 * the pixel ratio has changed. Over a copy of the image paintEvent then draws the cursor, the
 * hover and the running stroke or band. A curve passes from DrawFrames, which cuts it at the gaps,
 * through TraceFrames, which thins it to pixel columns, to DrawTrace.
 */
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "workstation/doors/doc.h"
#include "workstation/editing/tracks/graph_window.h"
#include "workstation/ui/theme.h"

namespace {

constexpr QColor kHighlightColour{0x00, 0xdc, 0xdc};  // a hovered curve, selected runs
constexpr QColor kSelectedMarkColour{0x00, 0xff, 0xff};
constexpr QColor kCursorColour{0xff, 0xc8, 0x00};

// The middle of the pixel, where a line is sharp.
double OnPixel(double place) { return std::floor(place) + 0.5; }

QPointF PointOnGraph(const GraphScale& scale, Axis axis, int frame, double value) {
  constexpr double kFarOutside = 1e5;  // pixels
  const double y = scale.YOfValue(axis, value);
  // A NaN would pass through the clamp unchanged, so it is caught first; infinities end at the
  // clamp's limits.
  return {scale.XOfFrame(frame), std::isnan(y) ? 0 : std::clamp(y, -kFarOutside, kFarOutside)};
}

// Of the frames that share a column of pixels only the least and the greatest value get in, so a
// long take is drawn quickly and a spike of one frame still shows.
QPolygonF TraceFrames(const GraphScale& scale, Axis axis, const GraphLine& line, FrameSpan frames) {
  const auto point = [&](int frame) {
    return PointOnGraph(scale, axis, frame, line.points[frame].value);
  };
  QPolygonF trace;
  for (int frame = frames.first; frame <= frames.last;) {
    // The first frame of the next column ends this batch: at 4 frames to a pixel, frames 0 to 3 of
    // a view from 0 share one; at 10 pixels to a frame each stands alone. At least one frame is
    // taken, or rounding could keep the loop from advancing.
    const double next_column = scale.ExactFrameAtX(std::floor(scale.XOfFrame(frame)) + 1);
    const int end =
        std::clamp(static_cast<int>(std::ceil(next_column)), frame + 1, frames.last + 1);
    const auto [least, greatest] = std::ranges::minmax_element(
        line.points.begin() + frame, line.points.begin() + end, {}, &GraphLine::Point::value);
    // Whichever of the two comes first in time goes first, so the trace runs from left to right.
    trace << point(static_cast<int>(std::min(least, greatest) - line.points.begin()));
    if (least != greatest) {
      trace << point(static_cast<int>(std::max(least, greatest) - line.points.begin()));
    }
    frame = end;
  }
  return trace;
}

// Wide pens are many times slower than thin ones, so a bold curve is drawn several times.
void DrawTrace(QPainter& painter, const QPolygonF& trace, bool bold) {
  // A lone sample between two gaps makes no line, so it becomes a square of 2 by 2 pixels.
  if (trace.size() == 1) {
    return painter.fillRect(QRectF(trace[0] - QPointF(1, 1), QSizeF(2, 2)), painter.pen().color());
  }
  painter.drawPolyline(trace);
  if (!bold) return;
  for (const QPointF offset : {QPointF(0, -1), QPointF(0, 1), QPointF(1, 0)}) {
    painter.drawPolyline(trace.translated(offset));
  }
}

// Those frames of a span that are in sight, in pieces between the gaps.
void DrawFrames(QPainter& painter, const GraphScale& scale, Axis axis, const GraphLine& line,
                FrameSpan frames, bool bold) {
  // TraceFrames indexes the points unchecked, so the span is cut to the samples there are.
  int first = std::max({frames.first, scale.frames.first, 0});
  const int last =
      std::min({frames.last, scale.frames.last, static_cast<int>(line.points.size()) - 1});
  // Finds the first gap that ends behind the first frame, so the gaps must be in order. With
  // frames 0 to 99 and a gap from 40 whose End() is 50, the pieces are 0 to 39 and 50 to 99. A
  // span that begins inside a gap has an empty first piece, which is skipped.
  auto gap = std::ranges::upper_bound(line.gaps, first, {}, &TrackGap::End);
  for (; first <= last; ++gap) {
    const int end = gap != line.gaps.end() ? std::min(gap->start - 1, last) : last;
    if (first <= end) DrawTrace(painter, TraceFrames(scale, axis, line, {first, end}), bold);
    if (gap == line.gaps.end()) return;
    first = std::max(first, gap->End());
  }
}

}  // namespace

QColor CGraphWnd::ColourOf(Axis axis) {
  static constexpr PerAxis<QColor> kColours{
      {QColor(0xff, 0x5f, 0x5f), QColor(0x4f, 0xcb, 0x4f), QColor(0x74, 0x88, 0xff)}};
  return kColours[axis];
}

int CGraphWnd::GridStep(int view_span) {
  // 5, 10, 20, 50 and so on: the first that makes no more than about ten lines.
  constexpr int kLargestStep = 10'000'000;
  if (view_span <= 30) return 5;
  for (int decade = 10; decade < kLargestStep; decade *= 10) {
    for (const int step : {decade, 2 * decade, 5 * decade}) {
      // A view of 100 frames gets 10, one of 103 gets 20 and one of 250 gets 50; the 2 to spare
      // keep a view of 102 at 10.
      if (view_span <= 10 * step + 2) return step;
    }
  }
  return kLargestStep;
}

void CGraphWnd::paintEvent(QPaintEvent*) {
  // The ratio can change when the window goes to a screen of another density.
  if (are_curves_stale_ || curves_.devicePixelRatio() != devicePixelRatio()) PaintCurves();
  QPainter painter(this);
  painter.drawImage(0, 0, curves_);
  painter.setRenderHint(QPainter::Antialiasing);
  const double cursor = OnPixel(scale_.XOfFrame(cursor_frame_));
  if (cursor >= 0 && cursor <= width()) {
    painter.setPen(kCursorColour);
    painter.drawLine(QLineF(cursor, 0, cursor, height()));
  }
  if (hover_) PaintHover(painter);
  if (!left_drag_ || left_drag_->move_axis) return;
  draw_axis_ ? PaintStroke(painter) : PaintRubberBand(painter);
}

void CGraphWnd::PaintCurves() {
  constexpr double kLeastMarkDistance = 10;  // pixels
  are_curves_stale_ = false;
  // The image has the screen's real pixels, but with its ratio set the painter keeps to the
  // widget's coordinates.
  const QSize pixels = size() * devicePixelRatio();
  if (curves_.size() != pixels) curves_ = QImage(pixels, QImage::Format_RGB32);
  curves_.setDevicePixelRatio(devicePixelRatio());
  curves_.fill(Theme::kWell);
  QPainter painter(&curves_);
  const std::vector<int> shown = GetShownLines();
  if (shown.empty()) {
    painter.setFont(font());
    painter.setPen(Theme::kDim);
    painter.drawText(rect(), Qt::AlignCenter | Qt::TextWordWrap, TellWhatToDo());
    return;
  }
  // Comes before antialiasing is switched on, which would smear the grid's lines over two pixels.
  PaintGrid(painter);
  painter.setRenderHint(QPainter::Antialiasing);
  for (const Axis axis : GetShownAxes()) {
    for (const int line : shown) PaintLine(painter, axis, line);
  }
  // Marks need 10 pixels a frame: a width of 600 shows them up to 60 frames. They follow in a
  // second pass, so no curve runs over them.
  if (width() < kLeastMarkDistance * scale_.FrameCount()) return;
  for (const Axis axis : GetShownAxes()) {
    for (const int line : shown) PaintPointMarks(painter, axis, line);
  }
}

const char* CGraphWnd::TellWhatToDo() const {
  if (lines_[Axis::kX].GetCount() > 0) return "Check trajectories in the list to see their curves";
  return DocIs2DDataActive() && DocGet3DTakeCount(true) > 0
             ? "A recording is played: double-click trajectories in the tree to edit them"
             : "There are no trajectories yet: trajectorize a take, or open a 3D take";
}

void CGraphWnd::PaintGrid(QPainter& painter) const {
  const QRect inner = rect().adjusted(GraphScale::kSideMargin, GraphScale::kTopMargin,
                                      -GraphScale::kSideMargin, -GraphScale::kTopMargin);
  if (!GetShownAxes().empty()) {
    painter.setPen(Theme::kRaised);
    const int step = GridStep(scale_.FrameCount());
    // The first multiple of the step behind the left edge: 40 for a view from 37, 50 for one from
    // 40, where the border stands anyway.
    for (int frame = (scale_.frames.first / step + 1) * step; frame < scale_.frames.last;
         frame += step) {
      const int x = static_cast<int>(scale_.XOfFrame(frame));
      painter.drawLine(x, inner.top(), x, inner.bottom());
    }
    // These lines only quarter the height and stand for no particular values, as each axis has its
    // own.
    for (int quarter = 1; quarter < 4; ++quarter) {
      const int y = inner.top() + inner.height() * quarter / 4;
      painter.drawLine(inner.left(), y, inner.right(), y);
    }
  }
  painter.setPen(Theme::kDisabled);
  painter.drawLine(inner.topLeft(), inner.bottomLeft());
  painter.drawLine(inner.bottomLeft(), inner.bottomRight());
}

void CGraphWnd::PaintLine(QPainter& painter, Axis axis, int line) const {
  painter.setPen(QPen(ColourOf(axis), 0));
  DrawFrames(painter, scale_, axis, GetLine(axis, line), scale_.frames, false);
  const auto selected = selection_.GetAll().find(line);
  if (selected == selection_.GetAll().end()) return;
  painter.setPen(QPen(kHighlightColour, 0));
  // A run's End() lies one behind its last frame, while a span includes its last: a run from 10
  // with End() 15 is drawn from 10 to 14.
  for (const TrackGap& run : selected->second) {
    DrawFrames(painter, scale_, axis, GetLine(axis, line), {run.start, run.End() - 1}, true);
  }
}

void CGraphWnd::PaintPointMarks(QPainter& painter, Axis axis, int line) const {
  constexpr double kMarkSize = 5;  // pixels
  const GraphLine& curve = GetLine(axis, line);
  // The frames at both borders get no mark: a view from 0 to 60 marks 1 to 59.
  const int end = std::min(scale_.frames.last, static_cast<int>(curve.points.size()));
  for (int frame = std::max(scale_.frames.first + 1, 0); frame < end; ++frame) {
    if (IsInRuns(curve.gaps, frame)) continue;
    QRectF mark(0, 0, kMarkSize, kMarkSize);
    mark.moveCenter(PointOnGraph(scale_, axis, frame, curve.points[frame].value));
    const bool is_selected = selection_.IsFrameSelected(line, frame);
    painter.fillRect(mark.toRect(), is_selected ? kSelectedMarkColour : ColourOf(axis));
  }
}

void CGraphWnd::PaintHover(QPainter& painter) const {
  constexpr QPoint kTextOffset{20, -10};
  constexpr QMargins kPadding{Theme::kControlGap, Theme::kStep, Theme::kControlGap, Theme::kStep};
  painter.setPen(QPen(kHighlightColour, 0));
  for (int coat = 0; coat < 3; ++coat) {  // a smoothed line lets the colour below it through
    DrawFrames(painter, scale_, hover_->axis, GetLine(hover_->axis, hover_->line), scale_.frames,
               false);
  }

  QRect box = fontMetrics().boundingRect(QRect(), Qt::AlignLeft, hover_->text) + kPadding;
  box.moveTopLeft(hover_->position + kTextOffset);
  if (box.right() > width() - GraphScale::kSideMargin) {
    box.moveRight(hover_->position.x() - kTextOffset.x());
  }
  // The limit at the top is applied last, so a box taller than the graph still shows its
  // beginning.
  box.moveTop(std::max(std::min(box.top(), height() - box.height()), 0));
  painter.setPen(Qt::NoPen);
  painter.setBrush(Theme::kGap);
  painter.drawRoundedRect(box, Theme::kCorner, Theme::kCorner);
  painter.setPen(ColourOf(hover_->axis));
  painter.drawText(box - kPadding, Qt::AlignLeft | Qt::TextDontClip, hover_->text);
}

void CGraphWnd::PaintStroke(QPainter& painter) const {
  const Stroke& stroke = left_drag_->stroke;
  QPolygonF trace;
  for (int frame = stroke.GetFirst(); frame <= stroke.GetLast(); ++frame) {
    trace << PointOnGraph(scale_, *draw_axis_, frame, stroke.GetValue(frame));
  }
  painter.setPen(QPen(ColourOf(*draw_axis_), 0));
  DrawTrace(painter, trace, true);
}

// With the first and the last frame that it selects.
void CGraphWnd::PaintRubberBand(QPainter& painter) const {
  if (left_drag_->from == left_drag_->to) return;
  const QRectF band = QRectF(QPointF(left_drag_->from), QPointF(left_drag_->to)).normalized();
  painter.setPen(Theme::kText);
  painter.setBrush(Qt::NoBrush);
  // Half a pixel puts the outline onto pixel centres, where it is sharp in spite of antialiasing.
  painter.drawRect(band.translated(0.5, 0.5));

  const auto number = [](double frame) { return QString::number(std::max(frame, 0.0), 'f', 0); };
  // The same rounding as in SelectInRect; if one changes, so must the other, or the numbers would
  // differ from the selection.
  const QString first = number(std::floor(scale_.ExactFrameAtX(band.left())) + 1);
  const QString last = number(std::floor(scale_.ExactFrameAtX(band.right())));
  // Above the band, but low enough that the text is not cut off at the top of the window.
  const double baseline = std::max<double>(band.top() - Theme::kStep, fontMetrics().ascent());
  painter.drawText(QPointF(band.left(), baseline), first);
  if (last == first) return;
  const double behind_first = band.left() + fontMetrics().horizontalAdvance(first + "  ");
  // Right-aligned to the band unless it would run into the first number; then it follows behind
  // that.
  const double right_aligned = band.right() - fontMetrics().horizontalAdvance(last);
  painter.drawText(QPointF(std::max(behind_first, right_aligned), baseline), last);
}
