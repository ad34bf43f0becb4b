#include "workstation/shell/frame/main_frame.h"

#include <QApplication>
#include <QCloseEvent>
#include <QScopedValueRollback>
#include <QScreen>
#include <utility>

#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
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

CMainFrame* GetMainFrame() { return dynamic_cast<CMainFrame*>(GetMainWindow()); }

CMainFrame::CMainFrame(WindowParts& parts, CommandHub* application_commands)
    : parts_(parts), commands_(this, application_commands) {
  setObjectName("MainFrame");
  setContextMenuPolicy(Qt::NoContextMenu);
  setDockOptions(AnimatedDocks);
  setGeometry(screen()->availableGeometry());
  ShowProjectName({});

  setCentralWidget(view_ = new CMoCapView(parts.scene_pane.get(), parts.camera_pane.get()));
  CreateBars();
  SetMainWindow(this);
  SetHost(this);
  if (parts.capture_bar != nullptr) parts.capture_bar->RefreshButtons(false);
  AddSettingsPages();

  data_commands_.HandleCommands(commands_, [this] { return file_commands_enabled_; });
  HandleModeCommands();
  HandleCameraCommands();
  HandleViewCommands();
  HandleEditCommands(commands_);
  HandleExportCommands();
  HandleBarCommands();
  if (parts.make_wizards) wizards_ = parts.make_wizards(*this);
  help_ = new HelpCommands(this, commands_);
  CreateMenus();
  if (QWidget* const videos = parts.video_source_pane.get()) {
    // As a dialog it stays in front of the main window.
    videos->setParent(this, Qt::Dialog | Qt::WindowMinMaxButtonsHint | Qt::WindowCloseButtonHint);
    videos->setGeometry(100, 100, 800, 600);
  }
  view_->setFocus();
}

CMainFrame::~CMainFrame() {
  wizards_.reset();
  settings_->DestroyPages();  // while they can still reach the window
  if (parts_.capture_bar != nullptr) parts_.capture_bar->Close();
  if (parts_.video_source_pane != nullptr) parts_.video_source_pane->setParent(nullptr);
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
  mode_bar_->AddTab("Capture",
                    parts_.capture_bar != nullptr ? parts_.capture_bar->Open() : new QWidget);
  CreateTimeline();
  addDockWidget(Qt::BottomDockWidgetArea, mode_bar_);
  addDockWidget(Qt::BottomDockWidgetArea, status_text_ = new CStatusMsgDlg(this), Qt::Vertical);

  if (parts_.make_assets_pane) {
    assets_ = new DockPane("Assets", Qt::LeftDockWidgetArea, this);
    assets_->setWidget(assets_pane_ = parts_.make_assets_pane(*this));
    addDockWidget(Qt::LeftDockWidgetArea, assets_);
  }

  addDockWidget(Qt::RightDockWidgetArea, settings_ = new CToolTabDlg(this));
}

void CMainFrame::AddSettingsPages() {
  // This is also the order of their blocks in project files.
  static constexpr std::pair<SettingsPage, const char*> kTabs[] = {
      {SettingsPage::kCameras, "Cameras"},   {SettingsPage::kReconstruction, "Point Cloud"},
      {SettingsPage::kTracking, "Tracking"}, {SettingsPage::kDisplay, "Display"},
      {SettingsPage::kStreaming, "Stream"},
  };
  auto pages = std::exchange(parts_.pages, {});
  for (const auto& [id, title] : kTabs) {
    for (auto& page : pages) {
      if (page != nullptr && page->GetPageId() == id) settings_->AddPage(title, std::move(page));
    }
  }
}

void CMainFrame::closeEvent(QCloseEvent* event) {
  if (is_closing_ || IsWaitingForDisk()) {
    event->ignore();
    if (is_closing_) return;
    after_disk_wait_.push_back([this] {
      QMetaObject::invokeMethod(
          this, [this] { close(); }, Qt::QueuedConnection);
    });
    return;
  }
  const QScopedValueRollback once(is_closing_, true);
  bool closes = false;
  RunGuarded([&] {
    if (!MayInterruptTake() || !ExitWizard()) return;
    StopPlayback();
    SetRecordingState(false);
    closes = !may_close || may_close();
  });
  event->setAccepted(closes);
}

void CMainFrame::AbandonWizard() {
  if (wizard_ != nullptr) wizard_->Abandon();
}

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
  shape_dialog_.Close();
  if (parts_.scene_pane != nullptr) parts_.scene_pane->ReleaseScene();
  if (parts_.camera_pane != nullptr) parts_.camera_pane->DestroyWindows();
}

void CMainFrame::CreateScene() {
  if (parts_.scene_pane != nullptr) parts_.scene_pane->CreateScene();
  RefreshSettings(SettingsPage::kDisplay, true);  // the new objects get their defaults
}

void CMainFrame::AddModelToScene(const std::shared_ptr<CSkeleton2>& model) {
  if (parts_.scene_pane != nullptr) parts_.scene_pane->AddModel(model);
  RefreshSettings(SettingsPage::kDisplay);
}

void CMainFrame::RemoveModelFromScene(const CSkeleton2& model) {
  shape_dialog_.CloseFor(model);
  if (parts_.scene_pane != nullptr) parts_.scene_pane->RemoveModel(model);
  RefreshSettings(SettingsPage::kDisplay);
}

