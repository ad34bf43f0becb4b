/*
 * Arranges the panes around the bars and lets the user drag these. SetSplit notes the wanted
 * position together with the current size, then MoveBars limits it and PlacePanes gives each
 * attached pane its rectangle and emits PanesMoved. A resize starts again from the noted pair, not
 * from the limited position. Mouse moves either highlight the bars under the pointer or, after a
 * press on them, go through SetSplit like any other change.
 */
#include "workstation/ui/split_ctrl.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cstdint>

#include "workstation/ui/theme.h"

namespace {

constexpr int kSplitSlots = 4;

// Where a bar goes when the length across it changes. One at an edge stays there.
int FollowLength(int split, int from, int to, int bar_width, CSplitCtrl::ResizeMode mode) {
  if (from == 0) return split;
  // Within a bar's width of the end counts as being at the end: with length 800 and bar 4 that is
  // from 796 on. The result may lie beyond the last allowed position, as MoveBars limits it
  // afterwards.
  if (split >= from - bar_width) return to;
  if (split <= bar_width) return 0;
  switch (mode) {
    case CSplitCtrl::ResizeMode::kDistanceFromStart:
      return split;
    case CSplitCtrl::ResizeMode::kDistanceFromEnd:
      return split + to - from;
    case CSplitCtrl::ResizeMode::kProportion:
      break;
  }
  // The product is formed in 64 bits so that it can't overflow; 200 of 800 becomes 200 * 1000 /
  // 800 = 250.
  return static_cast<int>(int64_t{split} * to / from);
}

}  // namespace

CSplitCtrl::CSplitCtrl(Type type, int bar_width, const std::array<QWidget*, 4>& panes,
                       QWidget* parent)
    : QWidget(parent), type_(type), bar_width_(bar_width) {
  std::ranges::copy(panes, panes_.begin());
  // With only a horizontal bar the second pane belongs below the first, which is slot 2, not slot
  // 1.
  if (type == Type::kHorizontalBar) std::swap(panes_[1], panes_[2]);
  for (QWidget* const pane : panes) {
    if (pane == nullptr) continue;
    pane->setParent(this);
    pane->installEventFilter(this);
  }
  // Without tracking, Qt reports moves only while a button is held, and the bars wouldn't light up
  // under the pointer.
  setMouseTracking(true);
  SetSplit({width(), height()});
}

void CSplitCtrl::SetFrames(int width, const QColor& active, const QColor& inactive) {
  frame_width_ = width;
  active_colour_ = active;
  inactive_colour_ = inactive;
  PlacePanes();
}

void CSplitCtrl::SetBackgroundColour(const QColor& colour) {
  inactive_colour_ = colour;
  update();
}

void CSplitCtrl::SetActivePane(int slot) {
  active_pane_ = slot;
  update();
}

void CSplitCtrl::SetResizeModes(ResizeMode x, ResizeMode y) {
  x_mode_ = x;
  y_mode_ = y;
}

// --- Places ---

QSize CSplitCtrl::HalfBars() const {
  return {type_ != Type::kHorizontalBar ? bar_width_ / 2 : 0,
          type_ != Type::kVerticalBar ? bar_width_ / 2 : 0};
}

// A missing bar has half 0 and a split equal to the full length, so the slots beyond it come out
// with no extent. With 800 x 600, bars of 4 and split (400, 300), slot 3 is at (402, 302) and
// measures 398 x 298.
QRect CSplitCtrl::GetSlotRect(int slot) const {
  const QSize half = HalfBars();
  const bool is_right = slot % 2 == 1;
  const bool is_below = slot >= 2;
  const int left = is_right ? split_.x() + half.width() : 0;
  const int top = is_below ? split_.y() + half.height() : 0;
  const int right = is_right ? width() : split_.x() - half.width();
  const int bottom = is_below ? height() : split_.y() - half.height();
  return {left, top, right - left, bottom - top};
}

QRect CSplitCtrl::GetPaneRect(int slot) const {
  if (slot < 0 || slot >= kSplitSlots) return {};
  const QRect inside =
      GetSlotRect(slot).adjusted(frame_width_, frame_width_, -frame_width_, -frame_width_);
  // A frame wider than the slot would give negative sizes; these become a plain empty rectangle,
  // on which PlacePanes hides the pane.
  return inside.isEmpty() ? QRect() : inside;
}

QRect CSplitCtrl::GetBarRect(Qt::Orientation bar) const {
  const QSize half = HalfBars();
  if (bar == Qt::Vertical) return {split_.x() - half.width(), 0, 2 * half.width(), height()};
  return {0, split_.y() - half.height(), width(), 2 * half.height()};
}

