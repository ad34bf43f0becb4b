/*
 * Two pages of the skeleton wizard choose where the T-pose data comes from and record a new
 * T-pose. On the recording page, ticking a camera makes it a scene camera, gives it the page's
 * filter and exposure and shows its picture in a free 3D window; unticking takes this back. List
 * items carry camera slots, which are looked up again when a tick changes, while the ids in
 * ticked_here_ last until OnEndWizard reverts those cameras. Code that changes the list must block
 * its signals, since itemChanged leads to the same handler as a user's click.
 */
#include "workstation/wizards/skeleton/t_pose_pages.h"

#include <QListWidget>
#include <QSignalBlocker>
#include <QSlider>
#include <algorithm>

#include "workstation/base/app_mode.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/doors/doc.h"
#include "workstation/ui/panes.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/pane/window.h"
#include "workstation/view3d/views/grayscale_view.h"
#include "workstation/wizards/shared/placement_page.h"
#include "workstation/wizards/skeleton/skeleton_run.h"

CSkelWizTPoseSourceDlg::CSkelWizTPoseSourceDlg(CWizardMainDlg& frame)
    : DataSourcePage(
          SkeletonPage::kTPoseSource, frame,
          {.next_id = SkeletonPage::kTPoseCapture,
           .step = "T-Pose",
           .title = "T-Pose Data Source",
           .subtitle =
               "The skeleton is fitted to a take in which the performer stands upright, "
               "with the arms raised horizontally and the feet about shoulder width apart."},
          {.choices = {{Source::kCurrentTake, kCurrentProject,
                        "Use T-Pose data from current project"},
                       {Source::kFile, kOtherFile, "Load a different T-Pose file"},
                       {Source::kNewTake, kRecordNew, "Record a new T-Pose"}},
           .file_field = kFileField,
           .browse_button = 1259,
           .next_id_without_capture = SkeletonPage::kHeight}) {}

// The host has to exist by the time OnEnterPage looks it up by the same id to attach the preview.
void CSkelWizTPoseSourceDlg::BuildPage(FormRows& rows) {
  AddHost(PlacementPage::kPreviewHost);
  SetControlsWidth(320);
  DataSourcePage::BuildPage(rows);
}

void CSkelWizTPoseSourceDlg::OnEnterPage(bool) {
  frame_.AttachTemplatePreview(Item(PlacementPage::kPreviewHost));
}

// --- Recording ---

namespace {

constexpr int kSceneCameraGroup = 1649;
constexpr int kSceneCameraNote = 1650;
constexpr int kSceneCameraLabel = 1651;
// The first 3D window keeps the markers.
constexpr int kVideoWindows[] = {1, 2, 3};

// Null unless the active camera in this slot can be one.
std::shared_ptr<CLumoraCam> GetSceneCameraCandidate(int slot) {
  // The cast gives null for a camera of another class and for a slot past the last camera, so
  // callers can pass a slot that may be out of date.
  const auto camera = std::dynamic_pointer_cast<CLumoraCam>(DocGetCamera(slot));
  return camera != nullptr && camera->IsFilterSwitchAvailable() ? camera : nullptr;
}

// Without a camera, this accepts the video of whichever camera. A null view is not a video, since
// dynamic_cast passes null through.
bool IsVideoOf(const C3DView* view, const CCameraBase* camera = nullptr) {
  const auto* const video = dynamic_cast<const CGrayscaleView*>(view);
  return video != nullptr && (camera == nullptr || video->GetCameraId() == camera->GetId());
}

}  // namespace

CSkelWizTPoseDlg::CSkelWizTPoseDlg(CWizardMainDlg& frame)
    : CapturePage(SkeletonPage::kTPoseCapture, frame, Slot::kSkeleton,
                  {.next_id = SkeletonPage::kHeight,
                   .step = "T-Pose",
                   .title = "T-Pose Capture",
                   .subtitle = "Start the cameras, then record the performer."},
                  "Record the performer in T-Pose for a few sec.\n\nOptionally record a small "
                  "motion such as waving of a hand so that you can check the result at the end of "
                  "wizard.") {}

