#pragma once

#include "workstation/wizards/shared/model_page.h"

// Shows the axes of the model's first bone. While it is the current page, the move and the rotate
// tool give that bone a new origin and leave the markers where they are. Its step is "Origin".
class OriginPage : public ModelPage {
 public:
  OriginPage(int id, CWizardMainDlg& frame, Slot slot, int next_id, QString title,
             QString subtitle);

  void OnEnterPage(bool forward) override;
  void OnLeavePage(bool forward) override;

 protected:
  void BuildPage(FormRows& rows) override;
};
