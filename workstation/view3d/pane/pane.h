#pragma once

#include <QElapsedTimer>
#include <QTimer>
#include <array>

#include "workstation/ui/panes.h"
#include "workstation/view3d/pane/window.h"
#include "workstation/view3d/selection/surroundings.h"
#include "workstation/view3d/views/grayscale_view.h"

class C3DStatusDlg;
class CSplitCtrl;

// The four 3D windows around a split point, with the status strip below. There is one for the
// program; the render objects live between its CreateScene and ReleaseScene.
class C3DPane : public ScenePane, private ToolPane {
 public:
  // A guest, as a wizard has one, shows the main pane's render objects and leaves the tools to it.
  enum class Role { kMain, kGuest };

  explicit C3DPane(Role role = Role::kMain);
  ~C3DPane() override;

  bool RestoreDevice() override;
  bool UpdateFrame(float time, bool clear_scene_changed) override;
  bool RenderWindows() override;
  bool PresentWindows() override;

  void ReleaseScene() override;
  void CreateScene() override;
  void AddModel(const std::shared_ptr<CSkeleton2>& model) override;
  void RemoveModel(const CSkeleton2& model) override;
  void RebuildCameraViews(AppMode mode) override;
  void UpdateCameraViews() override;
  void FollowCaptureSpace() override;
  void ResetAllViews();

  void SetLayout(Layout layout) override;
  void ShowStatusDialog(bool show) override;
  bool IsStatusDialogShown() const override;
  void RunViewCommand(Command command) override;
  void UpdateViewCommand(Command command, CommandState& state) override;
  std::vector<std::string> GetViewNames() const override;
  void AddCustomView(const std::string& name) override;

  // Those that ride on the model's bones join the windows' own, with new ids.
  void AddAttachedViews(CSkeleton2& model);

  C3DWnd& GetWindow(int index) { return *windows_.at(index); }
  // The one that was clicked last, unless that has no room any more.
  C3DWnd& GetActiveWindow();

 private:
  void SetBlinking(bool on) override;
  void HideGizmos() override;
  void ShowToolMessage(const QString& text) override;
  QWidget* GetActiveWidget() override { return &GetActiveWindow(); }
  std::vector<CCustomView*> GetCopiesOfCustomView(int32_t id) override;
  void DeleteCustomView(int32_t id) override;

  void ToggleDetached(C3DWnd& window);
  void CountFrame();
  void RefreshGrayscaleViews();
  // In every window.
  void AddOrRemoveViews(const std::function<void(C3DWnd&)>& change);

  const Role role_;
  std::array<C3DWnd*, kSceneWindowCount> windows_;  // children of the splitter
  CSplitCtrl* splitter_;
  C3DStatusDlg* status_;
  int32_t next_custom_view_id_;
  std::vector<GrayscaleCameraSlot> grayscale_cameras_;  // those that the windows have views of
  QTimer blink_timer_;
  QElapsedTimer counting_since_;
  int frames_counted_ = 0;
};
