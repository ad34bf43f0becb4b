#pragma once

#include <QWidget>

#include "workstation/cameras/windows/capture_bar.h"
#include "workstation/cameras/windows/video_pane.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/view3d/pane/pane.h"
#include "workstation/view3d/preview/helper_window.h"

// The windows that the wizards' frame lends to its pages. While they exist, the scene is drawn in
// these 3D windows in place of the main window's.
class WizardDisplays {
 public:
  explicit WizardDisplays(CommandHub& commands);
  ~WizardDisplays();

  // Into the host's layout, or back here for null.
  void Lend(QWidget* display, QWidget* host);
  // Before a page ends, which would take its children along.
  void TakeAllBack();

  // Whatever of them is shown. Seconds.
  void Render(float time);

 private:
  QWidget store_;  // never shown; the parent of those that nobody has

 public:
  QWidget* const view_3d;  // the tool bar above the scene
  C3DPane* const scene;
  CVideoPane* const cameras;
  CCameraControlDlg capture_bar;
  CTimeFrameBar* const timeline;
  C3DHelperWnd* const preview;
};
