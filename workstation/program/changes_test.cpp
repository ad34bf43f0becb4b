/*
 * Runs the whole application with two cameras for tests and checks what its panes show. The first
 * test goes through a long chain of user actions; after each it reads the dock panes as text,
 * forces a full refresh and reads them again, so that a difference betrays a change nobody
 * announced. The second checks that opening, closing and wizards that don't concern the played
 * take leave its frame, speed and ticked trajectory alone. Files are named through a scripted
 * prompt, and the order of steps matters, because indices shift as items come and go.
 */
#include <QAbstractButton>
#include <QComboBox>
#include <QDockWidget>
#include <QLabel>
#include <QLineEdit>
#include <QSpinBox>
#include <QTest>
#include <QTreeWidget>
#include <QTreeWidgetItemIterator>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "av-library/testing/video_fixture.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/base/timeline_values.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/recording.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/items/current_take.h"
#include "workstation/document/items/model_commands.h"
#include "workstation/document/testing/take_files_for_tests.h"
#include "workstation/program/window_parts.h"
#include "workstation/reconstruction/capture_space.h"
#include "workstation/shell/bars/settings_tabs.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/mocap_app.h"
#include "workstation/shell/timeline/timeline.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/selection/surroundings.h"
#include "workstation/view3d/tools/edit_commands.h"

namespace {

using Sight = std::map<std::string, std::string>;

// What a control shows; empty for what is none.
QString Read(QWidget& widget) {
  QString text;
  if (const auto* const button = qobject_cast<QAbstractButton*>(&widget)) {
    text = button->text() + (button->isChecked() ? " (on)" : "");
  } else if (const auto* const number = qobject_cast<QSpinBox*>(&widget)) {
    // The maximum belongs to the text, because a stale range would go unseen while the number
    // itself stays the same.
    text = QString("%1 of %2").arg(number->text()).arg(number->maximum());
  } else if (const auto* const choice = qobject_cast<QComboBox*>(&widget)) {
    // The entries come first and the chosen one again at the end: with a and b, and b chosen, this
    // gives "a, b, b".
    for (int i = 0; i < choice->count(); ++i) text += choice->itemText(i) + ", ";
    text += choice->currentText();
  } else if (const auto* const line = qobject_cast<QLineEdit*>(&widget)) {
    text = line->text();
  } else if (const auto* const label = qobject_cast<QLabel*>(&widget)) {
    text = label->text();
  } else if (auto* const tree = qobject_cast<QTreeWidget*>(&widget)) {
    // The iterator also visits nested rows. Each gets a line of its own with its tick, and a bold
    // font is read as the mark of the current item.
    for (QTreeWidgetItemIterator i(tree); *i != nullptr; ++i) {
      text += "\n  " + (*i)->text(0) + ((*i)->checkState(0) == Qt::Checked ? " (on)" : "") +
              ((*i)->font(0).weight() > QFont::Normal ? " (current)" : "");
    }
  }
  // Empty stays empty even when disabled, so that widgets of other kinds, such as mere containers,
  // add no text.
  return text.isEmpty() || widget.isEnabled() ? text : text + " (disabled)";
}

// The real window before two cameras.
class ChangesTest : public testing::Test {
 protected:
  ChangesTest() {
    setenv("VISTREL_NETWORK_ADAPTERS", "127.13.99.1/24", 1);
    EXPECT_TRUE(application_.InitInstance(parts_, {}));
    for (const int serial : {1001, 1002}) {
      devices_.push_back(std::make_unique<MarkerDevice>(serial));
    }
  }
  // Ends in capture mode, whichever mode the last step left, and closes the application while
  // cameras, prompt and folder still exist.
  ~ChangesTest() override {
    SetAppMode(AppMode::kCapture);
    application_.ExitInstance();
  }

  static void Run(Command command) { EXPECT_TRUE(GetMainFrame()->GetCommands().Run(command)); }
  static void RunAndAbandon(Command wizard) {
    Run(wizard);
    GetMainFrame()->AbandonWizard();
  }
  // OpenData is told only the kind, so the path has to wait in the prompt before the call.
  void Open(DataKind kind, const std::string& file) {
    user_.files = {file};
    GetMainFrame()->GetDataCommands().OpenData(kind);
  }
  // The root bone of this model is selected, and nothing else.
  static void Select(int model) {
    GetSelectList().RemoveAll();
    GetSelectList().AddNew(*DocHoldSkeleton(model)->GetRootBone());
  }

