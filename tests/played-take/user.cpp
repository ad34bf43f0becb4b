/*
 * Plays a user of the main window: Do looks up the action that a step names and calls the member
 * that carries it out on the real program. The same object is the program's prompt, so questions
 * and file requests that come up meanwhile are answered from answer_ and file_, which must be set
 * before the program is asked to do something. An action that isn't possible at the moment returns
 * false. Frames of the simulated cameras come only from LookOn, which also handles pending events.
 * What goes wrong within an action is kept in complaint_, not in the returned value.
 */
#include "tests/played-take/user.h"

#include <QAbstractButton>
#include <QDialog>
#include <algorithm>
#include <filesystem>

#include "tests/played-take/material.h"
#include "tests/played-take/window_sight.h"
#include "workstation/base/timeline_values.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/document/items/data_item.h"
#include "workstation/document/tracks/track_lists.h"
#include "workstation/document/tracks/track_operations.h"
#include "workstation/editing/assets/asset_menus.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/timeline/timeline.h"
#include "workstation/tracking/tracker.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/wizards/frame/wizard_main.h"
#include "workstation/wizards/shared/current_markers.h"

namespace {

// Yes has no entry, so ToText adds nothing for it: "undo 7" against "undo 7 (no)". The words must
// not contain a comma, at which the test splits an order.
constexpr std::pair<Answer, const char*> kAnswers[] = {{Answer::kNo, " (no)"},
                                                       {Answer::kCancel, " (cancel)"}};

// One of those that are there, whatever number was thought of.
std::optional<int> ChooseItemOf(DataKind kind, int choice) {
  const std::vector<int> items = ListDataItems(kind);
  // Must come before the remainder, which is undefined for zero items. With five of them, a choice
  // of 13 takes the one at index 3.
  if (items.empty()) return {};
  return items[choice % items.size()];
}

bool HasCameras() { return DocGetCameraCount(SceneItemType::kLumoraCam) > 0; }

}  // namespace

std::string Step::ToText() const {
  std::string text = action + " " + std::to_string(choice);
  for (const auto& [said, words] : kAnswers) {
    if (said == answer) text += words;
  }
  return text;
}

// Takes apart from the end what ToText has put together, as the names of actions contain spaces
// themselves: "open film 12 (no)" loses its answer first, then 12 after the last space, and "open
// film" is left. Without a number at the end std::stoi throws.
Step Step::FromText(const std::string& text) {
  Step step{text};
  for (const auto& [said, words] : kAnswers) {
    if (!step.action.ends_with(words)) continue;
    step.answer = said;
    step.action.resize(step.action.size() - std::string(words).size());
  }
  const size_t space = step.action.rfind(' ');
  step.choice = std::stoi(step.action.substr(space + 1));
  step.action.resize(space);
  return step;
}

// --- What he does ---

struct User::Action {
  const char* name;
  // Relative to the sum of all shares, which is 120: an action with 6 is thought of once in twenty
  // steps.
  int share;  // how often it comes to his mind
  bool (User::*act)(int choice);
};

