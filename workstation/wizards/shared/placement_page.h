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

  // Title, words and help file are those that this template has for the page.
  PlacementPage(int id, CWizardMainDlg& frame, int next_id, SkeletonTemplate preview);

  void OnEnterPage(bool forward) override;

 protected:
  // Throws when the template has nothing for the page.
  static MarkerPlacement FindPlacement(int page, SkeletonTemplate preview);
  // One line for each landmark.
  virtual void ListLandmarks(FormRows& rows);

 private:
  PlacementPage(CWizardMainDlg& frame, int next_id, MarkerPlacement placement, bool is_face);
  void BuildPage(FormRows& rows) override;

  const MarkerPlacement placement_;
  const bool is_face_;
};
