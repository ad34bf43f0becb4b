/*
 * Fills the record from which the main frame is built with the concrete windows. Panes and
 * parameter pages are made at once and owned by the record. The assets pane, wizards, timeline
 * editor and camera dialog are given as functions instead, since they need a frame, a bar or a
 * parent that comes with the call.
 */
#include "workstation/program/window_parts.h"

#include "workstation/calibration-modules/windows/module_windows.h"
#include "workstation/cameras/windows/camera_page.h"
#include "workstation/cameras/windows/capture_bar.h"
#include "workstation/cameras/windows/select_camera_dialog.h"
#include "workstation/cameras/windows/video_pane.h"
#include "workstation/editing/assets/file_manager.h"
#include "workstation/editing/tracks/track_editor.h"
#include "workstation/reconstruction/windows/point_cloud_page.h"
#include "workstation/reference-video/windows/av_pane.h"
#include "workstation/streaming/windows/stream_page.h"
#include "workstation/tracking/windows/tracking_page.h"
#include "workstation/view3d/display_page.h"
#include "workstation/view3d/pane/pane.h"
#include "workstation/wizards/skeleton/skeleton_wizard.h"
#include "workstation/wizards/wizards.h"

WindowParts MakeWindowParts() {
  PlugInModuleWindows();
  WindowParts parts;
  parts.scene_pane = std::make_unique<C3DPane>();
  parts.camera_pane = std::make_unique<CVideoPane>();
  parts.capture_bar = std::make_unique<CCameraControlDlg>();
  parts.video_source_pane = std::make_unique<CAVPane>();
  parts.make_assets_pane = [](CMainFrame& frame) { return new CFileManagerDlg(frame); };
  parts.make_wizards = MakeWizards;
  // The cast is unchecked: the frame passed in must really be a CWizardMainDlg.
  parts.edit_skeleton = [](WizardFrame& wizards, int skeleton) {
    EditSkeletonInWizard(static_cast<CWizardMainDlg&>(wizards), skeleton);
  };
  parts.make_timeline_editor = [](CTimeFrameBar& bar) { return std::make_unique<CEditorDlg>(bar); };
  // The dialog is a temporary that lives until DoModal returns, so the ids need to last no longer
  // than the call.
  parts.select_cameras = [](QWidget* parent, const std::vector<int32_t>* ids) {
    return CSelectCameraDlg(ids).DoModal(parent);
  };
  // The vector keeps the pages in this order.
  parts.pages.push_back(std::make_unique<CLMCamParamPageDlg>());
  parts.pages.push_back(std::make_unique<CReconst3DParamPageDlg>());
  parts.pages.push_back(std::make_unique<CTrackingParamPageDlg>());
  parts.pages.push_back(std::make_unique<CROParamPageDlg>());
  parts.pages.push_back(std::make_unique<COtherParamPageDlg>());
  return parts;
}
