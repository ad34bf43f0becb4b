#pragma once

#include <QMainWindow>
#include <QTimer>
#include <atomic>
#include <deque>
#include <functional>
#include <future>
#include <set>
#include <thread>
#include <vector>

#include "workstation/doors/host.h"
#include "workstation/shell/frame/data_file_commands.h"
#include "workstation/shell/frame/sync_command.h"
#include "workstation/shell/frame/window_parts.h"
#include "workstation/tracking/windows/shape_dialog.h"
#include "workstation/tracking/windows/trajectorize_progress_dialog.h"
#include "workstation/ui/command_hub.h"
#include "workstation/ui/main_window.h"

class CCustomToolBar;
class CMoCapView;
class CModeDlg;
class CStatusMsgDlg;
class CTimeFrameBar;
class CToolTabDlg;
class HelpCommands;
class StatusPanes;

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
  CTimeFrameBar& GetTimeline() { return *timeline_; }
  HelpCommands& GetHelpCommands() { return *help_; }
  DataCommands& GetDataCommands() { return data_commands_; }
  // Null when its window is gone.
  void SetWizardFrame(WizardFrame* wizard) { wizard_ = wizard; }
  bool IsWizardOpen() const { return wizard_ != nullptr; }
  // Before the document is emptied. Also ends a take that is recorded beside the wizard. False when
  // the user would rather go on with one of them.
  bool ExitWizard();
  void AbandonWizard();
  // See AssetsPane.
  void ClearAVProperties();
  // The one frame of all wizards.
  WizardFrame& GetWizards() const { return *wizards_; }
  bool AreFileCommandsEnabled() const { return file_commands_enabled_; }

  // Before the program's name in the title.
  void ShowProjectName(const std::string& name);
  // The windows and the mode as "Set As Default" has left them; without that the window fills the
  // screen. To be called before it is shown. Panels float when it is on the screen, or they would
  // lie behind it.
  void RestoreLayout();
  // In the middle of the 3D view while a project is being opened; empty for nothing.
  void ShowOpening(const std::string& name);
  // "Set Shape", when the document's model at this place is a character.
  void OpenSkeletonShape(int skeleton);
  // Starts the skeleton wizard with a copy of it, unless a wizard is running.
  void EditSkeleton(int skeleton);
  // See CMoCapView.
  bool RenderFrame(float time);

  // --- Trajectorizing and exporting (main_frame_exports.cpp) ---
  // Each stops the playback, asks about unsaved edits where they would be lost, and tells the user
  // what fails. They do nothing while the cameras run.

  // kAny, kBvh, kC3d, kTrc or kFbx of a 3D take; of all of them for an index below 0.
  void ExportData(DataKind kind, int take);
  // A model without motion; the kind is kSkeletonFbx.
  void ExportSkeletonFbx(DataKind kind, int skeleton);
  // All of them for an index below 0; the kind is kSceneVideo.
  void ExportGreyscaleAvi(DataKind kind, int take);
  // Of a 2D take, -1 for the current one. They return while the run goes on behind its dialog.
  void Trajectorize(int take);
  void TrajectorizeAll();

  // What was noted since the last turn of the event loop is shown now already.
  void ShowChanges();

  // While the disk is busy with a take, or the user thinks about ending one, people go on watching
  // the live picture.
  bool IsLiveBehindDialog() const { return IsHeldUp() || is_asking_to_end_take_; }

  // --- Host ---

  void ShowMessage(const std::string& text) override;
  void TellDone(const std::string& text) override;
  Answer AskYesNoCancel(const std::string& question) override;
  bool MayEndTake() override;
  std::optional<std::string> LocateFile(DataKind kind, const std::string& path) override;
  void SelectCameras(const std::vector<int32_t>* ids = nullptr) override;
  std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>& codecs,
                                              std::string_view preferred) override;
  void BeginWait() override;
  void EndWait() override;
  void DoOnDisk(std::function<void()> work, std::function<void()> then) override;
  void WaitUntil(const std::function<bool()>& is_done, const std::string& what,
                 const std::function<double()>& get_share) override;
  bool IsHeldUp() const override { return disk_waits_ > 0; }
  void PostMessage(HostMessage message, int first = 0, int second = 0) override;
  int SendMessage(HostMessage message, int first = 0, int second = 0) override;

  void ReleaseScene() override;
  void CreateScene() override;
  void AddModelToScene(const std::shared_ptr<CSkeleton2>& model) override;
  void RemoveModelFromScene(const CSkeleton2& model) override;
  void RefreshViews(AppMode mode) override;
  void OnChange(Change change) override;
  void ClearSelection() override;
  void FollowCaptureSpace() override;
  void ShowTrack(int trajectory) override;
  bool ShowSceneVideo(CAVSource& source) override;
  void CloseSceneVideo(CAVSource& source) override;
  bool IsSceneVideoShown(const std::string& name) override;
  void ResetSettings() override;
  void SerializeSettings(CMoCapArchive& archive) override;
  void StopPlayback() override;
  void RefreshTimeline() override;
  void ShowAppMode(AppMode mode) override;
  void EnableFileButtons(bool enabled) override;
  void ResetStatus() override;
  void AddRecentFile(const std::string& path) override;

 protected:
  void closeEvent(QCloseEvent* event) override;
  void showEvent(QShowEvent* event) override;
  void changeEvent(QEvent* event) override;

 private:
  QWidget* GetWindow() override { return this; }
  void LayOutVideoPane(VideoPaneLayout layout) override;
  bool ShowsVideoPane() const override;
  void ShowBackgroundColour() override;

  void CreateBars();
  void AddSettingsPages();
  void CreateTimeline();
  void Delete3DData();
  void SetLayoutAsDefault();
  void FloatBars();

  // main_frame_commands.cpp
  void CreateMenus();
  void HandleModeCommands();
  void HandleCameraCommands();
  void HandleViewCommands();
  void HandleBarCommands();
  void AddView();

  // main_frame_exports.cpp
  void HandleExportCommands();
  // Asks the user and opens the progress dialog; for all takes without one. Empty for no run.
  std::optional<TrajectorizeOptions> BeginTrajectorizing(std::optional<int> take);

  // main_frame_changes.cpp
  void RefreshAssets(AssetGroup group);
  void RefreshSettings(SettingsPage page);
  void RefreshCaptureButtons();

  // main_frame_messages.cpp
  // Later, and never in the middle of a change to the takes.
  void Post(const std::function<void()>& work);
  // Does what is to follow the works that are done.
  void FollowDisk();
  void OnSyncSettingsChanged();
  void OnDeviceRecording(bool on);
  int OnCameraPageMessage(HostMessage message, int first, int second);
  void OnWizardMessage(HostMessage message, int value);

  WindowParts& parts_;
  ScenePane& scene_ = *parts_.scene_pane;
  CameraPane& cameras_ = *parts_.camera_pane;
  CaptureBar& capture_bar_ = *parts_.capture_bar;
  VideoSourcePane& videos_ = *parts_.video_source_pane;
  CommandHub commands_;
  SyncCommand sync_command_{this, commands_};
  CMoCapView* view_ = nullptr;
  CCustomToolBar* tool_bar_ = nullptr;
  StatusPanes* status_ = nullptr;
  CModeDlg* mode_bar_ = nullptr;
  CTimeFrameBar* timeline_ = nullptr;
  CToolTabDlg* settings_ = nullptr;
  CStatusMsgDlg* status_text_ = nullptr;
  HelpCommands* help_ = nullptr;
  QDockWidget* assets_ = nullptr;
  AssetsPane* assets_pane_ = nullptr;
  DataFileCommands data_commands_;
  std::unique_ptr<WizardFrame> wizards_;
  WizardFrame* wizard_ = nullptr;  // while one runs
  CProgressDlg progress_;
  CSkeletonShapeDlg shape_dialog_;
  bool file_commands_enabled_ = true;

  std::vector<std::pair<QDockWidget*, QRect>> bars_to_float_;
  std::set<Change> changes_;  // to be shown
  int disk_waits_ = 0;        // of which each holds up the one before it
  std::jthread disk_;         // does the last work, after those before it
  struct DiskWork {
    std::future<void> is_done;
    std::function<void()> then;
  };
  std::deque<DiskWork> disk_works_;  // whose ends haven't been seen
  QTimer disk_look_;
  bool is_asking_to_end_take_ = false;
  std::vector<std::function<void()>> after_disk_wait_;  // what was posted meanwhile
  bool is_closing_ = false;
  std::atomic<bool> is_refresh_posted_{false};  // kRefreshTakes, and not handled yet
};

// Null when there is none.
CMainFrame* GetMainFrame();
