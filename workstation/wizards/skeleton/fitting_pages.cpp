/*
 * Brings the skeleton into the performer's T-pose and then puts the markers on its bones, in two
 * wizard steps with a common base. On each tick the base looks for a T-pose in the current
 * markers, enables the page's button only while there is one, and shows what GetSuccess of the
 * derived page reports. The fitting page changes the bones, and makes the result the skeleton's
 * build when it is left forwards. The assigning page relies on that build: it moves the skeleton
 * into the T-pose of newly shown frames and counts the markers on the bones.
 */
#include "workstation/wizards/skeleton/fitting_pages.h"

#include <QComboBox>
#include <QLabel>
#include <QPushButton>
#include <optional>
#include <utility>

#include "workstation/base/app_mode.h"
#include "workstation/base/text.h"
#include "workstation/base/timeline_values.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/point_cloud_engine.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/setup/model_setup.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/markers.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/wizards/shared/current_markers.h"

namespace {

void UnassignMarkers(CSkeleton2& skeleton) {
  skeleton.ReleaseMarkers();
  skeleton.BumpReaders();
}

}  // namespace

TPoseWatchPage::TPoseWatchPage(int id, CWizardMainDlg& frame, SharedSkeletonRun run, Setup setup,
                               int button)
    : ModelPage(id, frame, Slot::kSkeleton, std::move(setup)),
      run_(std::move(run)),
      button_(button) {}

void TPoseWatchPage::AddWatch(FormRows& rows, const QString& status, const QString& button_text,
                              std::function<void()> press) {
  rows.Add(kStatus, {}, MakeLabel(status, Theme::Role::kDim))->setAlignment(Qt::AlignCenter);
  // Disabled until a tick has found a T-pose, because the button's work depends on one.
  rows.Button(button_, button_text, std::move(press))->setEnabled(false);
  AddDoneLine(rows);
}

void TPoseWatchPage::OnEnterPage(bool) {
  ShowTake();
  ShowFrontView();
  MarkersOnTop = true;
  GetModelObject()->SetDisplayMode(SkeletonDisplayMode::kTranslucent);
  StartTicks();
}

void TPoseWatchPage::OnLeavePage(bool) {
  MarkersOnTop = false;
  GetModelObject()->SetDisplayMode(SkeletonDisplayMode::kNormal);
}

// A look is so quick that it isn't worth finding out whether anything has changed.
void TPoseWatchPage::OnTick() {
  // Held for the whole tick, so that the verdict and OnTPose refer to the same markers even if new
  // ones arrive meanwhile.
  const std::shared_ptr<C3DMarkerSet> frame = GetCurrentMarkers();
  // Only the verdict is wanted here, hence no groups. The selected ids go along, because the user
  // may pick the markers by hand.
  const TPoseResult result = IdentifyTPoseMarkers(run_->layout, GetModel().get(), frame.get(),
                                                  nullptr, GetSelectedMarkerIds());
  const bool is_found = result == TPoseResult::kFound;
  if (is_found) OnTPose(*frame);
  EnableItem(button_, is_found);
  auto* const status = Item<QLabel>(kStatus);
  status->setText(ToQt(TPoseResultText(result)));
  Theme::SetRole(status, is_found ? Theme::Role::kGood : Theme::Role::kWarning);
  // Asked anew at each tick, because markers can also be assigned or taken off by hand, without
  // the button.
  const Success success = GetSuccess();
  auto* const done = Item<QLabel>(kDone);
  done->setText(success.text);
  Theme::SetRole(done, success.is_complete ? Theme::Role::kGood : Theme::Role::kWarning);
  // What GetNextButton gives may have changed with this tick, so the navigation is brought up to
  // date each time.
  frame_.ShowNavigation();
}

QPushButton* TPoseWatchPage::GetNextButton() const {
  // While the work is incomplete, the page's own button is the next one to press; after that there
  // is none of its own.
  return GetSuccess().is_complete ? nullptr : Item<QPushButton>(button_);
}

