/*
 * Tests the main frame with parts that note each call by name in place of the real panes and
 * pages. A test acts through commands, messages or widgets, then compares what notes_.Take()
 * returns, which also empties the notes for the next step. Much of the state is global, such as
 * CamerasRunning, the mode and the reconstruction settings, so the fixture puts it back after each
 * test. Posted changes arrive only when events are processed, which Status() does before it reads
 * a text and WorkUntil does until its condition holds.
 */
#include "workstation/shell/frame/main_frame.h"

#include <gmock/gmock.h>

#include <QComboBox>
#include <QLabel>
#include <QScreen>
#include <QTabBar>
#include <QTabWidget>
#include <QToolButton>
#include <thread>

#include "camera-library/devices/testing/fake_devices.h"
#include "workstation/base/render_pause.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/shell/bars/mode_bar.h"
#include "workstation/shell/bars/status_bar.h"
#include "workstation/shell/testing/parts_for_tests.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/tracker.h"
#include "workstation/ui/split_ctrl.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/tools/mouse_tools.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::IsSupersetOf;

// The members are built in the order of their declaration: the parts write to notes_ and the frame
// uses parts_, so both must come before the frame and outlive it. The notes that come from showing
// the window are thrown away in the constructor, so a test sees only what it causes itself.
class MainFrameTest : public testing::Test {
 protected:
  MainFrameTest() {
    frame_.show();
    QApplication::processEvents();
    notes_.Take();
  }
  // These globals would otherwise reach the next test. The settings come last, because a change of
  // the capture space brings back the residual and ray length that belong to that space.
  ~MainFrameTest() override {
    CamerasRunning = false;
    SetAppMode(AppMode::kCapture);
    Run(Command::kFullBodySpace);
    SetReconstructionSettings({});
  }

  bool Run(Command command) { return frame_.GetCommands().Run(command); }
  std::optional<bool> IsChecked(Command command) {
    return frame_.GetCommands().GetState(command).checked;
  }
  // Handles events first, because ShowStatus only posts; without that the text would still be the
  // former one.
  std::string Status(StatusPane pane) {
    QApplication::processEvents();
    return frame_.GetStatusPanes().GetText(pane).toStdString();
  }

  CallNotes notes_;
  WindowParts parts_ = MakeNotingParts(notes_);
  CMainFrame frame_{parts_, nullptr};
  CMoCapDoc document_;
};

TEST_F(MainFrameTest, DrawsAFrameInOrderUpToTheFirstFailure) {
  EXPECT_TRUE(frame_.RenderFrame(1));
  EXPECT_THAT(notes_.Take(), ElementsAre("restore", "update", "render", "present", "camera time"));

  // The step that fails is noted itself, but nothing after it: neither "present" nor "camera
  // time".
  notes_.failing = "render";
  EXPECT_FALSE(frame_.RenderFrame(2));
  EXPECT_THAT(notes_.Take(), ElementsAre("restore", "update", "render"));

  // A wizard takes over after "restore". The part told to fail is still "render", but a frame of
  // the wizard doesn't get that far.
  NotingWizard wizard(notes_);
  frame_.SetWizardFrame(&wizard);
  frame_.RenderFrame(3);
  frame_.SetWizardFrame(nullptr);
  EXPECT_THAT(notes_.Take(), ElementsAre("restore", "wizard frame"));

  // While rendering is paused not even "restore" is called.
  RenderPaused = true;
  frame_.RenderFrame(4);
  RenderPaused = false;
  EXPECT_THAT(notes_.Take(), IsEmpty());
}

TEST_F(MainFrameTest, ShowsTheCamerasStoppedBehindTheirSelection) {
  std::vector<std::string> calls;
  // Takes the notes at the moment when the selection opens. "camera time" is the last note of a
  // whole frame, so finding it here shows that the views were drawn before the selection covered
  // them, not after.
  parts_.select_cameras = [&](QWidget*, const std::vector<int32_t>*) {
    calls = notes_.Take();
    return false;
  };
  CamerasRunning = true;
  Run(Command::kSelectCameras);
  EXPECT_FALSE(CamerasRunning);
  EXPECT_THAT(calls, Contains("camera time"));
}

