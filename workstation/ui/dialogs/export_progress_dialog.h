#pragma once

#include <QDeadlineTimer>
#include <chrono>

#include "workstation/document/take_export.h"
#include "workstation/ui/dialogs/progress_dialog.h"

// Comes up when an export has taken some time. Exports run on the user interface's thread, so it
// lets the windows work in between.
class ExportProgressDialog : public ProgressDialog {
 public:
  explicit ExportProgressDialog(QWidget* parent,
                                std::chrono::milliseconds delay = std::chrono::milliseconds(500));

  // Good while the dialog exists.
  ExportWatcher GetWatcher();

 private:
  QWidget* const parent_;
  QDeadlineTimer next_look_;
  bool is_cancelled_ = false;
};
