#pragma once

#include <QWidget>
#include <functional>

class CCustomScrollBar;

// A ruler of frame numbers with a marker that can be dragged. It has a range, and shows a part of
// that, the view, which the scroll bar along its lower edge pans. The view and the position always
// lie inside the range; both ends of range and view are included.
class CCustomSliderCtrl : public QWidget {
 public:
  static constexpr int kLeastSpan = 10;  // of range and view, frames
  // Pixels between the control's edges and the first and last frame of the view.
  static constexpr int kSideMargin = 10;

  struct Frames {
    int start;
    int end;
    int Span() const { return end - start; }
    bool operator==(const Frames&) const = default;
  };

  explicit CCustomSliderCtrl(QWidget* parent = nullptr);

  // Whenever the position is set, before GetPos knows it.
  std::function<void(int frame)> position_set;
  // After every move of the view.
  std::function<void(Frames view)> view_moved;

  // These three return false, and change nothing, for a range that would be too short. A view of
  // the whole range follows SetRange.
  bool SetRange(int minimum, int maximum);
  bool SetMin(int minimum);
  bool SetMax(int maximum);
  Frames GetRange() const { return range_; }

  // Cut to the range; ignored when it is too short.
  void SetView(int start, int end);
  // In either order. Ignored below 20 frames, and with `strict` when it leaves the range.
  void SetViewChecked(int first, int second, bool strict);
  Frames GetViewRange() const { return view_; }
  void RememberViewWidth() { remembered_width_ = view_.Span(); }
  // Does nothing unless at least 20 frames were remembered.
  void CentreOnRememberedView(int frame);

  // Ignores a frame outside the range. With `follow` the view moves along to keep it in sight.
  void SetPos(int frame, bool follow);
  // False for a frame outside the range.
  bool SetPosition(int frame, bool recentre);
  int GetPos() const { return position_; }
  void GoToStart() { SetPos(range_.start, true); }
  void GoToEnd() { SetPos(range_.end, true); }
  // At the end, of the range or of the view, they wrap to the other one or return false.
  bool StepForward(bool wrap, bool within_view, int frames);
  bool StepBackward(bool wrap, bool within_view, int frames);

  // Between frames and pixels. A control that has no room for a ruler answers its position.
  double XOfFrame(int frame) const;
  int FrameAtX(int x) const;
  // The frames from one tick to the next in a view of so many.
  static int TickStep(int view_span);

 protected:
  void paintEvent(QPaintEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;

 private:
  bool ChangeRange(Frames range, Frames view);
  // Pushes it inside the range, keeping its width as far as that can be. The bar follows.
  void MoveView(Frames view);
  void PlaceView(Frames view);  // the same without the bar
  void OnBarMoved();
  void DragTo(int x);
  void PaintTicks(QPainter& painter) const;

  CCustomScrollBar* const bar_;
  Frames range_{0, 100};
  Frames view_{0, 100};
  int remembered_width_ = -1;
  int position_ = 0;
  bool is_dragging_ = false;
};
