/*
 * Lends the frame's camera windows to a page that waves a wand, and takes them back. Overlay mode
 * and expected marker count are globals, so they stay in force for whatever reads them until
 * HideWandViews puts them back to kOff and -1; a page that shows the views has to hide them again.
 */
#include "workstation/wizards/calibration/wand_views.h"

#include "workstation/cameras/windows/camera_window.h"
#include "workstation/cameras/windows/video_pane.h"
#include "workstation/wizards/frame/take_files.h"
#include "workstation/wizards/frame/wizard_main.h"

void ShowWandViews(CWizardMainDlg& frame, QWidget* host, WandOverlay overlay, int marker_count) {
  frame.AttachCameraViews(host);
  WandOverlayMode = overlay;
  ExpectedObjectCount = marker_count;
}

void HideWandViews(CWizardMainDlg& frame) {
  frame.GetCameraViews().ClearImageModes(-1);
  frame.AttachCameraViews(nullptr);
  WandOverlayMode = WandOverlay::kOff;
  ExpectedObjectCount = -1;
  EraseWandPaths(frame);
}

void EraseWandPaths(CWizardMainDlg& frame) {
  for (CCameraWnd* const window : frame.GetCameraViews().GetWindows()) window->ResetOverlay();
}

bool SaveWandTake() { return SaveScratchTake("Save Calibration Point Data", "CalibPoint.pt2"); }
