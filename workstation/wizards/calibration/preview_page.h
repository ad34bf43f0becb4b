#pragma once

#include <cstdint>
#include <memory>
#include <set>

#include "workstation/base/app_mode.h"
#include "workstation/cameras/windows/camera_page.h"
#include "workstation/wizards/calibration/calibration_run.h"
#include "workstation/wizards/frame/wizard_page.h"

// The cameras' live views beside the controls of the main window's "Cameras" page.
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

  // Gives cameras that are new here, or all in another capture space, what suits the calibrating.
  // What the user sets afterwards stays, each camera's own.
  void PrepareCameras();

  const std::shared_ptr<CalibrationRun> run_;
  CLMCamParamPageDlg controls_;
  std::set<int32_t> prepared_;  // by the cameras' ids, for this space
  CaptureSpace space_ = CaptureSpace::kFullBody;
};
