/*
 * Owns the views of one 3D window, draws the scene through the current one and shares the input
 * out between that view and the active tool. In a frame, UpdateFrame moves the eyes, Render fills
 * canvas_, and Present only asks for the repaint in which paintEvent shows the finished picture.
 * views_ owns the views and current_ points at one of them, so code that removes views first makes
 * another one current. The presets fill the first places of views_, each at the index equal to its
 * id, and the rest of the code counts on that.
 */
#include "workstation/view3d/pane/window.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QTimer>
#include <algorithm>

#include "workstation/data/scene/camera_base.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/ui/controls/timeline_access.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/pane/overlays.h"
#include "workstation/view3d/selection/mouse_handler.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/selection/surroundings.h"
#include "workstation/view3d/tools/edit_commands.h"
#include "workstation/view3d/views/camera_view.h"
#include "workstation/view3d/views/custom_view.h"
#include "workstation/view3d/views/grayscale_view.h"
#include "workstation/view3d/views/scene_camera_view.h"

namespace {

// In widget pixels from the upper left: (59, 19) is still inside, (60, 19) is not. Presses, the
// cursor and both popup menus go by this one rectangle.
constexpr QRect kViewNameCorner(0, 0, 60, 20);

// Empty for a view that isn't a CCameraView or derived from it, such as a preset.
// RemoveCameraViews deletes whatever has a value here.
std::optional<int32_t> CameraIdOf(const C3DView& view) {
  const auto* const camera_view = dynamic_cast<const CCameraView*>(&view);
  return camera_view != nullptr ? std::optional(camera_view->GetCameraId()) : std::nullopt;
}

// These are the buttons held down after the event, so on a release the released button is already
// missing. Handlers that need the button that changed ask event->button().
MouseFlags MouseFlagsOf(const QMouseEvent& event) {
  return {.left = event.buttons().testFlag(Qt::LeftButton),
          .right = event.buttons().testFlag(Qt::RightButton),
          .middle = event.buttons().testFlag(Qt::MiddleButton),
          .shift = event.modifiers().testFlag(Qt::ShiftModifier),
          .control = event.modifiers().testFlag(Qt::ControlModifier)};
}

}  // namespace

C3DWnd::C3DWnd(int index) : index_(index) {
  setObjectName(QString("3D window %1").arg(index));
  // Qt no longer clears the background, so paintEvent has to cover the whole area itself.
  setAttribute(Qt::WA_OpaquePaintEvent);
  // Moves must arrive with no button down too, for the cursor over the view's name and for the
  // tool.
  setMouseTracking(true);
  setFocusPolicy(Qt::ClickFocus);
  // Milliseconds, so at most 50 steps a second.
  rotation_timer_.setInterval(20);
  connect(&rotation_timer_, &QTimer::timeout, this,
          [this] { current_->AutoRotateStep(rotates_clockwise_); });
  // First the views, since the commands' handlers and state updates dereference current_.
  ResetViews();
  HandleCommands();
}

// --- The frame ---

bool C3DWnd::IsDrawable() const {
  // Qt still calls a widget of a minimized window visible, hence the second test. The smallest
  // size that passes is 11 by 11.
  return isVisible() && !window()->isMinimized() && width() > 10 && height() > 10;
}

void C3DWnd::UpdateFrame(float time) {
  // They stand in the scene, also while nobody looks through them.
  for (C3DView* const view : GetViewsOf(SceneItemType::kCustomView)) view->FollowBone();
  if (!IsDrawable()) return;
  if (auto* grayscale = dynamic_cast<CGrayscaleView*>(current_)) grayscale->QueryStreamFrame();
  // A video camera can be placed by hand.
  if (current_->GetTypeCode() == SceneItemType::kSceneCameraView) current_->SetupProjection();
  current_->AnimateEye(time);
  current_->FollowBone();
}

bool C3DWnd::Render(bool is_active) {
  // Nothing to draw isn't a failure: the old picture is dropped, paintEvent falls back to the
  // plain background, and true keeps the caller from blaming the device.
  if (!IsDrawable() || GetDrawListCount(index_) == 0) {
    canvas_.Release();
    return true;
  }
  return RenderPicture([&](gfx::Canvas& canvas, const C3DView& view) {
    DrawRenderObjects(index_, canvas, view);
    WriteOverlays(canvas, view, is_active);
  });
}

