/*
 * Builds the last two pages of the calibration wizard: one reviews camera coverage and sets the
 * capture limits, the other offers to save the result. The review page holds only two tick states.
 * The limits themselves are read and written through GetCaptureVolumeLimits and
 * SetCaptureVolumeLimits, and what is drawn follows masks in the shared VolumeDisplay. Entering
 * that page therefore syncs its state from the stored limits and turns the overlays on, and
 * leaving turns them off. The save page does its work in CanLeavePage, whose result decides
 * whether the wizard may move on.
 */
#include "workstation/wizards/calibration/end_pages.h"

#include <QCheckBox>
#include <QDateTime>
#include <QLabel>
#include <algorithm>
#include <filesystem>

#include "workstation/cameras/camera_controls.h"
#include "workstation/document/file_kinds.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/pane/window.h"
#include "workstation/view3d/stage/capture_volume.h"
#include "workstation/view3d/views/view.h"
#include "workstation/wizards/calibration/calibration_run.h"
#include "workstation/wizards/frame/wizard_main.h"

// --- The volume ---

namespace {

// The first 3D window steps back until the volume and the cameras around it are in sight.
void LookAtWholeVolume(CWizardMainDlg& frame) {
  CVector3 sum;
  const int count = DocGetCameraCount();
  for (int i = 0; i < count; ++i) sum = sum + DocGetCamera(i)->Shown().position;
  // Must come before the division below, since without cameras the mean would divide by zero.
  if (count == 0 || !DocIsCalibrated()) return;
  const CVector3 middle = sum / static_cast<float>(count);
  // Starting at 1 keeps the viewpoint at a distance even for a single camera, whose distance from
  // the mean is 0.
  float reach = 1;  // metres
  for (int i = 0; i < count; ++i) {
    reach = std::max(reach, Distance(DocGetCamera(i)->Shown().position, middle));
  }
  // Aims at half the mean camera height, so cameras averaging 2.4 m up give a target 1.2 m above
  // the floor level of Y = 0.
  const CVector3 target{middle.x, middle.y / 2, middle.z};
  // The offset grows with reach: at 4 m the eye sits 3.2 m across, 4.4 m up and 9.6 m back from
  // the target.
  frame.GetViewWindow(0)->GetViews()[C3DView::kUser]->LookFrom(
      target + reach * CVector3{0.8F, 1.1F, -2.4F}, target);
}

}  // namespace

CCalWizReviewDlg::CCalWizReviewDlg(CWizardMainDlg& frame)
    : CWizardPageDlg(CalPage::kReview, frame,
                     {.next_id = CalPage::kSave,
                      .step = "Review",
                      .title = "Review",
                      .subtitle = "See what the cameras cover, and limit where markers count."}) {}

void CCalWizReviewDlg::BuildPage(FormRows& rows) {
  using Limits = CaptureVolumeLimits;
  AddHost(kView);
  SetControlsWidth(288);
  const auto show = [this] { ShowCoverage(); };
  rows.Check(kPreview, "Capture Volume Preview", &previews_, show);
  rows.Number(kCoverageCameras, "Cameras", &VolumeDisplay.coverage_camera_count, {}, show);
  rows.Note(0,
            "The preview shows the space that at least so many cameras see within 4 m. Markers may "
            "be found beyond it.");
  rows.Check(kLimitsOn, "Capture Volume Limits", &limits_on_, [this] { SwitchLimits(); });
  BuildAxisRow(rows, 0, &Limits::x_lower, &Limits::x_upper);
  BuildAxisRow(rows, 1, &Limits::y_lower, &Limits::y_upper);
  BuildAxisRow(rows, 2, &Limits::z_lower, &Limits::z_upper);
  rows.Note(0, "From and to, measured from the L's corner; Y is up. Markers beyond are left out.");
}

void CCalWizReviewDlg::BuildAxisRow(FormRows& rows, int axis, Limit lower, Limit upper) {
  // Neither limit gets past the other.
  const auto bind = [=](Limit limit) {
    // Each edit rereads all the limits, changes one and writes the whole set back, so the other
    // five survive. The lambdas capture by copy because they run after this method has returned.
    return Binding<int>([=] { return GetCaptureVolumeLimits().*limit; },
                        [=](int value) {
                          CaptureVolumeLimits limits = GetCaptureVolumeLimits();
                          // With a lower limit of -200, typing -300 as the upper one stores -200.
                          limits.*limit = limit == upper ? std::max<int>(value, limits.*lower)
                                                         : std::min<int>(value, limits.*upper);
                          SetCaptureVolumeLimits(limits);
                        });
  };
  // Axis 1 gives 1110 for its upper field and 1112 for its lower one, matching the id order in the
  // header.
  const int upper_id = kXUpper + 4 * axis;
  using Bounds = CaptureVolumeLimits::Limit;
  const NumberRange range{Bounds::kMinimum, Bounds::kMaximum, "cm"};
  const QString name(QChar('X' + axis));
  rows.Numbers(name, {{upper_id + 2, range, bind(lower)}, {upper_id, range, bind(upper)}});

  constexpr QColor kAxisColours[] = {Theme::kBad, Theme::kGood, Theme::kAccentLight};
  // Labels are found by their text, so this has to follow the call that creates the row, and the
  // tick box must already exist.
  for (QLabel* const label : Item(kLimitsOn)->parentWidget()->findChildren<QLabel*>()) {
    if (label->text() == name) label->setStyleSheet("color: " + kAxisColours[axis].name());
  }
}