void CSplitCtrl::SetSplit(QPoint split) {
  // Kept unlimited, along with the size it refers to; the two must change together, since
  // FollowLength relates one to the other.
  chosen_split_ = split;
  size_when_chosen_ = size();
  MoveBars(split);
}

void CSplitCtrl::MoveBars(QPoint split) {
  // Where there is no bar, the first panes have all the room.
  const auto within = [](int value, int half, int length) {
    // The lower limit is applied last, so it wins when the splitter is narrower than the bar.
    return half == 0 ? length : std::max(half, std::min(value, length - half));
  };
  const QSize half = HalfBars();
  split_ = {within(split.x(), half.width(), width()), within(split.y(), half.height(), height())};
  PlacePanes();
}

void CSplitCtrl::PlacePanes() {
  for (int slot = 0; slot < kSplitSlots; ++slot) {
    QWidget* const pane = panes_[slot];
    if (pane == nullptr || pane->isWindow()) continue;
    const QRect place = GetPaneRect(slot);
    pane->setGeometry(place);
    pane->setVisible(!place.isEmpty());
  }
  update();
  Q_EMIT PanesMoved();
}

void CSplitCtrl::resizeEvent(QResizeEvent*) {
  // Always from what was chosen, so that many small steps don't add their rounding up.
  const QSize from = size_when_chosen_;
  MoveBars({FollowLength(chosen_split_.x(), from.width(), width(), bar_width_, x_mode_),
            FollowLength(chosen_split_.y(), from.height(), height(), bar_width_, y_mode_)});
}

void CSplitCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  for (int slot = 0; slot < kSplitSlots && frame_width_ > 0; ++slot) {
    const QRect place = GetSlotRect(slot);
    if (place.isEmpty()) continue;
    // What remains of the slot around the pane; for a slot too small for its pane that is the
    // whole slot.
    const QRegion frame = QRegion(place) - GetPaneRect(slot);
    for (const QRect& edge : frame) {
      painter.fillRect(edge, slot == active_pane_ ? active_colour_ : inactive_colour_);
    }
  }
  for (const Qt::Orientation bar : {Qt::Horizontal, Qt::Vertical}) {
    painter.fillRect(GetBarRect(bar), Theme::kWindow);
  }
  // A second pass, because the plain vertical bar would otherwise paint over the crossing of a
  // highlighted horizontal one.
  for (const Qt::Orientation bar : {Qt::Horizontal, Qt::Vertical}) {
    if (highlighted_ & bar) painter.fillRect(GetBarRect(bar), Theme::kAccent);
  }
}

// --- Dragging ---

Qt::Orientations CSplitCtrl::BarsAt(QPoint point) const {
  Qt::Orientations bars;
  for (const Qt::Orientation bar : {Qt::Horizontal, Qt::Vertical}) {
    const QRect place = GetBarRect(bar);
    bars.setFlag(bar, !place.isEmpty() && place.contains(point));
  }
  return bars;
}

void CSplitCtrl::Highlight(Qt::Orientations bars) {
  if (bars == highlighted_) return;
  highlighted_ = bars;
  // A horizontal bar moves up and down and so gets the vertical split cursor, and the other way
  // round.
  setCursor(!bars                    ? Qt::ArrowCursor
            : bars == Qt::Horizontal ? Qt::SplitVCursor
            : bars == Qt::Vertical   ? Qt::SplitHCursor
                                     : Qt::SizeAllCursor);
  update();
}

void CSplitCtrl::mousePressEvent(QMouseEvent* event) {
  // At the crossing this holds both bars, so both follow the pointer; away from the bars it is
  // empty and no drag begins.
  if (event->button() == Qt::LeftButton) dragged_ = BarsAt(event->pos());
}

void CSplitCtrl::mouseMoveEvent(QMouseEvent* event) {
  if (!dragged_) return Highlight(BarsAt(event->pos()));
  // A bar that isn't dragged keeps its present coordinate. Positions outside the splitter are
  // fine, as MoveBars limits them.
  SetSplit({dragged_ & Qt::Vertical ? event->pos().x() : split_.x(),
            dragged_ & Qt::Horizontal ? event->pos().y() : split_.y()});
}

void CSplitCtrl::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return;
  dragged_ = {};
  Highlight(BarsAt(event->pos()));
}

void CSplitCtrl::leaveEvent(QEvent*) {
  // A fast drag can leave the bar behind, so the highlight stays until the button is released.
  if (!dragged_) Highlight({});
}

// The pointer goes from a bar into a pane without leaving the splitter.
bool CSplitCtrl::eventFilter(QObject*, QEvent* event) {
  if (event->type() == QEvent::Enter) leaveEvent(event);
  return false;
}