bool C3DWnd::RenderPicture(const std::function<void(gfx::Canvas&, const C3DView&)>& draw) {
  // The lights are set up from the direction of view, so they have to be computed again for each
  // picture.
  const gfx::Lights lights =
      GetSceneLights().SetupLights(current_->GetTarget() - current_->GetEye());
  const gfx::Colour background = gfx::Unpack(PackColour(GetBackgroundColour()));
  // When the canvas can't begin, draw isn't called and End isn't either.
  if (!canvas_.Begin(size(), devicePixelRatioF(), background, lights)) return false;
  draw(canvas_, *current_);
  return canvas_.End();
}

void C3DWnd::Present() {
  // update() only queues a paint event; the painting happens later, from the event loop.
  if (IsDrawable()) update();
}

void C3DWnd::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const gfx::Picture& picture = canvas_.GetPicture();
  // After a resize the last picture still has the old size and may leave a part of the widget
  // bare, so the background goes under it until the next Render.
  if (picture.IsEmpty() || canvas_.GetSize() != size()) {
    painter.fillRect(rect(), GetBackgroundColour());
  }
  picture.Paint(painter, DrawFigures);
}

// Only the current view learns of the new size. The others catch up in MakeCurrent, which sets up
// their projection when they are chosen.
void C3DWnd::resizeEvent(QResizeEvent*) { current_->SetupProjection(index_, width(), height()); }

bool C3DWnd::event(QEvent* event) {
  const bool is_key = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
  // The timeline is asked before the widget. A key it takes never gets to keyReleaseEvent, not
  // even Delete.
  return (is_key && SteerTimeline(*static_cast<QKeyEvent*>(event))) || QWidget::event(event);
}

// Whoever closes a detached window gets it back in its pane.
void C3DWnd::closeEvent(QCloseEvent* event) {
  // A spontaneous close comes from the window system, that is from the user, and is refused; a
  // close() by the program goes through.
  event->setAccepted(!event->spontaneous());
  if (event->isAccepted() || !isWindow() || !toggle_detached) return;
  // Put off until the close event is over, because the toggle changes the very window that is
  // handling it. By then it may have gone back already, so isWindow() is asked again.
  QTimer::singleShot(0, this, [this] {
    if (isWindow()) toggle_detached();
  });
}

// --- Views ---

void C3DWnd::ResetViews() {
  rotation_timer_.stop();
  // Cleared before the views are destroyed, or MakeCurrent would ask a dead view whether it is
  // navigating. The timer is stopped for the same reason, as its step uses current_.
  current_ = nullptr;
  views_.clear();
  // Added in the order of their ids, so that views_[id] is the preset of that id.
  for (int id = 0; id < C3DView::kPresetCount; ++id) AddView(std::make_unique<C3DView>(id));
  constexpr int kFirstViews[] = {C3DView::kUser, C3DView::kFront, C3DView::kLeft, C3DView::kTop};
  // Window 1 begins with Front and window 2 with Left. An index outside the scene windows, such as
  // -1, gets the User view.
  SelectView(index_ >= 0 && index_ < kSceneWindowCount ? kFirstViews[index_] : C3DView::kUser);
}

std::span<const std::unique_ptr<C3DView>> C3DWnd::GetAddedViews() const {
  // Needs the presets to be in place. The span is good only until a view is added or removed.
  return std::span(views_).subspan(C3DView::kPresetCount);
}

void C3DWnd::AddView(std::unique_ptr<C3DView> view) {
  view->SetupProjection(index_, width(), height());
  // The vector may move its pointers as it grows, but the views stay where they are, so current_
  // remains valid.
  views_.push_back(std::move(view));
}

void C3DWnd::SelectView(int32_t id) {
  // The first match wins, so a preset goes before a later view with the same id.
  const auto found = std::ranges::find(views_, id, &C3DView::GetId);
  if (found != views_.end()) MakeCurrent(**found);
}

