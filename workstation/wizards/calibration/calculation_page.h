#pragma once

#include <QTimer>
#include <memory>

#include "workstation/wizards/calibration/calibration_settings.h"
#include "workstation/wizards/calibration/wand_calculation.h"
#include "workstation/wizards/frame/wizard_page.h"

// Turns the take of one waved marker into a calibration, and shows what the engine says meanwhile.
class CCalWizCalculateDlg : public CWizardPageDlg {
 public:
  enum ControlId : int {
    kStart = 1052,
    kProgress = 1275,
    kOutput = 1285,
    kCancel = 1286,
    kDataPoints = 1338,
    kMinimumCameras = 1339,
  };

  CCalWizCalculateDlg(CWizardMainDlg& frame, std::shared_ptr<WandTake> take);

 private:
  void BuildPage(FormRows& rows) override;
  void OnLoad() override;
  void OnEnterPage(bool forward) override;
  void OnCancelPage() override;

  void Start();
  void OnTick();
  void AppendOutput(const std::string& text);
  void TellOfFailure() const;

  const std::shared_ptr<WandTake> take_;
  int camera_count_ = -1;  // for which the minimum was chosen
  int minimum_cameras_ = 0;
  bool may_go_on_ = true;                         // no data waits for a result
  std::unique_ptr<WandCalculation> calculation_;  // until its thread has ended
  QTimer ticks_;
};