// --- Fitting ---

CSkelWizFitDlg::CSkelWizFitDlg(CWizardMainDlg& frame, SharedSkeletonRun run)
    : TPoseWatchPage(SkeletonPage::kFit, frame, std::move(run),
                     {.next_id = SkeletonPage::kAssign,
                      .step = "Fit",
                      .title = "Skeleton Fitting",
                      .subtitle = "Fit the skeleton inside the T pose"},
                     kFit) {}

void CSkelWizFitDlg::BuildPage(FormRows& rows) {
  AddHost(kViewHost);
  rows.Heading("Auto Skeleton Fit", 1382);
  rows.Note(1248,
            "Play forward to a frame with good T-Pose and all markers visible, or manually select "
            "all markers.\nClick on \"Fit T-Pose\" button to automatically align the skeleton with "
            "the markers.");
  AddWatch(rows, {}, "Fit T-Pose", [this] { Fit(); });
  rows.Button(kReset, "Reset", [this] { Reset(); });
  rows.Note(1249, "Skeleton can also be manually adjusted using Move Object icon in toolbar");

  rows.Heading("Symmetrical", 1386);
  rows.Check(kSameLengths, "Bone Length", &same_lengths_, [this] { ApplySymmetry(); });
  rows.Check(kSameOrientation, "Orientation", &same_orientation_, [this] { ApplySymmetry(); });

  rows.Heading("Skeleton Display Option", 1385);
  // ShowInChosenWindows counts on this order: entry 0 means all windows, and entry n means window
  // n - 1.
  rows.Choice(kWindows, {},
              {"All Windows", "Upper Left Window", "Upper Right Window", "Lower Left Window",
               "Lower Right Window"},
              &window_choice_)
      ->setAccessibleName("Windows");
  rows.Check(kMesh, "Mesh", &shows_mesh_,
             [this] { ShowInChosenWindows(GetModelObject()->masks.mesh, shows_mesh_); });
  rows.Check(kBones, "Bone", &shows_bones_,
             [this] { ShowInChosenWindows(GetModelObject()->masks.bones, shows_bones_); });
}

void CSkelWizFitDlg::OnEnterPage(bool forward) {
  TPoseWatchPage::OnEnterPage(forward);
  // Coming back from the next page keeps the fit and the frame. Only a forward entry starts over.
  if (forward) {
    // Markers that were assigned at another height sit on bones of another size. With the same
    // scale they are kept.
    if (GetModel()->GetScale() != scale_when_left_) UnassignMarkers(*GetModel());
    KeepReconstructing();
    is_fitted_ = false;
    GoToTPose();
    FrameMarkers();
  }
  GetModel()->SetFitMode(true);
  // One window that shows the mesh is enough for a tick, whichever window is chosen in the list.
  shows_mesh_ = GetModelObject()->masks.mesh != 0;
  shows_bones_ = GetModelObject()->masks.bones != 0;
  ApplySymmetry();
}

void CSkelWizFitDlg::OnLeavePage(bool forward) {
  TPoseWatchPage::OnLeavePage(forward);
  GetModel()->SetFitMode(false);
  // Whatever was chosen for single windows ends with this page: bones are hidden and the mesh is
  // shown in all of them.
  GetModelObject()->masks.bones = 0;
  GetModelObject()->masks.mesh = -1;
  if (!forward) return;
  // The next forward entry compares against this to find out whether the height has changed since.
  scale_when_left_ = GetModel()->GetScale();
  // Also what was moved by hand is the skeleton's build from now on.
  for (const auto& bone : GetModel()->GetBones()) {
    // The root is left out, because its position says where the skeleton stands and not how it is
    // built.
    if (!bone->IsRoot()) bone->SetScaledOffset(bone->GetPosition(), false);
  }
}