std::span<const User::Action> User::Actions() {
  using enum DataKind;
  // Do finds an action by its name, so a renamed one makes orders that were written down before
  // unusable. Another share or another place in the table changes what each seed leads to.
  static constexpr Action kActions[] = {
      {"open project", 2, &User::OpenProject},
      {"open recording", 6, &User::OpenRecording},
      {"open trajectories", 8, &User::OpenTrajectories},
      {"open film", 2, &User::OpenFilm},
      {"set current recording", 10, &User::SetCurrent<k2DTake>},
      {"set current trajectories", 10, &User::SetCurrent<k3DTake>},
      {"close recording", 6, &User::Close<k2DTake>},
      {"close trajectories", 6, &User::Close<k3DTake>},
      {"close all recordings", 1, &User::CloseAll<k2DTake>},
      {"close all trajectories", 1, &User::CloseAll<k3DTake>},
      {"delete 3D data", 1, &User::Give<Command::kDelete3DData>},
      {"save recording", 3, &User::Save<k2DTake>},
      {"save trajectories", 3, &User::Save<k3DTake>},
      {"save all recordings", 1, &User::SaveAll<k2DTake>},
      {"save all trajectories", 1, &User::SaveAll<k3DTake>},
      {"save project", 1, &User::Give<Command::kSaveProject>},
      {"retitle recording", 2, &User::Retitle<k2DTake>},
      {"retitle trajectories", 2, &User::Retitle<k3DTake>},
      {"trajectorize", 5, &User::Trajectorize},
      {"trajectorize all", 2, &User::TrajectorizeAll},
      {"delete samples", 5, &User::DeleteSamples},
      {"undo", 3, &User::Give<Command::kUndo>},
      {"choose film", 2, &User::ChooseFilm},
      {"close film", 1, &User::CloseFilm},
      {"capture mode", 4, &User::Give<Command::kCaptureMode>},
      {"edit mode", 4, &User::Give<Command::kEditMode>},
      {"go to frame", 5, &User::GoToFrame},
      {"play a while", 1, &User::PlayAWhile},
      {"connect cameras", 2, &User::ConnectCameras},
      {"start or stop cameras", 5, &User::StartOrStopCameras},
      {"record", 4, &User::Record},
      {"look into wizard", 3, &User::LookIntoWizard},
      {"make rigid body", 4, &User::MakeRigidBody},
      {"export", 4, &User::Export},
  };
  return kActions;
}

Step User::ThinkOf(std::mt19937& random) {
  constexpr int kChoices = 60;  // can be divided by most numbers of things
  // The plain remainder keeps a seed repeatable everywhere, as the numbers of std::mt19937 are
  // laid down by the standard while those of its distributions are not.
  const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
  int all = 0;
  for (const Action& action : Actions()) all += action.share;
  int place = below(all);
  // Walks through the shares until the place lies within one. Place 9 loses 2 for "open project"
  // and 6 for "open recording", and the 1 that is left falls into the 8 of "open trajectories". As
  // the place is below the sum, the walk ends within the table.
  const Action* action = Actions().data();
  while (place >= action->share) place -= action++->share;
  // Drawn one after the other in a declaration, since the order would be open if both were
  // arguments of one call. Moods 0 to 6 say yes, 7 and 8 no, and 9 cancels.
  const int choice = below(kChoices), mood = below(10);
  return {action->name, choice, mood < 7 ? Answer::kYes : mood < 9 ? Answer::kNo : Answer::kCancel};
}

bool User::Do(const Step& step) {
  const auto action = std::ranges::find(Actions(), step.action, &Action::name);
  if (action == Actions().end()) throw std::invalid_argument("Nobody can " + step.action);
  // All that belongs to a single step starts afresh here, but a complaint isn't cleared and
  // outlasts the step.
  answer_ = step.answer;
  messages_.clear();
  has_chosen_film_ = has_seen_other_take_ = false;
  bool is_done = false;
  RunGuarded([&] { is_done = (this->*action->act)(step.choice); });
  // From now on ChooseFile refuses to open anything until an action names a file again.
  file_.clear();
  return is_done;
}

bool User::Open(DataKind kind, const std::string& name) {
  if (CamerasRunning) return false;
  // The command gets only the kind of data; the name reaches it through ChooseFile. True therefore
  // means that opening was tried, not that it worked.
  file_ = folder_ + "/" + name;
  GetMainFrame()->GetDataCommands().OpenData(kind);
  return true;
}

bool User::OpenRecording(int choice) {
  return Open(DataKind::k2DTake, Performances()[choice % kRecordings].name + ".pt2");
}

bool User::OpenTrajectories(int choice) {
  return Open(DataKind::k3DTake, Performances()[choice % Performances().size()].name + ".pt3");
}

