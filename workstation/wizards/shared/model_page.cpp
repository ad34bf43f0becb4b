/*
 * Holds what the model pages share: borrowing the 3D view, feeding the reconstruction from the
 * take, and aiming the camera at the markers. A page calls ShowTake on entry, then picks a view or
 * asks for FrameMarkers. Framing can't happen at once, since the markers may still be on their
 * way, so a timer calls SeekMarkers until there are some. The welcome and review pages at the end
 * build on the same frame, the latter with the tracker switched on.
 */
#include "workstation/wizards/shared/model_page.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "workstation/base/app_mode.h"
#include "workstation/base/timeline_values.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/widgets.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/pane/window.h"
#include "workstation/view3d/views/view.h"
#include "workstation/wizards/shared/current_markers.h"

namespace {

// The frames that the take was wound past come first.
bool IsShownFrameAwaited() {
  // The 3D frame lags behind the 2D frame it is made from; differing time stamps tell that the
  // result for the shown one is still to come.
  const std::shared_ptr<C2DPointSetArray> shown = DocGet2DCurrentFrame();
  const std::shared_ptr<C3DMarkerSet> seen = DocGet3DMarkerSet(-1);
  return !DocIs3DDataActive() && CReconstruct3D::IsRunning() && shown != nullptr &&
         seen != nullptr && seen->GetTimeStamp() != shown->GetTimeStamp();
}

// Not all cameras may have joined in yet in a take's first frames.
bool IsOnEmptyStartOfTake() {
  constexpr int kLongestStart = 30;  // frames
  const std::shared_ptr<C3DMarkerSet> seen = DocGet3DMarkerSet(-1);
  // The bound is exclusive, so a step by one stays within the range. With a start of 100 and a
  // distant end, frames 100 to 129 pass and the search halts at 130.
  return !DocIs3DDataActive() &&
         CurrentFrame < std::min(RangeEnd.load(), RangeStart + kLongestStart) &&
         DocGet2DCurrentFrame() != nullptr && seen != nullptr && seen->GetCount() == 0;
}

bool HasTake() { return DocGet2DTakeCount() > 0 || DocIs3DDataActive(); }

// Markers that are worn have others near them; a reflection in a far corner would make them specks.
std::vector<CVector3> WithoutStrays(const std::vector<CVector3>& places) {
  constexpr float kNear = 0.7f;  // metres
  std::vector<CVector3> together;
  for (const CVector3& place : places) {
    const auto is_near = [&](const CVector3& other) { return Distance(place, other) < kNear; };
    if (std::ranges::count_if(places, is_near) > 1) together.push_back(place);  // it is near itself
  }
  // Where no marker has a neighbour, all of them are kept, so there is something to frame.
  return together.empty() ? places : together;
}

}  // namespace

ModelPage::ModelPage(int id, CWizardMainDlg& frame, Slot slot, Setup setup)
    : CWizardPageDlg(id, frame, std::move(setup)), slot_(slot) {
  ticks_.setInterval(100);
  QObject::connect(&ticks_, &QTimer::timeout, [this] {
    // The timer ends itself at the first tick after the page is left, so a page needn't stop it
    // when leaving.
    if (frame_.GetCurrentPage() != this) return ticks_.stop();
    if (seeks_markers_) SeekMarkers();
    OnTick();
  });
}

CROSkeleton* ModelPage::GetModelObject() const {
  return GetModel() != nullptr ? FindModelObject(*GetModel()) : nullptr;
}

void ModelPage::AddDoneLine(FormRows& rows) {
  QLabel* const line = rows.Add(kDone, {}, MakeLabel({}, Theme::Role::kGood));
  line->setAlignment(Qt::AlignCenter);
  line->setMinimumHeight(line->fontMetrics().height());  // so that nothing moves when it speaks
}

void ModelPage::ShowTake() {
  frame_.TrackWizardModels(false);
  SetAppMode(AppMode::kEdit);
  // With neither a 2D take nor 3D data the view starts empty. The reconstruction is stopped before
  // the frame is removed, as it could otherwise put a new one in its place.
  if (!HasTake()) {
    // Whoever the cameras have seen last has nothing to do with the model.
    frame_.EnableReconstruction(false);
    DocRemove3DMarkerFrame(-1);
  }
  frame_.Attach3DView(Item(kViewHost));
  frame_.AttachTimeFrameBar(this);
}

