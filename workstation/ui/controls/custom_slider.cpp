/*
 * Keeps a range, a view and a position in frames, and turns clicks, drags, the wheel and the
 * scroll bar into changes of them. A new range goes through ChangeRange, which refuses short ones,
 * and a new view through PlaceView, which clamps it. MoveView also puts the bar in place;
 * OnBarMoved, the way back, calls PlaceView alone. Changes of position end in SetPos, which may in
 * turn move the view.
 */
#include "workstation/ui/controls/custom_slider.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>
#include <cstdint>

#include "workstation/ui/controls/custom_scroll_bar.h"
#include "workstation/ui/theme.h"

namespace {

constexpr int kLeastCheckedView = 20;  // frames
constexpr int kRulerHeight = 26;
constexpr int kMarkerReach = 7;  // pixels to either side

}  // namespace

CCustomSliderCtrl::CCustomSliderCtrl(QWidget* parent)
    : QWidget(parent), bar_(new CCustomScrollBar(Qt::Horizontal, this)) {
  bar_->setObjectName("1501");
  bar_->setAccessibleName("Visible frames");
  bar_->position_changed = [this](bool by_user) {
    // MoveView sets the bar with by_user false. Without this test that call would come back here
    // and place the view a second time, from the bar's fraction.
    if (by_user) OnBarMoved();
  };
  setFixedHeight(kRulerHeight + bar_->height());
  setFocusPolicy(Qt::ClickFocus);
  setAttribute(Qt::WA_OpaquePaintEvent);
}

// --- The range ---

bool CCustomSliderCtrl::SetRange(int minimum, int maximum) {
  const Frames range{minimum, maximum};
  return ChangeRange(range, view_ == range_ ? range : view_);
}

// Both pass the view as it is, so it doesn't grow with the range: with both at 0 to 100,
// SetMax(200) leaves the view at 0 to 100.
bool CCustomSliderCtrl::SetMin(int minimum) { return ChangeRange({minimum, range_.end}, view_); }
bool CCustomSliderCtrl::SetMax(int maximum) { return ChangeRange({range_.start, maximum}, view_); }

bool CCustomSliderCtrl::ChangeRange(Frames range, Frames view) {
  // In 64 bits, since ends far apart would overflow an int. A reversed pair has a negative span
  // and is refused too.
  if (int64_t{range.end} - range.start < kLeastSpan) return false;
  // The range has to be in place first: PlaceView clamps to it, and SetPos ignores a frame outside
  // it.
  range_ = range;
  MoveView(view);
  if (const int inside = std::clamp(position_, range.start, range.end); inside != position_) {
    SetPos(inside, true);
  }
  return true;
}

// --- The view ---

void CCustomSliderCtrl::MoveView(Frames view) {
  PlaceView(view);
  const double hidden = range_.Span() - view_.Span();
  bar_->SetPage(static_cast<double>(view_.Span()) / range_.Span());
  // The 1 keeps the divisor above zero when the view is the whole range and nothing is hidden.
  bar_->SetPos((view_.start - range_.start) / (hidden + 1), false);
}

void CCustomSliderCtrl::PlaceView(Frames view) {
  const int span = std::clamp(view.Span(), kLeastSpan, range_.Span());
  // The span is fitted first, so range_.end - span can't fall below range_.start, as std::clamp
  // requires. A view of 800 to 1000 in a range of 100 to 850 keeps its 200 frames and becomes 650
  // to 850.
  const int start = std::clamp(view.start, range_.start, range_.end - span);
  view_ = {start, start + span};
  update();
  if (view_moved) view_moved(view_);
}

void CCustomSliderCtrl::SetView(int start, int end) {
  if (int64_t{end} - start < kLeastSpan) return;
  // Cutting can leave less than kLeastSpan, which PlaceView widens again: in a range of 100 to
  // 1100, 0 to 105 is cut to 100 to 105 and ends as 100 to 110.
  MoveView(
      {std::clamp(start, range_.start, range_.end), std::clamp(end, range_.start, range_.end)});
}

void CCustomSliderCtrl::SetViewChecked(int first, int second, bool strict) {
  const auto [start, end] = std::minmax(first, second);
  if (int64_t{end} - start < kLeastCheckedView) return;
  if (strict && (start < range_.start || end > range_.end)) return;
  SetView(start, end);
}