bool User::OpenProject(int choice) {
  file_ = folder_ + "/" + std::to_string(choice % kProjects) + ".mcp";
  return Run(Command::kOpenProject);
}

bool User::Run(Command command) {
  CommandHub& commands = GetMainFrame()->GetCommands();
  // A disabled command is left alone, as a user couldn't press it either.
  return commands.GetState(command).enabled && commands.Run(command);
}

template <DataKind kind>
bool User::SetCurrent(int choice) {
  const auto take = ChooseItemOf(kind, choice);
  if (!take || CamerasRunning) return false;
  PlayTakeInScene(kind, *take);
  return true;
}

// Unlike opening or setting the current take, closing is also tried while the cameras run.
template <DataKind kind>
bool User::Close(int choice) {
  const auto take = ChooseItemOf(kind, choice);
  if (take) GetMainFrame()->GetDataCommands().CloseData(kind, *take);
  return take.has_value();
}

template <DataKind kind>
bool User::CloseAll(int) {
  // The number doesn't matter here, only whether there is an item at all.
  if (!ChooseItemOf(kind, 0)) return false;
  GetMainFrame()->GetDataCommands().CloseAllData(kind);
  return true;
}

template <DataKind kind>
bool User::Save(int choice) {
  const auto take = ChooseItemOf(kind, choice);
  if (take) GetMainFrame()->GetDataCommands().SaveData(kind, *take, false);
  return take.has_value();
}

template <DataKind kind>
bool User::SaveAll(int) {
  if (!ChooseItemOf(kind, 0)) return false;
  GetMainFrame()->GetDataCommands().SaveAllData(kind);
  return true;
}

template <DataKind kind>
bool User::Retitle(int choice) {
  const auto take = ChooseItemOf(kind, choice);
  // The title grows with each call, "walk" to "walk again" to "walk again again", so it always
  // differs from the one before.
  if (take) RetitleItem({kind, *take}, GetItemTexts({kind, *take}).title + " again", "retitled");
  return take.has_value();
}

// --- Films ---

bool User::OpenFilm(int choice) {
  // One more than there are recordings: a choice of 5 gives 1, "jump-1.avi", and 7 gives 3,
  // "other.avi".
  const int film = choice % (kRecordings + 1);
  has_chosen_film_ = Open(DataKind::kSceneVideo,
                          film == kRecordings ? "other.avi" : Performances()[film].name + "-1.avi");
  return has_chosen_film_;
}

bool User::ChooseFilm(int choice) {
  if (DocGetSceneAVFileCount() == 0 || CamerasRunning) return false;
  has_chosen_film_ = true;
  DocSelectSceneAVFile(choice % DocGetSceneAVFileCount());
  return true;
}

bool User::CloseFilm(int choice) {
  if (DocGetSceneAVFileCount() == 0 || CamerasRunning) return false;
  // Removing a film can change which one is shown, and this makes the test take note of the shown
  // one anew.
  has_chosen_film_ = true;
  DocRemoveSceneAVFile(choice % DocGetSceneAVFileCount());
  return true;
}

// --- Trajectories ---

bool User::Trajectorize(int choice) {
  const auto take = ChooseItemOf(DataKind::k2DTake, choice);
  if (!take || !GetMainFrame()->GetCommands().GetState(Command::kTrajectorize).enabled)
    return false;
  GetMainFrame()->Trajectorize(*take);
  return WaitForTrajectories();
}

bool User::TrajectorizeAll(int) {
  if (!GetMainFrame()->GetCommands().GetState(Command::kTrajectorize).enabled) return false;
  GetMainFrame()->TrajectorizeAll();
  return WaitForTrajectories();
}

// True even after giving up, because the step has been done; the complaint is what makes the test
// fail.
bool User::WaitForTrajectories() {
  if (!WorkUntil([] { return !GetTracker().IsTrajectorizing(); })) {
    complaint_ = "Trajectorizing never ends.";
  }
  return true;
}

