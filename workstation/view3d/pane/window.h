#pragma once

#include <QTimer>
#include <QWidget>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "workstation/base/app_mode.h"
#include "workstation/gfx/canvas.h"
#include "workstation/ui/command_hub.h"
#include "workstation/view3d/objects/render_object.h"
#include "workstation/view3d/views/view.h"

class CCameraBase;
class CCustomView;

// One 3D window: it draws the render objects of its index through the current one of its views,
// and the mouse moves that view, but for the left button, which is the active tool's. A click on
// the view's name opens the menu of views.
class C3DWnd : public QWidget, public SceneWindow {
 public:
  explicit C3DWnd(int index);

  int GetWindowIndex() const override { return index_; }
  const C3DView* GetCurrentView() const override { return current_; }
  C3DView* GetCurrentView() { return current_; }
  std::span<const std::unique_ptr<C3DView>> GetAddedViews() const override;
  bool IsDrawable() const override;

  // The steps of a frame; a window that isn't drawable skips them.
  void UpdateFrame(float time);
  // False when the device can't draw.
  bool Render(bool is_active);
  void Present();
  // What it shows now.
  const gfx::Picture& GetPicture() const { return canvas_.GetPicture(); }

  // The seven presets, each at the place of its id, then the others in the order of their coming.
  const std::vector<std::unique_ptr<C3DView>>& GetViews() const { return views_; }
  // Back to the presets alone, and to this window's own among them.
  void ResetViews();
  // Nothing happens for an id that no view has.
  void SelectView(int32_t id);
  // The view of this kind that looks through the camera; false when there is none.
  bool SelectViewOfObject(SceneItemType kind, int32_t camera_id);
  // One for each of the document's cameras, a greyscale view for each that has images, and one for
  // each video camera or, while takes are edited, for the selected video file. The current view
  // stays, unless its camera is gone; whoever looked through a video goes on with the other kind.
  void RebuildCameraViews(AppMode mode);
  // Only the greyscale views. When the current one's camera is gone, the last of them takes over.
  void RefreshGrayscaleViews();
  void RemoveCameraViews();
  // The cameras have moved.
  void UpdateCameraViews();
  void ResetPresetEyes();
  void FrameSkeleton(const CSkeleton2& skeleton);
  void AddCustomView(int32_t id, const std::string& name);
  // Null when it has none of that id.
  CCustomView* FindCustomView(int32_t id) const;
  // When it is the current one, the User view takes over from its beginning.
  void RemoveCustomView(int32_t id);
  // Its own view of that id goes where the other is.
  void FollowCustomView(const CCustomView& other);

  // Those of the menu of views.
  CommandHub& GetCommands() { return commands_; }

  // The user has clicked into it.
  std::function<void()> on_activated;
  std::function<void(const CCustomView&)> on_custom_view_moved;
  // Makes it a window of its own, or takes it back. Without it the menu doesn't offer that.
  std::function<void()> toggle_detached;

 protected:
  bool event(QEvent* event) override;
  // A picture with the scene's background and lights. False when the device can't draw.
  bool RenderPicture(const std::function<void(gfx::Canvas&, const C3DView&)>& draw);

  void paintEvent(QPaintEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void closeEvent(QCloseEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void keyReleaseEvent(QKeyEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;
  void contextMenuEvent(QContextMenuEvent* event) override;

 private:
  void AddView(std::unique_ptr<C3DView> view);
  void AddCameraView(int position, const CCameraBase& camera);
  void AddGrayscaleViews();
  void AddSceneVideoViews(AppMode mode);
  void MakeCurrent(C3DView& view);
  void ReportMove();
  // The User view takes over from the current one and looks the same way.
  void ContinueInUserView(bool perspective);

  void HandleCommands();
  std::vector<C3DView*> GetViewsOf(SceneItemType kind) const;
  // Makes it current, with its picture behind the scene if it has one.
  void ChooseView(C3DView& view);
  void TogglePerspective();
  void StartRotating(bool clockwise);
  void ToggleFollowing();
  void ShowViewMenu(QPoint global_point);
  void ShowHideMenu(QPoint global_point);

  const int index_;
  std::vector<std::unique_ptr<C3DView>> views_;
  C3DView* current_ = nullptr;
  gfx::Canvas canvas_;
  CommandHub commands_;
  QTimer rotation_timer_;
  bool rotates_clockwise_ = true;
  bool tool_has_press_ = false;  // of the left button, so it gets the release too
};
