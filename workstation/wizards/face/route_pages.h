#pragma once

#include "workstation/tracking/setup/face_setup.h"
#include "workstation/wizards/face/face_run.h"
#include "workstation/wizards/shared/data_source_page.h"

// The two pages whose choices decide the way through the facial capture wizard.

struct FaceLayout {
  FaceKind kind;
  int radio;
  const char* text;
  int placement_page;  // 0 for none
};

inline constexpr FaceLayout kFaceLayouts[] = {
    {FaceKind::k23Markers, 1605, "23 face markers + 4 or more head markers",
     FacePage::kPlace23Markers},
    {FaceKind::k33Markers, 1603, "33 face markers + 4 or more head markers",
     FacePage::kPlace33Markers},
    {FaceKind::k37Markers, 1608, "37 face markers + 4 or more head markers",
     FacePage::kPlace37Markers},
    {FaceKind::k50Markers, 1606, "50 face markers + 4 or more head markers", 0},
    {FaceKind::kCustom, 1604, "Custom", 0},
};

class CFaceWizDataSourceDlg : public DataSourcePage {
 public:
  explicit CFaceWizDataSourceDlg(CWizardMainDlg& frame);

  // Where the wizard goes on once the markers are on the face.
  int GetPageAfterPlacement() const {
    return RecordsNewTake() ? FacePage::kCapture : FacePage::kCreate;
  }

 private:
  void OnSourceChanged() override;
};

class CFaceWizTemplateTypeDlg : public CWizardPageDlg {
 public:
  CFaceWizTemplateTypeDlg(CWizardMainDlg& frame, SharedFaceRun run);

  // Sets the next ids that follow from the layout and the data source.
  void PlanRoute();
  // A template of another type is deleted.
  void OnLeavePage(bool forward) override;

 private:
  void BuildPage(FormRows& rows) override;

  const SharedFaceRun run_;
  int layout_ = 2;  // the place in kFaceLayouts
};
