#pragma once

#include "workstation/tracking/setup/marker_placement.h"
#include "workstation/wizards/frame/wizard_page.h"

// Shows where the markers of one part of the body, or of the face, are worn: in the frame's
// template preview, which an earlier page has loaded, and in words. Its step is "Markers".
class PlacementPage : public CWizardPageDlg {
 public:
  static constexpr int kPreviewHost = 1321;
  static constexpr int kInstructions = 1248;
  static constexpr int kNote = 1249;

  // For this template, and for any other one that has the page and was loaded into the preview.
  PlacementPage(int id, CWizardMainDlg& frame, int next_id, SkeletonTemplate preview);

  void OnEnterPage(bool forward) override;

 protected:
  // The instructions, and a place for a line for each landmark.
  virtual void ListLandmarks(FormRows& rows);

 private:
  static constexpr int kLandmarks = 1;

  PlacementPage(CWizardMainDlg& frame, int next_id, MarkerPlacement placement, bool is_face);
  void BuildPage(FormRows& rows) override;
  void ShowPlacement(const MarkerPlacement& placement);

  const MarkerPlacement placement_;
  const bool is_face_;
};
