#pragma once

#include <QObject>

#include "workstation/tracking/trajectorize_options.h"
#include "workstation/ui/dialogs/progress_dialog.h"

// Stands in front of the workstation while takes are trajectorized, and lends the run its event
// loop. Cancelling it ends the run.
//
//   dialog.Begin(parent, take_count);
//   GetTracker().StartTrajectorizeAll(dialog, options);
class CProgressDlg : public ProgressDialog, public TrajectorizeProgress {
 public:
  CProgressDlg();
  // Cancels its run.
  ~CProgressDlg() override;

  void Begin(QWidget* parent, int take_count);

  void OnProgress(ProgressMessage message, int first, int second) override;
  void Post(std::function<void()> function) override;

 private:
  static constexpr int kNoTake = -2;

  QObject mailbox_;  // what is still posted to it goes with it
  int take_count_ = 1;
  int shown_take_ = kNoTake;
};
