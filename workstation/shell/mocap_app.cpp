/*
 * Takes the program from its start to its end. InitInstance makes the main window and the project,
 * and shows the window before it recovers recordings and opens a file. Run then turns Qt's loop,
 * where a timer calls OnIdle, which follows the played take and paces the frames. The loop ends
 * through End, which is called when the window may close or a signal asks for it. ExitInstance
 * winds down what is left, and keeps unsaved changes unless is_project_settled_ says that the user
 * has decided about them.
 */
#include "workstation/shell/mocap_app.h"

#include <QApplication>
#include <QDeadlineTimer>
#include <QTimer>
#include <QWindow>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "camera-library/devices/camera_manager.h"
#include "workstation/base/archive.h"
#include "workstation/base/folders.h"
#include "workstation/base/log.h"
#include "workstation/base/settings.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/cameras/recording.h"
#include "workstation/cameras/start_options.h"
#include "workstation/cameras/time_base.h"
#include "workstation/document/items/unsaved_changes.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/recording_rescue.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/news/help_commands.h"
#include "workstation/streaming/streaming.h"
#include "workstation/ui/document_session.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"

namespace {

void YieldProcessor() { std::this_thread::sleep_for(std::chrono::milliseconds(1)); }

std::string InstanceLockPath() {
  try {
    return StateFolder() + "/kinetra.lock";
  } catch (const ArchiveError& error) {
    LogWarning("%s", error.what());
    // With an empty path InstanceLock lets everybody run, so a state folder that can't be had
    // doesn't prevent the start.
    return {};
  }
}

// For when nobody is there: what is told goes to the log, and every question is cancelled.
class UnattendedPrompt : public Prompt {
 public:
  void Tell(const std::string& text) override { LogWarning("%s", text.c_str()); }
  Answer Ask(const std::string&, Choices choices, Answer) override {
    return choices == Choices::kYesNo ? Answer::kNo : Answer::kCancel;
  }
  bool ChooseFile(FileRequest&) override { return false; }
  QColor ChooseColour(QWidget*, const QColor& initial) override { return initial; }
  std::optional<std::string> ChooseItem(const std::string&, const std::vector<std::string>&,
                                        std::string_view) override {
    return std::nullopt;
  }
  int RunTaskDialog(TaskDialog&) override { return TaskDialog::kCancel; }
};

void AskNobodyAnyMore() {
  // Static, because SetPrompt gets its address and the prompt is used after this function has
  // returned.
  static UnattendedPrompt nobody;
  SetPrompt(&nobody);
}

CMoCapApp* running_application = nullptr;  // while its loop runs

}  // namespace

struct CMoCapApp::Project {
  // Members end in reverse order, so the session goes before the document it refers to.
  CMoCapDoc document;
  StreamingLifetime streaming;
  DocumentSession session{document};
};

CMoCapApp::CMoCapApp()
    : instance_lock_(InstanceLockPath()), end_signals_([this] { OnEndSignal(); }) {}

CMoCapApp::~CMoCapApp() {
  // Recording, cameras, project and window end while the camera manager is still there; the frame
  // listener stops before the manager shuts down.
  ExitInstance();
  if (!Vistrel::CameraManager::IsActive()) return;
  CCameraFrameListener::Get().Stop();
  Vistrel::CameraManager::X().Shutdown();
}

// --- Start and end ---

