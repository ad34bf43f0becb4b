#pragma once

#include <QMainWindow>
#include <functional>

#include "workstation/doors/host.h"
#include "workstation/shell/frame/window_parts.h"
#include "workstation/ui/command_hub.h"
#include "workstation/ui/main_window.h"

class CCustomToolBar;
class CMoCapView;
class CModeDlg;
class CToolTabDlg;
class StatusPanes;
class WizardFrame;

// The workstation's window, and its Host for as long as it exists. It passes what the core tells
// and what the user chooses on to the bar or pane whose business that is.
//
// The document must end before it, because the document's threads post messages.
class CMainFrame : public QMainWindow, public Host, private MainWindowAccess {
 public:
  // Commands that it doesn't handle go to the application's hub.
  CMainFrame(WindowParts& parts, CommandHub* application_commands);
  ~CMainFrame() override;

  // Asked before the window closes, when a running take has been saved.
  std::function<bool()> may_close;

  CommandHub& GetCommands() override { return commands_; }
  CToolPageDlg* FindPage(SettingsPage page) override;
  StatusPanes& GetStatusPanes() { return *status_; }
  CModeDlg& GetModeBar() { return *mode_bar_; }
  // Null when its window is gone.
  void SetWizardFrame(WizardFrame* wizard) { wizard_ = wizard; }
  bool AreFileCommandsEnabled() const { return file_commands_enabled_; }

  // Before the program's name in the title.
  void ShowProjectName(const std::string& name);
  // See CMoCapView.
  bool RenderFrame(float time);

  // --- Host ---

  void ShowMessage(const std::string& text) override;
  Answer AskYesNoCancel(const std::string& question) override;
  std::optional<std::string> LocateFile(DataKind kind, const std::string& path) override;
  void SelectCameras(const std::vector<int32_t>* ids = nullptr) override;
  std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>& codecs,
                                              std::string_view preferred) override;
  void BeginWait() override;
  void EndWait() override;
  void PostMessage(HostMessage message, int first = 0, int second = 0) override;
  int SendMessage(HostMessage message, int first = 0, int second = 0) override;

  void ReleaseScene() override;
  void CreateScene() override;
  void RefreshViews(AppMode mode) override;
  void RefreshCameraViews() override;
  void FollowCaptureSpace() override;
  void RefreshSettings(SettingsPage page, bool reset = false) override;
  void SerializeSettings(CMoCapArchive& archive) override;
  void ShowAppMode(AppMode mode) override;
  void RefreshCameraButtons(bool cameras_present) override;
  void EnableFileButtons(bool enabled) override;
  void ResetStatus() override;
  void AddRecentFile(const std::string& path) override;

 protected:
  void closeEvent(QCloseEvent* event) override;

 private:
  QWidget* GetWindow() override { return this; }
  void LayOutVideoPane(VideoPaneLayout layout) override;
  bool ShowsVideoPane() const override;
  void ShowBackgroundColour() override;

  void CreateBars();
  void AddSettingsPages();

  // main_frame_commands.cpp
  void CreateMenus();
  void HandleModeCommands();
  void HandleCameraCommands();
  void HandleViewCommands();
  void HandleBarCommands();
  void AddView();

  // main_frame_messages.cpp
  void OnSyncSettingsChanged();
  void OnDeviceRecording(bool on);
  int OnCameraPageMessage(HostMessage message, int first, int second);
  void OnWizardMessage(HostMessage message, int value);

  WindowParts& parts_;
  CommandHub commands_;
  CMoCapView* view_ = nullptr;
  CCustomToolBar* tool_bar_ = nullptr;
  StatusPanes* status_ = nullptr;
  CModeDlg* mode_bar_ = nullptr;
  CToolTabDlg* settings_ = nullptr;
  WizardFrame* wizard_ = nullptr;
  bool file_commands_enabled_ = true;
};

// Null when there is none.
CMainFrame* GetMainFrame();
