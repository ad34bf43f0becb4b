/*
 * Lays out three rows over the dialog's own strings, the path read-only, then focuses the title
 * with its text selected, so that typing replaces it.
 */
#include "workstation/editing/assets/file_properties_dialog.h"

#include <QLineEdit>

#include "workstation/ui/form_rows.h"

void CFilePropDlg::Build(FormRows& rows) {
  constexpr int kRoomForPath = 360;
  QLineEdit* const path = rows.Text(kFile, "File:", &file);
  path->setReadOnly(true);
  path->setMinimumWidth(kRoomForPath);
  rows.Text(kTitle, "Title:", &title);
  rows.Lines(kComments, "Comments:", &comments);
}

void CFilePropDlg::OnInitDialog() {
  auto* const field = Item<QLineEdit>(kTitle);
  field->setFocus();
  field->selectAll();
}
