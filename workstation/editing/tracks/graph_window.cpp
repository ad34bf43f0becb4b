/*
 * Keeps the state that painting and mouse handling share: the lines, the scale, the selection and
 * the drags. ResetGraph has to make room for the lines before ShowLine can load one. Changes end
 * in Redraw, which holds repaints to one in 30 ms, or in RedrawCurves, which also marks the image
 * of the curves as stale. UpdateScrollBar fits the bar to the data, and ScrollValues does the
 * reverse when the user moves it.
 */
#include "workstation/editing/tracks/graph_window.h"

#include <algorithm>
#include <cmath>

#include "workstation/data/trajectories/track_stream.h"
#include "workstation/document/tracks/track_lists.h"
#include "workstation/ui/controls/custom_scroll_bar.h"

CGraphWnd::CGraphWnd() : value_bar_(new CCustomScrollBar(Qt::Vertical, this)) {
  constexpr std::chrono::milliseconds kRedrawPeriod{30};
  setObjectName("3001");
  setAccessibleName("Trajectory graph");
  setFocusPolicy(Qt::StrongFocus);
  setMouseTracking(true);
  // Qt no longer clears the background, so paintEvent has to cover each pixel, which it does with
  // curves_.
  setAttribute(Qt::WA_OpaquePaintEvent);
  value_bar_->setObjectName("1501");
  value_bar_->setAccessibleName("Visible values");
  // UpdateScrollBar places the bar itself, and that must not scroll the values in turn.
  value_bar_->position_changed = [this](bool by_user) {
    if (by_user) ScrollValues(value_bar_->GetPos());
  };
  pace_.setSingleShot(true);
  pace_.setInterval(kRedrawPeriod);
  connect(&pace_, &QTimer::timeout, this, [this] {
    if (wants_redraw_) Redraw();
  });
}

// --- Lines ---

void CGraphWnd::ResetGraph(int lines) {
  for (CV2LineArray& array : lines_.items) {
    array.RemoveAll();
    for (int line = 0; line < lines; ++line) array.AddLine({});
  }
  selection_.ClearSelection();
  hover_.reset();
  left_drag_.reset();
  view_drag_.reset();
  UpdateScrollBar();
  RedrawCurves();
}

void CGraphWnd::ShowLine(int line, bool show) {
  if (lines_[Axis::kX].GetLine(line) == nullptr || show == IsLineShown(line)) return;
  if (show) LoadLine(line);
  // Or else what is moved or deleted next would be changed in this one, too, and nobody would see.
  if (!show) selection_.ClearSelectionOf(line);
  for (const Axis axis : kGraphAxes) {
    if (!show) lines_[axis].ReplaceLine(line, {});
    // Only the first line shown goes on to set the range; later ones join without moving what is
    // in sight.
    if (lines_[axis].SelectLine(line, show) != 1 || !show) continue;
    float least = 0;
    float greatest = 0;
    lines_[axis].GetValueRange(least, greatest);
    // A damaged file may hold any number.
    const bool is_usable = std::isfinite(greatest - least) && least < greatest;
    // YOfValue divides by the span, so a flat line that stays at 1.0, with a span of 0, gets the
    // default of -1 to 1.
    scale_.values[axis] = is_usable ? GraphScale::Values{least, greatest} : GraphScale::Values{};
  }
  if (hover_ && hover_->line == line) hover_.reset();
  UpdateScrollBar();
  RedrawCurves();
}

bool CGraphWnd::IsLineShown(int line) const {
  return std::ranges::count(GetShownLines(), line) > 0;
}

void CGraphWnd::ReplaceLine(int line) {
  // An Undo in the middle of a drag has taken the drag's own step back.
  if (left_drag_ && !is_moving_samples_) left_drag_->has_moved_samples = false;
  if (!IsLineShown(line)) return;
  LoadLine(line);
  if (hover_ && hover_->line == line) hover_.reset();
  UpdateScrollBar();
  RedrawCurves();
}

void CGraphWnd::LoadLine(int line) {
  LookAtTrack(line, [&](const C3DTrackStream& track) {
    for (CV2LineArray& array : lines_.items) array.ReplaceLine(line, track);
  });
}

std::vector<int> CGraphWnd::GetShownLines() const {
  // ShowLine selects in the arrays of all axes alike, so that of x speaks for them.
  const CV2LineArray& array = lines_[Axis::kX];
  std::vector<int> shown;
  for (int i = 0; i < array.GetSelectedCount(); ++i) shown.push_back(array.GetSelectedId(i));
  return shown;
}

