/*
 * Builds the main window out of the parts it is given and stands between them and the core. As
 * Host it passes the core's calls on to the view, the scene, the cameras, the bars or the settings
 * pages; in the other direction, command handlers carry out what the user chooses. Construction
 * goes from the view and bars through the registration as main window and host to the pages,
 * handlers and menus. Closing the window and leaving a wizard can both be refused by the user, so
 * callers have to look at the result.
 */
#include "workstation/shell/frame/main_frame.h"

#include <QApplication>
#include <QCloseEvent>
#include <QMenu>
#include <QMenuBar>
#include <QScopedValueRollback>
#include <QScreen>
#include <algorithm>
#include <utility>

#include "workstation/base/mocap_archive.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/time_base.h"
#include "workstation/document/project_file.h"
#include "workstation/doors/doc.h"
#include "workstation/shell/bars/dock_pane.h"
#include "workstation/shell/bars/mode_bar.h"
#include "workstation/shell/bars/settings_tabs.h"
#include "workstation/shell/bars/status_bar.h"
#include "workstation/shell/bars/status_text_bar.h"
#include "workstation/shell/bars/tool_bar.h"
#include "workstation/shell/frame/main_view.h"
#include "workstation/shell/frame/wizard_frame.h"
#include "workstation/shell/news/help_commands.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/controls/timeline_access.h"
#include "workstation/ui/document_session.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/tools/edit_commands.h"

// Null too when the registered main window is of another class, as the cast then fails.
CMainFrame* GetMainFrame() { return dynamic_cast<CMainFrame*>(GetMainWindow()); }

CMainFrame::CMainFrame(WindowParts& parts, CommandHub* application_commands)
    : parts_(parts), commands_(this, application_commands) {
  setObjectName("MainFrame");
  // Otherwise QMainWindow would offer its own context menu, with which bars and docks can be
  // hidden.
  setContextMenuPolicy(Qt::NoContextMenu);
  setAttribute(Qt::WA_AlwaysShowToolTips);  // also while a repair dialog has the keys
  // Replaces Qt's default options, which would also let docks be dropped on each other as tabs.
  setDockOptions(AnimatedDocks);
  setGeometry(screen()->availableGeometry());
  ShowProjectName({});

  setCentralWidget(view_ = new CMoCapView(scene_, cameras_));
  CreateBars();
  SetMainWindow(this);
  connect(&disk_look_, &QTimer::timeout, this, &CMainFrame::FollowDisk);
  // The Host's methods use view_, status_, mode_bar_ and settings_ without a test for null, so the
  // view and the bars must exist before the core can call.
  SetHost(this);
  capture_bar_.RefreshButtons(false);
  AddSettingsPages();

  data_commands_.HandleCommands(commands_, [this] { return file_commands_enabled_; });
  HandleModeCommands();
  HandleCameraCommands();
  HandleViewCommands();
  HandleEditCommands(commands_);
  HandleExportCommands();
  HandleBarCommands();
  wizards_ = parts.make_wizards(*this);
  help_ = new HelpCommands(this, commands_);
  CreateMenus();
  // As a dialog it stays in front of the main window.
  videos_.setParent(this, Qt::Dialog | Qt::WindowMinMaxButtonsHint | Qt::WindowCloseButtonHint);
  videos_.setGeometry(100, 100, 800, 600);
  view_->setFocus();
}

CMainFrame::~CMainFrame() {
  wizards_.reset();
  settings_->DestroyPages();  // while they can still reach the window
  capture_bar_.Close();
  // Qt deletes a window's children along with it. This pane came from parts_, so it is taken out
  // first.
  videos_.setParent(nullptr);
  SetHost(nullptr);
  SetMainWindow(nullptr);
  SetMainTimeline(nullptr);
  delete mode_bar_;  // before its pages go one by one, which would choose another tab
}

void CMainFrame::CreateBars() {
  tool_bar_ = new CCustomToolBar(commands_);
  tool_bar_->LoadToolBar(CCustomToolBar::kMainTools);
  addToolBar(tool_bar_);
  setStatusBar(status_ = new StatusPanes);

  mode_bar_ = new CModeDlg(this);
  mode_bar_->AddTab("Capture", capture_bar_.Open());
  CreateTimeline();
  addDockWidget(Qt::BottomDockWidgetArea, mode_bar_);
  // The vertical direction places it below the mode bar instead of beside it.
  addDockWidget(Qt::BottomDockWidgetArea, status_text_ = new CStatusMsgDlg(this), Qt::Vertical);

  assets_ = new DockPane("Assets", Qt::LeftDockWidgetArea, this);
  assets_->setWidget(assets_pane_ = parts_.make_assets_pane(*this));
  addDockWidget(Qt::LeftDockWidgetArea, assets_);
  addDockWidget(Qt::RightDockWidgetArea, settings_ = new CToolTabDlg(this));
}

