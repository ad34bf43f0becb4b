#pragma once

#include <QTimer>
#include <memory>

#include "workstation/wizards/calibration/calibration_run.h"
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

  CCalWizCalculateDlg(CWizardMainDlg& frame, std::shared_ptr<CalibrationRun> run);

 private:
  void BuildPage(FormRows& rows) override;
  void OnLoadPage() override;
  void OnEnterPage(bool forward) override;
  bool IsBusy() const override { return calculation_ != nullptr && !calculation_->IsCancelled(); }
  bool MayGoOn() const override { return run_->IsCalibrated(); }
  QPushButton* GetNextButton() const override;
  void OnCancelPage() override;

  void Start();
  void OnTick();
  void AppendOutput(const std::string& text);
  void TellOfFailure(const WandFailure& failure) const;

  const std::shared_ptr<CalibrationRun> run_;
  static inline int data_points_ = 100;  // of each camera; for as long as the program runs
  int camera_count_ = -1;                // for which the minimum was chosen
  int minimum_cameras_ = 0;
  std::unique_ptr<WandCalculation> calculation_;  // until its thread has ended
  QTimer ticks_;
};