bool CMoCapApp::InitInstance(WindowParts& parts, const CMoCapCommandLineInfo& command_line) {
  QApplication::setQuitOnLastWindowClosed(false);  // that may be a message before the main window
  SelectCamerasOption = command_line.select_cameras;
  StartCamerasOption = command_line.start_cameras;

  frame_ = std::make_unique<CMainFrame>(parts, &commands_);
  project_ = std::make_unique<Project>();
  frame_->may_close = [this] {
    // False leaves the window open and the program running.
    if (!project_->session.SaveModified()) return false;
    is_project_settled_ = true;
    End();
    return true;
  };
  HandleFileCommands();
  project_->session.New();
  project_->document.project_notes = std::make_shared<ProjectNotes>();
  frame_->RestoreLayout();
  ResetTimeBase();

  // Before a project is opened, which may take seconds when it waits for its cameras.
  ShowWindow();
  // This list serves the start alone: it goes through the recovery and the first opening, and is
  // cleared before a later one.
  std::vector<std::string>& told_files = project_->session.told_files;
  const std::string recovered = RecoverAndListRecordings(told_files);
  std::string returned;
  if (command_line.file.empty()) returned = ReturnToProject(project_->document, told_files);
  // Without a file on the command line there is nothing to open, and the start counts as a
  // success.
  const bool is_open = command_line.file.empty() || Open(command_line.file);
  told_files.clear();
  // An end signal may have come during the opening; then the start options are no longer applied.
  if (is_open && !is_ending_) {
    RunGuarded(ApplyStartOptions);
    if (SelectCamerasOption && DocGetCameraCount() > 0) {
      SetVideoPaneLayout(VideoPaneLayout::kRightFifth);
    }
  }
  for (const std::string& text : {recovered, returned}) {
    if (!text.empty()) GetPrompt().Tell(text);
  }
  frame_->GetHelpCommands().CheckOnStartup();  // now that the cameras are known
  return is_open;
}

void CMoCapApp::ShowWindow() {
  frame_->GetCommands().UpdateActions();
  frame_->show();
  const QDeadlineTimer patience(std::chrono::seconds(1));
  // Waits until the window is on the screen, but at most a second, as that may never happen. User
  // input is left out, so that no command runs in a half-started program.
  while (!frame_->windowHandle()->isExposed() && !patience.hasExpired()) {
    QApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
    YieldProcessor();
  }
}

void CMoCapApp::OnEndSignal() {
  // Comes before End, so that a question asked on the way out doesn't wait for a user.
  AskNobodyAnyMore();
  End();
}

void CMoCapApp::End() {
  // QCoreApplication::exit() does nothing before the loop runs, so Run looks at this flag and
  // returns at once.
  is_ending_ = true;
  // This also cancels the dialogs that are open, so that whatever waits for them comes to its end
  // before the document does.
  QCoreApplication::exit();
}

// Runs again from the destructor; the checks for null let it pass when the project and the window
// are gone or were never made.
void CMoCapApp::ExitInstance() {
  if (frame_ != nullptr) RunGuarded([this] { frame_->AbandonWizard(); });
  RunGuarded([] { SetRecordingState(false); });
  if (CamerasRunning) RunGuarded([] { StartStopAllCameras(false); });
  if (project_ != nullptr && !is_project_settled_) {
    RunGuarded([this] { KeepUnsavedChanges(project_->document); });
  }
  project_.reset();
  frame_.reset();
}

// --- The loop ---

void CMoCapApp::Run() {
  if (is_ending_) return;
  QTimer idle;
  QObject::connect(&idle, &QTimer::timeout, [this] { OnIdle(); });
  // An interval of 0 fires whenever the waiting events are done, so OnIdle has to sleep now and
  // then, or the loop would keep a processor core busy.
  idle.start(0);
  // A static's initialiser runs once, so the handler is registered once even if Run is called
  // again.
  [[maybe_unused]] static const int is_prepared = std::atexit(OnDesktopLost);
  // Set only around exec(), so that after an ordinary end OnDesktopLost finds null and does
  // nothing.
  running_application = this;
  QApplication::exec();
  running_application = nullptr;
}

// Without its display, as after a logout, Qt ends the process at once. What is being recorded lies
// on the disk already.
void CMoCapApp::OnDesktopLost() {
  if (running_application == nullptr) return;
  AskNobodyAnyMore();
  SetHost(nullptr);  // the windows are of no use any more
  RunGuarded([] { KeepUnsavedChanges(running_application->project_->document); });
}

