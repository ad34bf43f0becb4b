#include "workstation/shell/frame/main_view.h"

#include <QPainter>
#include <algorithm>
#include <utility>

#include "workstation/base/render_pause.h"
#include "workstation/shell/frame/wizard_frame.h"
#include "workstation/ui/panes.h"
#include "workstation/ui/split_ctrl.h"

namespace {

constexpr int kViewBarWidth = 6;

}  // namespace

CMoCapView::CMoCapView(ScenePane* scene, CameraPane* cameras)
    : scene_(scene),
      cameras_(cameras),
      splitter_(
          new CSplitCtrl(CSplitCtrl::Type::kVerticalBar, kViewBarWidth, {scene, cameras}, this)) {
  splitter_->SetResizeModes(CSplitCtrl::ResizeMode::kDistanceFromEnd,
                            CSplitCtrl::ResizeMode::kProportion);
  setMinimumSize(160, 120);
  ShowBackgroundColour();
}

CMoCapView::~CMoCapView() {
  if (scene_ != nullptr) scene_->setParent(nullptr);
  if (cameras_ != nullptr) cameras_->setParent(nullptr);
}

bool CMoCapView::RenderFrame(float time, WizardFrame* wizard) {
  if (RenderPaused) return true;
  if (scene_ != nullptr && !scene_->RestoreDevice()) return false;
  if (wizard != nullptr && wizard->IsShown()) {
    wizard->RenderFrame(time);
    return true;
  }
  if (scene_ != nullptr &&
      !(scene_->UpdateFrame(time, true) && scene_->RenderWindows() && scene_->PresentWindows())) {
    return false;
  }
  return cameras_ == nullptr || cameras_->SetTime(time);
}

void CMoCapView::SetVideoPaneLayout(VideoPaneLayout layout) {
  if (layout != VideoPaneLayout::kHidden && layout != VideoPaneLayout::kRightFifth) return;
  if (!isVisible()) pending_layout_ = layout;
  splitter_->SetSplit({layout == VideoPaneLayout::kHidden ? width() : width() * 4 / 5, height()});
  fifth_ = fitted_width_ = splitter_->GetPaneRect(1).width();
  FitVideoPane();
}

void CMoCapView::FitVideoPane() {
  const int present_width = splitter_->GetPaneRect(1).width();
  if (cameras_ == nullptr || present_width == 0 || present_width != fitted_width_) return;
  // Images that are as wide as a fifth would often leave half of their column empty.
  fitted_width_ = std::max(fifth_, cameras_->GetBestWidth(height(), width() / 3));
  splitter_->SetSplit({width() - fitted_width_ - kViewBarWidth / 2, height()});
}

bool CMoCapView::IsVideoPaneShown() const { return !splitter_->GetPaneRect(1).isEmpty(); }

void CMoCapView::ShowBackgroundColour() {
  splitter_->SetBackgroundColour(GetBackgroundColour());
  update();
}

void CMoCapView::paintEvent(QPaintEvent*) {
  QPainter(this).fillRect(rect(), GetBackgroundColour());
}

void CMoCapView::resizeEvent(QResizeEvent*) {
  splitter_->resize(size());
  FitVideoPane();
}

void CMoCapView::showEvent(QShowEvent*) {
  if (pending_layout_) SetVideoPaneLayout(*std::exchange(pending_layout_, std::nullopt));
}
