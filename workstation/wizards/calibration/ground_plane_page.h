#pragma once

#include <QTimer>
#include <memory>
#include <optional>

#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/wizards/calibration/calibration_run.h"
#include "workstation/wizards/calibration/floor_triangle.h"
#include "workstation/wizards/frame/wizard_page.h"

// Watches the live markers for the L on the floor, and moves all cameras into the world that it
// stands for.
class CCalWizTrackDlg : public CWizardPageDlg {
 public:
  enum ControlId : int {
    kAxisDistance = 1059,
    kHeightOffset = 1061,
    kView = 1251,
    kSetGroundPlane = 1288,
    kMarkerCount = 1291,
    kAdvice = 1292,
    kScaleVolume = 1661,
  };

  CCalWizTrackDlg(CWizardMainDlg& frame, std::shared_ptr<CalibrationRun> run);

 private:
  void BuildPage(FormRows& rows) override;
  void BuildPointCloudRows(FormRows& rows);
  void BuildHiddenRows(FormRows& rows);
  void OnLoadPage() override;
  void OnEnterPage(bool forward) override;
  bool CanLeavePage(bool forward) override;
  void OnLeavePage(bool forward) override;
  void OnCancelPage() override;

  QPushButton* GetNextButton() const override;
  // Whether the cameras that were calibrated can look at the floor now.
  bool AreCamerasAtHand() const;
  struct Advice {
    QString text;
    bool leads_back = false;  // to an earlier page, where something has to be put right
  };
  Advice GetAdvice() const;
  // The L tells what the wand can't: whether its size was the chosen one.
  bool IsWandInDoubt() const;
  bool IsVolumeOutOfReach() const;
  void LookForTriangle();
  // Whether it lies the other way round.
  static bool IsMirrored(const FloorTriangle& triangle);
  void KeepInPicture(const std::vector<CVector3>& markers);
  void LookAt(const std::vector<CVector3>& markers);
  void SetGroundPlane();

  const std::shared_ptr<CalibrationRun> run_;
  int axis_distance_ = 400;  // the long arm, millimetres
  int height_offset_ = 53;   // of the markers above the floor, millimetres
  bool scales_ = false;
  FloorAxis first_axis_ = FloorAxis::kZ;
  FloorAxis second_axis_ = FloorAxis::kX;

  bool is_live_ = true;
  bool is_set_ = false;          // in this visit
  bool seeks_triangle_ = false;  // the view turns to the L once it lies still
  std::optional<CVector3> eye_;  // from which the page looks; none before it has seen markers
  QString marker_count_;
  bool is_mirrored_ = false;  // the L that is seen
  float seen_arm_ = 0;        // its long one, metres
  FloorWatch watch_;
  std::optional<FloorTriangle> accepted_;
  CaptureVolumeLimits limits_;  // which are off meanwhile
  QTimer looks_;
};