bool User::DeleteSamples(int choice) {
  constexpr int kFrames = 10;
  if (CamerasRunning || ListTracks().empty()) return false;
  FrameSelection selection;
  // A choice of 25 selects frames 25 to 34. The selection isn't cut to the length of the take, so
  // with the 40 frames of "solo" a choice of 35 reaches beyond its end.
  for (int frame = choice; frame < choice + kFrames; ++frame) {
    selection.AddFrameToSelection(0, frame);
  }
  return DeleteSelection(selection);
}

bool User::Export(int choice) {
  const auto take = ChooseItemOf(DataKind::k3DTake, choice);
  if (!take || CamerasRunning) return false;
  // Every fourth choice exports all takes, with -1 in place of an ID. Even then there must be one.
  const bool all = choice % 4 == 0;
  GetMainFrame()->ExportData(DataKind::kC3d, all ? -1 : *take);
  return true;
}

// --- Time ---

bool User::GoToFrame(int choice) {
  if (CamerasRunning) return false;
  // Past the end it stays on the last frame: in a range from 0 to 39, a choice of 50 goes to 39.
  Timeline::Get().SetCurrentFrame(std::min<int>(RangeStart + choice, RangeEnd));
  return true;
}

bool User::PlayAWhile(int) {
  constexpr int kTurns = 30;
  if (!Run(Command::kPlayForward)) return false;
  for (int i = 0; i < kTurns; ++i) LookOn();
  Timeline::Get().StopPlayback();
  return true;
}

// --- Cameras ---

bool User::ConnectCameras(int) {
  if (CamerasRunning) return false;
  const std::vector<SyntheticCamera> views = LivePerformance().GetViews();
  int32_t serial = LivePerformance().first_serial;
  for (const SyntheticCamera& view : views) {
    DocActivateCamera(serial);
    const auto camera = DocFindCamera(serial++, true);
    // Views and serials must advance together, since LookOn projects through the same view for the
    // device of that serial. A camera that is calibrated already keeps what it has, so the action
    // can be repeated.
    if (camera != nullptr && !camera->calibrated) camera->ApplyCalibResult(view.Result());
  }
  DocRebuildActiveCameras();
  GetHost().RefreshViews(CurrentAppMode);
  NoteChange(Change::kCameras);
  return true;
}

bool User::StartOrStopCameras(int) {
  // With no cameras yet, it first changes to capture mode and connects them. The command works
  // both ways, and CloseWindow uses it to stop them.
  if (!HasCameras() && Run(Command::kCaptureMode)) ConnectCameras(0);
  return HasCameras() && Run(Command::kStartCameras);
}

// Begins a take, or ends it.
bool User::Record(int) {
  constexpr int kTurns = 30;
  if (!CamerasRunning && !StartOrStopCameras(0)) return false;
  if (!Run(Command::kRecord)) return false;
  Recording::Get().Settle();
  // Each turn delivers one more frame to the take, and the loop ends early if the cameras stop
  // meanwhile.
  for (int i = 0; i < kTurns && CamerasRunning; ++i) LookOn();
  return true;
}

void User::LookOn() {
  if (CamerasRunning) {
    // Raised once a turn and shared by all devices, so that their frames belong together by ID, as
    // keeps_step says of the live performance.
    ++frame_id_;
    const std::vector<SyntheticCamera> views = LivePerformance().GetViews();
    for (size_t i = 0; i < devices_.size(); ++i) {
      std::vector<MarkerDevice::Point> seen;
      for (const CVector3& marker : LivePerformance().MarkersAt(0)) {
        const auto [x, y] = views[i].Project(marker);
        seen.push_back({static_cast<float>(x), static_cast<float>(y)});
      }
      devices_[i]->Deliver(frame_id_, seen);
    }
    QThread::msleep(2);
  }
  // Comes after the delivery, so that what the new frames have set off can be handled in the same
  // turn.
  QApplication::processEvents();
}

