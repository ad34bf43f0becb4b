#pragma once

#include <memory>

#include "workstation/wizards/calibration/calibration_run.h"
#include "workstation/wizards/frame/wizard_page.h"

// Looks through four cameras at the wand's path, as it was reconstructed and as each saw it.
class CCalWizLinesDlg : public CWizardPageDlg {
 public:
  enum ControlId : int {
    kView = 1251,
    kCamera = 1292,
    kShow3DLine = 1294,
    kShow2DLine = 1295,
    kShowDistortion = 1296,
  };

  CCalWizLinesDlg(CWizardMainDlg& frame, std::shared_ptr<CalibrationRun> run);

 private:
  void BuildPage(FormRows& rows) override;
  void OnEnterPage(bool forward) override;
  void OnLeavePage(bool) override { ShowLines(false); }
  void OnCancelPage() override { ShowLines(false); }

  void SelectCameraViews();
  void ShowLines(bool on);
  void BuildReviewLines();

  const std::shared_ptr<CalibrationRun> run_;
  int camera_ = 1;  // that of the first window, from 1
  bool shows_3d_line_ = true;
  bool shows_2d_line_ = true;
  bool shows_distortion_ = false;
};
