#pragma once

#include "workstation/wizards/face/face_run.h"
#include "workstation/wizards/shared/model_page.h"

class C3DMarkerSet;

// The pages on which a face template is made, its markers are named and its segments are limited.

// The first press of "Create" makes the head of the selected markers and, for a standard layout,
// the whole face of all others that aren't hidden. For a custom face each further press adds a
// segment. The Delete key takes single segments away, and with the head all of them.
class CFaceWizCreateDlg : public ModelPage {
 public:
  enum Control : int {
    kCustomInstructions = 1540,
    kStandardInstructions = 1541,
    kCreate = 1543,
    kHideSelected = 1545,
    kHideUnselected = 1546,
    kUnhideAll = 1547,
    kCap = 1548,
  };

  CFaceWizCreateDlg(CWizardMainDlg& frame, SharedFaceRun run);

  void OnEnterPage(bool forward) override;
  void OnLeavePage(bool forward) override;
  void OnCancelPage() override;

 private:
  void BuildPage(FormRows& rows) override;
  bool MayGoOn() const override { return HasHead(); }
  QPushButton* GetNextButton() const override;
  void OnLoadPage() override;
  bool HasHead() const;
  // Of a custom face, besides the head.
  int CountSegments() const;
  void Create();
  void CreateTemplate(C3DMarkerSet& frame, const C3DMarkerSet& head_markers);

  const SharedFaceRun run_;
};

class CFaceWizMarkersDlg : public ModelPage {
 public:
  static constexpr int kList = 1173;
  static constexpr int kLoadLabels = 1640;

  explicit CFaceWizMarkersDlg(CWizardMainDlg& frame);

  void OnEnterPage(bool forward) override;
  void OnLeavePage(bool forward) override;

 private:
  void BuildPage(FormRows& rows) override;
  void ListLabels();
  // The markers take the list's labels, and the current one is pointed out in the view.
  void FollowList();
  void LoadLabels();
};

// The choice follows the selected segment, and sets how far that may move.
class CFaceWizDOFDlg : public ModelPage {
 public:
  static constexpr int kChoice = 1602;

  explicit CFaceWizDOFDlg(CWizardMainDlg& frame);

  void OnEnterPage(bool forward) override;

 private:
  void BuildPage(FormRows& rows) override;
  void OnTick() override;

  int choice_ = 2;  // "Large", as segments are made
};
