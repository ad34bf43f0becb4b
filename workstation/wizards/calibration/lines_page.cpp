/*
 * Shows the wand's reconstructed path over what the cameras saw of it, so that the user can judge
 * the calibration. Entering lays out the camera views and shows the lines, and on the way forward
 * BuildReviewLines fills them from the wand's result. The lines are held by the scene's
 * CROCalibLines object, and the page only sets its switches, which leaving turns off.
 */
#include "workstation/wizards/calibration/lines_page.h"

#include "workstation/doors/doc.h"
#include "workstation/ui/form_rows.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/stage/calibration_lines.h"
#include "workstation/view3d/views/view.h"
#include "workstation/wizards/calibration/review_lines.h"
#include "workstation/wizards/frame/wizard_main.h"

CCalWizLinesDlg::CCalWizLinesDlg(CWizardMainDlg& frame, std::shared_ptr<CalibrationRun> run)
    : CWizardPageDlg(CalPage::kLines, frame,
                     {.next_id = CalPage::kGroundPlane,
                      .step = "Quality",
                      .title = "Calibration Quality Review",
                      .subtitle = "Check whether the 2D and 3D lines align"}),
      run_(std::move(run)) {}

void CCalWizLinesDlg::BuildPage(FormRows& rows) {
  AddHost(kView);
  SetControlsWidth(208);
  const auto show = [this] { ShowLines(true); };
  rows.Number(kCamera, "Camera", {1, 100}, &camera_, [this] { SelectCameraViews(); });
  rows.Check(kShow3DLine, "Show 3D Line", &shows_3d_line_, show);
  rows.Check(kShow2DLine, "Show 2D Line", &shows_2d_line_, show);
  rows.Check(kShowDistortion, "Show Lens Distortion", &shows_distortion_, show);
  rows.Note(0,
            "Red is what the camera saw, green where the calibration puts the wand. In a good one, "
            "red covers green. Green alone is where this camera missed the wand. If the two run "
            "side by side, go back and wave the wand again.");
}

void CCalWizLinesDlg::OnEnterPage(bool forward) {
  // Keeps the range valid when there are no cameras.
  SetItemRange(kCamera, 1, std::max(DocGetCameraCount(), 1));
  frame_.Attach3DView(Item(kView));
  frame_.SetViewLayout(3);
  SelectCameraViews();
  ShowLines(true);
  if (!forward) frame_.SetCamerasRunning(false);
  // On the way back the lines built before are still to be shown, so they aren't traced again.
  if (forward) BuildReviewLines();
}

void CCalWizLinesDlg::SelectCameraViews() {
  const int count = DocGetCameraCount();
  // Fewer cameras than windows fill only that many, so none appears twice. With no camera the loop
  // doesn't run, and the remainder never divides by zero.
  for (int i = 0; i < std::min(kSceneWindowCount, count); ++i) {
    // Camera views follow the presets and wrap round: with 6 cameras and camera_ at 6, the first
    // window shows index 5 and the second index 0.
    frame_.ConfigureView(i, C3DView::kPresetCount + (camera_ + i - 1) % count, true);
  }
}

void CCalWizLinesDlg::ShowLines(bool on) {
  ShowRenderObjectType(CROCalibLines::kType, on);
  if (auto* const lines = GetRenderObject<CROCalibLines>()) {
    // Turning off clears the object's switches but not the page's choices, which hold again on the
    // next visit.
    lines->line_3d_mask = on && shows_3d_line_;
    lines->show_2d_line = on && shows_2d_line_;
    lines->show_distortion = on && shows_distortion_;
  }
}

void CCalWizLinesDlg::BuildReviewLines() {
  constexpr int kRoomForPoints = 1030;
  auto* const object = GetRenderObject<CROCalibLines>();
  if (object == nullptr) return;
  const ReviewLines lines = run_->GetMarkerCount() == 3 ? TraceThreeMarkerWand(*DocGetWandModule())
                                                        : TraceOneMarker(run_->GetTake().body);
  // Makes room for each camera before the lines are set by the same camera index.
  object->Create(DocGetCameraCount(), kRoomForPoints);
  object->wand_mode = run_->GetMarkerCount();
  object->Set3DLine(0, lines.path);
  for (int i = 0; const auto camera = DocGetCamera(i); ++i) {
    const CCameraBase& shown = camera->Shown();
    const CROCalibLines::CameraImage image{shown.image_width, shown.image_height, shown.lens};
    object->Set2DLine(i, lines.seen[i], image, shown.calibrated_from_parts);
    object->SetDistortionGrid(i, image);
  }
}
