/*
 * The application tests start a whole workstation in a process of its own and drive it by
 * commands, signals, closing the window and answers to questions; two short tests of the command
 * line and the frame pacer need no workstation. Devices made by the test deliver frames, which the
 * document counts in its take, while notes collect the calls to the window's parts. What must
 * happen inside the event loop is queued before the loop starts, and the test goes on once it has
 * ended. Results are read from the take folder, the document and the prompt's lists.
 */
#include "workstation/shell/mocap_app.h"

#include <gmock/gmock.h>

#include <QLabel>
#include <QTimer>
#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <thread>

#include "workstation/base/folders.h"
#include "workstation/base/settings.h"
#include "workstation/base/testing/slow_disk_for_tests.h"
#include "workstation/cameras/recording.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/data/testing/frame_groups_for_tests.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/shell/bars/status_bar.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/testing/parts_for_tests.h"
#include "workstation/ui/dialogs/progress_dialog.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

CMoCapCommandLineInfo Parsed(std::initializer_list<const char*> parameters) {
  CMoCapCommandLineInfo info;
  for (const char* const parameter : parameters) info.ParseParam(parameter);
  return info;
}

TEST(CommandLine, TellsSwitchesFromPaths) {
  const auto fields = [](const CMoCapCommandLineInfo& info) {
    return std::tuple(info.select_cameras, info.start_cameras, info.file);
  };
  // A leading slash doesn't settle it: "/SelectCameras" is a switch in any case of letters,
  // "/takes/a.mcp" is a path. The first path wins, so "b.mcp" changes nothing.
  EXPECT_EQ(fields(Parsed({"/SelectCameras", "/takes/a.mcp", "b.mcp"})),
            std::tuple(true, false, "/takes/a.mcp"));
  // An unknown switch and a lone dash are dropped and don't become the file; two dashes do as well
  // as one.
  EXPECT_EQ(fields(Parsed({"-other", "-", "--startcameras"})), std::tuple(false, true, ""));
}