void CSkelWizTPoseDlg::BuildPage(FormRows& rows) {
  CapturePage::BuildPage(rows);
  SetControlsWidth(264);
  rows.Heading("Scene Camera Option", kSceneCameraGroup);
  rows.Note(kSceneCameraNote,
            "A ticked camera films the performer, to compare the skeleton with. It finds no "
            "markers meanwhile.");
  rows.Note(kSceneCameraLabel, "Scene Cameras");
  auto* const list = rows.Add(kSceneCameras, {}, new QListWidget);
  list->setAccessibleName("Scene Cameras");
  list->setMaximumHeight(6 * Theme::kRowHeight);
  // Qt emits itemChanged for changes made by code as well as by clicks, which is why
  // ListSceneCameras and OnCameraTicked block the list's signals around their own.
  QObject::connect(list, &QListWidget::itemChanged,
                   [this](QListWidgetItem* item) { RunGuarded([&] { OnCameraTicked(*item); }); });
  // The filter box and the slider write to ir_filter_ and exposure_ and share this callback, which
  // brings all present scene cameras into line with both.
  const auto apply = [this] { ApplySettingsToAll(); };
  rows.Check(kFilterBox, "IR Band-Pass Filter", &ir_filter_, apply);
  rows.Slider(kExposureSlider, kExposureField, "Exposure:", {0, kLongestUsualExposure}, &exposure_,
              apply)
      ->setPageStep(10);
}

// The model is hidden while the performer is recorded, and OnLeavePage shows it again. The list is
// refilled on each entry, so its ticks reflect what the cameras are now.
void CSkelWizTPoseDlg::OnEnterPage(bool forward) {
  ShowSkeletonRenderObject(GetModelObject(), false);
  CapturePage::OnEnterPage(forward);
  ListSceneCameras();
}

void CSkelWizTPoseDlg::OnLeavePage(bool forward) {
  CapturePage::OnLeavePage(forward);
  ShowSkeletonRenderObject(GetModelObject(), true);
}

// The performance that follows needs their markers.
void CSkelWizTPoseDlg::OnEndWizard() {
  // With nothing ticked, the application mode stays as it is. Otherwise the mode must change
  // before the loop, because slots refer to the cameras of whatever is shown.
  if (ticked_here_.empty()) return;
  SetAppMode(AppMode::kCapture);  // a take that is shown has its own cameras
  for (int slot = 0; const auto camera = DocGetCamera(slot); ++slot) {
    if (ticked_here_.contains(camera->GetId())) RevertSceneCamera(slot);
  }
}

void CSkelWizTPoseDlg::ListSceneCameras() {
  auto* const list = Item<QListWidget>(kSceneCameras);
  // Setting an item's data or tick would otherwise run OnCameraTicked: a camera that was a scene
  // camera before the wizard would land in ticked_here_ and be reverted at the end.
  const QSignalBlocker quiet(list);
  list->clear();
  // The slider's range starts as 0 to 480 and can only widen, so that it covers every listed
  // camera. One that reports 10 to 600 makes it 0 to 600.
  int shortest = 0;
  int longest = kLongestUsualExposure;
  for (int slot = 0; slot < DocGetCameraCount(); ++slot) {
    const std::shared_ptr<CLumoraCam> camera = GetSceneCameraCandidate(slot);
    if (camera == nullptr) continue;
    auto* const item = new QListWidgetItem(
        QString::asprintf("Camera #%d(%d)", camera->number, camera->GetId()), list);
    // Rows and slots differ once a camera is skipped: if slot 0 is no candidate, row 0 may stand
    // for slot 1. Hence the slot travels with the item.
    item->setData(Qt::UserRole, slot);
    item->setCheckState(camera->IsVirtual() ? Qt::Checked : Qt::Unchecked);
    int minimum = shortest;
    int maximum = longest;
    camera->GetExposureRange(minimum, maximum);
    shortest = std::min(shortest, minimum);
    longest = std::max(longest, maximum);
  }
  SetItemRange(kExposureSlider, shortest, longest);
  // Without a candidate camera the whole group is hidden, its heading and note included.
  for (const int id : {kSceneCameraGroup, kSceneCameraNote, kSceneCameraLabel, kSceneCameras,
                       kFilterBox, kExposureSlider}) {
    ShowItem(id, list->count() > 0);
  }
}

