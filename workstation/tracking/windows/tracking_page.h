/*
 * Declares a settings page that edits global tracking settings and keeps the project's retargeting
 * beside them.
 */
#pragma once

#include "workstation/tracking/solvers/retargeting.h"
#include "workstation/ui/tool_page.h"

// The settings page "Tracking": how models keep to their markers.
class CTrackingParamPageDlg : public CToolPageDlg {
 public:
  enum ItemId {
    kFixSwap = 1188,
    kSwapDistance = 1189,
    kFixFlip = 1191,
    kSnapToCloud = 1192,
    kSnapDistance = 1193,
    kColorStatus = 1195,
  };

  CTrackingParamPageDlg() : CToolPageDlg(SettingsPage::kTracking) {}

  void UpdatePage(bool reset) override;
  void SerializePage(CMoCapArchive& archive) override;
  void SerializeAdditions(StoredSettings& fields) override;

 private:
  void Build(FormRows& rows) override;
  void OnLoad() override;

  // Not among the tracking settings: a reset forgets it on its own, and SerializeAdditions rather
  // than SerializePage stores it.
  RetargetingOfProject retargeting_;
};
