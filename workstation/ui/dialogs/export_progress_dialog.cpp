/*
 * Shows an export's progress from within the export's own calls, and answers each with whether to
 * go on.
 */
#include "workstation/ui/dialogs/export_progress_dialog.h"

#include <QCoreApplication>
#include <QFileInfo>

#include "workstation/ui/qt_text.h"

ExportProgressDialog::ExportProgressDialog(QWidget* parent, std::chrono::milliseconds delay)
    : ProgressDialog("Export", [this] { is_cancelled_ = true; }),
      parent_(parent),
      next_look_(delay) {}

ExportWatcher ExportProgressDialog::GetWatcher() {
  return [this](const std::string& path, int number, int count, double share) {
    constexpr std::chrono::milliseconds kBetweenLooks(50);
    if (is_cancelled_ || !next_look_.hasExpired()) return !is_cancelled_;
    if (!HasWindow()) OpenDialog(parent_);
    SetText(QFileInfo(ToQt(path)).fileName() + QString("  %1 of %2").arg(number).arg(count));
    // Finished files count whole: half of file 2 of 4 gives 100 * 1.5 / 4, so 37.
    SetPosition(static_cast<int>(100 * (number - 1 + share) / count));
    // Cancel may be clicked in here, so the flag is read again below.
    QCoreApplication::processEvents();
    next_look_.setRemainingTime(kBetweenLooks);
    return !is_cancelled_;
  };
}
