/*
 * Keeps position and page as fractions and mirrors them into the integers of QScrollBar. Clicks,
 * drags and the wheel end in SetPos, which clamps, lays out the thumb and then calls
 * position_changed, even if nothing moved. SetPage lays out the thumb without that call.
 */
#include "workstation/ui/controls/custom_scroll_bar.h"

#include <QWheelEvent>
#include <algorithm>

int WheelNotches(const QWheelEvent& event) {
  // Integer division drops part of a notch: 119 gives 0, 240 gives 2.
  return event.angleDelta().y() / QWheelEvent::DefaultDeltasPerStep;
}

CCustomScrollBar::CCustomScrollBar(Qt::Orientation orientation, QWidget* parent)
    : QScrollBar(orientation, parent) {
  constexpr int kThickness = 10;
  orientation == Qt::Horizontal ? setFixedHeight(kThickness) : setFixedWidth(kThickness);
  setFocusPolicy(Qt::ClickFocus);
  setContextMenuPolicy(Qt::NoContextMenu);
  // Qt emits this before it takes the new slider position as its value, so what LayoutThumb sets
  // from here replaces Qt's own step.
  connect(this, &QScrollBar::actionTriggered, this, &CCustomScrollBar::OnAction);
  LayoutThumb();
}

void CCustomScrollBar::SetPos(double position, bool by_user) {
  position_ = std::clamp(position, 0.0, 1.0);
  LayoutThumb();
  if (position_changed) position_changed(by_user);
}

void CCustomScrollBar::SetPage(double page) {
  page_ = std::clamp(page, 0.0, 1.0);
  LayoutThumb();
}

void CCustomScrollBar::Step(int steps) { SetPos(position_ + page_ * steps / 10, true); }

void CCustomScrollBar::LayoutThumb() {
  constexpr int kWhole = 1 << 24;  // Qt counts in integers
  setPageStep(qRound(page_ * kWhole));
  setRange(0, kWhole - pageStep());
  setValue(qRound(position_ * maximum()));
}

void CCustomScrollBar::OnAction(int action) {
  constexpr int kStepsBesideThumb = 3;
  switch (action) {
    case SliderSingleStepSub:
      return Step(-1);
    case SliderSingleStepAdd:
      return Step(1);
    case SliderPageStepSub:
      return Step(-kStepsBesideThumb);
    case SliderPageStepAdd:
      return Step(kStepsBesideThumb);
    default:
      // With a page of 1 the maximum is 0 and can't be a divisor.
      if (maximum() > 0) SetPos(static_cast<double>(sliderPosition()) / maximum(), true);
  }
}

void CCustomScrollBar::wheelEvent(QWheelEvent* event) {
  if (const int notches = WheelNotches(*event); notches != 0) Step(-notches);
}

// The arrow keys belong to the timeline.
void CCustomScrollBar::keyPressEvent(QKeyEvent* event) { event->ignore(); }