void CMainFrame::AddSettingsPages() {
  // This is also the order of their blocks in project files.
  static constexpr std::pair<SettingsPage, const char*> kTabs[] = {
      {SettingsPage::kCameras, "Cameras"},   {SettingsPage::kReconstruction, "Point Cloud"},
      {SettingsPage::kTracking, "Tracking"}, {SettingsPage::kDisplay, "Display"},
      {SettingsPage::kStreaming, "Stream"},
  };
  for (const auto& [id, title] : kTabs) {
    // Pages are matched by id, so their order in parts_ doesn't matter, but there must be one for
    // each entry of the table.
    const auto page = std::ranges::find(parts_.pages, id, &CToolPageDlg::GetPageId);
    settings_->AddPage(title, std::move(*page));
    // The entry has just been moved from; if it stayed, the next search would call GetPageId on
    // it.
    parts_.pages.erase(page);
  }
}

void CMainFrame::closeEvent(QCloseEvent* event) {
  // A second attempt while the questions below are open is dropped. One that comes during a disk
  // wait is refused for now and made again when the wait is over.
  if (is_closing_ || disk_waits_ > 0) {
    event->ignore();
    if (is_closing_) return;
    after_disk_wait_.push_back([this] {
      // Queued, so that the window closes from the event loop and not from within the loop over
      // the postponed works.
      QMetaObject::invokeMethod(
          this, [this] { close(); }, Qt::QueuedConnection);
    });
    return;
  }
  const QScopedValueRollback once(is_closing_, true);
  bool closes = false;
  // The answer stays false on every early return, so a refusal, or work that is cut short, leaves
  // the window open. Playback and recording are stopped before may_close is asked; without such a
  // function nothing more stands in the way.
  RunGuarded([&] {
    if (!ExitWizard() || !MayInterruptTake()) return;
    StopPlayback();
    SetRecordingState(false);
    closes = !may_close || may_close();
  });
  event->setAccepted(closes);
}

bool CMainFrame::ExitWizard() {
  if (wizard_ != nullptr && !MayMaskCameras()) {
    // First, or the wizard would ask again when it stops the cameras.
    if (!MayInterruptTake()) return false;
    SetRecordingState(false);
  }
  // Without a wizard there is nothing to leave, and that counts as success. Otherwise the wizard
  // has the last word, even after the take has been ended above.
  return wizard_ == nullptr || wizard_->Exit();
}

void CMainFrame::AbandonWizard() {
  if (wizard_ != nullptr) wizard_->Abandon();
}

// An empty name leaves the program's name alone; "Walk" puts "Walk - " in front of it.
void CMainFrame::ShowProjectName(const std::string& name) {
  const QString program = "Lumora :: Kinetra";
  setWindowTitle(name.empty() ? program : ToQt(name) + " - " + program);
}

// --- The main view ---

bool CMainFrame::RenderFrame(float time) { return view_->RenderFrame(time, wizard_); }
void CMainFrame::LayOutVideoPane(VideoPaneLayout layout) { view_->SetVideoPaneLayout(layout); }
bool CMainFrame::ShowsVideoPane() const { return view_->IsVideoPaneShown(); }
void CMainFrame::ShowBackgroundColour() { view_->ShowBackgroundColour(); }
void CMainFrame::ShowOpening(const std::string& name) { view_->ShowOpening(ToQt(name)); }

void CMainFrame::ReleaseScene() {
  // Closed first, so that the dialog isn't left open for a model whose scene is gone.
  shape_dialog_.Close();
  scene_.ReleaseScene();
  cameras_.DestroyWindows();
}

void CMainFrame::CreateScene() {
  scene_.CreateScene();
  settings_->NotifyPages(SettingsPage::kDisplay, true);  // the new objects get their defaults
}

void CMainFrame::AddModelToScene(const std::shared_ptr<CSkeleton2>& model) {
  scene_.AddModel(model);
  NoteChange(Change::kModels);
}

void CMainFrame::RemoveModelFromScene(const CSkeleton2& model) {
  shape_dialog_.CloseFor(model);
  scene_.RemoveModel(model);
  NoteChange(Change::kModels);
}

void CMainFrame::EditSkeleton(int skeleton) { parts_.edit_skeleton(*wizards_, skeleton); }

void CMainFrame::OpenSkeletonShape(int skeleton) {
  shape_dialog_.Open(DocHoldSkeleton(skeleton), this);
}

// Goes from the scene to a running wizard and the camera windows, then to the video pane, and at
// the end to the buttons, the asset groups and the settings page that depend on the cameras.
void CMainFrame::RefreshViews(AppMode mode) {
  scene_.RebuildCameraViews(mode);
  if (wizard_ != nullptr) wizard_->RefreshViews();
  cameras_.CreateCameraWindows();
  view_->FitVideoPane();
  RefreshCaptureButtons();  // a command may go on to press them
  RefreshAssets(AssetGroup::kCameras);
  RefreshAssets(AssetGroup::kSceneCameras);  // and the settings of a video source that has gone
  RefreshSettings(SettingsPage::kCameras);
}

void CMainFrame::ClearSelection() { GetSelectList().RemoveAll(); }

void CMainFrame::FollowCaptureSpace() {
  RefreshSettings(SettingsPage::kReconstruction);
  scene_.FollowCaptureSpace();
  if (wizard_ != nullptr) wizard_->FollowCaptureSpace();
}

