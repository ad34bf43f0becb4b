#pragma once

#include <memory>

#include "workstation/cameras/windows/camera_page.h"
#include "workstation/wizards/calibration/calibration_run.h"
#include "workstation/wizards/frame/wizard_page.h"

// The cameras' live views beside the controls of the main window's "Cameras" page, whose values it
// takes over and gives back.
class CCalWizPreviewDlg : public CWizardPageDlg {
 public:
  static constexpr int kCameraViews = 1276;

  CCalWizPreviewDlg(CWizardMainDlg& frame, std::shared_ptr<CalibrationRun> run);

 private:
  void BuildPage(FormRows& rows) override;
  void OnEnterPage(bool forward) override;
  void OnLeavePage(bool forward) override;
  void OnCancelPage() override { OnLeavePage(false); }
  void ShowExposure(int exposure, int minimum, int maximum) override;

  void TakeValuesOver();
  void ResetLightAndExposure();

  const std::shared_ptr<CalibrationRun> run_;
  CLMCamParamPageDlg controls_;
  bool is_first_entry_ = true;
};