void CCustomSliderCtrl::CentreOnRememberedView(int frame) {
  if (remembered_width_ < kLeastCheckedView) return;
  // An odd width puts its extra frame before the centre: 25 around frame 100 is 87 to 112.
  const int end = frame + remembered_width_ / 2;
  MoveView({end - remembered_width_, end});
}

// The bar stays between two frames, or its small steps would never reach the next one.
void CCustomSliderCtrl::OnBarMoved() {
  const int hidden = range_.Span() - view_.Span();
  const int start = range_.start + static_cast<int>(hidden * bar_->GetPos());
  PlaceView({start, start + view_.Span()});
}

// --- The position ---

void CCustomSliderCtrl::SetPos(int frame, bool follow) {
  if (frame < range_.start || frame > range_.end) return;
  if (position_set) position_set(frame);
  position_ = frame;
  update();
  if (view_ == range_ || !follow) return;

  const int span = view_.Span();
  // A twentieth of the view stays free ahead of the position: in a long range, frame 97 moves a
  // view of 0 to 100 to 2 to 102. Below 20 frames the margin is 0, and the view moves only when
  // the frame leaves it.
  const int margin = span / 20;
  if (frame < view_.start + margin) {
    MoveView({frame - margin, frame - margin + span});
  } else if (frame > view_.end - margin) {
    MoveView({frame + margin - span, frame + margin});
  }
}

bool CCustomSliderCtrl::SetPosition(int frame, bool recentre) {
  if (frame < range_.start || frame > range_.end) return false;
  SetPos(frame, true);
  if (recentre) {
    const int start = frame - view_.Span() / 2;
    MoveView({start, start + view_.Span()});
  }
  return true;
}

bool CCustomSliderCtrl::StepForward(bool wrap, bool within_view, int frames) {
  const Frames limits = within_view ? view_ : range_;
  // The position can lie past the view, for instance after a pan, so equality wouldn't do.
  const bool is_at_end = position_ >= limits.end;
  if (is_at_end && !wrap) return false;
  // Cutting the step before the addition keeps a huge one from overflowing. Within the view
  // nothing follows, so the view stays still.
  SetPos(is_at_end ? limits.start : position_ + std::min(frames, range_.end - position_),
         !within_view);
  return true;
}

bool CCustomSliderCtrl::StepBackward(bool wrap, bool within_view, int frames) {
  const Frames limits = within_view ? view_ : range_;
  const bool is_at_start = position_ <= limits.start;
  if (is_at_start && !wrap) return false;
  SetPos(is_at_start ? limits.end : std::max(position_ - frames, range_.start), !within_view);
  return true;
}

// --- The mouse ---

double CCustomSliderCtrl::XOfFrame(int frame) const {
  const double length = width() - 2 * kSideMargin;
  return length / view_.Span() * (frame - view_.start) + kSideMargin;
}

int CCustomSliderCtrl::FrameAtX(int x) const {
  const int length = width() - 2 * kSideMargin;
  if (length <= 0) return position_;
  // Tenths of a frame, in 64 bits: with 100 frames on 1000 pixels, 305 pixels give 305 tenths,
  // rounded down to 30, and 306 are rounded up to 31.
  const int64_t tenths = int64_t{view_.Span()} * (x - kSideMargin) * 10 / length;
  const int64_t frame = view_.start + tenths / 10 + (tenths % 10 > 5 ? 1 : 0);
  return static_cast<int>(std::clamp<int64_t>(frame, 0, INT32_MAX));
}

// However fast the pointer leaves the ruler, the marker arrives at its end.
void CCustomSliderCtrl::DragTo(int x) {
  SetPos(std::clamp(FrameAtX(x), range_.start, range_.end), true);
}

void CCustomSliderCtrl::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return event->ignore();
  is_dragging_ = true;
  const int x = event->pos().x();
  // A press on the marker leaves it alone. In a long view a pixel is many frames, and merely
  // taking hold would shift the position.
  if (std::abs(x - XOfFrame(position_)) > kMarkerReach) DragTo(x);
}

