/*
 * Proposes a free name for a view and accepts the user's own only if no other view has it. Names
 * are compared exactly, so a difference in case is enough.
 */
#include "workstation/ui/add_view_dialog.h"

#include <QLineEdit>
#include <algorithm>

#include "workstation/base/text.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"

CAddViewDlg::CAddViewDlg(std::vector<std::string> taken_names)
    : Form(168, "Add View"), taken_names_(std::move(taken_names)) {
  // Takes the lowest free number: with "View 1" and "View 3" taken it is "View 2".
  int number = 1;
  do {
    name_ = Format("View %d", number++);
  } while (IsTaken(name_));
}

bool CAddViewDlg::IsTaken(const std::string& name) const {
  return std::ranges::find(taken_names_, name) != taken_names_.end();
}

void CAddViewDlg::Build(FormRows& rows) { rows.Text(kNameField, "Name", &name_)->setFocus(); }

// Typing then replaces the proposed name.
void CAddViewDlg::OnInitDialog() { Item<QLineEdit>(kNameField)->selectAll(); }

bool CAddViewDlg::OnOK() {
  if (!IsTaken(name_)) return true;
  GetPrompt().Tell("Please enter a different name");
  return false;
}
