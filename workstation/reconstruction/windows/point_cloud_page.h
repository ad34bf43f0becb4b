#pragma once

#include "workstation/ui/tool_page.h"

// The settings page "Point Cloud": what makes rays a marker, and where markers count.
class CReconst3DParamPageDlg : public CToolPageDlg {
 public:
  enum ItemId {
    kResidual = 1,
    kMinimumRays,
    kMinimumAngle,
    kMinimumRayLength,
    kMaximumRayLength,
    kEdgeWidth,
    kAutomaticSynchronisation,
    kSynchronisation,
    kSynchronisationDifference,
    kLimitsOn,
    kXLower,
    kXUpper,
    kYLower,
    kYUpper,
    kZLower,
    kZUpper,
  };

  CReconst3DParamPageDlg() : CToolPageDlg(SettingsPage::kReconstruction) {}

  void UpdatePage(bool reset) override;
  void SerializePage(CMoCapArchive& archive) override;

 private:
  void Build(FormRows& rows) override;
  void OnLoad() override;
};