void User::CloseWindow() {
  // Replaces the answer that the last step left behind, as a cancel could keep the cameras running
  // or the window open. The cameras are stopped before the window closes.
  answer_ = Answer::kYes;
  if (CamerasRunning) Run(Command::kStartCameras);
  answer_ = Answer::kNo;
  GetMainFrame()->close();
}

// --- Wizards ---

CWizardMainDlg& User::GetWizard() {
  return static_cast<CWizardMainDlg&>(GetMainFrame()->GetWizards());
}

bool User::LookIntoWizard(int choice) {
  static constexpr Command kWizards[] = {Command::kCalibrationWizard, Command::kSkeletonWizard,
                                         Command::kRigidBodyWizard, Command::kFaceWizard};
  if (!Run(kWizards[choice % std::size(kWizards)])) return false;
  LookOn();
  // Whatever the step's answer was, leaving is confirmed, so that the wizard doesn't stay open
  // into the next step.
  answer_ = Answer::kYes;
  return GetMainFrame()->ExitWizard();
}

// Finds a button by its object name, the number as text, first on the page and then in the frame
// around it. False means that there is no wizard or that the button is missing, hidden or
// disabled, and this is what ends the loop in MakeRigidBody.
bool User::Press(int button) {
  const QString name = QString::number(button);
  if (GetWizard().GetWindow() == nullptr) return false;
  const auto* const page = GetWizard().GetCurrentPage()->GetWindow();
  auto* control = page->findChild<QAbstractButton*>(name);
  if (control == nullptr) control = GetWizard().GetWindow()->findChild<QAbstractButton*>(name);
  if (control == nullptr || !control->isVisible() || !control->isEnabled()) return false;
  control->click();
  LookOn();
  return true;
}

bool User::SelectPropOf(const Performance& performance) {
  constexpr float kNear = 0.01F;  // metres
  std::vector<CVector3> places = PropMarkers();
  places.push_back(performance.badge);  // as all takes begin with the prop there
  std::vector<std::shared_ptr<C3DMarker>> found;
  const bool is_there = WorkUntil([&] {
    GetWizard().GoToFrame(0);
    const auto shown = GetCurrentMarkers();
    // The condition is tried repeatedly, and markers from an earlier try would otherwise count
    // twice.
    found.clear();
    for (const CVector3& place : places) {
      const auto marker = shown->FindNearestAny(place);
      if (marker != nullptr && Distance(marker->position, place) < kNear) found.push_back(marker);
    }
    return found.size() == places.size();
  });
  // When all are found, the last is the badge, which only proves that the right take is shown and
  // must not become part of the body. After a failure the last one may belong to the prop, so
  // nothing is taken off.
  if (is_there) found.pop_back();
  GetSelectList().RemoveAll();
  for (const auto& marker : found) GetSelectList().AddNew(*marker);
  return is_there;
}

// Of a file with a take, which the wizard opens. With "no" he leaves it when the body is there,
// with "cancel" when he has seen the take.
bool User::MakeRigidBody(int choice) {
  using enum CWizardMainDlg::Button;
  constexpr int kFromFile = 1314, kFile = 1316, kCreate = 1301;
  // Questions on the way get a yes, so that they don't hold up the wizard; the step's own answer
  // only decides where he leaves it.
  const Answer plan = std::exchange(answer_, Answer::kYes);
  if (!Run(Command::kRigidBodyWizard)) return false;
  // Recordings come first, then trajectories, seven files in all: a choice of 12 gives 5, and 5
  // less the three recordings is 2, "fall.pt3".
  const int take = choice % (kRecordings + static_cast<int>(Performances().size()));
  const bool is_recording = take < kRecordings;
  const Performance& performance = Performances()[is_recording ? take : take - kRecordings];
  const std::string file = performance.name + (is_recording ? ".pt2" : ".pt3");
  const int played = GetPlayedTakeId();
  Press(kNext);
  Press(kFromFile);
  TypeInto(GetWizard().GetCurrentPage()->GetWindow()->findChild<QWidget*>(QString::number(kFile)),
           QString::fromStdString(folder_ + "/" + file));
  Press(kNext);
  // Noted at once, because leaving the wizard may bring the former take back, and then the IDs
  // before and after the step would be equal.
  has_seen_other_take_ = GetPlayedTakeId() != played;
  if (plan == Answer::kCancel) return GetMainFrame()->ExitWizard();
  if (!SelectPropOf(performance)) complaint_ = "The wizard doesn't show what is in " + file + ".";
  Press(kCreate);
  if (plan == Answer::kNo) return GetMainFrame()->ExitWizard();
  // Tries to finish before going on to another page, and stops when neither button can be pressed.
  // That is also so when the window is gone, which the next check tells apart.
  while (Press(kFinish) || Press(kNext)) {
  }
  if (GetWizard().GetWindow() != nullptr) complaint_ = "The wizard doesn't come to its end.";
  return true;
}

