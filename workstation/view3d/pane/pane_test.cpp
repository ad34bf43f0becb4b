/*
 * Tests the pane as a whole, with a real device, real widgets and simulated mouse and keys. The
 * fixture builds a scene and shows window 0 alone, commands go in through the pane or a window,
 * and the results are read from the grabbed picture, the current view's name or its eye. Many
 * settings are globals that outlive a test, so the fixture's destructor puts back those that the
 * drags and the frame rate test change.
 */
#include "workstation/view3d/pane/pane.h"

#include <QAction>
#include <QComboBox>
#include <QProcess>
#include <QTest>

#include "workstation/base/mocap_archive.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/takes-2d/point_set_take.h"
#include "workstation/reference-video/scene_av_sources.h"
#include "workstation/ui/controls/timeline_access.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/view3d/testing/objects_for_tests.h"
#include "workstation/view3d/views/scene_camera_view.h"

namespace {

class ScenePaneTest : public RenderObjectsTest {
 protected:
  ScenePaneTest() {
    pane_.CreateScene();
    pane_.ShowStatusDialog(false);
    pane_.resize(802, 602);
    pane_.show();
    pane_.SetLayout(ScenePane::Layout::kOne);
  }
  // Both are globals, and a value left behind would change how the next test's drags and frames
  // behave.
  ~ScenePaneTest() override {
    ViewDragMode = ViewDrag::kNone;
    MinimumFrameInterval = 1.0f / 60;
  }

  QImage DrawFrame() {
    // The && chain keeps the order that a frame needs and stops at the first step that fails.
    // Restoring comes first, so a call after a device loss draws again.
    EXPECT_TRUE(pane_.RestoreDevice() && pane_.UpdateFrame(0, true) && pane_.RenderWindows() &&
                pane_.PresentWindows());
    return window_.grab().toImage();
  }
  std::string ViewName() const { return window_.GetCurrentView()->GetName(); }

