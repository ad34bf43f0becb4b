/*
 * Lets the user adjust the cameras and block stray markers before the wanding. On the way forward
 * PrepareCameras gives cameras new to the page their starting values, and the embedded controls
 * then work on them. The main window's camera page, which may be missing, tells whether the frame
 * rate can be changed and is refreshed on leaving.
 */
#include "workstation/wizards/calibration/preview_page.h"

#include "workstation/cameras/camera_controls.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/main_window.h"
#include "workstation/wizards/calibration/wand_views.h"
#include "workstation/wizards/frame/wizard_main.h"

namespace {

constexpr int kPrecisionGreyscaleType = 4;

CLMCamParamPageDlg* MainCamerasPage() {
  return dynamic_cast<CLMCamParamPageDlg*>(FindSettingsPage(SettingsPage::kCameras));
}

// One bound camera of the low intensity model lowers the value for all by 2: 13 in place of 15, or
// 5 in place of 7 for facial capture.
int CalibrationIntensity() {
  const int usual = CurrentCaptureSpace == CaptureSpace::kFacial ? 7 : 15;
  for (int i = 0; const auto camera = GetPhysicalCamera(i); ++i) {
    const auto* const bound = dynamic_cast<const CLumoraCam*>(camera.get());
    if (bound != nullptr && bound->low_intensity_model) return usual - 2;
  }
  return usual;
}

}  // namespace

CCalWizPreviewDlg::CCalWizPreviewDlg(CWizardMainDlg& frame, std::shared_ptr<CalibrationRun> run)
    : CWizardPageDlg(CalPage::kPreview, frame,
                     {.next_id = CalPage::kWandModule,
                      .step = "Preview",
                      .title = "Camera Preview",
                      .subtitle = "Adjust the cameras to remove or block unwanted markers."}),
      run_(std::move(run)) {}

void CCalWizPreviewDlg::BuildPage(FormRows& rows) {
  AddHost(kCameraViews);
  SetControlsWidth(288);
  controls_.PutBlockingFirst();
  rows.Add(0, {}, controls_.Open())->setContentsMargins({});
}

void CCalWizPreviewDlg::OnEnterPage(bool forward) {
  ShowWandViews(frame_, Item(kCameraViews), WandOverlay::kOff, run_->GetMarkerCount());
  if (forward) {
    controls_.GetValues().ChooseCamera(-1);
    PrepareCameras();
    frame_.EnableReconstruction(false);
  }
  if (const CLMCamParamPageDlg* const page = MainCamerasPage()) {
    // It is fixed while an external signal sets the rate.
    const QWidget* const rate = page->Item(CameraSettingsPage::kFrameRateSlider);
    // Asks for the slider's own state up to its parent, so a page that is disabled as a whole
    // doesn't count as a fixed rate. Without a slider the rate stays open.
    controls_.EnableItem(CameraSettingsPage::kFrameRateSlider,
                         rate == nullptr || rate->isEnabledTo(rate->parentWidget()));
  }
  frame_.SetCamerasRunning(true);  // later pages may have stopped them
  controls_.UpdatePage(false);
}

void CCalWizPreviewDlg::PrepareCameras() {
  // Another capture space has another usual intensity, so all cameras count as new again.
  if (std::exchange(space_, CurrentCaptureSpace) != CurrentCaptureSpace) prepared_.clear();
  std::vector<int> places;
  for (int i = 0; const auto camera = GetPhysicalCamera(i); ++i) {
    // Only ids not met before are taken, so coming forward again keeps what the user has adjusted
    // on the others.
    if (prepared_.insert(camera->GetId()).second) places.push_back(i);
  }
  // Returns before the common frame rate is set, which would otherwise undo the user's choice on
  // each visit.
  if (places.empty()) return;
  const CameraSettings settings = GetCommonCameraSettings();
  SetCameraFrameRate(-1, settings.frame_rate);
  for (const int place : places) {
    SetCameraLEDMode(place, settings.leds_on, settings.leds_strobed);
    SetCameraIRFilter(place, settings.ir_filter);
    SetCameraHighPower(place, settings.high_power);
    SetCameraVideoType(place, kPrecisionGreyscaleType);
    SetCameraExposure(place, CLumoraCam::kDefault, settings.frame_rate);
    SetCameraIntensity(place, CalibrationIntensity());
  }
}

void CCalWizPreviewDlg::OnLeavePage(bool forward) {
  controls_.Store();
  if (!forward) frame_.SetCamerasRunning(false);
  HideWandViews(frame_);
  if (CLMCamParamPageDlg* const page = MainCamerasPage()) page->UpdatePage(false);
}

void CCalWizPreviewDlg::ShowExposure(int exposure, int minimum, int maximum) {
  controls_.ShowExposure(exposure, minimum, maximum);
}