  // All that stands in the panes around the 3D windows, by the controls' places.
  static Sight ReadPanes() {
    Sight sight;
    for (const QDockWidget* const pane : GetMainFrame()->findChildren<QDockWidget*>()) {
      // The place tells controls with the same object name, or none, apart. It starts at 0 in each
      // pane, so a widget more or less in one pane doesn't shift the keys of another.
      int place = 0;
      for (QWidget* const widget : pane->findChildren<QWidget*>()) {
        const QString control = QString("%1 %2 (%3)");
        sight[control.arg(pane->windowTitle(), widget->objectName()).arg(place++).toStdString()] =
            Read(*widget).toStdString();
      }
    }
    return sight;
  }

  // Makes the window show the document afresh, whether or not a step has announced its change.
  // ShowChanges follows OnChange here as it follows each step in the test, so both readings are
  // taken at the same stage.
  static void RefreshEverything() {
    CMainFrame& frame = *GetMainFrame();
    if (CurrentAppMode == AppMode::kEdit) frame.RefreshTimeline();
    frame.OnChange(Change::kProject);
    frame.ShowChanges();
    for (QDockWidget* const pane : frame.findChildren<QDockWidget*>()) {
      // Null for a dock pane that has no settings pages.
      auto* const pages = dynamic_cast<CToolTabDlg*>(pane);
      if (pages != nullptr) pages->NotifyPages(SettingsPage::kAll, false);
    }
  }

