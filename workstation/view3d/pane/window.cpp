#include "workstation/view3d/pane/window.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>

#include "workstation/data/scene/camera_base.h"
#include "workstation/doors/doc.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/pane/overlays.h"
#include "workstation/view3d/views/camera_view.h"
#include "workstation/view3d/views/custom_view.h"

namespace {

constexpr QRect kViewNameCorner(0, 0, 60, 20);

std::optional<int32_t> CameraIdOf(const C3DView& view) {
  const auto* const camera_view = dynamic_cast<const CCameraView*>(&view);
  return camera_view != nullptr ? std::optional(camera_view->GetCameraId()) : std::nullopt;
}

}  // namespace

C3DWnd::C3DWnd(int index) : index_(index) {
  setObjectName(QString("3D window %1").arg(index));
  setAttribute(Qt::WA_OpaquePaintEvent);
  setMouseTracking(true);
  setFocusPolicy(Qt::ClickFocus);
  rotation_timer_.setInterval(20);
  connect(&rotation_timer_, &QTimer::timeout, this,
          [this] { current_->AutoRotateStep(rotates_clockwise_); });
  ResetViews();
  HandleCommands();
}

// --- The frame ---

bool C3DWnd::IsDrawable() const {
  return isVisible() && !window()->isMinimized() && width() > 10 && height() > 10;
}

void C3DWnd::UpdateFrame(float time) {
  if (!IsDrawable()) return;
  current_->AnimateEye(time);
  current_->FollowBone();
  if (current_->IsFollowing()) ReportMove();
}

bool C3DWnd::Render(bool is_active) {
  if (!IsDrawable() || GetDrawListCount(index_) == 0) {
    canvas_.Release();
    return true;
  }
  const gfx::Lights lights =
      GetSceneLights().SetupLights(current_->GetTarget() - current_->GetEye());
  const gfx::Colour background = gfx::Unpack(PackColour(GetBackgroundColour()));
  if (!canvas_.Begin(size(), devicePixelRatioF(), background, lights)) return false;
  DrawRenderObjects(index_, canvas_, *current_);
  WriteOverlays(canvas_, *current_, is_active);
  return canvas_.End();
}

void C3DWnd::Present() {
  if (IsDrawable()) update();
}

void C3DWnd::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const gfx::Picture& picture = canvas_.GetPicture();
  if (picture.IsEmpty() || canvas_.GetSize() != size()) {
    painter.fillRect(rect(), GetBackgroundColour());
  }
  picture.Paint(painter, DrawFigures);
}

void C3DWnd::resizeEvent(QResizeEvent*) { current_->SetupProjection(index_, width(), height()); }

// A detached window goes back by its menu; closed, it would be lost.
void C3DWnd::closeEvent(QCloseEvent* event) { event->setAccepted(!event->spontaneous()); }

// --- Views ---

void C3DWnd::ResetViews() {
  rotation_timer_.stop();
  current_ = nullptr;
  views_.clear();
  for (int id = 0; id < C3DView::kPresetCount; ++id) AddView(std::make_unique<C3DView>(id));
  constexpr int kFirstViews[] = {C3DView::kUser, C3DView::kFront, C3DView::kLeft, C3DView::kTop};
  SelectView(index_ >= 0 && index_ < kSceneWindowCount ? kFirstViews[index_] : C3DView::kUser);
}

void C3DWnd::AddView(std::unique_ptr<C3DView> view) {
  view->SetupProjection(index_, width(), height());
  views_.push_back(std::move(view));
}

void C3DWnd::SelectView(int32_t id) {
  const auto found = std::ranges::find(views_, id, &C3DView::GetId);
  if (found != views_.end()) MakeCurrent(**found);
}

void C3DWnd::MakeCurrent(C3DView& view) {
  if (current_ != nullptr && current_->IsNavigating()) current_->NavEnd();
  current_ = &view;
  view.SetupProjection(index_, width(), height());
  constexpr const char* kPlaces[] = {"Upper Left", "Upper Right", "Lower Left", "Lower Right"};
  if (index_ >= 0 && index_ < kSceneWindowCount) {
    setWindowTitle(QString("%1 Window - %2 View").arg(kPlaces[index_], ToQt(view.GetName())));
    setAccessibleName(windowTitle());
  }
}

void C3DWnd::RebuildCameraViews() {
  const std::optional<int32_t> shown = CameraIdOf(*current_);
  RemoveCameraViews();
  for (int i = 0; const std::shared_ptr<CCameraBase> camera = DocGetCamera(i); ++i) {
    if (camera->IsVirtual()) continue;
    AddView(std::make_unique<CCameraView>(i, camera->GetId()));
    if (camera->GetId() == shown) MakeCurrent(*views_.back());
  }
}

void C3DWnd::RemoveCameraViews() {
  if (CameraIdOf(*current_)) SelectView(C3DView::kUser);
  std::erase_if(views_, [](const auto& view) { return CameraIdOf(*view).has_value(); });
}

void C3DWnd::UpdateCameraViews() {
  for (C3DView* const view : GetViewsOf(SceneItemType::kCameraView)) view->SetupProjection();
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

void C3DWnd::FollowCustomView(const CCustomView& other) {
  for (C3DView* const view : GetViewsOf(SceneItemType::kCustomView)) {
    if (view == &other || view->GetId() != other.GetId()) continue;
    static_cast<CCustomView*>(view)->CopyFrom(other);
  }
}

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
  user.LookAs(*current_);
  user.SetPerspective(perspective);
  MakeCurrent(user);
}

// --- The mouse ---

void C3DWnd::mousePressEvent(QMouseEvent* event) {
  rotation_timer_.stop();
  current_->SetEyeAnimation(false);
  const Qt::MouseButton button = event->button();
  if (button != Qt::MiddleButton && on_activated) on_activated();
  if (kViewNameCorner.contains(event->position().toPoint())) {
    if (button == Qt::LeftButton) ShowViewMenu(event->globalPosition().toPoint());
    return;
  }
  if (button == Qt::MiddleButton) current_->NavBegin(ViewDrag::kPan, event->position());
  if (button != Qt::RightButton) return;

  const ViewDrag mode = ViewDragMode;
  const int32_t id = current_->GetId();
  const bool turns =
      mode == ViewDrag::kRotate || mode == ViewDrag::kFieldOfView || mode == ViewDrag::kRoll;
  const bool from_a_side = id == C3DView::kFront || id == C3DView::kLeft || id == C3DView::kRight ||
                           id == C3DView::kBack;
  if (turns && from_a_side) ContinueInUserView(false);
  current_->NavBegin(mode, event->position());
}

void C3DWnd::mouseMoveEvent(QMouseEvent* event) {
  const bool on_name = kViewNameCorner.contains(event->position().toPoint());
  setCursor(on_name ? Qt::PointingHandCursor : Qt::ArrowCursor);
  if (!event->buttons().testAnyFlags(Qt::RightButton | Qt::MiddleButton)) return;
  current_->NavDrag(event->position());
  ReportMove();
}

void C3DWnd::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() == Qt::RightButton || event->button() == Qt::MiddleButton) current_->NavEnd();
}

void C3DWnd::wheelEvent(QWheelEvent* event) {
  current_->NavWheel(event->angleDelta().y());
  ReportMove();
}

void C3DWnd::contextMenuEvent(QContextMenuEvent* event) {
  const bool by_key = event->reason() == QContextMenuEvent::Keyboard;
  if (by_key || kViewNameCorner.contains(event->pos())) ShowViewMenu(event->globalPos());
}