bool CMainFrame::ShowSceneVideo(CAVSource& source) { return videos_.ShowSource(source); }

void CMainFrame::CloseSceneVideo(CAVSource& source) { videos_.CloseSource(source); }

bool CMainFrame::IsSceneVideoShown(const std::string& name) {
  return videos_.IsSourceChecked(name);
}

// --- Bars and pages ---

CToolPageDlg* CMainFrame::FindPage(SettingsPage page) { return settings_->FindPage(page); }

void CMainFrame::ClearAVProperties() { assets_pane_->ClearAVProperties(); }

void CMainFrame::ResetSettings() { settings_->NotifyPages(SettingsPage::kAll, true); }

void CMainFrame::SerializeSettings(CMoCapArchive& archive) {
  ShowChanges();  // pages hold settings of the cameras
  // The same call serves loading and storing. The pages go through the archive in the order of the
  // table in AddSettingsPages, so moving an entry there changes the layout of project files.
  settings_->SerializePages(archive);
  if (archive.IsStoring()) StoreFolderOfProject(archive);
}

void CMainFrame::ShowAppMode(AppMode mode) { mode_bar_->SetMode(mode); }

void CMainFrame::EnableFileButtons(bool enabled) {
  // Set before UpdateActions below, because the callback of kOpenData reads this flag to decide
  // whether it is enabled.
  file_commands_enabled_ = enabled;
  assets_pane_->EnableTree(enabled);
  mode_bar_->AllowEditing(enabled);
  const QString obstacle = "\nPossible once the cameras are stopped";
  for (const Command command : {Command::kNewProject, Command::kOpenProject, Command::kOpenData}) {
    QAction* const action = commands_.GetAction(command);
    // The old remark is taken off before a new one is added. Disabled twice in a row, the tip
    // still has it once; enabled again, it has none.
    action->setToolTip(action->toolTip().remove(obstacle) + (enabled ? "" : obstacle));
  }
  // Qt's menus don't show tool tips by default. They are switched on only while there is an
  // obstacle to explain.
  for (QMenu* const menu : menuBar()->findChildren<QMenu*>()) menu->setToolTipsVisible(!enabled);
  RefreshCaptureButtons();
  commands_.UpdateActions();
}

void CMainFrame::ResetStatus() {
  // In line with the states that were posted before, which would otherwise come after it.
  QMetaObject::invokeMethod(
      this, [this] { status_->Reset(); }, Qt::QueuedConnection);
}

void CMainFrame::AddRecentFile(const std::string& path) { DocumentSession::AddRecentFile(path); }

// --- Questions ---

void CMainFrame::ShowMessage(const std::string& text) { GetPrompt().Tell(text); }
void CMainFrame::TellDone(const std::string& text) { status_->TellDone(ToQt(text)); }

Answer CMainFrame::AskYesNoCancel(const std::string& question) {
  return GetPrompt().Ask(question, Prompt::Choices::kYesNoCancel, Answer::kYes);
}

bool CMainFrame::MayEndTake() {
  // IsLiveBehindDialog reads this flag while the question is open. The rollback restores it on
  // every way out, also when an exception passes through.
  const QScopedValueRollback asks(is_asking_to_end_take_, true);
  return GetPrompt().Confirm("A take is being recorded. End it?", Answer::kNo);
}

std::optional<std::string> CMainFrame::LocateFile(DataKind kind, const std::string& path) {
  // The prompt begins with the old path and writes the user's choice over it. If it is given up,
  // the caller gets nullopt and not the old path.
  std::string found = path;
  return PromptOpenDataFile(kind, found) ? std::optional(found) : std::nullopt;
}

std::optional<std::string> CMainFrame::ChooseVideoCodec(const std::vector<std::string>& codecs,
                                                        std::string_view preferred) {
  return GetPrompt().ChooseItem("Choose the video's compression:", codecs, preferred);
}

void CMainFrame::SelectCameras(const std::vector<int32_t>* ids) {
  if (CamerasRunning) {
    // When the cameras don't stop, the selection stays as it was and no dialog opens.
    if (!StartStopAllCameras(false)) return;
    RenderFrame(static_cast<float>(GetCaptureTime()));  // the last one behind the dialog
  }
  // Before the dialog, since its outcome may replace the video sources whose settings are on show.
  ClearAVProperties();
  // Giving up the dialog keeps the layout of the video pane, but cameras that were stopped above
  // aren't started again here.
  if (!parts_.select_cameras(this, ids)) return;

  // Goes by the number of cameras that the document has now, whatever was asked for: one or more
  // get the right fifth of the view, none hides the pane.
  LayOutVideoPane(DocGetCameraCount() > 0 ? VideoPaneLayout::kRightFifth
                                          : VideoPaneLayout::kHidden);
}

// Qt keeps override cursors on a stack, so each call needs its own EndWait. With two waits nested,
// the wait cursor stays until the outer one ends.
void CMainFrame::BeginWait() { QApplication::setOverrideCursor(Qt::WaitCursor); }
void CMainFrame::EndWait() { QApplication::restoreOverrideCursor(); }