// A take may begin in mid-motion. Unless the frame that is shown has a T-pose, the first one is
// looked for, and shown when it is half over: on their way there the arms pass for raised, too.
void CSkelWizFitDlg::GoToTPose() {
  constexpr double kBetweenLooks = 0.1;  // seconds
  // The search works on the frames of the 2D take, so there is nothing to look through while 3D
  // data is active.
  if (DocIs3DDataActive()) return;
  const auto frames = CurrentDocument().Get2DTakes()->GetTakeStream().GetAll();
  const WaitCursor wait;
  PointCloudEngine engine;
  engine.SetCameras(GetActiveCameraParams());
  // The same test as in OnTick, so a frame that is found here also enables the button.
  const auto shows_t_pose = [this](const C3DMarkerSet& markers) {
    return IdentifyTPoseMarkers(run_->layout, GetModel().get(), &markers, nullptr,
                                GetSelectedMarkerIds()) == TPoseResult::kFound;
  };
  // A frame that already serves is kept, even if the take has an earlier T-pose.
  if (shows_t_pose(*GetCurrentMarkers())) return;
  std::optional<double> begin;
  double end = 0;
  double next_look = 0;
  for (int i = 0; i < std::ssize(frames); ++i) {
    const double time = DocGet2DFrameTime(i);
    // Reconstructing every frame would take long. At 120 frames a second, only about every twelfth
    // is looked at.
    if (time < next_look) continue;
    next_look = time + kBetweenLooks;
    if (shows_t_pose(*engine.Reconstruct(*frames[i]))) {
      // begin stays at the first hit and end moves on with each further one.
      if (!begin) begin = time;
      end = time;
    } else if (begin) {
      // The first T-pose is over, so the rest of the take needn't be reconstructed.
      break;
    }
  }
  // Hits from 2.0 to 3.0 s at 120 frames a second lead to 2.5 * 120, frame 300. Without any hit
  // the shown frame stays.
  if (begin) frame_.GoToFrame(static_cast<int>((*begin + end) / 2 * TimelineFrameRate));
}

void CSkelWizFitDlg::Fit() {
  // A failed attempt also takes back an earlier success, but leaves the assigned markers where
  // they are.
  is_fitted_ = FitTPose(run_->layout, *GetModel(), GetCurrentMarkers().get(),
                        GetSelectedMarkerIds()) == TPoseResult::kFound;
  // Those that were assigned before have their places on bones of another length.
  if (is_fitted_) UnassignMarkers(*GetModel());
}

TPoseWatchPage::Success CSkelWizFitDlg::GetSuccess() const {
  return {is_fitted_ ? "Skeleton fitted" : "", is_fitted_};
}

void CSkelWizFitDlg::Reset() {
  // GetSuccess reads this, so the page asks for a new fit from the next tick on.
  is_fitted_ = false;
  CSkeleton2& skeleton = *GetModel();
  skeleton.ResetToReference();
  for (const auto& bone : skeleton.GetBones()) bone->ResetShapeScale();
  skeleton.BumpReaders();
}

void CSkelWizFitDlg::ApplySymmetry() {
  // Both boxes go into one value, which replaces the former one; with neither ticked it is 0.
  GetModel()->symmetry = (same_lengths_ ? CSkeleton2::kSymmetricLengths : 0) |
                         (same_orientation_ ? CSkeleton2::kSymmetricOrientation : 0);
}

void CSkelWizFitDlg::ShowInChosenWindows(WindowMask& mask, bool shown) const {
  const WindowMask everywhere = shown ? -1 : 0;
  // -1 has all bits set and so stands for every window. A choice of 1 changes only the bit of
  // window 0 and leaves the others as they were.
  mask = window_choice_ == 0 ? everywhere : WithWindow(mask, window_choice_ - 1, shown);
}

// --- Assigning ---

CSkelWizAssignDlg::CSkelWizAssignDlg(CWizardMainDlg& frame, SharedSkeletonRun run)
    : TPoseWatchPage(SkeletonPage::kAssign, frame, std::move(run),
                     {.next_id = SkeletonPage::kReview,
                      .step = "Assign",
                      .title = "Marker Assign",
                      .subtitle = "Assign markers to the skeleton."},
                     kAutoAssign) {}