void CSkelWizTPoseDlg::ApplySettings(CLumoraCam& camera) const {
  // Each setter is called only if its value differs, so dragging the exposure slider doesn't set
  // the filter again each time.
  if (camera.GetSettings().ir_filter != ir_filter_) camera.SetIRFilter(ir_filter_);
  if (camera.GetSettings().exposure != exposure_) camera.SetExposure(exposure_);
}

void CSkelWizTPoseDlg::ApplySettingsToAll() const {
  for (int slot = 0; slot < DocGetCameraCount(); ++slot) {
    const std::shared_ptr<CLumoraCam> camera = GetSceneCameraCandidate(slot);
    // Cameras that still look for markers are passed over and keep their own filter and exposure.
    if (camera != nullptr && camera->IsVirtual()) ApplySettings(*camera);
  }
}

void CSkelWizTPoseDlg::OnCameraTicked(QListWidgetItem& item) {
  const int slot = item.data(Qt::UserRole).toInt();
  const std::shared_ptr<CLumoraCam> camera = GetSceneCameraCandidate(slot);
  if (camera == nullptr) return;
  // The tick has already changed when this runs. If cameras may not be changed now, it is set back
  // to the camera's real state, with signals blocked so that this doesn't call the handler again.
  if (!MayChangeCameras()) {
    const QSignalBlocker quiet(item.listWidget());
    return item.setCheckState(camera->IsVirtual() ? Qt::Checked : Qt::Unchecked);
  }
  item.checkState() == Qt::Checked ? AddSceneCamera(slot, *camera)
                                   : RemoveSceneCamera(slot, *camera);
  // The layout is worked out from what the windows show, so this must follow the change of views.
  ArrangeWindows();
}

void CSkelWizTPoseDlg::AddSceneCamera(int slot, CLumoraCam& camera) {
  // The page's settings are applied after the switch, so that they are the last ones the camera is
  // given.
  MakeSceneCamera(slot, true);
  ticked_here_.insert(camera.GetId());
  ApplySettings(camera);

  // The camera takes the first of windows 1 to 3 that shows no video. If all three are taken, as
  // with a fourth scene camera, it still becomes one but gets no window.
  for (const int index : kVideoWindows) {
    C3DWnd& window = *frame_.GetViewWindow(index);
    if (IsVideoOf(window.GetCurrentView())) continue;
    window.SelectViewOfObject(SceneItemType::kGrayscaleView, camera.GetId());
    ShowRenderObjectType(RenderType::kVideo, true, index, &window);
    return;
  }
}

void CSkelWizTPoseDlg::RemoveSceneCamera(int slot, CLumoraCam& camera) {
  // There is no early exit, so each window that shows this camera goes back to the user view, even
  // if there are several.
  for (const int index : kVideoWindows) {
    if (!IsVideoOf(frame_.GetViewWindow(index)->GetCurrentView(), &camera)) continue;
    frame_.ConfigureView(index, C3DView::kUser, true);
    ShowRenderObjectType(RenderType::kVideo, false, index);
  }
  // This has to be asked before the revert, after which the answer may no longer tell whether
  // there was something to restore.
  const bool gets_settings_back = camera.HasKeptMarkerSettings();
  RevertSceneCamera(slot);
  ticked_here_.erase(camera.GetId());
  // With no kept marker settings to go back to, the camera would hold on to the page's filter and
  // exposure, so it gets the filter off and the default exposure.
  if (!gets_settings_back) {
    camera.SetIRFilter(false);
    camera.SetExposure(CLumoraCam::kDefault);
  }
}

void CSkelWizTPoseDlg::ArrangeWindows() {
  using enum ScenePane::Layout;
  const auto shows_video = [this](int index) {
    return IsVideoOf(frame_.GetViewWindow(index)->GetCurrentView());
  };
  // The highest window in use decides, not the number of videos. With videos in windows 1 and 2,
  // removing the first leaves window 2 in use, so the layout stays at four, and the next ticked
  // camera fills window 1.
  const ScenePane::Layout layout = shows_video(2) || shows_video(3) ? kFour
                                   : shows_video(1)                 ? kTwoVertical
                                                                    : kOne;
  frame_.SetViewLayout(static_cast<int>(layout));
}