void CMoCapApp::OnIdle() {
  // A message may be up in the middle of a change to the document.
  const bool is_paused = QApplication::activeModalWidget() != nullptr;
  // Behind a modal dialog frames go on only if the window asks for it; otherwise this tick just
  // sleeps.
  if (is_paused && !frame_->IsLiveBehindDialog()) return YieldProcessor();
  if (!is_paused && !frame_->IsWizardOpen()) RunGuarded(DocFollowPlayedTake);
  PaceFrame();
  // Nobody may have to answer before a take is saved.
  if (!is_paused && Recording::Get().IsKept()) TellSettingsProblem();
}

void CMoCapApp::TellSettingsProblem() {
  const std::string problem = GetSettings().TakeProblem();
  if (!problem.empty()) GetPrompt().Tell(problem);
}

void CMoCapApp::PaceFrame() {
  const double time = GetCaptureTime();
  const bool is_due = pacer_.IsDue(time, MinimumFrameInterval);
  // With an interval of 0.02 s, a tick 5 ms after the last frame sleeps for 1 ms and draws
  // nothing. With 0 every tick is due, and the sleep still leaves time to others.
  if (!is_due || MinimumFrameInterval == 0) YieldProcessor();
  if (!is_due) return;

  frame_->ShowProjectName(project_->session.GetTitle());
  try {
    frame_->RenderFrame(static_cast<float>(time));
  } catch (const std::exception& error) {
    // A picture that fails must neither end a take nor bring sixty messages a second.
    if (last_frame_error_ != error.what()) LogError("A frame wasn't drawn: %s", error.what());
    // A good frame doesn't clear this, so an error that comes and goes is logged once, until one
    // with another text replaces it.
    last_frame_error_ = error.what();
  }
}

// --- Projects ---

void CMoCapApp::NewProject() {
  // When the user would rather stay in the wizard, the project stays as it is, too.
  if (frame_->ExitWizard()) project_->session.New();
}

void CMoCapApp::OpenProject(const std::string& path) {
  if (frame_->ExitWizard()) Open(path);
}

bool CMoCapApp::Open(const std::string& path) {
  // The path comes from the session, since the one given here is empty for the Open command.
  project_->session.on_opening = [this](const std::string& chosen) {
    frame_->ShowOpening(std::filesystem::path(chosen).stem());
    QApplication::processEvents(QEventLoop::ExcludeUserInputEvents);  // for it to be painted
  };
  const bool is_open = project_->session.Open(path);
  // Done whether or not the project has opened, or the hint would stay.
  frame_->ShowOpening({});
  return is_open;
}

void CMoCapApp::HandleFileCommands() {
  const auto while_cameras_rest = [this](CommandState& state) {
    // The window is null again after ExitInstance.
    state.enabled = frame_ != nullptr && frame_->AreFileCommandsEnabled();
  };
  commands_.Handle(
      Command::kNewProject, [this] { NewProject(); }, while_cameras_rest);
  commands_.Handle(
      Command::kOpenProject, [this] { OpenProject({}); }, while_cameras_rest);
  commands_.Handle(Command::kSaveProject, [this] { project_->session.Save(); });
  commands_.Handle(Command::kSaveProjectAs, [this] { project_->session.SaveAs(); });
  commands_.Handle(Command::kExit, [this] { frame_->close(); });

  // The commands for recent files must have consecutive numbers, as each is kRecentFile1 plus its
  // place. The handlers outlive this function and so hold copies of what they use.
  for (size_t place = 0; place < DocumentSession::kRecentFileCount; ++place) {
    commands_.Handle(
        Command{static_cast<int>(Command::kRecentFile1) + static_cast<int>(place)},
        [this, place] { OpenProject(DocumentSession::GetRecentFiles().at(place)); },
        [=](CommandState& state) {
          // Read anew each time, because the list may have changed; places beyond its end are
          // hidden.
          const std::vector<std::string> files = DocumentSession::GetRecentFiles();
          while_cameras_rest(state);
          state.visible = place < files.size();
          if (!state.visible) return;
          // Place 0 gives "&1 ", where the ampersand marks the shortcut key. One within a path is
          // doubled to be shown as itself: "A&B" becomes "A&&B".
          state.text = QString("&%1 ").arg(place + 1) + ToQt(files[place]).replace("&", "&&");
        });
  }
}
