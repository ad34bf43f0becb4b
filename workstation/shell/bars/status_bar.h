#pragma once

#include <QStatusBar>
#include <QTimer>
#include <map>

#include "workstation/doors/host.h"

class QLabel;

// Cameras, synchronisation, calibration, point cloud and tracking at a glance: a light and a word
// for each.
class StatusPanes : public QStatusBar {
 public:
  StatusPanes();

  // A state that has no word leaves the pane's name alone; an unknown pane changes nothing.
  // Synchronisation, point cloud and tracking are shown as off while no frames come.
  void SetState(StatusPane pane, int state);
  void Reset();
  // "Camera Status: Stopped"
  QString GetText(StatusPane pane) const;
  // Stands for some seconds in the bar's free end; over the last panes where that is too short, but
  // never over that of the cameras.
  void TellDone(const QString& text);

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private:
  class Pane;

  void PlaceDoneText();
  void Look();
  void ShowWhatFramesFeed();

  std::map<StatusPane, Pane*> panes_;
  std::map<StatusPane, int> states_;
  QLabel* const done_;
  QTimer done_timer_;
};
