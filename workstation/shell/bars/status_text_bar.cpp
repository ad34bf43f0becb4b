/*
 * Hands a text from whichever thread sets it to a read-only box in a docked bar: the setter stores
 * it under a lock and posts a message, and the box is later filled from the store, so of several
 * texts set in quick succession perhaps only the last is seen.
 */
#include "workstation/shell/bars/status_text_bar.h"

#include <QPlainTextEdit>
#include <mutex>

#include "workstation/doors/host.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"

namespace {

constexpr int kStatusTextBox = 1267;

std::mutex status_text_lock;
std::string status_text;  // under the lock

}  // namespace

void SetStatusText(std::string text) {
  {
    std::lock_guard guard(status_text_lock);
    status_text = std::move(text);
  }
  // Outside the block, so that a receiver that takes the same lock needn't wait for this thread.
  GetHost().PostMessage(HostMessage::kStatusText);
}

CStatusMsgDlg::CStatusMsgDlg(QWidget* parent)
    : DockPane("Status Text", Qt::BottomDockWidgetArea, parent), Form(179, {}, Flow::kLine) {
  setWidget(Open());
  hide();
}

void CStatusMsgDlg::Build(FormRows& rows) {
  rows.Number(1226, "Lines", {2, 1000}, &lines_);
  rows.Number(1228, "Level", {1, 5}, &level_);
  QPlainTextEdit* const box = rows.Add(kStatusTextBox, {}, new QPlainTextEdit, true);
  box->setReadOnly(true);
  box->setFixedHeight(2 * Theme::kControlHeight);
}

void CStatusMsgDlg::ShowStatusText() {
  auto* const box = Item<QPlainTextEdit>(kStatusTextBox);
  std::lock_guard guard(status_text_lock);
  box->setPlainText(ToQt(status_text));
  // The box is only two controls high; this keeps the end of a longer text in sight.
  box->moveCursor(QTextCursor::End);
}