void CCustomSliderCtrl::mouseMoveEvent(QMouseEvent* event) {
  if (is_dragging_ && event->buttons() & Qt::LeftButton) DragTo(event->pos().x());
}

void CCustomSliderCtrl::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) is_dragging_ = false;
}

void CCustomSliderCtrl::wheelEvent(QWheelEvent* event) {
  // SetPos ignores a target outside the range, so three notches back from frame 2 of 0 to 100
  // change nothing.
  if (const int notches = WheelNotches(*event); notches != 0) SetPos(position_ - notches, true);
}

// --- Painting ---

void CCustomSliderCtrl::resizeEvent(QResizeEvent*) {
  bar_->setGeometry(0, kRulerHeight, width(), bar_->height());
}

int CCustomSliderCtrl::TickStep(int view_span) {
  // 1, 2, 5, 10, 20 and so on: the first that makes no more than about a hundred ticks.
  constexpr int kLargestStep = 1'000'000;
  // A step serves up to 100 * step + 2 frames: 5 ends at 502, so 503 gets 10.
  for (int decade = 1; decade < kLargestStep; decade *= 10) {
    for (const int step : {decade, 2 * decade, 5 * decade}) {
      if (view_span <= 100 * step + 2) return step;
    }
  }
  return kLargestStep;
}

void CCustomSliderCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.fillRect(rect(), Theme::kWindow);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(Theme::kLine);
  painter.setBrush(Theme::kWell);
  painter.drawRoundedRect(QRectF(0.5, 0.5, width() - 1, kRulerHeight - 1), Theme::kCorner,
                          Theme::kCorner);

  // The half puts a thin line in the middle of a pixel column; on the border of two, antialiasing
  // would smear it over both.
  const double x = std::round(XOfFrame(position_)) + 0.5;
  const QRectF marker(x - kMarkerReach, 1.5, 2 * kMarkerReach, kRulerHeight - 3);
  painter.setPen(isEnabled() ? Theme::kAccentLight : Theme::kDisabled);
  painter.setBrush(isEnabled() ? Theme::kAccent : Theme::kButton);
  painter.drawRoundedRect(marker, Theme::kCorner, Theme::kCorner);
  // After the marker, whose fill would cover the ticks, and before the marker's own line.
  PaintTicks(painter);
  painter.setPen(isEnabled() ? Theme::kOnAccent : Theme::kDisabled);
  painter.drawLine(QPointF(x, marker.top()), QPointF(x, marker.center().y() - 2));
}

void CCustomSliderCtrl::PaintTicks(QPainter& painter) const {
  constexpr int kMajorTick = 10;  // pixels
  constexpr int kMinorTick = 6;
  constexpr int kNumberSize = 11;
  constexpr int kWidestFullyNumberedView = 30;
  painter.setFont(Theme::Font(kNumberSize));
  const int64_t step = TickStep(view_.Span());
  // Starts at the first multiple of step in the view: from 106 in steps of 5, 110 / 5 * 5 = 110.
  // 64 bits keep the last addition from overflowing near the largest int.
  for (int64_t frame = (view_.start + step - 1) / step * step; frame <= view_.end; frame += step) {
    const bool is_major = frame % (10 * step) == 0;
    const double x = std::round(XOfFrame(static_cast<int>(frame))) + 0.5;
    painter.setPen(is_major ? Theme::kDim : Theme::kDisabled);
    painter.drawLine(QPointF(x, 1), QPointF(x, is_major ? kMajorTick : kMinorTick));
    if (!is_major && view_.Span() > kWidestFullyNumberedView) continue;

    const QString number = QString::number(frame);
    const int length = painter.fontMetrics().horizontalAdvance(number);
    // Centred on its tick, but pushed inward where the control's edge would cut it.
    const double left = std::max<double>(
        Theme::kStep, std::min<double>(x - length / 2.0, width() - length - Theme::kStep));
    const double from_marker = left + length / 2.0 - XOfFrame(position_);
    const bool touches_marker = std::abs(from_marker) < kMarkerReach + length / 2.0;
    if (touches_marker && frame != position_) continue;  // it would pass for the marker's frame

    painter.setPen(isEnabled() ? Theme::kText : Theme::kDisabled);
    painter.drawText(QPointF(left, kRulerHeight - Theme::kStep), number);
  }
}