TEST_F(MainFrameTest, TellsWhatWasDoneBesideTheStateOfTheCameras) {
  frame_.setGeometry(0, 0, 1280, 800);
  QApplication::processEvents();
  const QLabel& done = *frame_.findChild<QLabel*>("done");
  const QWidget& cameras = *frame_.GetStatusPanes().findChild<QWidget*>(
      QString::number(static_cast<int>(StatusPane::kCameras)));
  // A short text, a longer one and one wider than the window of 1280 pixels: each has to begin
  // right of the camera state and end at the edge of the bar. QRect::right() is the last pixel
  // inside, hence the 1 that is added.
  for (const int letters : {5, 60, 500}) {
    frame_.TellDone("Exported " + std::string(letters, 'm'));
    EXPECT_TRUE(done.isVisible());
    EXPECT_GT(done.x(), cameras.geometry().right()) << letters;
    EXPECT_EQ(done.geometry().right() + 1, frame_.GetStatusPanes().width()) << letters;
  }
}

TEST_F(MainFrameTest, SaysInAnEmptySceneWhatGoesOnOrWhatToDo) {
  const QLabel& hint = *frame_.findChild<QLabel*>("scene-hint");
  frame_.ShowOpening("Studio");
  EXPECT_TRUE(hint.isVisible());
  EXPECT_EQ(hint.text(), "Opening Studio…");
  EXPECT_TRUE(parts_.scene_pane->geometry().contains(hint.geometry()));
  frame_.ShowOpening({});
  EXPECT_EQ(hint.text(), "No cameras are in use: Cameras > Select...");
  // With a skeleton the scene isn't empty any more, and the hint is gone after the next frame.
  DocAddSkeleton(std::make_shared<CSkeleton2>());
  frame_.RenderFrame(1);
  EXPECT_FALSE(hint.isVisible());
}

TEST_F(MainFrameTest, GivesTheVideoPaneAFifthWhichItKeepsWhenTheWindowShrinks) {
  QWidget& cameras = *parts_.camera_pane;
  EXPECT_FALSE(IsVideoPaneShown());
  SetVideoPaneLayout(VideoPaneLayout::kRightFifth);
  SetVideoPaneLayout(VideoPaneLayout{1});
  const int width = cameras.width();
  // The 4 pixels leave room for rounding and for the bar between the panes.
  EXPECT_NEAR(width, frame_.centralWidget()->width() / 5, 4);

  const int scene_width = parts_.scene_pane->width();
  frame_.resize(frame_.width() - 50, frame_.height());
  // The layout follows the new size only through events. Without waiting for the scene to become
  // narrower, the next check could pass before anything had moved.
  ASSERT_TRUE(WorkUntil([&] { return parts_.scene_pane->width() < scene_width; }));
  EXPECT_EQ(cameras.width(), width);
  SetVideoPaneLayout(VideoPaneLayout::kHidden);
  EXPECT_FALSE(cameras.isVisible());
}

TEST_F(MainFrameTest, GivesTheCamerasTheWidthThatTheirImagesNeedUntilSomebodyDragsTheBar) {
  auto& cameras = static_cast<NotingCameraPane&>(*parts_.camera_pane);
  SetVideoPaneLayout(VideoPaneLayout::kRightFifth);
  const int width = frame_.centralWidget()->width();
  // One width within the limits, one above and one below. With 1200 pixels in all, the best widths
  // 300, 1200 and 0 give 300, 400 and 240, as the limits are a fifth and a third.
  for (const int best : {width / 4, width, 0}) {
    cameras.best_width = best;
    frame_.RefreshViews(AppMode::kCapture);
    EXPECT_NEAR(cameras.width(), std::clamp(best, width / 5, width / 3), 4);
  }
  auto* const splitter = frame_.centralWidget()->findChild<CSplitCtrl*>();
  // Grabs the bar 3 pixels left of the camera pane and drops it 60 pixels before the right edge.
  // The pane then keeps 60, though that is less than a fifth and its images ask for a quarter.
  DragMouse(splitter, {cameras.x() - 3.0, 50}, {width - 60.0, 50});
  cameras.best_width = width / 4;
  frame_.RefreshViews(AppMode::kCapture);
  EXPECT_NEAR(cameras.width(), 60, 4);
}