void C3DWnd::MakeCurrent(C3DView& view) {
  // The old view won't get the release of the button, so its drag has to end here.
  if (current_ != nullptr && current_->IsNavigating()) current_->NavEnd();
  current_ = &view;
  // The window may have been resized while this view wasn't the current one.
  view.SetupProjection(index_, width(), height());
  constexpr const char* kPlaces[] = {"Upper Left", "Upper Right", "Lower Left", "Lower Right"};
  if (index_ >= 0 && index_ < kSceneWindowCount) {
    setWindowTitle(QString("%1 Window - %2 View").arg(kPlaces[index_], ToQt(view.GetName())));
    setAccessibleName(windowTitle());
  }
}

void C3DWnd::RebuildCameraViews(AppMode mode) {
  // The camera's id and the kind of view are noted now, because the view itself is about to be
  // destroyed. For a preset or a custom view the id is empty, and that view simply stays current.
  std::optional<int32_t> shown = CameraIdOf(*current_);
  const SceneItemType kind = current_->GetTypeCode();
  const auto* const video = dynamic_cast<const CSceneCameraView*>(current_);
  if (video != nullptr && video->IsOfFile() && mode == AppMode::kCapture) {
    // Whichever camera has filmed it, the picture is the current one's from now on.
    const std::shared_ptr<CAVCamera> camera = DocGetCurrentSceneAVCamera();
    if (camera) shown = camera->GetID();
  }
  // Kept as a flag, since video points to a view that RemoveCameraViews destroys.
  const bool shows_scene_video = video != nullptr;
  RemoveCameraViews();
  // The list ends at the first null camera. The position counts virtual cameras too, though they
  // get no view: with a virtual one at 1, the views get positions 0 and 2.
  for (int i = 0; const std::shared_ptr<CCameraBase> camera = DocGetCamera(i); ++i) {
    AddCameraView(i, *camera);
  }
  AddGrayscaleViews();
  AddSceneVideoViews(mode);
  if (shown && SelectViewOfObject(kind, *shown)) return;
  const std::vector<C3DView*> videos = GetViewsOf(SceneItemType::kSceneCameraView);
  // The same video is gone, so another one takes over. Without any, the User view stays, which
  // RemoveCameraViews has chosen.
  if (shows_scene_video && !videos.empty()) MakeCurrent(*videos.front());
}

void C3DWnd::AddCameraView(int position, const CCameraBase& camera) {
  if (!camera.IsVirtual()) AddView(std::make_unique<CCameraView>(position, camera.GetId()));
}

void C3DWnd::AddGrayscaleViews() {
  for (const GrayscaleCameraSlot& camera : ListGrayscaleCameras()) {
    AddView(std::make_unique<CGrayscaleView>(camera));
  }
}

void C3DWnd::AddSceneVideoViews(AppMode mode) {
  // While editing there is at most one video view, that of the current file, and none when no file
  // is selected.
  if (mode == AppMode::kEdit) {
    const std::shared_ptr<CAVFile> file = DocGetCurrentSceneAVFile();
    if (file) AddView(std::make_unique<CSceneCameraView>(*file));
    return;
  }
  for (int i = 0; const std::shared_ptr<CAVCamera> camera = DocGetSceneAVCamera(i); ++i) {
    // Checked against views_ as it grows, so a camera listed twice still gets a single view.
    const auto looks_through = [&camera](const auto& view) {
      const auto* const video = dynamic_cast<const CSceneCameraView*>(view.get());
      return video != nullptr && video->LooksThrough(*camera);
    };
    if (std::ranges::none_of(views_, looks_through)) {
      AddView(std::make_unique<CSceneCameraView>(*camera));
    }
  }
}

void C3DWnd::RefreshGrayscaleViews() {
  constexpr SceneItemType kKind = SceneItemType::kGrayscaleView;
  const auto shown = current_->GetTypeCode() == kKind ? CameraIdOf(*current_) : std::nullopt;
  // The current view is among those erased next, so current_ must leave it first.
  if (shown) SelectView(C3DView::kUser);
  std::erase_if(views_, [](const auto& view) { return view->GetTypeCode() == kKind; });
  AddGrayscaleViews();
  // New views go to the end, so the last one is a greyscale view only if at least one was added.
  // Otherwise the User view stays.
  if (shown && !SelectViewOfObject(kKind, *shown) && views_.back()->GetTypeCode() == kKind) {
    MakeCurrent(*views_.back());
  }
}

