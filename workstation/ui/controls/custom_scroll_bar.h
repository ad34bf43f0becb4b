#pragma once

#include <QScrollBar>
#include <functional>

// A thin scroll bar whose position and page are fractions from 0 to 1. It begins in the middle,
// with a page of 1.
class CCustomScrollBar : public QScrollBar {
 public:
  explicit CCustomScrollBar(Qt::Orientation orientation, QWidget* parent = nullptr);

  // After every SetPos, and so after every move by the user.
  std::function<void(bool by_user)> position_changed;

  void SetPos(double position, bool by_user);
  double GetPos() const { return position_; }
  // The part of the whole that is visible.
  void SetPage(double page);
  double GetPage() const { return page_; }
  // By so many tenths of a page, as the user. A notch of the wheel makes one step, a click beside
  // the thumb three.
  void Step(int steps);

 protected:
  void wheelEvent(QWheelEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void OnAction(int action);
  void LayoutThumb();

  double position_ = 0.5;
  double page_ = 1;
};

// The whole notches that a wheel was turned by, away from the user.
int WheelNotches(const QWheelEvent& event);