  // Members are destroyed from the last to the first, so the application goes before the cameras,
  // the folder and the prompt declared above it.
  ScriptedPrompt user_;
  const TestFolder folder_;
  std::vector<std::unique_ptr<MarkerDevice>> devices_;
  CMoCapApp application_;
  WindowParts parts_ = MakeWindowParts();
};

// Whoever changes something has said so: refreshing everything changes nothing more.
TEST_F(ChangesTest, ReachEveryPaneThatShowsThem) {
  DataCommands& data = GetMainFrame()->GetDataCommands();
  // The slash binds before the plus, so the ending is appended to the finished path.
  const auto take_2d = [&](const std::string& title, int frames) {
    Open(DataKind::k2DTake, Write2DTakeFile(folder_ / title + ".pt2", title, frames));
  };
  const auto take_3d = [&](const std::string& title, int frames) {
    Open(DataKind::k3DTake, Write3DTakeFile(folder_ / title + ".pt3", title, frames));
  };
  // Each step starts from what the earlier ones have left, so one that is added, removed or moved
  // can change which item a later index means. Takes of falling length, such as 250 and then 150
  // frames, let a range left over from the longer one show.
  const std::vector<std::pair<const char*, std::function<void()>>> steps = {
      {"open a 2D take", [&] { take_2d("long", 250); }},
      {"open a shorter one", [&] { take_2d("short", 150); }},
      {"open a 3D take", [&] { take_3d("long tracks", 300); }},
      {"open a shorter one", [&] { take_3d("short tracks", 120); }},
      {"play a 2D take", [] { SetCurrentTake(DataKind::k2DTake, 0); }},
      {"play a 3D take", [] { SetCurrentTake(DataKind::k3DTake, 0); }},
      {"play the other one", [] { SetCurrentTake(DataKind::k3DTake, 1); }},
      {"describe a 2D take",
       [] {
         RetitleItem({DataKind::k2DTake, 0}, "walk", "slow");
       }},
      {"describe a 3D take",
       [] {
         RetitleItem({DataKind::k3DTake, 0}, "run", "fast");
       }},
      {"describe the project", [] { RetitleItem({DataKind::kProject}, "studio", "new"); }},
      {"add a skeleton", [] { DocAddSkeleton(SampleSkeleton()); }},
      {"add a rigid body", [] { DocAddSkeleton(SampleRigidBody()); }},
      {"add a face", [] { DocAddSkeleton(SampleFace()); }},
      {"describe a model",
       [] {
         // The rigid body was added second, after the skeleton, hence index 1.
         RetitleItem({DataKind::kRigidBody, 1}, "prop", "heavy");
       }},
      {"track a model no more", [] { SetModelTracked(*DocHoldSkeleton(0), false); }},
      {"save a model",
       [&] {
         user_.files = {folder_ / "person.skl"};
         data.SaveData(DataKind::kSkeleton, 0, true);
       }},
      {"hide its mesh",
       [] {
         // Model 0 is selected first for the command to act on. The handlers then go into a hub
         // made just for this step, and the command runs there, without a menu on the screen.
         Select(0);
         CommandHub popup;
         HandleHideCommands(popup);
         popup.Run(Command::kHideAll);
       }},
      {"connect the cameras",
       [] {
         // This leaves edit mode, so RefreshEverything passes over the timeline until a step
         // returns to that mode.
         SetAppMode(AppMode::kCapture);
         ConnectCameras();
       }},
      {"start them", [] { Run(Command::kStartCameras); }},
      {"record a take",
       [] {
         // The message goes out with 1 to begin and with 0 to end, and Settle comes after each, so
         // that the end doesn't overtake the beginning.
         for (const int on : {1, 0}) {
           GetHost().SendMessage(HostMessage::kDeviceRecording, on);
           Recording::Get().Settle();
         }
         // At 100 ms from one look to the next, this wait holds at least one.
         QTest::qWait(200);  // The Cameras page looks ten times a second whether a take has ended.
       }},
      {"stop them", [] { Run(Command::kStartCameras); }},
      {"use one of them", [] { UseCameras({DocGetCamera(1)}); }},
      {"use both", [] { ConnectCameras(); }},
      {"film the scene with one", [] { MakeSceneCamera(0); }},
      {"let it look for markers again", [] { RevertSceneCamera(0); }},
      {"look into the wand's wizard", [] { RunAndAbandon(Command::kCalibrationWizard); }},
      {"look into the skeletons' wizard", [] { RunAndAbandon(Command::kSkeletonWizard); }},
      {"look into the face's wizard", [] { RunAndAbandon(Command::kFaceWizard); }},
      {"look at the takes again", [] { SetAppMode(AppMode::kEdit); }},
      {"capture faces", [] { SetCaptureSpace(CaptureSpace::kFacial); }},
      {"open images",
       [&] {
         // The script has to write the file before it can be opened. It is opened as a scene
         // video, yet later steps show and close it as a grayscale take.
         RunScript("grayscale_take_format_for_tests.py", "make 1 " + folder_ / "images.grs");
         Open(DataKind::kSceneVideo, folder_ / "images.grs");
       }},
      {"show them", [] { SetCurrentGrayscaleTake(0); }},
      {"add a webcam", [] { DocAddSceneAVCamera("webcam", 7); }},
      {"remove it", [] { DocRemoveAllSceneAVCameras(); }},
      {"close a model by its bone",
       [&] {
         // No earlier step closes a model, so 1 is still the rigid body. The next step then closes
         // the skeleton at 0.
         Select(1);
         GetSelectList().DeleteSelected();
       }},
      {"close another", [&] { data.CloseData(DataKind::kSkeleton, 0, false); }},
      {"close a 3D take", [&] { data.CloseData(DataKind::k3DTake, 0, false); }},
      {"close all", [&] { data.CloseAllData(DataKind::k3DTake); }},
      {"close the images", [&] { data.CloseAllData(DataKind::kGrayscaleTake); }},
      {"save the project",
       [&] {
         // The last step opens this same file, so its name and the order of the two steps belong
         // together.
         user_.files = {folder_ / "studio.mcp"};
         Run(Command::kSaveProjectAs);
       }},
      {"begin a new one", [] { Run(Command::kNewProject); }},
      {"open the old one",
       [&] {
         user_.files = {folder_ / "studio.mcp"};
         Run(Command::kOpenProject);
       }},
  };
  for (const auto& [name, step] : steps) {
    SCOPED_TRACE(name);
    // Set anew for each step: one that asks finds its answers, and those left over don't reach the
    // next.
    user_.answers = {Answer::kYes, Answer::kYes};
    step();
    GetMainFrame()->ShowChanges();
    // The first reading holds what the step's own notices brought into the panes, the second what
    // a full refresh makes of them. Had a step changed a take's length without saying so, a spin
    // box would show the old maximum in the first and the new one in the second.
    const Sight shown = ReadPanes();
    RefreshEverything();
    const Sight present = ReadPanes();
    EXPECT_EQ(shown.size(), present.size());
    for (const auto& [control, text] : shown) {
      // A control that is gone after the refresh is left to the count above; only texts present in
      // both readings are compared.
      const auto now = present.find(control);
      EXPECT_TRUE(now == present.end() || text == now->second)
          << control << " shows " << text << "\nin place of " << now->second;
    }
  }
}

// Frame, speed and ticked trajectories.
TEST_F(ChangesTest, LeaveTheUserHisPlaceWhileTheSameTakeIsPlayed) {
  // Frame 100 exists in both takes of 250 frames, so their length gives no reason to move it.
  constexpr int kFrame = 100, kSpeed = 50;
  DataCommands& data = GetMainFrame()->GetDataCommands();
  DocAddSkeleton(SampleSkeleton());
  // Saved now, because the first step closes the skeleton and a later one opens it again from this
  // file.
  user_.files = {folder_ / "person.skl"};
  data.SaveData(DataKind::kSkeleton, 0, true);
  RunScript("grayscale_take_format_for_tests.py", "make 1 " + folder_ / "images.grs");
  // With 20 frames the film is shorter than kFrame, so the frame would give it away if opening the
  // film took over the timeline.
  MakeNumberedVideo(folder_ / "film.avi", 20);
  // "other" is opened first and gets index 0. Once the steps have closed it, "played" moves from 1
  // to 0, so the last step, which closes 2D take 0 again, hits the recording behind the played
  // trajectories.
  for (const std::string title : {"other", "played"}) {
    Open(DataKind::k2DTake, Write2DTakeFile(folder_ / title + ".pt2", title, 250));
    Open(DataKind::k3DTake, Write3DTakeFile(folder_ / title + ".pt3", title, 250));
  }
  const std::vector<std::pair<const char*, std::function<void()>>> steps = {
      {"close a skeleton", [&] { data.CloseData(DataKind::kSkeleton, 0, false); }},
      {"close another recording", [&] { data.CloseData(DataKind::k2DTake, 0, false); }},
      {"close other trajectories", [&] { data.CloseData(DataKind::k3DTake, 0, false); }},
      {"open a skeleton", [&] { Open(DataKind::kSkeleton, folder_ / "person.skl"); }},
      {"open a film", [&] { Open(DataKind::kSceneVideo, folder_ / "film.avi"); }},
      {"open images", [&] { Open(DataKind::kSceneVideo, folder_ / "images.grs"); }},
      {"show them", [] { SetCurrentGrayscaleTake(0); }},
      {"look into the wand's wizard", [] { RunAndAbandon(Command::kCalibrationWizard); }},
      {"look into the skeletons' wizard", [] { RunAndAbandon(Command::kSkeletonWizard); }},
      {"close the recording behind", [&] { data.CloseData(DataKind::k2DTake, 0, false); }},
  };
  // Handles what the openings have queued, so that it can't move the frame during the first step.
  QCoreApplication::processEvents();
  for (const auto& [name, step] : steps) {
    SCOPED_TRACE(name);
    // Set again before each step, so that one which loses the place doesn't make the following
    // ones fail too.
    Timeline::Get().SetSpeed(kSpeed);
    Timeline::Get().SetCurrentFrame(kFrame);
    GetMarkerList().SetListItemState(0, true);
    step();
    QCoreApplication::processEvents();  // it may have asked for more
    EXPECT_EQ(CurrentFrame, kFrame);
    EXPECT_EQ(PlaybackSpeed, kSpeed);
    // The tick was set in the list but is looked up in the document, so a step that resets the
    // selection there is noticed as well.
    EXPECT_TRUE(CurrentDocument().Get3DTakes()->IsSelected(0));
  }
}

}  // namespace
