/*
 * Shows how a run gets on and passes the run's posted steps to the user interface's event loop.
 * Begin opens the dialog, position messages move the bar and change the text with the take, and
 * kDone closes it. Cancelling, destroying the open dialog or a step that fails all end in the
 * tracker's CancelTrajectorize.
 */
#include "workstation/tracking/windows/trajectorize_progress_dialog.h"

#include <algorithm>
#include <utility>

#include "workstation/base/log.h"
#include "workstation/base/text.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/tracking/tracker.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"

CProgressDlg::CProgressDlg()
    : ProgressDialog("Trajectorize", [] { GetTracker().CancelTrajectorize(); }) {}

CProgressDlg::~CProgressDlg() {
  // Without a window the run has been told kDone or was cancelled, or none was begun.
  if (HasWindow()) GetTracker().CancelTrajectorize();
}

void CProgressDlg::Begin(QWidget* parent, int take_count) {
  take_count_ = take_count;
  // No index can equal this, as they are raised to at least 0, so the first position sets the
  // text.
  shown_take_ = kNoTake;
  OpenDialog(parent);
  SetText("Loading the take...");
}

void CProgressDlg::OnProgress(ProgressMessage message, int first, int second) {
  switch (message) {
    case ProgressMessage::kRange:
      return SetRange(first, second);
    case ProgressMessage::kPosition:
      // The text and the log line change only with the take, not with every position. Index 2 of 5
      // takes reads "3 of 5"; a single take reads "1 of 1" wherever it stands in the document.
      if (const int take = std::max(first, 0); std::exchange(shown_take_, take) != take) {
        const std::string text = Format("%s  %d of %d", DocGet2DTakeTitle(-1).c_str(),
                                        take_count_ <= 1 ? 1 : take + 1, take_count_);
        SetText(ToQt(text));
        LogInfo("Trajectorizing %s", text.c_str());
      }
      return SetPosition(second);
    case ProgressMessage::kDone:
      // Closes after a failure too, but only a full success is announced, and that once the dialog
      // is gone.
      Close();
      if (first == 0) return;
      return GetHost().TellDone("Trajectorized " + (take_count_ <= 1
                                                        ? DocGet2DTakeTitle(-1)
                                                        : Format("%d takes", take_count_)));
  }
}

void CProgressDlg::Post(std::function<void()> function) {
  // Queued even when posted from the same thread, so a step runs after the present one has
  // returned.
  QMetaObject::invokeMethod(
      &mailbox_,
      [function = std::move(function)] {
        // After a step that broke off no other would come, and the dialog would stay for ever.
        if (!RunGuarded(function)) GetTracker().CancelTrajectorize();
      },
      Qt::QueuedConnection);
}
