/*
 * Creates the calibration wizard's pages and ties its commands to the wizard's frame. The pages
 * that depend on the user's choices share one CalibrationRun, through which a wand size, a set of
 * cameras or a take reaches the others without any page knowing its neighbours. The pages own it
 * jointly, so it lasts as long as the last of them that holds it. Welcome, capture volume, review
 * and save do without it.
 */
#include "workstation/wizards/calibration/calibration_wizard.h"

#include "workstation/shell/frame/main_frame.h"
#include "workstation/ui/main_window.h"
#include "workstation/wizards/calibration/calculation_page.h"
#include "workstation/wizards/calibration/end_pages.h"
#include "workstation/wizards/calibration/ground_plane_page.h"
#include "workstation/wizards/calibration/lines_page.h"
#include "workstation/wizards/calibration/merge_dialog.h"
#include "workstation/wizards/calibration/preview_page.h"
#include "workstation/wizards/calibration/start_pages.h"
#include "workstation/wizards/calibration/wand_pages.h"
#include "workstation/wizards/frame/launch.h"

void AddCalibrationPages(CWizardMainDlg& frame, WizardPages& pages) {
  const auto run = std::make_shared<CalibrationRun>();
  pages.push_back(std::make_unique<CCalWizWelcomeDlg>(frame));
  pages.push_back(std::make_unique<CCalWizDataSourceDlg>(frame, run));
  pages.push_back(std::make_unique<CCalWizCaptureVolumeDlg>(frame));
  pages.push_back(std::make_unique<CCalWizPreviewDlg>(frame, run));
  pages.push_back(std::make_unique<CCalWizCorvCalibDlg>(frame, run));
  pages.push_back(std::make_unique<CCalWizWandCaptureDlg>(frame, run));
  pages.push_back(std::make_unique<CCalWizCalculateDlg>(frame, run));
  pages.push_back(std::make_unique<CCalWizLinesDlg>(frame, run));
  pages.push_back(std::make_unique<CCalWizTrackDlg>(frame, run));
  pages.push_back(std::make_unique<CCalWizReviewDlg>(frame));
  pages.push_back(std::make_unique<CCalWizSaveDlg>(frame));
}

void HandleCalibrationCommands(CWizardMainDlg& frame, CommandHub& commands) {
  using enum Command;
  // Holds the frame by reference, so the frame has to outlive whatever keeps this callback.
  const auto started = [&frame] {
    GetMainFrame()->ClearAVProperties();
    frame.KeepCameras();
  };
  HandleWizardCommands(frame, commands, {kCalibrate, kCalibrationWizard, kCalibrationWizardButton},
                       CalPage::kWelcome, "Camera Calibration Wizard", started);
  // Merging is a modal dialog of the main window and opens no wizard.
  commands.Handle(kCalibrationMerge, [] { CCalibMergeDlg().DoModal(GetMainWindow()); });
}
