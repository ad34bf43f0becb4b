#pragma once

#include <QPointer>
#include <QTimer>

#include "workstation/calibration-modules/sync/sync_module.h"

class CommandHub;

// "Synchronization...": holds the synchronisation module for the main window, opens its dialog and
// keeps that up to date while it is shown.
class SyncCommand {
 public:
  SyncCommand(QWidget* frame, CommandHub& commands);

  // Those in force now, whoever has changed them.
  void ShowSettings() { module_.OnSettingsChanged(); }

 private:
  void ShowDialog(QWidget* frame);

  cModuleSynchronization module_;
  QPointer<QWidget> dialog_;
  QTimer timer_;
};
