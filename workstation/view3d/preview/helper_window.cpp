/*
 * Shows one template and aims the eye, the pose and the markers at what a wizard's page talks
 * about. LoadTemplate builds the object; the three SetPage methods each ask DescribePreviewPage
 * about the same page and apply their own share of the answer. Update then moves the eye and the
 * object on, and Render draws the floor and the template. The blink colour is shared with the rest
 * of the program, so showing and hiding the window hand it over and back.
 */
#include "workstation/view3d/preview/helper_window.h"

#include <QMouseEvent>
#include <numeric>

#include "workstation/tracking/model/skeleton.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/preview/preview_pages.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/selection/surroundings.h"

namespace {

// For this layout alone DescribePreviewPage is told of toes, which puts the right thigh at bone 21
// instead of 20.
constexpr int kLayoutWithToes = 38;

struct BoneTurn {
  int bone;
  CQuaternion rotation;
};
// The upper arms, then the hands.
constexpr BoneTurn kArmsForwardTurns[] = {{7, {-0.2234f, 0.6725f, 0.2246f, 0.6689f}},
                                          {12, {-0.2757f, -0.6478f, -0.2723f, 0.6559f}},
                                          {9, {0.3199f, 0.0017f, -0.005f, 0.9474f}},
                                          {14, {0.3955f, 0.0049f, 0.0253f, 0.9181f}}};

}  // namespace

C3DHelperWnd::C3DHelperWnd() : C3DWnd(0) {
  setObjectName("Template preview");
  setAccessibleName(objectName());
  // Milliseconds. The timer stands still until showEvent starts it.
  blink_timer_.setInterval(300);
  connect(&blink_timer_, &QTimer::timeout, this, ToggleSelectionBlink);
}

// Hiding here still reaches this class's hideEvent, which gives the blinking back; in a base's
// destructor the override would no longer be called.
C3DHelperWnd::~C3DHelperWnd() { hide(); }

void C3DHelperWnd::LoadTemplate(SkeletonTemplate id) {
  object_.reset();
  template_ = id;
  const std::shared_ptr<CSkeleton2> model = LoadSkeletonTemplate(id);
  if (model == nullptr) return;
  model->SetTrackCount(0);  // nobody looks for it, so it mustn't look lost
  object_ = std::make_unique<CROSkeleton>();
  object_->Create(model);
  object_->masks.lines = MaskOf(GetWindowIndex());
  object_->masks.bone_numbers = 0;
  object_->highlight_all = true;
  if (!model->IsFaceTemplate()) object_->side_colour_marker_count = model->GetMarkerCount();
}

void C3DHelperWnd::SetPageView(int page) {
  const PreviewPage shown = DescribePreviewPage(page, template_setting_ == kLayoutWithToes);
  // Has to come first, because GetCurrentView then returns the user view that is aimed below.
  SelectView(C3DView::kUser);
  C3DView& view = *GetCurrentView();
  view.LookFrom(shown.eye, shown.target);
  view.SetEyePath(shown.eye_path);
}

void C3DHelperWnd::SetPagePose(int page) {
  // Toes only change bone places, never the pose, so false will do for every layout.
  const PreviewPage::Pose pose = DescribePreviewPage(page, false).pose;
  // A page that takes the pose as it is keeps the last one: after page 193 the arms still point
  // forward on page 212.
  if (object_ == nullptr || pose == PreviewPage::Pose::kAsItIs) return;
  CSkeleton2& model = *object_->GetModel();
  if (pose == PreviewPage::Pose::kStored) {
    model.ResetToReference();
  } else {
    for (const auto& [place, rotation] : kArmsForwardTurns) {
      // Templates with few bones lack some of these places, and those turns are skipped.
      if (CBone2* const bone = model.GetBone(place)) bone->pose.SetRotation(rotation);
    }
    model.Refresh();
  }
  model.BumpReaders();
  object_->Update();
}

void C3DHelperWnd::SetPageHighlight(int page) {
  using enum PreviewPage::Subject;
  if (object_ == nullptr) return;
  PreviewPage shown = DescribePreviewPage(page, template_setting_ == kLayoutWithToes);
  const WindowMask here = MaskOf(GetWindowIndex());
  CROSkeleton::Masks& masks = object_->masks;
  masks.bones = 0;
  masks.markers = here;
  masks.lines = shown.subject == kBones ? here : 0;
  masks.mesh = shown.subject != kWholeBody ? here : 0;
  if (shown.subject == kFace) object_->SetItemColour(CROSkeleton::kMeshItem, 0x646464);
  // The whole body and the face count every bone: with 3 bones the list becomes 0, 1, 2.
  if (shown.subject != kBones) {
    shown.bones.resize(object_->GetModel()->GetBoneCount());
    std::iota(shown.bones.begin(), shown.bones.end(), 0);
  }
  object_->ShowOnlyMarkersOf(shown.bones);
}

// --- The frame ---

void C3DHelperWnd::Update(float time) {
  if (!IsDrawable()) return;
  UpdateFrame(time);
  if (object_ != nullptr) object_->Update();
}

bool C3DHelperWnd::Render() {
  // Having nothing to draw on is not a failure of the device, so the caller isn't told of one.
  if (!IsDrawable()) return true;
  return RenderPicture([this](gfx::Canvas& canvas, const C3DView& view) {
    canvas.SetCamera(view.GetViewMatrix(), view.GetProjection());
    if (CRenderObject* const floor = GetRenderObject(RenderType::kFloor)) {
      if (floor->Update()) floor->Draw(canvas, view);
    }
    if (object_ != nullptr) object_->Draw(canvas, view);
  });
}

// --- Events ---

// What is selected in the main window blinks by a timer of its own, and the two would undo each
// other's changes.
void C3DHelperWnd::showEvent(QShowEvent*) {
  GetToolPane().SetBlinking(false);
  blink_timer_.start();
}

void C3DHelperWnd::hideEvent(QHideEvent*) {
  blink_timer_.stop();
  // The timer may have stopped in the dark half of a blink, which would leave selected things
  // without their colour.
  SelectionBlinkColour = kSelectionColour;
  GetToolPane().SetBlinking(GetSelectList().GetCount() > 0);
}

void C3DHelperWnd::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) C3DWnd::mousePressEvent(event);
}

void C3DHelperWnd::mouseMoveEvent(QMouseEvent* event) {
  // The base never hears of moves; they only drag the eye while a navigation is under way.
  if (GetCurrentView()->IsNavigating()) GetCurrentView()->NavDrag(event->position());
}

void C3DHelperWnd::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) C3DWnd::mouseReleaseEvent(event);
}
