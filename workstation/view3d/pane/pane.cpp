#include "workstation/view3d/pane/pane.h"

#include <QBoxLayout>
#include <algorithm>
#include <utility>

#include "workstation/gfx/device.h"
#include "workstation/ui/split_ctrl.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/objects/markers.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/pane/status_strip.h"

namespace {

// Beyond the ids of the camera views, however many cameras come.
constexpr int32_t kFirstCustomViewId = 1000;

}  // namespace

C3DPane::C3DPane() : status_(new C3DStatusDlg), next_custom_view_id_(kFirstCustomViewId) {
  for (int i = 0; i < kSceneWindowCount; ++i) {
    C3DWnd* const window = windows_[i] = new C3DWnd(i);
    window->on_activated = [this, i] { splitter_->SetActivePane(i); };
    window->on_custom_view_moved = [this](const CCustomView& view) {
      for (C3DWnd* const other : windows_) other->FollowCustomView(view);
    };
    window->toggle_detached = [this, window] { ToggleDetached(*window); };
  }
  splitter_ = new CSplitCtrl(CSplitCtrl::Type::kBothBars, Theme::kStep,
                             {windows_[0], windows_[1], windows_[2], windows_[3]});
  splitter_->SetFrames(1, Theme::kAccent, Theme::kGap);
  auto* const column = new QVBoxLayout(this);
  column->setContentsMargins({});
  column->setSpacing(0);
  column->setSizeConstraint(QLayout::SetNoConstraint);  // it can be pushed right to the edge
  column->addWidget(splitter_, 1);
  column->addWidget(status_);
}

C3DPane::~C3DPane() { CreateRenderObjects(false); }

bool C3DPane::RestoreDevice() { return gfx::Device::Get().Restore(); }

bool C3DPane::UpdateFrame(float time, bool clear_scene_changed) {
  CountFrame();
  for (C3DWnd* const window : windows_) window->UpdateFrame(time);
  if (!UpdateRenderObjects()) return false;
  if (clear_scene_changed) SceneDirty = false;
  return true;
}

void C3DPane::CountFrame() {
  if (!counting_since_.isValid()) counting_since_.start();
  ++frames_counted_;
  if (counting_since_.elapsed() < 500) return;
  status_->SetFrameRate(std::exchange(frames_counted_, 0) * 1000 / counting_since_.restart());
}

bool C3DPane::RenderWindows() {
  const C3DWnd* const active = &GetActiveWindow();
  return std::ranges::all_of(windows_,
                             [active](C3DWnd* window) { return window->Render(window == active); });
}

bool C3DPane::PresentWindows() {
  for (C3DWnd* const window : windows_) window->Present();
  return true;
}

void C3DPane::ReleaseScene() {
  CreateRenderObjects(false);
  ResetAllViews();
}

void C3DPane::CreateScene() {
  CreateRenderObjects(true, {windows_[0], windows_[1], windows_[2], windows_[3]});
}

void C3DPane::ResetAllViews() {
  for (C3DWnd* const window : windows_) window->ResetViews();
}

void C3DPane::RebuildCameraViews(AppMode) {
  for (C3DWnd* const window : windows_) window->RebuildCameraViews();
  SceneDirty = true;
}

void C3DPane::UpdateCameraViews() {
  for (C3DWnd* const window : windows_) window->UpdateCameraViews();
  SceneDirty = true;
}

void C3DPane::FollowCaptureSpace() {
  SetMarkerDiameter(CurrentCaptureSpace == CaptureSpace::kFacial ? 5 : 22);
  for (C3DWnd* const window : windows_) window->ResetPresetEyes();
}

void C3DPane::SetLayout(Layout layout) {
  const bool two_columns = layout == Layout::kTwoVertical || layout == Layout::kFour;
  const bool two_rows = layout == Layout::kTwoHorizontal || layout == Layout::kFour;
  splitter_->SetSplit(
      {splitter_->width() / (two_columns ? 2 : 1), splitter_->height() / (two_rows ? 2 : 1)});
}

void C3DPane::ShowStatusDialog(bool show) { status_->setVisible(show); }

bool C3DPane::IsStatusDialogShown() const { return !status_->isHidden(); }

C3DWnd& C3DPane::GetActiveWindow() {
  if (windows_[splitter_->GetActivePane()]->isHidden()) {
    const auto shown = std::ranges::find(windows_, false, &QWidget::isHidden);
    if (shown != windows_.end()) splitter_->SetActivePane((*shown)->GetWindowIndex());
  }
  return *windows_[splitter_->GetActivePane()];
}

void C3DPane::RunViewCommand(Command command) { GetActiveWindow().GetCommands().Run(command); }

void C3DPane::UpdateViewCommand(Command command, CommandState& state) {
  state = GetActiveWindow().GetCommands().GetState(command);
}

std::vector<std::string> C3DPane::GetViewNames() const {
  std::vector<std::string> names;
  for (const auto& view : windows_[0]->GetViews()) names.push_back(view->GetName());
  return names;
}

void C3DPane::AddCustomView(const std::string& name) {
  for (C3DWnd* const window : windows_) window->AddCustomView(next_custom_view_id_, name);
  ++next_custom_view_id_;
}

void C3DPane::ToggleDetached(C3DWnd& window) {
  const QRect on_screen(window.mapToGlobal(QPoint()), window.size());
  const bool detach = !window.isWindow();
  window.setWindowFlags(detach ? Qt::Window | Qt::CustomizeWindowHint | Qt::WindowTitleHint |
                                     Qt::WindowMaximizeButtonHint
                               : Qt::Widget);
  if (detach) {
    window.setGeometry(on_screen);
    window.show();
  }
  splitter_->SetSplit(splitter_->GetSplit());
}