void CCalWizReviewDlg::OnLoadPage() {
  // Steps through the ids 1106 to 1116, which works only while they stay evenly spaced.
  for (int id = kXUpper; id <= kZLower; id += 2) EnableItem(id, limits_on_);
}

void CCalWizReviewDlg::ShowCoverage() {
  VolumeDisplay.preview_mask = VolumeDisplay.fov_mask = previews_ ? MaskOf(0) : 0;
  VolumeDisplay.RequestRebuild();
}

void CCalWizReviewDlg::SwitchLimits() {
  // Either way the earlier numbers are overwritten, so switching off and on again brings back the
  // full-body defaults, not what was typed.
  SetCaptureVolumeLimits(limits_on_ ? CaptureVolumeLimits::Defaults(CaptureSpace::kFullBody)
                                    : CaptureVolumeLimits{});
  VolumeDisplay.limit_mask = limits_on_ ? MaskOf(0) : 0;
}

void CCalWizReviewDlg::OnEnterPage(bool forward) {
  frame_.Attach3DView(Item(kView));
  frame_.ConfigureView(0, C3DView::kUser, true);
  // Coming back from the save page skips this and so doesn't reframe the scene.
  if (forward) LookAtWholeVolume(frame_);
  ShowRenderObjectType(RenderType::kRays, true);
  ShowRenderObjectType(RenderType::kCaptureVolume, true);
  SetItemRange(kCoverageCameras, 0, DocGetCameraCount());
  limits_on_ = GetCaptureVolumeLimits().HasAnyAxis();
  // Adds its own bit and leaves those of other windows as they are.
  if (limits_on_) VolumeDisplay.limit_mask |= MaskOf(0);
  // Leaving forward stopped the cameras, so a return in capture mode has to start them again.
  if (!forward && CurrentAppMode == AppMode::kCapture) frame_.SetCamerasRunning(true);
}

// Cancelling also comes through here with forward set, and so stops the cameras too.
void CCalWizReviewDlg::OnLeavePage(bool forward) {
  if (forward) frame_.SetCamerasRunning(false);
  ShowRenderObjectType(RenderType::kRays, false);
  ShowRenderObjectType(RenderType::kCaptureVolume, false);
  // The flag is cleared before ShowCoverage reads it, which makes that call zero both preview
  // masks.
  if (std::exchange(previews_, false)) ShowCoverage();
}

// --- The file ---

namespace {

bool IsAnyCameraCalibrated() {
  // The first index that yields no camera ends the loop, so an empty document returns false.
  for (int i = 0; const auto camera = DocGetCamera(i); ++i) {
    if (camera->Shown().calibrated) return true;
  }
  return false;
}

std::string ProposeCalibrationPath() {
  // Year first lets names sort by time, and hyphens replace the colons that Windows forbids in
  // file names.
  const QString now = QDateTime::currentDateTime().toString("yyyy-MM-dd_HH-mm-ss");
  return MakeUniqueFileName(DocGetTakeFolder(), now.toStdString() + "_CalibResult.cal",
                            DataKind::kCalibration);
}

}  // namespace

CCalWizSaveDlg::CCalWizSaveDlg(CWizardMainDlg& frame)
    : CWizardPageDlg(CalPage::kSave, frame,
                     {.step = "Save",
                      .title = "Camera Calibration Wizard Complete",
                      .subtitle = "Camera Calibration Wizard is complete. Remember to save the "
                                  "calibration result file.",
                      .header_picture = HeaderPicture::kPerformer}) {}

void CCalWizSaveDlg::BuildPage(FormRows& rows) {
  rows.Check(kSaveResult, "Save Calibration Result", &saves_);
  rows.Note(0,
            "Finish asks where. The file brings this calibration into any project, for as long as "
            "no camera is moved. Takes that are recorded from now on hold it too.");
}

// Going back, an unticked box, no calibrated camera or a dismissed file dialog all let the page go
// without writing anything. Only a failed save holds the user here, where they can try again.
bool CCalWizSaveDlg::CanLeavePage(bool forward) {
  if (!forward || !saves_) return true;
  if (!IsAnyCameraCalibrated()) {
    GetPrompt().Tell("No camera has a calibration, so no calibration file was written.");
    return true;
  }
  FileRequest request{.purpose = FileRequest::Purpose::kSave,
                      .title = "Save Calibration Result",
                      .path = ProposeCalibrationPath(),
                      .filters = {*DataFileFilter(DataKind::kCalibration)}};
  if (!GetPrompt().ChooseFile(request)) return true;
  frame_.RestoreVideoTypes();  // the file holds it
  if (!RunGuarded([&] { GetDocument()->SaveFile(request.path); })) return false;
  GetHost().TellDone("Saved " + std::filesystem::path(request.path).filename().string());
  return true;
}
