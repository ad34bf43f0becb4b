#pragma once

#include <QTimer>
#include <memory>
#include <string>

#include "workstation/base/app_mode.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/wizards/calibration/calibration_run.h"
#include "workstation/wizards/frame/wizard_page.h"

class CCalWizWelcomeDlg : public CWizardPageDlg {
 public:
  explicit CCalWizWelcomeDlg(CWizardMainDlg& frame);

 private:
  void BuildPage(FormRows& rows) override;
};

// Chooses the route, the cameras and the wand, or a take that was recorded before.
class CCalWizDataSourceDlg : public CWizardPageDlg {
 public:
  enum ControlId : int {
    kCameraList = 1027,
    kRecordedData = 1028,
    kEnumerate = 1277,
    kBrowse = 1278,
    kFile = 1279,
    kFullCalibration = 1298,
    kGroundPlaneOnly = 1299,
    kThreeMarkerWand = 1301,
    kOneMarkerWand = 1302,
    kWandSize = 1674,
  };

  CCalWizDataSourceDlg(CWizardMainDlg& frame, std::shared_ptr<CalibrationRun> run);

 private:
  enum class Type : int { kFull, kGroundPlane, kRecorded };
  static constexpr int kNoCamerasNote = 1304;

  void BuildPage(FormRows& rows) override;
  void BuildCameraList(FormRows& rows);
  void OnLoadPage() override;
  void OnEnterPage(bool forward) override;
  bool MayGoOn() const override;
  bool CanLeavePage(bool forward) override;
  void OnLeavePage(bool forward) override;
  void OnCancelPage() override { watch_.stop(); }

  void EnumerateCameras();
  // All ticked but those that the user had unticked.
  void ShowNewCameras(const CameraChoices& before);
  // The floor alone calibrates no camera, so it leaves out those that weren't in use before.
  void TickForType();
  void ShowCameras();
  void ChooseRoute();
  bool ConfirmSynchronisation();
  bool LoadRecordedData();
  void UseTickedCameras();

  const std::shared_ptr<CalibrationRun> run_;
  CameraChoices cameras_;
  CalibrationRun::Cameras left_out_;  // only for the floor
  CameraSearch search_;
  Type type_ = Type::kFull;
  bool one_marker_ = false;
  int wand_size_ = 0;  // millimetres; 0 while none is chosen
  std::string file_;
  bool syncWarningDeclined = false;
  QTimer watch_;  // for cameras that come and go
};

class CCalWizCaptureVolumeDlg : public CWizardPageDlg {
 public:
  static constexpr int kFullBody = 1638;
  static constexpr int kFacial = 1639;

  explicit CCalWizCaptureVolumeDlg(CWizardMainDlg& frame);

 private:
  void BuildPage(FormRows& rows) override;
  void OnEnterPage(bool) override { space_ = CurrentCaptureSpace; }
  void OnLeavePage(bool forward) override;

  CaptureSpace space_ = CaptureSpace::kFullBody;
};