bool C3DWnd::SelectViewOfObject(SceneItemType kind, int32_t camera_id) {
  for (C3DView* const view : GetViewsOf(kind)) {
    // An empty id is unequal to any number, so a view without a camera is passed over.
    if (CameraIdOf(*view) != camera_id) continue;
    MakeCurrent(*view);
    return true;
  }
  return false;
}

void C3DWnd::RemoveCameraViews() {
  // The User view has no camera id, so it survives the erasing below and current_ stays valid.
  if (CameraIdOf(*current_)) SelectView(C3DView::kUser);
  std::erase_if(views_, [](const auto& view) { return CameraIdOf(*view).has_value(); });
}

void C3DWnd::UpdateCameraViews() {
  for (const auto& view : views_) {
    if (CameraIdOf(*view)) view->SetupProjection();
  }
}

void C3DWnd::ResetPresetEyes() {
  for (C3DView* const view : GetViewsOf(SceneItemType::k3DView)) view->ResetEye();
}

void C3DWnd::FrameSkeleton(const CSkeleton2& skeleton) {
  for (C3DView* const view : GetViewsOf(SceneItemType::k3DView)) {
    const int32_t id = view->GetId();
    if (id != C3DView::kTop && id != C3DView::kBottom) view->FrameSkeleton(skeleton);
  }
}

void C3DWnd::AddCustomView(int32_t id, const std::string& name) {
  AddView(std::make_unique<CCustomView>(id, name));
}

CCustomView* C3DWnd::FindCustomView(int32_t id) const {
  for (C3DView* const view : GetViewsOf(SceneItemType::kCustomView)) {
    // The cast is unchecked and relies on the type code: what reports kCustomView has to be a
    // CCustomView.
    if (view->GetId() == id) return static_cast<CCustomView*>(view);
  }
  return nullptr;
}

void C3DWnd::RemoveCustomView(int32_t id) {
  CCustomView* const doomed = FindCustomView(id);
  if (doomed == nullptr) return;
  // The window leaves the view before it is destroyed.
  if (current_ == doomed) {
    SelectView(C3DView::kUser);
    current_->ResetEye();
  }
  doomed->StopFollowing();
  std::erase_if(views_, [doomed](const auto& view) { return view.get() == doomed; });
}

void C3DWnd::FollowCustomView(const CCustomView& other) {
  CCustomView* const own = FindCustomView(other.GetId());
  // The view that moved may be this window's own, and then there is nothing to copy. A window
  // without a view of that id ignores the call.
  if (own != nullptr && own != &other) own->CopyFrom(other);
}

// In the order of views_, which gives the menu commands their places. The pointers hold until a
// view is removed.
std::vector<C3DView*> C3DWnd::GetViewsOf(SceneItemType kind) const {
  std::vector<C3DView*> views;
  for (const auto& view : views_) {
    if (view->GetTypeCode() == kind) views.push_back(view.get());
  }
  return views;
}

void C3DWnd::ReportMove() {
  const auto* const custom = dynamic_cast<const CCustomView*>(current_);
  if (custom != nullptr && on_custom_view_moved) on_custom_view_moved(*custom);
}

void C3DWnd::ContinueInUserView(bool perspective) {
  C3DView& user = *views_[C3DView::kUser];
  // Copies from current_, so it has to come before MakeCurrent replaces it.
  user.LookAs(*current_);
  user.SetPerspective(perspective);
  MakeCurrent(user);
}

// --- The mouse ---