TEST_F(MainFrameTest, ShowsStatesThatOtherThreadsPost) {
  CamerasRunning = true;
  // The thread has ended before the text is read, so the state must have been kept in the frame's
  // event queue.
  std::thread([] { ShowStatus(StatusPane::kCameras, 3); }).join();
  EXPECT_EQ(Status(StatusPane::kCameras), "Camera Status: Recording");
  // One number carries the state, how many cameras are missing and the number of one camera. So 3
  // + 2 * kMissingCamera reads as recording with 2 missing.
  ShowStatus(StatusPane::kCameras, 3 + 2 * kMissingCamera);
  EXPECT_EQ(Status(StatusPane::kCameras), "Camera Status: Recording, 2 Missing");
  // With one camera missing its number is told instead of the count. The same number without a
  // missing camera means that it is late.
  ShowStatus(StatusPane::kCameras, 2 + kMissingCamera + 17 * kMissingNumber);
  EXPECT_EQ(Status(StatusPane::kCameras), "Camera Status: Started, #17 Missing");
  ShowStatus(StatusPane::kCameras, 2 + 17 * kMissingNumber);
  EXPECT_EQ(Status(StatusPane::kCameras), "Camera Status: Started, #17 Late");
  ShowStatus(StatusPane::kTracking, 1);
  EXPECT_EQ(Status(StatusPane::kTracking), "Tracking Status: Tracking");
  // kNothingComes turns the tracking text to "Off" without forgetting its state: the next camera
  // status without it brings back "Tracking", though nobody posts that again.
  ShowStatus(StatusPane::kCameras, 3 + 8 * kMissingCamera + kNothingComes);
  EXPECT_EQ(Status(StatusPane::kCameras), "Camera Status: Recording, 8 Missing");
  EXPECT_EQ(Status(StatusPane::kTracking), "Tracking Status: Off");
  ShowStatus(StatusPane::kCameras, 3);
  EXPECT_EQ(Status(StatusPane::kTracking), "Tracking Status: Tracking");
  // An unknown state gives an empty text, and an unknown pane must do no harm.
  ShowStatus(StatusPane::kCameras, 4);
  ShowStatus(StatusPane{1}, 1);
  EXPECT_EQ(Status(StatusPane::kCameras), "Camera Status: ");

  // A state that was on its way doesn't outlast a new project.
  ShowStatus(StatusPane::kCalibration, 1);
  document_.OnNewDocument();
  EXPECT_EQ(Status(StatusPane::kCalibration), "Calibration Status: Not Calibrated");
}

TEST_F(MainFrameTest, DoesTheWorkOfTheDiskItselfWhenTheSystemHasNoThreadToGive) {
  pthread_attr_t usual, none;
  pthread_getattr_default_np(&usual);
  pthread_getattr_default_np(&none);
  // A stack of 2^50 bytes is more than the system can map, so starting a thread with these default
  // attributes fails and std::jthread throws std::system_error.
  pthread_attr_setstacksize(&none, size_t{1} << 50);  // bytes
  pthread_setattr_default_np(&none);
  std::vector<std::string> done;
  EXPECT_NO_THROW(
      frame_.DoOnDisk([&] { done.push_back("work"); }, [&] { done.push_back("what follows"); }));
  // Put back before the result is checked, since every later thread would fail to start as well.
  // No events are processed in between, so both steps must have run within DoOnDisk.
  pthread_setattr_default_np(&usual);
  EXPECT_THAT(done, ElementsAre("work", "what follows"));
}

