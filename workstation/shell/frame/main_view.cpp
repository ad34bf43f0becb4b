/*
 * Shows the 3D pane and the cameras' pane side by side with a movable bar between them, and draws
 * a hint over the 3D pane. RenderFrame is the path of each frame. SetVideoPaneLayout sets the
 * first split, and FitVideoPane adjusts it later for as long as the bar stands where this class
 * last put it.
 */
#include "workstation/shell/frame/main_view.h"

#include <QPainter>
#include <algorithm>
#include <utility>

#include "workstation/base/render_pause.h"
#include "workstation/doors/doc.h"
#include "workstation/shell/frame/wizard_frame.h"
#include "workstation/ui/panes.h"
#include "workstation/ui/split_ctrl.h"
#include "workstation/ui/widgets.h"

namespace {

constexpr int kViewBarWidth = 6;

bool IsSceneEmpty() {
  return DocGetCameraCount() + DocGet2DTakeCount() + DocGet3DTakeCount(true) +
             DocGetSkeletonCount() + DocGetSceneAVCameraCount() + DocGetSceneAVFileCount() ==
         0;
}

}  // namespace

CMoCapView::CMoCapView(ScenePane& scene, CameraPane& cameras)
    : scene_(scene),
      cameras_(cameras),
      splitter_(
          new CSplitCtrl(CSplitCtrl::Type::kVerticalBar, kViewBarWidth, {&scene, &cameras}, this)),
      hint_(MakeEmptyHint({})) {
  hint_->setParent(this);
  hint_->setObjectName("scene-hint");
  hint_->setAttribute(Qt::WA_TransparentForMouseEvents);
  splitter_->SetResizeModes(CSplitCtrl::ResizeMode::kDistanceFromEnd,
                            CSplitCtrl::ResizeMode::kProportion);
  setMinimumSize(160, 120);
  ShowBackgroundColour();
}

CMoCapView::~CMoCapView() {
  // A QWidget deletes its children, but these panes are only borrowed, so they are detached before
  // the base class ends.
  scene_.setParent(nullptr);
  cameras_.setParent(nullptr);
}

bool CMoCapView::RenderFrame(float time, WizardFrame* wizard) {
  // A skipped frame isn't a failed one, hence true.
  if (RenderPaused) return true;
  ShowHint();
  if (!scene_.RestoreDevice()) return false;
  if (wizard != nullptr && wizard->IsShown()) {
    wizard->RenderFrame(time);
    return true;
  }
  return scene_.UpdateFrame(time, true) && scene_.RenderWindows() && scene_.PresentWindows() &&
         cameras_.SetTime(time);
}

void CMoCapView::SetVideoPaneLayout(VideoPaneLayout layout) {
  if (layout != VideoPaneLayout::kHidden && layout != VideoPaneLayout::kRightFifth) return;
  // A hidden window may not have its final size, so the layout is noted and applied again by
  // showEvent.
  if (!isVisible()) pending_layout_ = layout;
  // At a width of 1000 the split is at 800, or at 1000 to hide the cameras.
  splitter_->SetSplit({layout == VideoPaneLayout::kHidden ? width() : width() * 4 / 5, height()});
  fifth_ = fitted_width_ = splitter_->GetPaneRect(1).width();
  FitVideoPane();
}

void CMoCapView::FitVideoPane() {
  const int present_width = splitter_->GetPaneRect(1).width();
  // Zero means hidden. A width other than the last fitted one means that the user has moved the
  // bar, and that stays.
  if (present_width == 0 || present_width != fitted_width_) return;
  // Images that are as wide as a fifth would often leave half of their column empty.
  const int best_width = cameras_.GetBestWidth(height(), width() / 3);
  // At a width of 1500, a best width of 250 is raised to 300, and the split goes to 1500 - 300 - 3
  // = 1197. Without a best width, the fifth measured earlier is used.
  fitted_width_ = best_width > 0 ? std::max(best_width, width() / 5) : fifth_;
  splitter_->SetSplit({width() - fitted_width_ - kViewBarWidth / 2, height()});
}

bool CMoCapView::IsVideoPaneShown() const { return !splitter_->GetPaneRect(1).isEmpty(); }

void CMoCapView::ShowBackgroundColour() {
  splitter_->SetBackgroundColour(GetBackgroundColour());
  update();
}

void CMoCapView::ShowOpening(const QString& project) {
  opening_ = project;
  ShowHint();
}

void CMoCapView::ShowHint() {
  const bool is_opening = !opening_.isEmpty();
  hint_->setVisible(is_opening || IsSceneEmpty());
  hint_->setText(is_opening ? QString("Opening %1…").arg(opening_)
                            : "No cameras are in use: Cameras > Select...");
  const QRect pane = splitter_->GetPaneRect(0);
  QRect place(0, 0, pane.width(), hint_->heightForWidth(pane.width()));
  place.moveCenter(pane.center());
  hint_->setGeometry(place);
}

void CMoCapView::paintEvent(QPaintEvent*) {
  QPainter(this).fillRect(rect(), GetBackgroundColour());
}

void CMoCapView::resizeEvent(QResizeEvent*) {
  splitter_->resize(size());
  FitVideoPane();
}

void CMoCapView::showEvent(QShowEvent*) {
  // Emptied before the call, so that showing the window again doesn't undo a split the user has
  // chosen since.
  if (pending_layout_) SetVideoPaneLayout(*std::exchange(pending_layout_, std::nullopt));
}