void CMainFrame::EditSkeleton(int skeleton) {
  if (wizards_ != nullptr && parts_.edit_skeleton) parts_.edit_skeleton(*wizards_, skeleton);
}

void CMainFrame::OpenSkeletonShape(int skeleton) {
  shape_dialog_.Open(DocHoldSkeleton(skeleton), this);
}

void CMainFrame::RefreshViews(AppMode mode) {
  if (parts_.scene_pane != nullptr) parts_.scene_pane->RebuildCameraViews(mode);
  if (wizard_ != nullptr) wizard_->RefreshViews();
  if (parts_.camera_pane != nullptr) parts_.camera_pane->CreateCameraWindows();
  view_->FitVideoPane();
  RefreshAssets(AssetGroup::kCameras);
  RefreshAssets(AssetGroup::kSceneCameras);
  RefreshSettings(SettingsPage::kCameras);
}

void CMainFrame::RefreshCameraViews() {
  if (parts_.scene_pane != nullptr) parts_.scene_pane->UpdateCameraViews();
  if (wizard_ != nullptr) wizard_->RefreshCameraViews();
  RefreshSettings(SettingsPage::kCameras);
}

void CMainFrame::ClearSelection() { GetSelectList().RemoveAll(); }

void CMainFrame::FollowCaptureSpace() {
  if (parts_.scene_pane != nullptr) parts_.scene_pane->FollowCaptureSpace();
  if (wizard_ != nullptr) wizard_->FollowCaptureSpace();
}

bool CMainFrame::ShowSceneVideo(CAVSource& source) {
  return parts_.video_source_pane != nullptr && parts_.video_source_pane->ShowSource(source);
}

void CMainFrame::CloseSceneVideo(CAVSource& source) {
  if (parts_.video_source_pane != nullptr) parts_.video_source_pane->CloseSource(source);
}

bool CMainFrame::IsSceneVideoShown(const std::string& name) {
  return parts_.video_source_pane != nullptr && parts_.video_source_pane->IsSourceChecked(name);
}

// --- Bars and pages ---

CToolPageDlg* CMainFrame::FindPage(SettingsPage page) { return settings_->FindPage(page); }

void CMainFrame::RefreshAssets(AssetGroup group) {
  if (assets_pane_ != nullptr) assets_pane_->UpdateTree(group);
  if (group >= AssetGroup::kSkeletons && group <= AssetGroup::kFaceTemplates) {
    CTimeFrameBar::UpdateTrajectorizeButtons();
  }
  const bool may_have_videos = group == AssetGroup::kProject ||
                               group == AssetGroup::kSceneCameras ||
                               group == AssetGroup::kSceneVideos;
  if (may_have_videos && parts_.video_source_pane != nullptr) {
    parts_.video_source_pane->RefreshSourceList();
  }
}

void CMainFrame::ClearAVProperties() {
  if (assets_pane_ != nullptr) assets_pane_->ClearAVProperties();
}

void CMainFrame::RefreshSettings(SettingsPage page, bool reset) {
  settings_->NotifyPages(page, reset);
}

void CMainFrame::SerializeSettings(CMoCapArchive& archive) { settings_->SerializePages(archive); }
void CMainFrame::ShowAppMode(AppMode mode) { mode_bar_->SetMode(mode); }

void CMainFrame::RefreshCameraButtons(bool cameras_present) {
  if (parts_.capture_bar != nullptr) parts_.capture_bar->RefreshButtons(cameras_present);
  if (wizard_ != nullptr) wizard_->RefreshCameraButtons(cameras_present);
}

void CMainFrame::EnableFileButtons(bool enabled) {
  file_commands_enabled_ = enabled;
  if (assets_pane_ != nullptr) assets_pane_->EnableTree(enabled);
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
  const QScopedValueRollback asks(is_asking_to_end_take_, true);
  return GetPrompt().Confirm("A take is being recorded. End it?", Answer::kNo);
}

std::optional<std::string> CMainFrame::LocateFile(DataKind kind, const std::string& path) {
  std::string found = path;
  return PromptOpenDataFile(kind, found) ? std::optional(found) : std::nullopt;
}

std::optional<std::string> CMainFrame::ChooseVideoCodec(const std::vector<std::string>& codecs,
                                                        std::string_view preferred) {
  return GetPrompt().ChooseItem("Choose the video's compression:", codecs, preferred);
}

void CMainFrame::SelectCameras(const std::vector<int32_t>* ids) {
  if (!parts_.select_cameras) return;
  if (CamerasRunning && !StartStopAllCameras(false)) return;
  ClearAVProperties();
  if (!parts_.select_cameras(this, ids)) return;

  const bool any = DocGetCameraCount() > 0;
  LayOutVideoPane(any ? VideoPaneLayout::kRightFifth : VideoPaneLayout::kHidden);
  RefreshViews(CurrentAppMode);
  RefreshCameraButtons(any);
  for (const SettingsPage page :
       {SettingsPage::kCameras, SettingsPage::kDisplay, SettingsPage::kReconstruction}) {
    RefreshSettings(page);
  }
}

void CMainFrame::BeginWait() { QApplication::setOverrideCursor(Qt::WaitCursor); }
void CMainFrame::EndWait() { QApplication::restoreOverrideCursor(); }