TEST_F(MainFrameTest, NothingPassesForSynchronisedOrReconstructedWithoutFrames) {
  const auto show_all = [] {
    ShowStatus(StatusPane::kSynchronisation, 1);
    ShowStatus(StatusPane::kReconstruction, 1);
  };
  show_all();
  // Waits instead of reading once, because only CamerasRunning changes between the checks and no
  // status is posted with it: the frame has to notice by itself.
  const auto expect = [&](const std::string& synchronised, const std::string& reconstructing) {
    EXPECT_TRUE(WorkUntil([&] {
      return Status(StatusPane::kSynchronisation) == "Synch Status: " + synchronised &&
             Status(StatusPane::kReconstruction) == "Point Cloud Status: " + reconstructing;
    })) << Status(StatusPane::kSynchronisation);
  };
  expect("Not Synchronized", "Off");
  CamerasRunning = true;
  expect("Synchronized", "Reconstructing");
  CamerasRunning = false;
  expect("Not Synchronized", "Off");
  // In edit mode the states count without running cameras, as the frames come from a take.
  SetAppMode(AppMode::kEdit);  // a take is played
  show_all();
  expect("Synchronized", "Reconstructing");
}

TEST_F(MainFrameTest, ATrackerThatFindsNothingDoesNotPassForTracking) {
  CamerasRunning = true;
  GetTracker().Start();
  // The tracker runs but gets nothing to track, and it takes a while until the text says so.
  EXPECT_TRUE(
      WorkUntil([&] { return Status(StatusPane::kTracking) == "Tracking Status: Nothing"; }));
  GetTracker().Stop();
  EXPECT_EQ(Status(StatusPane::kTracking), "Tracking Status: Off");
}

TEST_F(MainFrameTest, LetsTheCamerasChooseTheSynchronisation) {
  CamerasRunning = true;
  frame_.SendMessage(HostMessage::kSynchronised, 0);
  EXPECT_EQ(GetReconstructionSettings().synchronisation, Synchronisation{0});
  frame_.SendMessage(HostMessage::kSynchronised, 1);
  EXPECT_EQ(Status(StatusPane::kSynchronisation), "Synch Status: Synchronized");
  // Page 145 is the reconstruction page, which SendMessage refreshes once for each kSynchronised,
  // whatever the state.
  EXPECT_THAT(notes_.Take(), ElementsAre("page 145", "page 145"));
}

TEST_F(MainFrameTest, ShowsChangesOnceTheCommandIsDoneHoweverOftenTheyAreNoted) {
  using std::chrono_literals::operator""ms;
  // Six notes of two kinds have to end in a single refresh of each page concerned.
  for (int i = 0; i < 3; ++i) {
    NoteChange(Change::kModels);
    NoteChange(Change::kCameras);
  }
  // The work sleeps for 30 ms, so there is time in the wait for a refresh to come too early.
  frame_.WaitForDisk(
      "Saving", [] { std::this_thread::sleep_for(30ms); }, [] { return 0.5; });
  EXPECT_THAT(notes_.Take(), IsEmpty()) << "in the middle of a change to the takes";
  QApplication::processEvents();
  EXPECT_THAT(notes_.Take(), ElementsAre("page 145", "page 156", "page 171", "page 221"));
  // A second round of events shows that no refresh was left over from the repeated notes.
  QApplication::processEvents();
  EXPECT_THAT(notes_.Take(), IsEmpty());
}

TEST_F(MainFrameTest, LeavesTheTimingOfTakesToADeviceOnlyWhenAnInputTriggersThem) {
  const FakeInputManager no_network;
  const auto& bar = static_cast<PlainCaptureBar&>(*parts_.capture_bar);
  // Sources 9 and 11 are inputs, 0 and 13 are not. Going back and forth shows that the bar is also
  // told when a device stops timing the takes.
  for (const auto& [source, is_input] : {std::pair(9, true), {0, false}, {11, true}, {13, false}}) {
    Vistrel::sSyncSettings settings;
    settings.recordTriggerSource = source;
    Vistrel::CameraManager::X().ApplySyncSettings(settings);
    frame_.SendMessage(HostMessage::kSyncSettingsChanged);
    EXPECT_EQ(bar.timed_by_device, is_input) << source;
  }
  // The settings live in a single shared manager, which would carry the last source into other
  // tests.
  Vistrel::CameraManager::DestroyInstance();
}

