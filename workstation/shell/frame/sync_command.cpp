/*
 * Opens the synchronisation dialog on command and updates its module every 50 ms, until a tick
 * finds the dialog hidden or deleted and stops the timer; showing it again restarts that.
 */
#include "workstation/shell/frame/sync_command.h"

#include <QWidget>

#include "workstation/ui/command_hub.h"

SyncCommand::SyncCommand(QWidget* frame, CommandHub& commands) {
  if (!module_.HasDialog()) return;
  commands.Handle(Command::kSynchronization, [this, frame] { ShowDialog(frame); });
  timer_.setInterval(50);
  timer_.callOnTimeout(
      [this] { dialog_ != nullptr && dialog_->isVisible() ? module_.Update() : timer_.stop(); });
}

void SyncCommand::ShowDialog(QWidget* frame) {
  dialog_ = module_.CreateDialogWindow(frame);
  dialog_->show();
  dialog_->raise();
  dialog_->activateWindow();
  timer_.start();
}