void CSkelWizAssignDlg::BuildPage(FormRows& rows) {
  AddHost(kViewHost);
  rows.Heading("Auto Marker Assign", 1385);
  rows.Note(1248,
            "Once the skeleton fits the markers, click on \"Auto Assign\" button below to assign "
            "markers to the skeleton.");
  AddWatch(rows, "Searching for T-Pose...", "Auto Assign", [this] {
    // Only a wrong height gets a message, because the status line can't tell the user to go back.
    // Whether there is a T-pose is shown there on each tick anyway.
    if (AutoAssignMarkers(run_->layout, *GetModel(), GetCurrentMarkers().get(),
                          GetSelectedMarkerIds()) == TPoseResult::kWrongHeight) {
      GetPrompt().Tell("The skeleton doesn't stand in the markers. Go back and fit it again.");
    }
  });
  rows.Button(kUnassign, "Unassign", [this] { UnassignMarkers(*GetModel()); });

  rows.Heading("By Hand", 1249);
  rows.Note(
      1252,
      "With the assign tool, click on a bone, then hold Ctrl and click on each marker that is "
      "worn on it. To take markers off their bones, drag a box round them.");
  rows.Note(1388, "Use delete key to unassign the markers.");
}

void CSkelWizAssignDlg::OnEnterPage(bool forward) {
  TPoseWatchPage::OnEnterPage(forward);
  frame_.SelectTool(CWizardMainDlg::Tool::kAssign);
  // Coming back, it stands where it was tracked last.
  stands_in_ = {forward ? CurrentFrame.load() : -1, GetCurrentMarkers()->GetTimeStamp()};
}

void CSkelWizAssignDlg::OnTPose(const C3DMarkerSet& frame) {
  const std::pair shown(CurrentFrame.load(), frame.GetTimeStamp());
  // Remembers the frame and compares it in one step, so each is handled once and what the user
  // moves by hand isn't undone by the next tick. The time stamp tells apart markers that come
  // under the same frame number.
  if (std::exchange(stands_in_, shown) == shown) return;
  PutIntoTPose(run_->layout, *GetModel(), &frame, GetSelectedMarkerIds());
}

TPoseWatchPage::Success CSkelWizAssignDlg::GetSuccess() const {
  int assigned = 0;
  int expected = 0;
  for (const auto& bone : GetModel()->GetBones()) {
    assigned += bone->GetMarkerCount();
    expected += bone->expected_marker_count;
  }
  // With nothing assigned there is no text at all, instead of a count of zero.
  if (assigned == 0) return {};
  // More markers than expected raise the total too: 38 on bones that expect 36 read as "38 of 38".
  // These are sums over the skeleton; CanLeavePage looks at each bone.
  return {QString("%1 of %2 markers assigned").arg(assigned).arg(std::max(assigned, expected)),
          assigned >= expected};
}

bool CSkelWizAssignDlg::CanLeavePage(bool forward) {
  if (!forward) return true;
  std::string lines;
  for (const auto& bone : GetModel()->GetBones()) {
    // Negative for a bone with extra markers, which therefore don't make up for those that another
    // bone lacks.
    const int missing = bone->expected_marker_count - bone->GetMarkerCount();
    if (missing > 0)
      lines += Format("%s : %d missing marker(s)\n", bone->GetName().c_str(), missing);
  }
  // With nothing missing there is no question. Otherwise the user may still go on, so later pages
  // can't count on a full set of markers.
  return lines.empty() ||
         GetPrompt().Confirm(
             "Following bone(s) have less than required number of markers assigned.\nDo you still "
             "want to continue?\n\n" +
             lines);
}

void CSkelWizAssignDlg::OnLeavePage(bool forward) {
  TPoseWatchPage::OnLeavePage(forward);
  // Gives back the tool that OnEnterPage took, in both directions.
  frame_.SelectTool(CWizardMainDlg::Tool::kSelect);
}
