#pragma once

#include <string>

#include "workstation/shell/bars/dock_pane.h"
#include "workstation/ui/form.h"

// Any thread may set it. The main window is told, and shows it in its CStatusMsgDlg.
void SetStatusText(std::string text);

// The bar for the status text. It is hidden at first, and no menu offers it.
class CStatusMsgDlg : public DockPane, private Form {
 public:
  explicit CStatusMsgDlg(QWidget* parent);

  void ShowStatusText();

 private:
  void Build(FormRows& rows) override;

  int lines_ = 30;
  int level_ = 1;
};
