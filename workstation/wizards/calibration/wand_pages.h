#pragma once

#include <QDeadlineTimer>
#include <QPointer>
#include <QTimer>
#include <memory>

#include "workstation/wizards/calibration/calibration_run.h"
#include "workstation/wizards/frame/wizard_page.h"

// Records the waved marker into a scratch take, for a set time and perhaps after a countdown.
class CCalWizWandCaptureDlg : public CWizardPageDlg {
 public:
  enum ControlId : int {
    kStartDelay = 1028,
    kCameraViews = 1276,
    kSpeed = 1280,
    kProgress = 1282,
    kStatus = 1283,
    kStartCapture = 1287,
    kSaveTake = 1583,
  };

  CCalWizWandCaptureDlg(CWizardMainDlg& frame, std::shared_ptr<CalibrationRun> run);

 private:
  enum class State { kReady, kWaiting, kCapturing, kDone };

  void BuildPage(FormRows& rows) override;
  void OnLoadPage() override;
  void OnEnterPage(bool forward) override;
  bool CanLeavePage(bool forward) override;
  void OnLeavePage(bool forward) override;
  void OnCancelPage() override;

  QPushButton* GetNextButton() const override;
  bool IsBusy() const override { return state_ == State::kWaiting || state_ == State::kCapturing; }
  int GetDuration() const;  // seconds
  void StartCountdown();
  void StartCapture();
  void OnTick();
  void Stop();
  void SetState(State state);

  const std::shared_ptr<CalibrationRun> run_;
  State state_ = State::kReady;
  int start_delay_ = 5;  // seconds
  int speed_ = 1;        // its place in the list
  bool saves_take_ = false;
  bool captured_ = false;  // and not saved yet
  QDeadlineTimer countdown_;
  QTimer ticks_;
};

// The wand module's own dialog beside the cameras' views. The module collects, solves and applies.
class CCalWizCorvCalibDlg : public CWizardPageDlg, public WandPage {
 public:
  static constexpr int kCameraViews = 1276;
  static constexpr int kSaveTake = 1583;

  CCalWizCorvCalibDlg(CWizardMainDlg& frame, std::shared_ptr<CalibrationRun> run);
  ~CCalWizCorvCalibDlg() override;

 private:
  void BuildPage(FormRows& rows) override;
  void OnEnterPage(bool forward) override;
  bool CanLeavePage(bool forward) override;
  void OnLeavePage(bool forward) override;
  void OnCancelPage() override;

  bool MayGoOn() const override { return run_->IsCalibrated(); }
  QPushButton* GetNextButton() const override;
  bool UsesLiveCameras() const override { return true; }
  void RecordWandData(bool on) override;
  void OnWandingDone() override;

  const std::shared_ptr<CalibrationRun> run_;
  QPointer<QWidget> module_dialog_;  // the module's own
  bool saves_take_ = false;
  bool savePending = false;
  QTimer ticks_;
};
