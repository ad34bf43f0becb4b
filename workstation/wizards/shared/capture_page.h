#pragma once

#include "workstation/wizards/shared/model_page.h"

// Shows what the cameras see and lets the user record it, without which the wizard doesn't go on.
// The recording is a scratch take, which lasts until the next one or the end of the wizard.
class CapturePage : public ModelPage {
 public:
  // The instructions stand beside the 3D view.
  CapturePage(int id, CWizardMainDlg& frame, Slot slot, Setup setup, QString instructions);

  void OnEnterPage(bool forward) override;
  bool CanLeavePage(bool forward) override;
  void OnLeavePage(bool forward) override;
  void OnCancelPage() override;

 protected:
  void BuildPage(FormRows& rows) override;

 private:
  void OnLoadPage() override;
  void OnTick() override;
  QPushButton* GetNextButton() const override;

  const QString instructions_;
};
