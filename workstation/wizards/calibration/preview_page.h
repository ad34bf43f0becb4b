#pragma once

#include "workstation/cameras/windows/camera_page.h"
#include "workstation/wizards/frame/wizard_page.h"

// The cameras' live views beside the controls of the main window's "Cameras" page, whose values it
// takes over and gives back.
class CCalWizPreviewDlg : public CWizardPageDlg {
 public:
  static constexpr int kCameraViews = 1276;

  explicit CCalWizPreviewDlg(CWizardMainDlg& frame);

 private:
  void BuildPage(FormRows& rows) override;
  void OnEnterPage(bool forward) override;
  void OnLeavePage(bool forward) override;
  void OnCancelPage() override { OnLeavePage(false); }
  void ShowExposure(int exposure, int minimum, int maximum) override;

  void TakeValuesOver();
  void ResetLightAndExposure();

  CLMCamParamPageDlg controls_;
  bool is_first_entry_ = true;
};
