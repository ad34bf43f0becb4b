#pragma once

#include <QStatusBar>
#include <map>

#include "workstation/doors/host.h"

// Cameras, synchronisation, calibration, point cloud and tracking at a glance: a light and a word
// for each.
class StatusPanes : public QStatusBar {
 public:
  StatusPanes();

  // A state that has no word leaves the pane's name alone; an unknown pane changes nothing. Point
  // cloud and tracking are shown as off while the cameras deliver nothing.
  void SetState(StatusPane pane, int state);
  void Reset();
  // "Camera Status: Stopped"
  QString GetText(StatusPane pane) const;

 private:
  class Pane;

  void LookAtTracker();

  std::map<StatusPane, Pane*> panes_;
  std::map<StatusPane, int> states_;
};