// --- What he answers ---

User::User(std::string folder) : folder_(std::move(folder)) {
  SetPrompt(this);
  for (size_t i = 0; i < LivePerformance().GetViews().size(); ++i) {
    // Must use the serials that ConnectCameras activates, one device for each view and in the same
    // order.
    devices_.push_back(std::make_unique<MarkerDevice>(LivePerformance().first_serial + i));
  }
  // A modal dialog holds up the action that opened it but runs an event loop of its own, in which
  // this timer still fires and can answer.
  QObject::connect(&dialogs_, &QTimer::timeout, [this] { AnswerDialog(); });
  dialogs_.start(5);
}

void User::AnswerDialog() {
  auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
  if (dialog == nullptr) return;
  if (dialog->windowTitle() == "Select Cameras") dialog->reject();  // a project misses its own
  // Without a button in it, a dialog of this title is left alone. Dialogs with other titles get no
  // answer here.
  if (dialog->windowTitle() == "Trajectorize" && dialog->findChild<QAbstractButton*>() != nullptr) {
    PressKey(dialog, answer_ == Answer::kYes ? Qt::Key_Return : Qt::Key_Escape);
  }
}

Answer User::Ask(const std::string& text, Choices choices, Answer) {
  messages_.push_back(text);
  // A yes-no question can't be cancelled, so a cancel becomes a no. The answer that the program
  // proposes is ignored.
  return choices == Choices::kYesNo && answer_ == Answer::kCancel ? Answer::kNo : answer_;
}

bool User::ChooseFile(FileRequest& request) {
  messages_.push_back(request.title);
  if (request.purpose == FileRequest::Purpose::kSave) {
    if (answer_ == Answer::kCancel) return false;
    // The running number keeps saved files from replacing the material or each other: "walk" as
    // the third one becomes "walk-saved3". The extension is the first of the first filter, so
    // there must be one.
    const std::string name = std::filesystem::path(request.path).stem();
    request.path = folder_ + "/" + name + "-saved" + std::to_string(++saved_files_) +
                   request.filters.front().extensions.front();
  } else {
    if (file_.empty()) return false;
    request.path = file_;
  }
  request.paths = {request.path};
  return true;
}

std::optional<std::string> User::ChooseItem(const std::string& question,
                                            const std::vector<std::string>& items,
                                            std::string_view proposed) {
  messages_.push_back(question);
  // Never declines, whatever answer_ says. Without a proposal or items the result is an empty
  // text, not an empty optional.
  return proposed.empty() && !items.empty() ? items.front() : std::string(proposed);
}

int User::RunTaskDialog(TaskDialog& dialog) {
  messages_.push_back(dialog.instruction);
  // Such a dialog has no separate no, so both no and cancel leave it.
  if (answer_ != Answer::kYes) return TaskDialog::kCancel;
  return dialog.default_button != 0 ? dialog.default_button : TaskDialog::kOk;
}
