/*
 * Joins four 3D windows, a splitter and a status strip into one pane, and hands scene, layout and
 * view changes on to the windows. A frame passes through RestoreDevice, UpdateFrame, RenderWindows
 * and PresentWindows in that order, and a false result tells the caller that it failed. Apart from
 * a full reset, views are added and removed in the four windows together, so window 0 can answer
 * for the others. The main pane owns the render objects and serves the mouse tools; a guest only
 * shows what is there.
 */
#include "workstation/view3d/pane/pane.h"

#include <QAction>
#include <QBoxLayout>
#include <algorithm>
#include <utility>

#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/gfx/device.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/split_ctrl.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/objects/gizmos.h"
#include "workstation/view3d/objects/markers.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/pane/status_strip.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/stage/capture_volume.h"
#include "workstation/view3d/stage/rays.h"
#include "workstation/view3d/views/custom_view.h"

namespace {

// Beyond the ids of the camera views, however many cameras come.
constexpr int32_t kFirstCustomViewId = 1000;

}  // namespace

C3DPane::C3DPane(Role role)
    : role_(role), status_(new C3DStatusDlg), next_custom_view_id_(kFirstCustomViewId) {
  for (int i = 0; i < kSceneWindowCount; ++i) {
    C3DWnd* const window = windows_[i] = new C3DWnd(i);
    // The callbacks reach splitter_ through this when they run, so it may be created after them,
    // but no window may be activated before it exists.
    window->on_activated = [this, i] { splitter_->SetActivePane(i); };
    window->on_custom_view_moved = [this](const CCustomView& view) {
      for (C3DWnd* const other : windows_) other->FollowCustomView(view);
    };
    // A guest's windows go with its page.
    if (role == Role::kMain) window->toggle_detached = [this, window] { ToggleDetached(*window); };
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
  blink_timer_.setInterval(300);
  connect(&blink_timer_, &QTimer::timeout, this, ToggleSelectionBlink);
  if (role_ == Role::kMain) SetToolPane(this);
}

C3DPane::~C3DPane() {
  // The selection and the render objects belong to the main pane, which may still be showing them
  // when a guest closes.
  if (role_ == Role::kGuest) return;
  // The tools let go of the pane first, so that emptying the selection can't call back into a pane
  // that is being destroyed. The selection in turn goes before the render objects, as in
  // ReleaseScene.
  SetToolPane(nullptr);
  GetSelectList().RemoveAll();
  CreateRenderObjects(false);
}

bool C3DPane::RestoreDevice() { return gfx::Device::Get().Restore(); }

bool C3DPane::UpdateFrame(float time, bool clear_scene_changed) {
  CountFrame();
  // Trajectories know no untracked rays. With the frames come other cameras, and perhaps a message
  // behind which the scene changes.
  if (UntrackedRaysMask != 0 && IsRenderObjectTypeInWindow(kAllWindows, RenderType::kRays)) {
    DocLoadPlayedFrames();
  }
  // Cameras are switched to images, and takes come and go, in many ways.
  if (ListGrayscaleCameras() != grayscale_cameras_) RefreshGrayscaleViews();
  for (C3DWnd* const window : windows_) window->UpdateFrame(time);
  // On failure SceneDirty stays set, so the change isn't forgotten and a later frame can still
  // pick it up.
  if (!UpdateRenderObjects()) return false;
  if (clear_scene_changed) SceneDirty = false;
  return true;
}

void C3DPane::CountFrame() {
  if (!counting_since_.isValid()) counting_since_.start();
  ++frames_counted_;
  if (counting_since_.elapsed() < 500) return;
  // Frames per second over the time since the last report: 31 frames in 517 ms give 31000 / 517 =
  // 59, rounded down. The check above keeps the divisor at 500 or more, and restart() begins the
  // next period at the moment this one is read.
  status_->SetFrameRate(std::exchange(frames_counted_, 0) * 1000 / counting_since_.restart());
}

bool C3DPane::RenderWindows() {
  const C3DWnd* const active = &GetActiveWindow();
  // all_of stops at the first window that can't render, as after a device loss, so the windows
  // behind it aren't drawn in this round.
  return std::ranges::all_of(windows_,
                             [active](C3DWnd* window) { return window->Render(window == active); });
}

bool C3DPane::PresentWindows() {
  for (C3DWnd* const window : windows_) window->Present();
  return true;
}

void C3DPane::ReleaseScene() {
  GetSelectList().RemoveAll();
  CreateRenderObjects(false);
  ResetAllViews();
}

void C3DPane::CreateScene() {
  CreateRenderObjects(true, {windows_[0], windows_[1], windows_[2], windows_[3]});
}

void C3DPane::AddModel(const std::shared_ptr<CSkeleton2>& model) {
  AddModelObject(model);
  AddAttachedViews(*model);
}

void C3DPane::RemoveModel(const CSkeleton2& model) { RemoveModelObject(model); }

void C3DPane::ResetAllViews() {
  for (C3DWnd* const window : windows_) window->ResetViews();
  // The windows have lost these views, so the list must forget them too. Otherwise UpdateFrame
  // would find it unchanged and never add them again.
  grayscale_cameras_.clear();
}

void C3DPane::RebuildCameraViews(AppMode mode) {
  AddOrRemoveViews([mode](C3DWnd& window) { window.RebuildCameraViews(mode); });
  // Noted here as well, or the next UpdateFrame would see a difference and refresh the same views
  // once more.
  grayscale_cameras_ = ListGrayscaleCameras();
  SceneDirty = true;
  VolumeDisplay.RequestRebuild();
}

void C3DPane::RefreshGrayscaleViews() {
  AddOrRemoveViews([](C3DWnd& window) { window.RefreshGrayscaleViews(); });
  grayscale_cameras_ = ListGrayscaleCameras();
}

// The "Display" page lists the frustums only while there is more than the presets.
void C3DPane::AddOrRemoveViews(const std::function<void(C3DWnd&)>& change) {
  // Only the step between no added view and some is reported. A first custom view changes the
  // answer from true to false and is noted; a second leaves it at false and isn't.
  const bool had_none = windows_[0]->GetAddedViews().empty();
  for (C3DWnd* const window : windows_) change(*window);
  if (windows_[0]->GetAddedViews().empty() != had_none) NoteChange(Change::kCameras);
}

void C3DPane::UpdateCameraViews() {
  for (C3DWnd* const window : windows_) window->UpdateCameraViews();
  SceneDirty = true;
  VolumeDisplay.RequestRebuild();
}

void C3DPane::FollowCaptureSpace() {
  const bool facial = CurrentCaptureSpace == CaptureSpace::kFacial;
  SetMarkerDiameter(facial ? 5 : 22);
  GizmoScale = facial ? 0.002f : 0.004f;
  for (C3DWnd* const window : windows_) window->ResetPresetEyes();
  VolumeDisplay.RequestRebuild();
}

void C3DPane::SetLayout(Layout layout) {
  const bool two_columns = layout == Layout::kTwoVertical || layout == Layout::kFour;
  const bool two_rows = layout == Layout::kTwoHorizontal || layout == Layout::kFour;
  // The split point is where the upper left window ends. At a width of 800, two columns put it at
  // 400, while one column puts it at 800 and leaves the right-hand windows no room.
  splitter_->SetSplit(
      {splitter_->width() / (two_columns ? 2 : 1), splitter_->height() / (two_rows ? 2 : 1)});
}

void C3DPane::ShowStatusDialog(bool show) { status_->setVisible(show); }

// isVisible() would also be false while the pane itself isn't on screen; isHidden() tells what was
// chosen for the strip alone.
bool C3DPane::IsStatusDialogShown() const { return !status_->isHidden(); }

C3DWnd& C3DPane::GetActiveWindow() {
  // A layout change can take the room from the active window. The first one that still shows then
  // becomes active, so even a query such as UpdateViewCommand can move the activation. If none
  // shows, the choice stays as it was.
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
  // The windows get copies under one id, by which GetCopiesOfCustomView and DeleteCustomView find
  // them again. So the counter moves on only after the last window has its copy.
  AddOrRemoveViews([&](C3DWnd& window) { window.AddCustomView(next_custom_view_id_, name); });
  ++next_custom_view_id_;
}

void C3DPane::AddAttachedViews(CSkeleton2& model) {
  std::vector<AttachedView> views;
  {
    // The new ids are written back into the model, so that its views and the windows' copies
    // agree. Working on from a copy of the list lets the lock go before the windows change.
    const std::lock_guard guard(model.GetLock());
    // Another model's file may have used the same ones.
    for (AttachedView& view : model.attached_views) view.id = next_custom_view_id_++;
    views = model.attached_views;
  }
  for (const AttachedView& view : views) {
    CBone2* const bone = model.GetBones().FindById(view.bone_id);
    // A view whose bone isn't in the model is left out; its id is used up all the same.
    if (bone == nullptr) continue;
    AddOrRemoveViews([&](C3DWnd& window) { window.AddCustomView(view.id, view.name); });
    for (CCustomView* const copy : GetCopiesOfCustomView(view.id)) {
      copy->AttachToBone(*bone, view.bone_from_view);
    }
  }
}

std::vector<CCustomView*> C3DPane::GetCopiesOfCustomView(int32_t id) {
  std::vector<CCustomView*> copies;
  for (C3DWnd* const window : windows_) {
    if (CCustomView* const view = window->FindCustomView(id)) copies.push_back(view);
  }
  return copies;
}

void C3DPane::DeleteCustomView(int32_t id) {
  AddOrRemoveViews([id](C3DWnd& window) { window.RemoveCustomView(id); });
  SceneDirty = true;
}

void C3DPane::SetBlinking(bool on) { on ? blink_timer_.start() : blink_timer_.stop(); }

void C3DPane::HideGizmos() { HideGizmoObjects(); }

void C3DPane::ShowToolMessage(const QString& text) { status_->SetMessage(text); }

void C3DPane::ToggleDetached(C3DWnd& window) {
  // Taken before the flags change, because setWindowFlags hides the widget and a window's geometry
  // counts from the screen, not from the splitter.
  const QRect on_screen(window.mapToGlobal(QPoint()), window.size());
  const bool detach = !window.isWindow();
  // The main window's keys work in the detached one, too.
  for (QAction* const action : this->window()->actions()) {
    detach ? window.addAction(action) : window.removeAction(action);
  }
  window.setWindowFlags(detach ? Qt::Window | Qt::CustomizeWindowHint | Qt::WindowTitleHint |
                                     Qt::WindowMaximizeButtonHint
                               : Qt::Widget);
  if (detach) {
    window.setGeometry(on_screen);
    window.show();
  }
  // The split keeps its value; setting it again has the splitter arrange its windows anew. This
  // closes the gap of a detached window and gives a returning one its place, since nothing above
  // shows it or sets its geometry.
  splitter_->SetSplit(splitter_->GetSplit());
}