TEST(FramePacer, KeepsItsRateAfterHoursAndWhenTheTimeJumpsBack) {
  // 100'000 seconds are almost 28 hours. A float can only step by about 8 ms there, so times kept
  // in one would spoil the rate.
  for (const double begin : {0.0, 100'000.0}) {
    FramePacer pacer;
    pacer.IsDue(begin, 0);
    int frames = 0;
    // Polled once per millisecond, a frame of 16.67 ms is first due at 17 ms, and the next one
    // counts from there. That gives 10'000 / 17 = 588 frames in ten seconds, not 600.
    for (int ms = 1; ms <= 10'000; ++ms) frames += pacer.IsDue(begin + ms / 1000.0, 1.0f / 60);
    EXPECT_EQ(frames, 10'000 / 17);
    // Time 0 lies at least ten seconds before the last frame. The pacer must not wait until the
    // clock has caught up again.
    EXPECT_TRUE(pacer.IsDue(0, 1.0f / 60));
  }
}

// The application shuts the camera library down for good, so each test runs in a process of its
// own.
template <typename Test>
void InOwnProcess(Test test) {
  // In this style the child starts the test program afresh instead of forking the running one, so
  // it takes over no threads or library state from its parent.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [&] {
    test();
    // HOME has to be a throwaway folder, as it is deleted whole. The test has returned by now, so
    // its workstation has already been ended and writes nothing there any more.
    std::filesystem::remove_all(getenv("HOME"));
    // Leaves without running static destructors. The parent sees only the exit code, so a failed
    // expectation has to become 1 here.
    std::_Exit(testing::Test::HasFailure());
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

// The application with two cameras that see one marker each.
class Workstation {
 public:
  // The order matters: the take folder and the devices must be there before InitInstance, which
  // may select and start cameras at once. Real Ethernet and USB devices are kept out, so that
  // exactly the two made here are found.
  explicit Workstation(const CMoCapCommandLineInfo& command_line) {
    cVistrelStartupSettings::X().EnableEthernetDevices(false);
    cVistrelStartupSettings::X().EnableUSBDevices(false);
    GetSettings().SetString("TakeFolder", takes.path());
    for (const int serial : {1001, 1002}) devices_.emplace_back(serial);
    has_started = application.InitInstance(parts_, command_line);
  }
  // Runs before the members are destroyed, because the parts must last until ExitInstance. It also
  // runs after a failed start, and a second time when a test has called ExitInstance itself.
  ~Workstation() { application.ExitInstance(); }

  CommandHub& commands() { return GetMainFrame()->GetCommands(); }
  // Delivers one frame from both devices and waits until the take has grown by it before the next
  // is sent, so the count is exact on return. A failed ASSERT leaves only this function, not the
  // calling test.
  void RecordFrames(int count) {
    ASSERT_TRUE(commands().Run(Command::kRecord));
    for (int frame = 1; frame <= count; ++frame) {
      for (MarkerDevice& device : devices_) device.Deliver(frame, {{{100, 100}}});
      ASSERT_TRUE(Eventually([&] { return DocGet2DTakeFrameCount(-1) == frame; }));
    }
  }
  // Runs the loop, in which this is done first.
  void Run(std::function<void()> first) {
    // The timer can't fire before the loop is running. Run returns only when the loop ends, so the
    // function must bring that about, but it may safely refer to the caller's locals.
    QTimer::singleShot(0, std::move(first));
    application.Run();
  }

  TestFolder takes;
  CallNotes notes;
  CMoCapApp application;
  bool has_started = false;

 private:
  // Refers to the notes, which are therefore declared further up and outlive it.
  WindowParts parts_ = MakeNotingParts(notes);
  std::vector<MarkerDevice> devices_;
};

TEST(Application, StartsTheCamerasOnlyWithBothOptions) {
  InOwnProcess([] {
    // No camera was selected, so there is nothing to start, neither now nor by the command later.
    Workstation workstation(Parsed({"-startcameras"}));
    EXPECT_EQ(DocGetCameraCount(), 0);
    EXPECT_FALSE(workstation.commands().Run(Command::kStartCameras));
  });
  InOwnProcess([] {
    Workstation workstation(Parsed({"-selectcameras"}));
    EXPECT_FALSE(CamerasRunning);
    // Recording is refused until the cameras run; the same workstation then starts them by
    // command.
    EXPECT_FALSE(workstation.commands().Run(Command::kRecord));
    EXPECT_TRUE(workstation.commands().Run(Command::kStartCameras));
    EXPECT_TRUE(CamerasRunning);
  });
  InOwnProcess([] {
    Workstation workstation(Parsed({"-selectcameras", "-startcameras"}));
    EXPECT_TRUE(IsVideoPaneShown());
    EXPECT_EQ(workstation.commands().GetState(Command::kStartCameras).text, "Stop");
    // A new project is refused while the cameras run, and both of them stay in the document.
    EXPECT_FALSE(workstation.commands().Run(Command::kNewProject));
    EXPECT_EQ(DocGetCameraCount(), 2);
  });
}

TEST(Application, StartLeavesTheTakesForTheCameras) {
  InOwnProcess([] {
    Workstation workstation(Parsed({"-selectcameras"}));
    // Edit mode disables recording. Starting the cameras has to switch back to capture by itself.
    ASSERT_TRUE(SetAppMode(AppMode::kEdit));
    EXPECT_FALSE(workstation.commands().GetState(Command::kRecord).enabled);
    EXPECT_TRUE(workstation.commands().Run(Command::kStartCameras));
    EXPECT_TRUE(CamerasRunning);
    EXPECT_EQ(CurrentAppMode, AppMode::kCapture);
  });
}

TEST(Application, ASignalSavesTheTakeAndEndsEvenBehindAQuestion) {
  InOwnProcess([] {
    Workstation workstation(Parsed({"-selectcameras", "-startcameras"}));
    workstation.RecordFrames(5);
    // A changed project would make an ordinary close ask about saving. The end by a signal must
    // get through without that.
    CurrentDocument().SetModifiedFlag(true);
    workstation.Run([&] {
      workstation.notes.Take();
      // The signal arrives while the question's own event loop is running inside the
      // application's. Confirm must come back with false, and no frame may be drawn on the way
      // out.
      InNextDialog([](QWidget*) { std::raise(SIGTERM); });
      EXPECT_FALSE(GetPrompt().Confirm("Anybody there?"));
      EXPECT_THAT(workstation.notes.Take(), testing::Not(testing::Contains("render")));
    });
    workstation.application.ExitInstance();
    EXPECT_EQ(workstation.takes.CountFiles(), 1u);
  });
}

TEST(Application, ClosingEndsATakeOnlyWhenTheUserSaysSo) {
  InOwnProcess([] {
    ScriptedPrompt user;
    Workstation workstation(Parsed({"-selectcameras", "-startcameras"}));
    workstation.RecordFrames(5);
    workstation.Run([&] {
      // No answers are prepared yet, which counts as a refusal: the take goes on and no file is
      // written.
      EXPECT_FALSE(GetMainFrame()->close());
      EXPECT_TRUE(Recording::Get().IsRunning());
      EXPECT_EQ(workstation.takes.CountFiles(), 0u);
      // The second close uses up two answers: yes ends the take and saves it, cancel keeps the
      // window open. The exit command finds no take running, so it only asks about the project,
      // and no lets it end. That makes four questions in all.
      user.answers = {Answer::kYes, Answer::kCancel, Answer::kNo};
      EXPECT_FALSE(GetMainFrame()->close());
      EXPECT_EQ(workstation.takes.CountFiles(), 1u);
      workstation.commands().Run(Command::kExit);
    });
    constexpr const char* kEndIt = "A take is being recorded. End it?";
    constexpr const char* kSaveIt = "Save changes to Untitled?";
    EXPECT_THAT(user.asked, testing::ElementsAre(kEndIt, kEndIt, kSaveIt, kSaveIt));
  });
}

TEST(Application, ShowsHowFarTheDiskIsWithATakeAndThenDoesWhatElseIsAskedOfIt) {
  InOwnProcess([] {
    ScriptedPrompt user;
    user.answers = {Answer::kYes, Answer::kNo};  // to ending the take, and to saving the project
    Workstation workstation(Parsed({"-selectcameras", "-startcameras"}));
    // Set by the window's thread and read by the one that writes to the disk, hence atomic.
    std::atomic<bool> disk_works = false;
    // Holds the disk back until the dialog's part below has run. If the window waited for the
    // disk, that part would never run and the flag never be set, so the process is ended with 1
    // instead of hanging.
    const SlowDisk disk({}, [&, window = std::this_thread::get_id()] {
      EXPECT_NE(std::this_thread::get_id(), window) << "also the project's notes take their time";
      if (Eventually([&] { return disk_works.load(); })) return;
      std::fputs("The window waits for the disk, too.\n", stderr);
      std::_Exit(1);
    });
    workstation.RecordFrames(5);
    workstation.Run([&] {
      // Queued before the command that opens the dialog, since that command doesn't return while
      // the dialog is up.
      InNextDialog([&](QWidget* dialog) {
        const auto* const text = dialog->findChild<QLabel*>(QString::number(ProgressDialog::kText));
        EXPECT_EQ(text->text(), "The recording is being written to the disk.");
        workstation.notes.Take();
        // Asks for another take while the last one is still being written. It must be put off, so
        // 100 ms later no recording is running yet.
        GetMainFrame()->PostMessage(HostMessage::kDeviceRecording, 1);
        QTimer::singleShot(100, [&] {
          EXPECT_FALSE(Recording::Get().IsRunning());
          EXPECT_EQ(GetMainFrame()->GetStatusPanes().GetText(StatusPane::kCameras),
                    "Camera Status: Started");
          // Refused for now but not forgotten: nothing else in this test ends the loop, so Run
          // returns only because the window closes later.
          EXPECT_FALSE(GetMainFrame()->close());
          EXPECT_THAT(workstation.notes.Take(), testing::Contains("render"));
          disk_works = true;
        });
      });
      // Ends the take. The command returns when the file is complete, and the take that was asked
      // for meanwhile has still not begun.
      workstation.commands().Run(Command::kRecord);
      EXPECT_EQ(workstation.takes.CountFiles(), 1u);
      EXPECT_EQ(DocGet2DTakeFrameCount(-1), 5);
      EXPECT_FALSE(Recording::Get().IsRunning());
    });
    EXPECT_THAT(user.told, testing::ElementsAre("No points were detected during capture"))
        << "the device's take begins before the window closes, and nothing is seen in it";
    EXPECT_EQ(user.asked.size(), 2u);
  });
}

TEST(Application, HasTheTakeSavedBeforeItSpeaksOfTheSettings) {
  InOwnProcess([] {
    ScriptedPrompt user;
    Workstation workstation(Parsed({"-selectcameras", "-startcameras"}));
    const SlowDisk disk({}, [] { std::this_thread::sleep_for(std::chrono::milliseconds(100)); });
    workstation.RecordFrames(5);
    workstation.Run([&] {
      std::filesystem::remove(ConfigFolder() + "/kinetra.ini");
      // A folder with something in it takes the place of the settings file, so the changed setting
      // can't be written.
      std::filesystem::create_directories(ConfigFolder() + "/kinetra.ini/in the way");
      GetSettings().SetInt("Changed", 1);
      workstation.commands().Run(Command::kRecord);
      EXPECT_EQ(workstation.takes.CountFiles(), 1u);
      EXPECT_THAT(user.told, testing::IsEmpty());
      // Leaves the loop 200 ms in which to report the problem, then ends it without closing the
      // window.
      QTimer::singleShot(200, [] { QCoreApplication::exit(); });
    });
    EXPECT_THAT(user.told, testing::ElementsAre(testing::HasSubstr("settings")));
  });
}

TEST(Application, NamesWhatAnEarlierRunHasLeftOnce) {
  const auto start_again = [](bool has_project) {
    const TestFolder folder;
    const std::string project = has_project ? folder / "show.mcp" : std::string();
    if (has_project) CMoCapDoc().SaveFile(project);
    // Stands in as the current document while the takes are made, so that they belong to the given
    // project. It is declared before the takes and so outlives them, and both are gone when the
    // workstation starts.
    struct EndedProgram : DocumentAccess {
      explicit EndedProgram(const std::string& file) : project(file) { SetCurrentDocument(this); }
      ~EndedProgram() override { SetCurrentDocument(nullptr); }
      std::optional<std::string> GetProjectFile() override { return project; }
      const std::string project;
    };
    {
      const EndedProgram ended_program(project);
      C2DStreamManager takes;
      takes.AddCamera(CCameraBase(0));
      takes.GetTakeStream().SetRecordedTake("walk", std::time(nullptr));
      ASSERT_TRUE(takes.NewTake(false));
      FrameGroupMaker groups;
      groups.Begin(0).AddCamera(0, 1, {{1, 2, 3}});
      takes.AddFrameGroup(groups.Get());
      ASSERT_TRUE(takes.StopRecording());
    }
    ScriptedPrompt user;
    // Starts on the same project, or on none. The take left behind must be in the document, and
    // the user must have been told of its file exactly once.
    const Workstation workstation(has_project ? Parsed({project.c_str()}) : Parsed({}));
    EXPECT_EQ(DocGet2DTakeCount(), 1);
    EXPECT_THAT(user.told, testing::ElementsAre(testing::HasSubstr("_walk.pt2")));
  };
  InOwnProcess([&] { start_again(false); });
  InOwnProcess([&] { start_again(true); });
}

TEST(Application, DoesNotStartWithAFileThatItCannotOpen) {
  InOwnProcess([] {
    ScriptedPrompt user;
    // The path begins with a slash and still counts as a file. The message must name it.
    const Workstation workstation(Parsed({"/no/such.mcp"}));
    EXPECT_FALSE(workstation.has_started);
    EXPECT_THAT(user.told, testing::ElementsAre(testing::HasSubstr("such.mcp")));
  });
}

}  // namespace
