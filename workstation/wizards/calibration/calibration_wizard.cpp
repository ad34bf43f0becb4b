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
  const auto take = std::make_shared<WandTake>();
  pages.push_back(std::make_unique<CCalWizWelcomeDlg>(frame));
  pages.push_back(std::make_unique<CCalWizDataSourceDlg>(frame, take));
  pages.push_back(std::make_unique<CCalWizCaptureVolumeDlg>(frame));
  pages.push_back(std::make_unique<CCalWizPreviewDlg>(frame));
  pages.push_back(std::make_unique<CCalWizCorvCalibDlg>(frame));
  pages.push_back(std::make_unique<CCalWizWandCaptureDlg>(frame, take));
  pages.push_back(std::make_unique<CCalWizCalculateDlg>(frame, take));
  pages.push_back(std::make_unique<CCalWizLinesDlg>(frame, take));
  pages.push_back(std::make_unique<CCalWizTrackDlg>(frame, take));
  pages.push_back(std::make_unique<CCalWizReviewDlg>(frame));
  pages.push_back(std::make_unique<CCalWizSaveDlg>(frame));
}

void HandleCalibrationCommands(CWizardMainDlg& frame, CommandHub& commands) {
  using enum Command;
  const auto started = [&frame] {
    GetMainFrame()->ClearAVProperties();
    frame.KeepCameras();
    // What an earlier run has left is gone with its take and its wand engine.
    CalibrationChoices.newWandData = CalibrationChoices.newResults = false;
  };
  HandleWizardCommands(frame, commands, {kCalibrate, kCalibrationWizard, kCalibrationWizardButton},
                       CalPage::kWelcome, "Camera Calibration Wizard", started);
  commands.Handle(kCalibrationMerge, [] { CCalibMergeDlg().DoModal(GetMainWindow()); });
}
