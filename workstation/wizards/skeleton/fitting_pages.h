#pragma once

#include <utility>

#include "workstation/view3d/objects/render_object.h"
#include "workstation/wizards/shared/model_page.h"
#include "workstation/wizards/skeleton/skeleton_run.h"

class C3DMarkerSet;

// A page that keeps telling whether the current frame holds a T-pose, and whose main button works
// only while it does. The markers show through the skeleton.
class TPoseWatchPage : public ModelPage {
 public:
  static constexpr int kStatus = 1383;

  void OnEnterPage(bool forward) override;
  void OnLeavePage(bool forward) override;

 protected:
  TPoseWatchPage(int id, CWizardMainDlg& frame, SharedSkeletonRun run, Setup setup, int button);

  // The status, the main button, still disabled, and the line for its success.
  void AddWatch(FormRows& rows, const QString& status, const QString& button_text,
                std::function<void()> press);

  // What the main button has achieved.
  struct Success {
    QString text = {};
    bool is_complete = false;  // the next thing to press is Next
  };
  virtual Success GetSuccess() const = 0;
  QPushButton* GetNextButton() const override;

  // At every look that finds a T-pose.
  virtual void OnTPose(const C3DMarkerSet& /*frame*/) {}

  const SharedSkeletonRun run_;

 private:
  void OnTick() override;

  const int button_;
};

// Brings the wizard's skeleton into the performer's T-pose, by itself or by hand.
class CSkelWizFitDlg : public TPoseWatchPage {
 public:
  static constexpr int kFit = 1381;
  static constexpr int kReset = 1384;
  static constexpr int kWindows = 1652;
  static constexpr int kMesh = 1258;
  static constexpr int kBones = 1259;
  static constexpr int kSameLengths = 1262;
  static constexpr int kSameOrientation = 1263;

  CSkelWizFitDlg(CWizardMainDlg& frame, SharedSkeletonRun run);

  void OnEnterPage(bool forward) override;
  void OnLeavePage(bool forward) override;

 private:
  void BuildPage(FormRows& rows) override;
  Success GetSuccess() const override;
  void GoToTPose();
  void Fit();
  void Reset();
  void ApplySymmetry();
  void ShowInChosenWindows(WindowMask& mask, bool shown) const;

  bool is_fitted_ = false;
  float scale_when_left_ = 0;  // the skeleton's, for which its markers have been assigned
  int window_choice_ = 0;      // all of them, else a window's index plus 1
  bool shows_mesh_ = true;
  bool shows_bones_ = false;
  bool same_lengths_ = true;
  bool same_orientation_ = false;
};

// Puts the T-pose's markers on the bones of the fitted skeleton, by itself or by hand. The skeleton
// goes along when another frame with a T-pose is shown, or it would get markers of another instant.
class CSkelWizAssignDlg : public TPoseWatchPage {
 public:
  static constexpr int kAutoAssign = 1386;
  static constexpr int kUnassign = 1387;

  CSkelWizAssignDlg(CWizardMainDlg& frame, SharedSkeletonRun run);

  void OnEnterPage(bool forward) override;
  bool CanLeavePage(bool forward) override;
  void OnLeavePage(bool forward) override;

 private:
  void BuildPage(FormRows& rows) override;
  Success GetSuccess() const override;
  void OnTPose(const C3DMarkerSet& frame) override;

  // The timeline's frame and the markers' time, for which the skeleton stands where it should.
  std::pair<int, double> stands_in_;
};