void ModelPage::ShowFrontView() { frame_.ConfigureView(0, C3DView::kFront, false); }
void ModelPage::ShowPerspectiveView() { frame_.ConfigureView(0, C3DView::kUser, true); }

void ModelPage::FrameMarkers(float axes) {
  axes_ = axes;
  seeks_markers_ = true;
  StartTicks();
}

void ModelPage::SeekMarkers() {
  // The order matters: until the result for the shown frame has arrived, an empty set says nothing
  // about that frame, and stepping on could skip one that has markers.
  if (IsShownFrameAwaited()) return;
  // One frame a tick. The search stays on, so the next tick looks at what this step has brought.
  if (IsOnEmptyStartOfTake()) return frame_.GoToFrame(CurrentFrame + 1);
  std::vector<CVector3> places;
  for (const auto& marker : GetCurrentMarkers()->GetAll()) places.push_back(marker->position);
  if (places.empty()) return;
  places = WithoutStrays(places);
  // Cleared once markers are found, so the camera is set a single time and the user can turn the
  // view from then on.
  seeks_markers_ = false;
  if (GetModel() != nullptr) {
    // Bones join after the strays are gone, so a bone far from the markers is still in the
    // picture.
    for (const auto& bone : GetModel()->GetBones()) places.push_back(bone->GetWorldPosition());
  }
  // The count is taken beforehand because the loop appends to the same list: 5 places get 15 axis
  // ends, which must not get axes of their own.
  const size_t count = places.size();
  for (size_t i = 0; axes_ > 0 && i < count; ++i) {
    for (const CVector3& axis : {CVector3{axes_, 0, 0}, {0, axes_, 0}, {0, 0, axes_}}) {
      places.push_back(places[i] + axis);
    }
  }
  frame_.GetViewWindow(0)->GetCurrentView()->Frame(places);
}

// Begun anew, it would number the markers anew, and the selected ones would be others.
void ModelPage::KeepReconstructing() {
  if (!CReconstruct3D::IsRunning()) frame_.EnableReconstruction(true);
}

void ModelPage::RunTakeIn() {
  constexpr int kFrames = 10;
  if (!HasTake()) return;
  KeepReconstructing();
  // A frame other than 0 means that the user has moved on, so that one is shown again instead of
  // the beginning.
  if (CurrentFrame != 0 || DocIs3DDataActive()) return frame_.GoToFrame(CurrentFrame);
  // The take needn't begin at frame 0. At a rate of 60 and a first time of 1.5 this gives 90, and
  // frames 90 to 99 are run through.
  const int first =
      static_cast<int>(static_cast<float>(TimelineFrameRate) * DocGet2DFirstFrameTime());
  for (int i = 0; i < kFrames; ++i) frame_.GoToFrame(first + i);
  GetHost().RefreshTimeline();
}

void ModelPage::StartTicks() { ticks_.start(); }

WelcomePage::WelcomePage(int id, CWizardMainDlg& frame, Setup setup, QStringList paragraphs)
    : CWizardPageDlg(id, frame, std::move(setup)), paragraphs_(std::move(paragraphs)) {}

void WelcomePage::BuildPage(FormRows& rows) {
  for (const QString& text : paragraphs_) rows.Add(0, {}, MakeLabel(text))->setWordWrap(true);
}

ReviewPage::ReviewPage(int id, CWizardMainDlg& frame, Slot slot, int next_id)
    : ModelPage(id, frame, slot,
                {.next_id = next_id,
                 .step = "Review",
                 .title = "Review",
                 .subtitle = "Review the result"}) {}

void ReviewPage::BuildPage(FormRows& rows) {
  AddHost(kViewHost);
  SetControlsWidth(176);
  rows.Note(1248, "Perform some motion and check the tracking is working ok.");
  rows.Note(0, "Play the take with the timeline below. Go back if something needs correcting.");
}

void ReviewPage::OnEnterPage(bool) {
  ShowTake();
  ShowPerspectiveView();
  frame_.TrackWizardModels(true);
}

void ReviewPage::OnLeavePage(bool forward) {
  // Going forward leaves the tracker on; going back hands the model over to pages that edit it.
  if (!forward) frame_.TrackWizardModels(false);
}
