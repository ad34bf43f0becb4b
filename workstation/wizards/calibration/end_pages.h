#pragma once

#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/wizards/frame/wizard_page.h"

// Shows what the cameras cover, and sets the box beyond which markers don't count.
class CCalWizReviewDlg : public CWizardPageDlg {
 public:
  enum ControlId : int {
    kXUpper = 1106,  // the other five follow in steps of 2, the upper one of each axis first
    kZLower = 1116,
    kView = 1251,
    kPreview = 1289,
    kCoverageCameras = 1307,
    kLimitsOn = 1586,
  };

  explicit CCalWizReviewDlg(CWizardMainDlg& frame);

 private:
  using Limit = CaptureVolumeLimits::Limit CaptureVolumeLimits::*;

  void BuildPage(FormRows& rows) override;
  void BuildAxisRow(FormRows& rows, int axis, Limit lower, Limit upper);
  void OnLoadPage() override;
  void OnEnterPage(bool forward) override;
  void OnLeavePage(bool forward) override;
  void OnCancelPage() override { OnLeavePage(true); }

  void ShowCoverage();
  void SwitchLimits();

  bool previews_ = false;
  bool limits_on_ = false;
};

// Finish writes the calibration to a file.
class CCalWizSaveDlg : public CWizardPageDlg {
 public:
  static constexpr int kSaveResult = 1295;

  explicit CCalWizSaveDlg(CWizardMainDlg& frame);

 private:
  void BuildPage(FormRows& rows) override;
  bool CanLeavePage(bool forward) override;

  bool saves_ = true;
};