  C3DPane pane_;
  // Declared after pane_, because members are initialised in this order and the reference is taken
  // from the pane.
  C3DWnd& window_ = pane_.GetWindow(0);
};

// The front view shows 300 pixels to the metre with x = 0 at pixel 400 and y = 0 at pixel 540. The
// marker at (0.5, 1.3) therefore belongs at 400 + 150 = 550 and 540 - 390 = 150, times the
// screen's scale.
TEST_F(ScenePaneTest, AMarkerIsAtItsPlaceAlsoAfterTheDeviceWasLost) {
  window_.resize(800, 600);
  ShowRenderObjectType(RenderType::kFloor, false);
  ShowRenderObjectType(RenderType::kAxis, false);
  SceneDisplay.view_name = SceneDisplay.information = 0;
  SetMarkerDiameter(100);
  AddFrame({{0.5f, 1.3f, 0}});
  pane_.RunViewCommand(Command::kViewFront);

  const QImage image = DrawFrame();
  const int scale = qEnvironmentVariable("QT_SCALE_FACTOR", "1").toInt();
  ASSERT_EQ(image.size(), QSize(800, 600) * scale);
  const QRectF blob = LitArea(image);
  EXPECT_NEAR(blob.center().x(), 550 * scale, 1);
  EXPECT_NEAR(blob.center().y(), 150 * scale, 1);
  // Its edge isn't that of a smaller picture with every pixel doubled.
  EXPECT_NE(image.scaled(image.size() / 2).scaled(image.size()), image);

  gfx::Device::Get().ForceLoss();
  // Rendering alone doesn't bring the device back; DrawFrame does, through RestoreDevice, and the
  // picture must then be equal to the last pixel.
  EXPECT_FALSE(pane_.RenderWindows());
  EXPECT_EQ(DrawFrame(), image);
  EXPECT_EQ(ViewName(), "Front");
}

// Qt reads the scale once, when a program starts.
TEST(ScenePaneAtDoubleScale, DrawsTheSameWithTwiceThePixels) {
  // The test above runs again in a child process of the same program, where the changed scale is
  // in force from the start.
  QProcess test;
  QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
  environment.insert("QT_SCALE_FACTOR", "2");
  environment.remove("GTEST_TOTAL_SHARDS");  // or others would have to run it
  environment.remove("GTEST_SHARD_INDEX");
  test.setProcessEnvironment(environment);
  test.start(QApplication::applicationFilePath(),
             {"--gtest_filter=ScenePaneTest.AMarkerIsAtItsPlace*", "--gtest_color=no"});
  ASSERT_TRUE(test.waitForFinished(120'000));
  // The count matters: a filter that matches nothing would also end without a failure, but with 0
  // tests passed.
  EXPECT_THAT(test.readAll().toStdString(), testing::HasSubstr("[  PASSED  ] 1 test"));
}

TEST_F(ScenePaneTest, AVideoCamerasViewStandsWhereItFilmsAndGoesWithIt) {
  DocAddSceneAVCamera("Lumora Camera2001", 2001);
  CCameraBase& camera = DocGetSceneAVCamera(0)->GetCalibrationCamera();
  // The view matrix is the inverse of the pose and has to be set along with it. As the translation
  // is applied after the rotation, the camera stands at (3, 2, 1) whatever its angle.
  camera.pose = CMatrix4::RotationY(1) * CMatrix4::Translation({3, 2, 1});
  camera.view = camera.pose.Inverse();
  const auto choose = [this] {
    pane_.RebuildCameraViews(CurrentAppMode);
    constexpr Command kFirstSceneVideoView{50800};
    pane_.RunViewCommand(kFirstSceneVideoView);
  };
  choose();
  EXPECT_EQ(ViewName(), "Lumora (2001)");
  EXPECT_EQ(window_.GetCurrentView()->GetEye(), CVector3(3, 2, 1));
  // Rebuilding replaces the list of views, yet the window must stay with the camera that it was
  // showing.
  pane_.RebuildCameraViews(CurrentAppMode);
  EXPECT_EQ(ViewName(), "Lumora (2001)");

  // Another camera's picture never stands behind it.
  const auto* const view = dynamic_cast<const CSceneCameraView*>(window_.GetCurrentView());
  ASSERT_NE(view, nullptr);
  DocAddSceneAVCamera("HD Webcam", 0);
  document_->GetSceneAVSources()->selected_camera = 1;
  EXPECT_EQ(view->FindPictures(), nullptr);
  document_->GetSceneAVSources()->selected_camera = 0;
  EXPECT_EQ(view->FindPictures(), DocGetSceneAVCamera(0));
  DocRemoveSceneAVCamera(1);

  // Where takes are edited, the selected file takes the camera's place.
  CurrentAppMode = AppMode::kEdit;
  DocAddSceneAVFile("take-2001.avi");
  document_->GetSceneAVSources()->selected_file = 0;
  pane_.RebuildCameraViews(CurrentAppMode);
  EXPECT_EQ(ViewName(), "take-2001.avi");

  // Back before the cameras, it is the view of the one whose picture is shown.
  DocAddSceneAVCamera("Lumora Camera2002", 2002);
  document_->GetSceneAVSources()->selected_camera = 1;
  // The mode is passed in and differs here from CurrentAppMode, which stays at kEdit. The next
  // call can so return to the file's view.
  pane_.RebuildCameraViews(AppMode::kCapture);
  EXPECT_EQ(ViewName(), "Lumora (2002)");
  pane_.RebuildCameraViews(CurrentAppMode);
  EXPECT_EQ(ViewName(), "take-2001.avi");

  DocRemoveSceneAVFile(0);
  pane_.RebuildCameraViews(CurrentAppMode);
  // In edit mode the remaining cameras are no substitute for the removed file, so the window falls
  // back to a preset.
  EXPECT_EQ(ViewName(), "User");
}

TEST_F(ScenePaneTest, TheArrowKeysSteerTheTimelineInEditMode) {
  struct : TimelineAccess {
    // The direction picks a letter: value 0, forward, gives the capital and value 1 the small one.
    // Right, Left, Down and Up thus spell "SsPp" in edit mode, and capture mode must add nothing.
    void TogglePlayback(PlayDirection way) override { calls += "Pp"[static_cast<int>(way)]; }
    void Step(PlayDirection way) override { calls += "Ss"[static_cast<int>(way)]; }
    std::string calls;  // capitals for forward
  } timeline;
  SetMainTimeline(&timeline);
  for (const AppMode mode : {AppMode::kEdit, AppMode::kCapture}) {
    CurrentAppMode = mode;
    for (const int key : {Qt::Key_Right, Qt::Key_Left, Qt::Key_Down, Qt::Key_Up}) {
      PressKey(&window_, key);
    }
  }
  // The timeline is a local object, so the global pointer to it has to go before the test ends.
  SetMainTimeline(nullptr);
  EXPECT_EQ(timeline.calls, "SsPp");
}

TEST_F(ScenePaneTest, TurningASideViewGoesOnInTheUserViewAndTheMiddleButtonAlwaysPans) {
  ViewDragMode = ViewDrag::kRotate;
  pane_.RunViewCommand(Command::kViewLeft);
  DragMouse(&window_, {400, 300}, {400, 400}, Qt::MiddleButton);
  EXPECT_EQ(ViewName(), "Left");
  const CVector3 target = window_.GetCurrentView()->GetTarget();
  EXPECT_GT(target.y, 1);
  // The drag of 314 pixels makes a quarter turn, 0.005 rad a pixel giving 1.57 rad. That brings
  // the eye from the left side to the front, 3 m before the panned target, and the view remains
  // parallel.
  DragMouse(&window_, {400, 300}, {714, 300}, Qt::RightButton);
  EXPECT_EQ(window_.windowTitle(), "Upper Left Window - User View");
  EXPECT_FALSE(window_.GetCurrentView()->IsPerspective());
  EXPECT_LT(Distance(window_.GetCurrentView()->GetEye(), target + CVector3{0, 0, 3}), 0.01);
}

TEST_F(ScenePaneTest, TheCornerWithTheViewsNameOpensTheMenuOfViews) {
  const auto opens_menu = [&](Qt::MouseButton button, QPoint at) {
    if (button == Qt::LeftButton) {
      QTest::mouseClick(&window_, button, {}, at);
    } else {
      // QTest's click sends only the press and the release. The context menu event, which
      // otherwise comes from the window system, has to be made by hand.
      QContextMenuEvent event(QContextMenuEvent::Mouse, at, window_.mapToGlobal(at));
      QApplication::sendEvent(&window_, &event);
    }
    // Taking ownership deletes the menu at once, so that it can't be mistaken for the answer to
    // the next click.
    const std::unique_ptr<QWidget> menu(QApplication::activePopupWidget());
    return menu != nullptr;
  };
  for (const auto button : {Qt::LeftButton, Qt::RightButton}) {
    EXPECT_TRUE(opens_menu(button, {59, 19}));
    EXPECT_FALSE(opens_menu(button, {60, 19}));
    EXPECT_FALSE(opens_menu(button, {59, 20}));
  }
}

TEST_F(ScenePaneTest, CameraAndCustomViewsStayCurrentWhenTheCamerasChange) {
  for (const int number : {1, 2, 3}) {
    auto camera = std::make_shared<CCameraBase>(100 + number);
    camera->number = number;
    camera->SetVirtual(number == 1);
    DocAddCamera(camera);
  }
  pane_.RebuildCameraViews(AppMode::kCapture);
  pane_.AddCustomView("Mine");
  C3DWnd& other = pane_.GetWindow(1);
  other.GetCommands().Run(Command::kFirstListedView);
  EXPECT_TRUE(window_.GetCommands().GetState(Command::kResetView).enabled);
  pane_.RunViewCommand(Command{50601});
  EXPECT_EQ(ViewName(), "Camera 3");
  EXPECT_FALSE(window_.GetCommands().GetState(Command::kResetView).enabled);

  // Camera 3 moves up in the list when camera 102 goes. The window has to keep it by what it is,
  // not by its position.
  DocRemoveCamera(102, false);
  pane_.RebuildCameraViews(AppMode::kCapture);
  EXPECT_EQ(ViewName(), "Camera 3");
  EXPECT_EQ(other.GetCurrentView()->GetName(), "Mine");
  DocRemoveCamera(103, false);
  pane_.RebuildCameraViews(AppMode::kCapture);
  EXPECT_EQ(ViewName(), "User");

  pane_.RunViewCommand(Command::kFirstListedView);
  DragMouse(&window_, {400, 300}, {500, 300}, Qt::MiddleButton);
  // Both windows now show "Mine", each its own copy. Dragging the picture to the right in one
  // moves the eye to the left, and the other's copy has to follow.
  EXPECT_LT(other.GetCurrentView()->GetEye().x, -0.1);
}

TEST_F(ScenePaneTest, LayoutsShowTheirWindowsAndADetachedOneComesBack) {
  using enum ScenePane::Layout;
  for (const auto& [layout, expected] : {std::pair(kOne, "0"), std::pair(kTwoHorizontal, "02"),
                                         std::pair(kTwoVertical, "01"), std::pair(kFour, "0123")}) {
    pane_.SetLayout(layout);
    std::string shown;
    for (int i = 0; i < 4; ++i) shown += pane_.GetWindow(i).IsDrawable() ? std::to_string(i) : "";
    EXPECT_EQ(shown, expected);
  }
  const QRect place = window_.geometry();
  QAction save;
  save.setShortcut(QKeySequence::Save);
  int saved = 0;
  QObject::connect(&save, &QAction::triggered, [&] { ++saved; });
  // The pane has no parent here and is its own top-level window, which is where ToggleDetached
  // looks for the actions to share.
  pane_.addAction(&save);  // as the main window has it
  pane_.RunViewCommand(Command::kDetachView);
  EXPECT_TRUE(window_.isWindow() && window_.IsDrawable());
  window_.activateWindow();
  // Shortcuts work only in the active window, and activation comes from the window system with a
  // delay.
  EXPECT_TRUE(WorkUntil([&] { return QApplication::activeWindow() == &window_; }));
  QTest::keyClick(&window_, Qt::Key_S, Qt::ControlModifier);
  EXPECT_EQ(saved, 1);
  window_.resize(300, 200);
  QCloseEvent close_box;
  QSpontaneKeyEvent::setSpontaneous(&close_box);
  // sendEvent would clear the spontaneous mark that makes this look like a click on the close box,
  // so notify is called directly.
  qApp->notify(&window_, &close_box);
  QApplication::processEvents();
  EXPECT_TRUE(!window_.isWindow() && window_.IsDrawable());
  EXPECT_EQ(window_.geometry(), place);

  C3DPane guest(C3DPane::Role::kGuest);
  EXPECT_FALSE(guest.GetWindow(0).GetCommands().GetState(Command::kDetachView).visible);
}

TEST_F(ScenePaneTest, AutomaticRotationGoesOnUntilTheNextClick) {
  pane_.RunViewCommand(Command::kViewFront);
  pane_.RunViewCommand(Command::kRotateClockwise);
  EXPECT_EQ(ViewName(), "User");
  const C3DView& view = *window_.GetCurrentView();
  ASSERT_TRUE(WorkUntil([&] { return view.GetEye().x > 0.02f; }));
  // A press and release on the same spot turns nothing by itself, so an eye that keeps its place
  // afterwards shows that the rotation has ended.
  DragMouse(&window_, {400, 300}, {400, 300});
  const CVector3 eye = view.GetEye();
  const QDeadlineTimer several_steps(100);
  WorkUntil([&] { return several_steps.hasExpired(); });
  EXPECT_EQ(view.GetEye(), eye);
}

// A marker comes into sight while the user reads a message.
class PaneBehindMessageTest : public ScenePaneTest {
  void ShowMessage(const std::string& text) override {
    ScenePaneTest::ShowMessage(text);
    AddFrame({{0.5f, 1.3f, 0}});
  }
};

// The damaged setup brings up a message when the frames are loaded, and the override above adds a
// marker behind it. Loading comes first in UpdateFrame, so the first picture must already hold the
// marker and equal the second.
TEST_F(PaneBehindMessageTest, APictureBeginsOnceTheFramesForUntrackedRaysAreLoaded) {
  const std::string path = folder_ / "walk.pt2";
  C2DRecordedTake take;
  take.frames = {std::make_shared<C2DPointSetArray>(0)};
  take.setup.camera_block = {1};  // damaged
  {
    CMoCapArchive archive(path, CArchive::store);
    take.StoreFile(archive, "walk", "");
  }
  document_->LoadFile(path, 0, false);
  ASSERT_TRUE(document_->Get2DTakes()->ShowWithoutFrames(0));

  ShowRenderObjectType(RenderType::kRays, true);
  GetRenderObject<CRORays>()->SetItemChecked(kAllWindows, CRORays::kUntrackedItem, true);
  SceneDisplay.information = 0;
  const QImage picture = DrawFrame();
  EXPECT_EQ(shown_.size(), 1U);
  EXPECT_EQ(DrawFrame(), picture);
}

TEST_F(ScenePaneTest, TheStripCapsTheFrameRate) {
  auto* const cap = pane_.findChild<QComboBox*>("1134");
  cap->setCurrentText("Max");
  EXPECT_EQ(MinimumFrameInterval, 0);
  // The text has to match an entry of the list exactly, leading spaces included, or the box keeps
  // its choice.
  cap->setCurrentText("  15");
  EXPECT_FLOAT_EQ(MinimumFrameInterval, 1.0f / 15);
}

}  // namespace