// --- What is shown ---

void CGraphWnd::SetFrameRange(FrameSpan frames) {
  // An empty span would make PixelsPerFrame divide by zero.
  if (frames.first >= frames.last || frames == scale_.frames) return;
  scale_.frames = frames;
  hover_.reset();
  RedrawCurves();
}

void CGraphWnd::SetCursorFrame(int frame) {
  cursor_frame_ = frame;
  Redraw();
}

void CGraphWnd::SetGraphFlag(Axis axis, bool show) {
  axis_shown_[axis] = show;
  hover_.reset();
  UpdateScrollBar();
  RedrawCurves();
}

std::vector<Axis> CGraphWnd::GetShownAxes() const {
  std::vector<Axis> shown;
  for (const Axis axis : kGraphAxes) {
    if (axis_shown_[axis]) shown.push_back(axis);
  }
  return shown;
}

std::optional<FrameSpan> CGraphWnd::GetSelectionSpan() const {
  return selection_.GetSelectionSpan(
      [this](int line, int frame) { return IsInRuns(GetLine(Axis::kX, line).gaps, frame); });
}

void CGraphWnd::SetDrawAxis(std::optional<Axis> axis) {
  draw_axis_ = axis;
  setCursor(axis ? Qt::CrossCursor : Qt::ArrowCursor);
}

// The scroll bar stands in the margin, so that the graph is as wide as the slider below it.
void CGraphWnd::resizeEvent(QResizeEvent*) {
  constexpr int kBarWidth = GraphScale::kSideMargin - 1;  // the last frame stays in sight
  // UpdateScrollBar reckons with this size, so it is set first. No Redraw is needed, as Qt paints
  // after a resize.
  scale_.size = size();
  value_bar_->setFixedWidth(kBarWidth);
  value_bar_->setGeometry(width() - kBarWidth, 0, kBarWidth, height());
  UpdateScrollBar();
  are_curves_stale_ = true;
}

void CGraphWnd::Redraw() {
  // While the timer runs, the request is only noted and its timeout makes up for it: 10 ms after a
  // redraw, the next waits 20 ms more.
  wants_redraw_ = pace_.remainingTime() > 0;
  if (wants_redraw_ || !isVisible()) return;
  update();
  pace_.start();
}

void CGraphWnd::RedrawCurves() {
  are_curves_stale_ = true;
  Redraw();
}

// --- The scroll bar ---

CGraphWnd::DataExtent CGraphWnd::GetDataExtent() const {
  std::optional<DataExtent> extent;
  for (const Axis axis : GetShownAxes()) {
    float least = 0;
    float greatest = 0;
    lines_[axis].GetValueRange(least, greatest);
    // In pixels the axes can be compared in spite of their different ranges. The greatest value
    // has the smaller y.
    const DataExtent own{scale_.YOfValue(axis, greatest), scale_.YOfValue(axis, least)};
    if (!std::isfinite(own.bottom - own.top)) continue;
    if (!extent) extent = own;
    extent = DataExtent{std::min(extent->top, own.top), std::max(extent->bottom, own.bottom)};
  }
  return extent.value_or(DataExtent{0, static_cast<double>(height())});
}

void CGraphWnd::UpdateScrollBar() {
  const auto [top, bottom] = GetDataExtent();
  const bool has_data = !GetShownLines().empty() && bottom > top;
  // With a height of 240, 230 of it inside the margins, and data from y = -110 to 350, half of the
  // 460 pixels fits: the page is 0.5, and so is the position, (120 + 110) / 460.
  value_bar_->SetPage(has_data ? scale_.InnerHeight() / (bottom - top) : 1);
  value_bar_->SetPos(has_data ? (height() / 2.0 - top) / (bottom - top) : 0.5, false);
}

void CGraphWnd::ScrollValues(double position) {
  // Measured once before the loop, which changes the scale that the extent depends on.
  const auto [top, bottom] = GetDataExtent();
  for (const Axis axis : kGraphAxes) {
    // The value at that y moves to the middle and the span stays. With the numbers in
    // UpdateScrollBar, 0.5 finds y = 120, the middle already, and changes nothing.
    const double centre = scale_.ValueAtY(axis, std::lerp(top, bottom, position));
    const double half = scale_.values[axis].Span() / 2;
    scale_.values[axis] = {centre - half, centre + half};
  }
  RedrawCurves();
}
