#pragma once

#include <QKeyEvent>
#include <QScrollArea>

// Lets a row of controls be as narrow as its place: what finds no room is scrolled to. The scroll
// bar lies in the row's lower margin.
class SidewaysScroller : public QScrollArea {
 public:
  explicit SidewaysScroller(QWidget* row) {
    setWidget(row);
    setWidgetResizable(true);
    setFrameShape(NoFrame);
    setFocusPolicy(Qt::NoFocus);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  }

  QSize minimumSizeHint() const override { return {0, widget()->minimumSizeHint().height()}; }
  QSize sizeHint() const override { return widget()->sizeHint().expandedTo({0, 0}); }

 protected:
  void keyPressEvent(QKeyEvent* event) override { event->ignore(); }  // the arrows are the bar's
};