void C3DWnd::mousePressEvent(QMouseEvent* event) {
  // A press with any button stops the turning and the eye's movement, so that they don't work
  // against the user.
  rotation_timer_.stop();
  current_->SetEyeAnimation(false);
  const Qt::MouseButton button = event->button();
  if (button != Qt::MiddleButton && on_activated) on_activated();
  if (kViewNameCorner.contains(event->position().toPoint())) {
    if (button == Qt::LeftButton) ShowViewMenu(event->globalPosition().toPoint());
    // The tool and the view never see a press on the name. As tool_has_press_ stays false, the
    // release isn't passed to the tool either.
    return;
  }
  if (button == Qt::LeftButton) {
    tool_has_press_ = true;
    ActiveMouseTool->OnLButtonDown(*this, MouseFlagsOf(*event), event->pos());
  }
  if (button == Qt::MiddleButton) current_->NavBegin(ViewDrag::kPan, event->position());
  if (button != Qt::RightButton) return;

  const ViewDrag mode = ViewDragMode;
  const int32_t id = current_->GetId();
  const bool turns =
      mode == ViewDrag::kRotate || mode == ViewDrag::kFieldOfView || mode == ViewDrag::kRoll;
  const bool from_a_side = id == C3DView::kFront || id == C3DView::kLeft || id == C3DView::kRight ||
                           id == C3DView::kBack;
  // A side view isn't turned itself; the drag goes on in the User view, without perspective. This
  // has to precede NavBegin, because MakeCurrent changes current_ and the drag must begin in the
  // new view.
  if (turns && from_a_side) ContinueInUserView(false);
  ActiveMouseTool->OnRButtonDown(*this, MouseFlagsOf(*event), event->pos());
  current_->NavBegin(mode, event->position());
}

void C3DWnd::mouseDoubleClickEvent(QMouseEvent* event) {
  // Qt sends this in place of the second press. For the left button the tool isn't told, and so
  // doesn't get the second release; other buttons count as an ordinary press.
  if (event->button() != Qt::LeftButton) return mousePressEvent(event);
  GetMarkerList().ClearListItemStates();
}

void C3DWnd::mouseMoveEvent(QMouseEvent* event) {
  const bool on_name = kViewNameCorner.contains(event->position().toPoint());
  setCursor(on_name ? Qt::PointingHandCursor : Qt::ArrowCursor);
  const MouseFlags flags = MouseFlagsOf(*event);
  // The view follows the drag, and the tool hears of the move in either case.
  if (flags.right || flags.middle) {
    current_->NavDrag(event->position());
    ReportMove();
  }
  ActiveMouseTool->OnMouseMove(*this, flags, event->pos());
}

void C3DWnd::mouseReleaseEvent(QMouseEvent* event) {
  const Qt::MouseButton button = event->button();
  // Reads and clears the flag in one step, so the tool gets one release for each press it has
  // seen.
  if (button == Qt::LeftButton && std::exchange(tool_has_press_, false)) {
    RunGuarded([&] { ActiveMouseTool->OnLButtonUp(*this, MouseFlagsOf(*event), event->pos()); });
  }
  if (button == Qt::RightButton || button == Qt::MiddleButton) current_->NavEnd();
  if (button != Qt::RightButton) return;
  ActiveMouseTool->OnRButtonUp(*this, MouseFlagsOf(*event), event->pos());
  // Only now is it known that the press wasn't the beginning of a drag.
  if (!kViewNameCorner.contains(event->pos()) &&
      IsWithinPixels(event->pos(), ActiveMouseTool->GetRightPressPoint(), 5) && CanHideOrUnhide()) {
    ShowHideMenu(event->globalPosition().toPoint());
  }
}

void C3DWnd::keyReleaseEvent(QKeyEvent* event) {
  // A key held down sends releases as it repeats; only the real one deletes.
  if (event->key() != Qt::Key_Delete || event->isAutoRepeat())
    return QWidget::keyReleaseEvent(event);
  RunGuarded([] {
    if (GetSelectList().DeleteSelected()) NoteChange(Change::kModels);
  });
}

void C3DWnd::wheelEvent(QWheelEvent* event) {
  current_->NavWheel(event->angleDelta().y());
  // Reported for zooming as well as dragging, so that copies of a custom view can follow.
  ReportMove();
}

void C3DWnd::contextMenuEvent(QContextMenuEvent* event) {
  const bool by_key = event->reason() == QContextMenuEvent::Keyboard;
  // A right click elsewhere is left to mouseReleaseEvent, which can tell it from a drag and shows
  // the hide menu.
  if (by_key || kViewNameCorner.contains(event->pos())) ShowViewMenu(event->globalPos());
}
