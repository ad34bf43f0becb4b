#pragma once

#include <QColor>
#include <QPointer>
#include <QWidget>
#include <array>

// Up to four panes around a horizontal bar, a vertical one or both. The user drags the bars and
// their crossing point, also right to the edge, where a pane has no room and is hidden.
//
// The panes' slots are 0 top left, 1 top right, 2 bottom left and 3 bottom right. A pane that has
// become a window of its own is left alone; SetSplit takes it in again once it is a child.
class CSplitCtrl : public QWidget {
  Q_OBJECT

 public:
  enum class Type : int { kHorizontalBar = 0, kVerticalBar = 1, kBothBars = 2 };
  // What stays as it is when the splitter gets another size.
  enum class ResizeMode : int { kProportion = 0, kDistanceFromStart = 1, kDistanceFromEnd = -1 };

  // The panes become its children; any may be null. With one bar they are the first two. At first
  // pane 0 has all the room.
  CSplitCtrl(Type type, int bar_width, const std::array<QWidget*, 4>& panes,
             QWidget* parent = nullptr);

  // A frame inside each slot, in one colour for the active pane and another for the rest.
  void SetFrames(int width, const QColor& active, const QColor& inactive);
  // The colour of the inactive frames.
  void SetBackgroundColour(const QColor& colour);
  void SetActivePane(int slot);
  int GetActivePane() const { return active_pane_; }
  void SetResizeModes(ResizeMode x, ResizeMode y);

  // The centre of the bars; it is kept within the splitter.
  void SetSplit(QPoint split);
  QPoint GetSplit() const { return split_; }
  // Inside the frame. Empty for a slot without room, and for one that doesn't exist.
  QRect GetPaneRect(int slot) const;

 Q_SIGNALS:
  // The panes have got their places, for whatever reason.
  void PanesMoved();

 protected:
  void resizeEvent(QResizeEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void leaveEvent(QEvent* event) override;
  bool eventFilter(QObject* pane, QEvent* event) override;

 private:
  // Half the width of the vertical bar and half the height of the horizontal one; 0 for none.
  QSize HalfBars() const;
  QRect GetSlotRect(int slot) const;
  QRect GetBarRect(Qt::Orientation bar) const;
  void MoveBars(QPoint split);
  void PlacePanes();
  Qt::Orientations BarsAt(QPoint point) const;
  void Highlight(Qt::Orientations bars);

  const Type type_;
  const int bar_width_;
  std::array<QPointer<QWidget>, 4> panes_;
  QPoint split_;
  QPoint chosen_split_;
  QSize size_when_chosen_;
  ResizeMode x_mode_ = ResizeMode::kProportion;
  ResizeMode y_mode_ = ResizeMode::kProportion;
  int frame_width_ = 0;
  QColor active_colour_;
  QColor inactive_colour_;
  int active_pane_ = 0;
  Qt::Orientations dragged_;
  Qt::Orientations highlighted_;
};