TEST_F(MainFrameTest, PassesValuesToAndFromTheCameraPage) {
  frame_.SendMessage(HostMessage::kCameraPageValue, 3, 9);
  // Index 4 is beyond the values that the page knows, so 77 is dropped and asking for it below
  // gives 0.
  frame_.SendMessage(HostMessage::kCameraPageValue, 4, 77);
  // The shift binds before the |, so 40000 goes to the upper half and 10 to the lower. The current
  // exposure, 300, then comes back as value 2.
  frame_.SendMessage(HostMessage::kExposureRange, 300, 40'000 << 16 | 10);
  for (const auto& [index, value] : {std::pair(0, 0), {1, 150}, {2, 300}, {3, 9}, {4, 0}}) {
    EXPECT_EQ(frame_.SendMessage(HostMessage::kGetCameraPageValue, index), value);
  }
  const auto* const page = static_cast<PlainCameraPage*>(FindSettingsPage(SettingsPage::kCameras));
  EXPECT_EQ(page->exposure_range, std::pair(10, 40'000));
}

TEST_F(MainFrameTest, HeedsTheWizardsMessagesOnlyWhileThereIsOne) {
  // Nobody takes this message without a wizard, so the residual stays at its default of 10.
  frame_.SendMessage(HostMessage::kSetResidual, 50);
  EXPECT_EQ(GetReconstructionSettings().residual, 10);

  NotingWizard wizard(notes_);
  frame_.SetWizardFrame(&wizard);
  // 0 and 201 are beyond the range and change nothing, so 7 stays and page 145 is refreshed only
  // once.
  for (const int residual : {0, 7, 201}) frame_.SendMessage(HostMessage::kSetResidual, residual);
  EXPECT_EQ(GetReconstructionSettings().residual, 7);
  frame_.SendMessage(HostMessage::kRecordWandData, 1);  // not from live cameras
  ExpectedObjectCount = 3;
  frame_.SendMessage(HostMessage::kWandingDone);
  frame_.SetWizardFrame(nullptr);
  EXPECT_EQ(ExpectedObjectCount, -1);
  EXPECT_THAT(notes_.Take(), ElementsAre("page 145", "wanding done"));
}

TEST_F(MainFrameTest, ResetsAndStoresThePagesInTheOrderOfTheirTabs) {
  TestFolder folder;
  SafeFile file(folder / "a.mcp");
  CMoCapArchive archive(file);
  frame_.SerializeSettings(archive);
  // The order of the tabs, not of the numbers: 171 stands before 156.
  EXPECT_THAT(notes_.Take(), ElementsAre("block 145", "block 171", "block 156", "block 221"));

  document_.OnNewDocument();
  // A new document causes other notes too, so this only asks that each page is reset, in whatever
  // order.
  EXPECT_THAT(notes_.Take(), IsSupersetOf({"reset 145", "reset 171", "reset 156", "reset 221"}));
  EXPECT_EQ(FindSettingsPage(SettingsPage{999}), nullptr);
}

TEST_F(MainFrameTest, KeepsTabAndModeTogetherAndRefusesWhileTheCamerasRun) {
  auto* const tabs = frame_.GetModeBar().findChild<QTabWidget*>();
  // Counts the steps of the timeline. Right is pressed twice below, but only the press in edit
  // mode may count, so the position ends at 1.
  int position = 0;
  frame_.GetModeBar().SetTimeline(
      {.toggle_editor = {}, .step = [&](bool forward) { position += forward ? 1 : -1; }});
  CamerasRunning = true;
  frame_.EnableFileButtons(false);
  EXPECT_FALSE(tabs->tabBar()->isTabEnabled(1));
  const QAction* const open = frame_.GetCommands().GetAction(Command::kOpenProject);
  EXPECT_EQ(open->toolTip(), "Open Project (Ctrl+O)\nPossible once the cameras are stopped");
  // A tab that is disabled can still be chosen from code, so the bar itself has to go back to the
  // tab of the mode that holds.
  tabs->setCurrentIndex(1);
  PressKey(&frame_.GetModeBar(), Qt::Key_Right);
  EXPECT_EQ(tabs->currentIndex(), 0);
  EXPECT_EQ(CurrentAppMode, AppMode::kCapture);
  EXPECT_TRUE(tabs->widget(0)->isEnabled());

  CamerasRunning = false;
  frame_.EnableFileButtons(true);
  EXPECT_TRUE(tabs->tabBar()->isTabEnabled(1));
  EXPECT_EQ(open->toolTip(), "Open Project (Ctrl+O)");
  tabs->setCurrentIndex(1);
  PressKey(&frame_.GetModeBar(), Qt::Key_Right);
  EXPECT_EQ(IsChecked(Command::kEditMode), true);
  EXPECT_EQ(position, 1);
  Run(Command::kCaptureMode);
  EXPECT_EQ(tabs->currentIndex(), 0);
}

TEST_F(MainFrameTest, KeepsTheArrowKeysWithTheBarWhenItsPageChangesUnderThem) {
  CModeDlg& bar = frame_.GetModeBar();
  // The page needs a focus policy of its own to take the focus. When the mode changes, that page
  // is hidden, and the focus has to go to the bar and not to some other widget.
  bar.GetTabPage(0)->setFocusPolicy(Qt::StrongFocus);
  bar.GetTabPage(0)->setFocus();
  Run(Command::kEditMode);
  EXPECT_EQ(frame_.focusWidget(), &bar);
}

TEST_F(MainFrameTest, DocksTheModeBarWhereItsListSaysUnlessItFloats) {
  CModeDlg& bar = frame_.GetModeBar();
  bar.findChild<QComboBox*>("1669")->setCurrentText("Top");
  EXPECT_EQ(frame_.dockWidgetArea(&bar), Qt::TopDockWidgetArea);

  bar.setFloating(true);
  // While the bar floats, the list only sets where it will dock. It takes effect when the bar
  // stops floating.
  bar.findChild<QComboBox*>("1669")->setCurrentText("Left");
  EXPECT_TRUE(bar.isFloating());
  bar.setFloating(false);
  EXPECT_EQ(frame_.dockWidgetArea(&bar), Qt::LeftDockWidgetArea);
}

TEST_F(MainFrameTest, APanelThatIsUndockedHasAnEdgeAndLeavesTheNamesOfTheViewsFree) {
  frame_.show();
  QApplication::processEvents();
  auto& panel = *frame_.findChild<QDockWidget*>("Assets");
  const QPoint docked_at = panel.mapToGlobal(QPoint());
  auto* const button = panel.titleBarWidget()->findChild<QToolButton*>();
  // The first click undocks the panel and the second docks it again. The second round shows that
  // it comes back to the same place and that the offset of 24 pixels doesn't add up.
  for (int round = 0; round < 2; ++round) {
    button->click();
    QApplication::processEvents();
    EXPECT_EQ(panel.mapToGlobal(QPoint()), docked_at + QPoint(24, 24));
    const QImage picture = panel.grab().toImage();
    // One pixel each on the left edge, the top edge and the corner at the bottom right.
    for (const QPoint edge : {QPoint(0, 50), QPoint(50, 0), picture.rect().bottomRight()}) {
      EXPECT_EQ(picture.pixelColor(edge), Theme::kLine);
    }
    button->click();
    QApplication::processEvents();
  }
  for (auto* const other : frame_.findChildren<QDockWidget*>()) {
    // A click would dock a panel that floats already, so only docked ones that can be seen are
    // tried.
    if (!other->isVisible() || other->isFloating()) continue;
    other->titleBarWidget()->findChild<QToolButton*>()->click();
    QApplication::processEvents();
    const QRect free = other->screen()->availableGeometry();
    EXPECT_LE(other->geometry().right(), free.right()) << other->objectName().toStdString();
  }
}

TEST_F(MainFrameTest, EachCaptureSpaceKeepsItsOwnResidualAndRayLength) {
  const auto pair = [] {
    const ReconstructionSettings settings = GetReconstructionSettings();
    return std::pair<int, int>(settings.residual, settings.minimum_ray_length);
  };
  SetReconstructionSettings({.residual = 14, .minimum_ray_length = 33});
  // Choosing the same space twice must change nothing: the second run leaves no notes, and the
  // pair of the full body isn't overwritten by 2 and 10, those of the face.
  Run(Command::kFacialSpace);
  Run(Command::kFacialSpace);
  EXPECT_EQ(pair(), std::pair(2, 10));
  EXPECT_THAT(notes_.Take(), ElementsAre("page 145", "capture space"));
  Run(Command::kFullBodySpace);
  EXPECT_EQ(pair(), std::pair(14, 33));
}

TEST_F(MainFrameTest, PassesViewCommandsToTheScene) {
  for (const int command : {32778, 32837, 32844, 50800, 50801, 33067}) Run(Command{command});
  // Set up before the command, because the dialog keeps Run from returning until Return is
  // pressed. The name that it offers, "View 2", is accepted as it is.
  InNextDialog([](QWidget* dialog) { PressKey(dialog, Qt::Key_Return); });
  Run(Command::kAddView);
  // Command 50801 is the one of the six that leaves no note.
  EXPECT_THAT(notes_.Take(), ElementsAre("layout 2", "view 32837", "view 32844", "view 50800",
                                         "view 33067", "add View 2", "page 156"));
}

TEST_F(MainFrameTest, ChecksAtMostOneViewModeInTheToolBar) {
  EXPECT_EQ(ViewDragMode, ViewDrag::kRotate);
  frame_.GetCommands().GetAction(Command::kZoomView)->trigger();
  EXPECT_EQ(ViewDragMode, ViewDrag::kZoom);
  EXPECT_FALSE(frame_.GetCommands().GetAction(Command::kRotateView)->isChecked());
  // Triggering the mode that is checked already switches it off, so no mode at all is possible
  // too.
  frame_.GetCommands().GetAction(Command::kZoomView)->trigger();
  EXPECT_EQ(ViewDragMode, ViewDrag::kNone);
}

TEST_F(MainFrameTest, ChecksAtMostOneToolInTheToolBarAndSetsTheGizmosSpace) {
  EXPECT_EQ(IsChecked(Command::kSelectTool), true);
  Run(Command::kSelectMarkersTool);
  EXPECT_EQ(IsChecked(Command::kSelectTool), false);
  Run(Command::kRotateTool);
  EXPECT_EQ(ActiveMouseTool->GetKind(), ToolKind::kRotate);
  EXPECT_EQ(IsChecked(Command::kSelectMarkersTool), false);
  // The same holds for tools, but there is always one: without a chosen tool it is NavigationTool.
  Run(Command::kRotateTool);
  EXPECT_EQ(ActiveMouseTool, &NavigationTool);

  auto* const space = frame_.findChild<QComboBox*>("32814");
  EXPECT_EQ(space->currentText(), "LOCAL");
  space->setCurrentText("WORLD");
  // Reads the space and puts the global back to local in one step, so that other tests find it as
  // before.
  EXPECT_EQ(std::exchange(CoordinateSpace, GizmoSpace::kLocal), GizmoSpace::kWorld);
}

TEST_F(MainFrameTest, ShowsAndHidesItsBars) {
  const Command bars[] = {Command::kSettingsPane, Command::kModeBar, Command::kToolBar,
                          Command::kStatusBar, Command::kFpsBar};
  // Starts from nothing shown, so that each toggle can be checked against all five bars: only the
  // toggled one may be on, and the second run hides it again for the next.
  Run(Command::kHideAllBars);
  for (const Command toggled : bars) {
    Run(toggled);
    for (const Command bar : bars) EXPECT_EQ(IsChecked(bar), bar == toggled);
    Run(toggled);
  }
  Run(Command::kShowAllBars);
  for (const Command bar : bars) EXPECT_EQ(IsChecked(bar), true);
}

}  // namespace
