/*
 * Tests the scene part of the asset tree by the drags, menu choices and answers a user would give.
 * SceneAssetsTest adds two cameras and moves them between marker capture and the scene;
 * SceneFilesTest makes short videos with ffmpeg and checks how they are listed, chosen and closed.
 * Answers to prompts are queued in user_.answers before the action that asks, and the questions
 * are read back from user_.asked.
 */
#include <gmock/gmock.h>

#include <QDrag>
#include <QMimeData>
#include <QTest>
#include <cstdlib>
#include <filesystem>

#include "workstation/base/app_mode.h"
#include "workstation/base/timeline_values.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/editing/testing/assets_for_tests.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/controls/property_grid.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Cameras without a network. The document lets go of them first.
struct ConnectedCameras {
  ConnectedCameras() {
    cVistrelStartupSettings::X().EnableEthernetDevices(false);
    cVistrelStartupSettings::X().EnableUSBDevices(false);
  }
  ~ConnectedCameras() { Vistrel::CameraManager::DestroyInstance(); }
};

// The order of the bases matters: ConnectedCameras is built before AssetsTest and destroyed after
// it, so the camera manager outlives what AssetsTest holds.
class SceneAssetsTest : ConnectedCameras, public AssetsTest {
 protected:
  SceneAssetsTest() {
    // Serials 2001 and 2002 take slots 0 and 1, the indexes by which the tests name them; a camera
    // connected later gets slot 2.
    for (const int serial : {2001, 2002}) Connect(11, serial);
    frame_.RefreshViews(CurrentAppMode);
    frame_.show();
  }

  static CLumoraCam& Connect(int revision, int serial) {
    Vistrel::CameraManager::X().AddCamera(
        Vistrel::CameraManager::CameraFactory(revision, true, serial));
    DocActivateCamera(serial);
    // The cast is to a reference, so a camera of another type throws here instead of giving a null
    // pointer to the test.
    return dynamic_cast<CLumoraCam&>(*DocFindCamera(serial, true));
  }

  // By the mouse. False when the node can't be dragged there.
  bool Drag(AssetItemData node, AssetItemData target) {
    QWidget* const view = tree_.viewport();
    const QPoint from = PlaceOf(node);
    const QPoint to = PlaceOf(target);
    // Stays false until the tree accepts the move. If no drag starts, the timer fires by
    // processEvents below at the latest, while the locals it refers to still exist.
    bool is_accepted = false;
    // While the mouse button is held, the drag has an event loop of its own.
    QTimer::singleShot(0, view, [&] {
      const QMimeData data;
      QDragEnterEvent enter(to, Qt::MoveAction, &data, Qt::LeftButton, {});
      QApplication::sendEvent(view, &enter);
      QDragMoveEvent over(to, Qt::MoveAction, &data, Qt::LeftButton, {});
      QApplication::sendEvent(view, &over);
      is_accepted = over.isAccepted();
      QDropEvent drop(to, Qt::MoveAction, &data, Qt::LeftButton, {});
      // As in a real drag, a drop follows only where the last move was accepted.
      if (is_accepted) QApplication::sendEvent(view, &drop);
      // Ends the drag's event loop, so that the mouse move that started it returns and the test
      // can go on.
      QDrag::cancel();
    });
    QTest::mousePress(view, Qt::LeftButton, {}, from);
    // An item view takes the first move as the sign to drag and starts only at a later one beyond
    // the start distance. With a distance of 10 pixels, the moves lie 10 and 20 below the press.
    for (const int distance : {1, 2}) {
      const QPointF at = from + distance * QPoint(0, QApplication::startDragDistance());
      QMouseEvent move(QEvent::MouseMove, at, view->mapToGlobal(at), Qt::NoButton, Qt::LeftButton,
                       {});
      QApplication::sendEvent(view, &move);
    }
    QTest::mouseRelease(view, Qt::LeftButton, {}, from);
    QApplication::processEvents();
    return is_accepted;
  }
  // Selects the node first, as the pane's menu is for the selection. Separators have id 0 and are
  // left out, while disabled entries stay: Close All, 33172, is listed even when there are no
  // files.
  std::vector<int> MenuOf(AssetItemData node) {
    Select({node});
    std::vector<int> ids;
    for (const AssetMenuEntry& entry : pane_->GetMenu()) {
      if (entry.id != 0) ids.push_back(entry.id);
    }
    return ids;
  }

 private:
  QPoint PlaceOf(AssetItemData node) {
    // A row that is scrolled out of sight has its rectangle outside the viewport, where the mouse
    // events would miss it.
    tree_.scrollToItem(tree_.Find(node));
    return tree_.visualItemRect(tree_.Find(node)).center();
  }
};

// The camera keeps its index 1 on the way there and back; only the kind of its node changes, so
// one of the two lookups must be null after each move.
TEST_F(SceneAssetsTest, ACameraFilmsWhileItHangsUnderTheScene) {
  const auto& camera = dynamic_cast<const CLumoraCam&>(*DocGetCamera(1));
  const AssetItemData as_marker_camera{AssetKind::kCamera, 1};
  const AssetItemData as_scene_camera{AssetKind::kSceneMarkerCamera, 1};
  // Refused are a camera over the files, a camera over another camera instead of a group, and
  // takes over the scene cameras.
  EXPECT_FALSE(Drag(as_marker_camera, {AssetKind::kSceneFiles}));
  EXPECT_FALSE(Drag(as_marker_camera, {AssetKind::kCamera, 0}));
  EXPECT_FALSE(Drag({AssetKind::k2DTakes}, {AssetKind::kSceneCameras}));

  ASSERT_TRUE(Drag(as_marker_camera, {AssetKind::kSceneCameras}));
  EXPECT_NE(camera.GetGrayscaleMode(), 0);
  EXPECT_EQ(tree_.Find(as_marker_camera), nullptr);
  ASSERT_NE(tree_.Find(as_scene_camera), nullptr);
  EXPECT_TRUE(tree_.Find({AssetKind::kSceneCameras})->isExpanded());

  ASSERT_TRUE(Drag(as_scene_camera, {AssetKind::kCameras}));
  EXPECT_EQ(camera.GetGrayscaleMode(), 0);
  EXPECT_NE(tree_.Find(as_marker_camera), nullptr);
  EXPECT_EQ(tree_.Find(as_scene_camera), nullptr);
}

TEST_F(SceneAssetsTest, RawImagesOnASharedControllerAreTheUsersChoice) {
  CLumoraCam& raw = Connect(7, 2003);
  // Gives both cameras the same path, which is what makes them share a controller. The views are
  // then refreshed so that the tree has a node for slot 2.
  raw.usb_path = dynamic_cast<CLumoraCam&>(*DocGetCamera(0)).usb_path = "USB EHCI 1\\";
  frame_.RefreshViews(CurrentAppMode);
  user_.answers = {Answer::kNo, Answer::kYes};
  for (const bool agrees : {false, true}) {
    // The drag is accepted even when the answer is No, because the question comes only after the
    // drop. The answer shows in whether the camera became virtual.
    ASSERT_TRUE(Drag({AssetKind::kCamera, 2}, {AssetKind::kSceneCameras}));
    EXPECT_EQ(raw.IsVirtual(), agrees);
  }
  EXPECT_THAT(user_.asked, testing::Each(testing::HasSubstr("sharing a USB controller")));
}

// Switches camera 0 to the scene, opens its properties and then changes the rate. The grid is
// fetched once, before the message, so the open window itself has to show 50.
TEST_F(SceneAssetsTest, ACamerasPropertiesFollowItsFrameRate) {
  Choose({{AssetKind::kCamera, 0}}, 33182);
  Choose({{AssetKind::kSceneMarkerCamera, 0}}, 33138);
  const auto* const rows = frame_.findChild<QWidget*>("397")->findChild<PropertyGrid*>();
  frame_.SendMessage(HostMessage::kFrameRate, 50, 0);
  EXPECT_EQ(rows->Find("Framerate")->GetInteger(), 50);
}

TEST_F(SceneAssetsTest, OffersWhatTheNodeIsFor) {
  EXPECT_THAT(MenuOf({AssetKind::kSceneCameras}), ElementsAre(33200, 33135));
  EXPECT_THAT(MenuOf({AssetKind::kSceneFiles}), ElementsAre(33124, 33172));
  EXPECT_THAT(MenuOf({AssetKind::kCamera, 0}), ElementsAre(33182));
  Choose({{AssetKind::kCamera, 0}}, 33182);
  const AssetItemData camera{AssetKind::kSceneMarkerCamera, 0};
  // Once switched, the same slot is reached by another kind of node, with its own entries for
  // reverting, recording and properties.
  EXPECT_THAT(MenuOf(camera), ElementsAre(33150, 33161, 33138));

  Choose({camera}, 33161);
  // One toggle turns recording off for this serial alone; the flag that the webcams share must not
  // move with it.
  EXPECT_FALSE(DocIsGrayscaleRecordingEnabled(2001));
  EXPECT_TRUE(SceneVideoRecordingEnabled) << "the webcam goes on recording";
  Choose({camera}, 33150);
  EXPECT_FALSE(DocGetCamera(0)->IsVirtual());
  // The camera is back at marker capture, yet its menu is empty while this is in force. The call
  // with false undoes it before the test ends.
  StartStopAllCameras(true);
  EXPECT_THAT(MenuOf({AssetKind::kCamera, 0}), IsEmpty());
  StartStopAllCameras(false);
}

class SceneFilesTest : public AssetsTest {
 protected:
  void OpenVideo(const std::string& name, int seconds = 1) {
    const std::string path = folder_ / name;
    const std::string make =
        "ffmpeg -v error -f lavfi -i color=size=64x48:rate=25:duration=" + std::to_string(seconds) +
        " ";
    // A failed ffmpeg ends only this helper: the file isn't added, and the calling test runs on
    // with the failure noted.
    ASSERT_EQ(std::system((make + path).c_str()), 0);
    DocAddSceneAVFile(path);
  }
  std::string SelectedVideo() {
    const auto video = DocGetCurrentSceneAVFile();
    return video != nullptr ? std::filesystem::path(video->GetName()).filename() : "";
  }
  std::vector<std::string> Files() {
    // Lets pending updates of the tree happen before its rows are read. A bold row is the current
    // one and gets a star in front.
    QApplication::processEvents();
    std::vector<std::string> names;
    const QTreeWidgetItem* const group = tree_.Find({AssetKind::kSceneFiles});
    for (int i = 0; i < group->childCount(); ++i) {
      names.push_back((group->child(i)->font(0).bold() ? "*" : "") +
                      group->child(i)->text(0).toStdString());
    }
    return names;
  }
};

// The videos are opened in the order b, a, while take 1 brings b and take 0 brings a, so a match
// by place in the list would fail. Take 2 has no video and clears the choice.
TEST_F(SceneFilesTest, ATakeBringsItsVideoAlong) {
  SetAppMode(AppMode::kEdit);
  OpenTakes(DataKind::k2DTake, 3);
  OpenVideo("b-2001.avi");
  OpenVideo("a-2001.avi");
  PlayTakeInScene(DataKind::k2DTake, 1);
  EXPECT_EQ(SelectedVideo(), "b-2001.avi");
  PlayTakeInScene(DataKind::k2DTake, 0);
  EXPECT_EQ(SelectedVideo(), "a-2001.avi");
  EXPECT_THAT(Files(), ElementsAre("b-2001.avi", "*a-2001.avi"));
  PlayTakeInScene(DataKind::k2DTake, 2);
  EXPECT_EQ(SelectedVideo(), "");

  const AssetItemData video{AssetKind::kSceneVideoFile, 0};
  // Set Current works as a toggle: the first choice selects the file and the second gives it up,
  // so no star is left.
  Choose({video}, 33173);
  EXPECT_THAT(Files(), ElementsAre("*b-2001.avi", "a-2001.avi"));
  Choose({video}, 33173);
  EXPECT_THAT(Files(), ElementsAre("b-2001.avi", "a-2001.avi"));
}

TEST_F(SceneFilesTest, AVideoWaitsForItsTakeThatWasChosenWhileCapturing) {
  OpenTakes(DataKind::k2DTake, 2);
  OpenVideo("a-2001.avi");
  OpenVideo("b-2001.avi");
  PlayTakeInScene(DataKind::k2DTake, 0);
  SetAppMode(AppMode::kCapture);
  PlayTakeInScene(DataKind::k2DTake, 1);
  // While capturing, no file plays, but the chosen take is remembered: back in editing, b is
  // selected and not a, which was playing before.
  EXPECT_EQ(DocGetActiveSceneAVSource(), nullptr);
  SetAppMode(AppMode::kEdit);
  EXPECT_EQ(SelectedVideo(), "b-2001.avi");
}

// The names of recordings begin with a long date.
TEST_F(SceneFilesTest, ANarrowTreeStillTellsWhichTakeTheyAreOf) {
  tree_.resize(200, 600);
  for (const std::string title : {"Walk", "Jump"}) {
    DocAddSceneAVFile(folder_ / ("2026-12-29_07-35-00_" + title + "_t01-2001.avi"));
  }
  frame_.ShowChanges();
  // Compares the painted rows, since an item's text() is whole however much of it the narrow
  // column shows. The names differ only after the date.
  const auto picture_of = [&](int video) {
    const QTreeWidgetItem* const item = tree_.Find({AssetKind::kSceneVideoFile, video});
    return tree_.viewport()->grab(tree_.visualItemRect(item)).toImage();
  };
  tree_.grab();  // lays it out
  // Images of unequal size would differ for that reason alone, so equal sizes are checked first.
  EXPECT_EQ(picture_of(0).size(), picture_of(1).size());
  EXPECT_NE(picture_of(0), picture_of(1));
}

TEST_F(SceneFilesTest, TheTimelineFollowsThemOnlyWithoutTakes) {
  SetAppMode(AppMode::kEdit);
  OpenVideo("short.avi", 2);
  OpenVideo("long.avi", 4);
  Choose({{AssetKind::kSceneVideoFile, 1}}, 33173);
  // The range comes to 100 frames for each second of video, whatever the 25 pictures a second of
  // the file: 4 seconds give 400 and 2 give 200.
  EXPECT_EQ(RangeEnd, 400);
  Choose({{AssetKind::kSceneVideoFile, 0}}, 33173);
  EXPECT_EQ(RangeEnd, 200);
  // One answer for each of the three closings below.
  user_.answers = {Answer::kYes, Answer::kYes, Answer::kYes};
  Choose({{AssetKind::kSceneVideoFile, 0}}, 33136);
  // The current file was closed and none took its place, so the range is 100 although long.avi is
  // still open, now at index 0.
  EXPECT_EQ(RangeEnd, 100);

  OpenTakes(DataKind::k2DTake, 1);
  RunScript("grayscale_take_format_for_tests.py", "make 1 " + folder_ / "images.grs");
  document_.LoadFile(folder_ / "images.grs");
  // With a 2D take loaded, choosing and closing videos must leave the current frame alone, so 7
  // has to survive to the end.
  Timeline::Get().SetCurrentFrame(7);
  Choose({{AssetKind::kSceneVideoFile, 0}}, 33173);
  Choose({{AssetKind::kSceneVideoFile, 0}}, 33136);
  Choose({{AssetKind::kGrayscaleTake, 0}}, 33136);
  EXPECT_EQ(DocGetGrayscaleTakeCount() + DocGetSceneAVFileCount(), 0);
  EXPECT_EQ(CurrentFrame, 7);
}

TEST_F(SceneFilesTest, AreClosedWhenTheUserAgrees) {
  RunScript("grayscale_take_format_for_tests.py", "make 1 " + folder_ / "images.grs");
  document_.LoadFile(folder_ / "images.grs");
  RetitleItem({DataKind::kGrayscaleTake, 0}, "Images", "");
  for (const char* name : {"a.avi", "b.avi", "c.avi"}) OpenVideo(name);
  // Cleared so that the checks below see only what closing does: a refused closing leaves the flag
  // off, an agreed one sets it.
  document_.SetModifiedFlag(false);

  // In order: keep b.avi, close b.avi, close Images, and don't save Images. The last No still lets
  // it close, as the next list shows.
  user_.answers = {Answer::kNo, Answer::kYes, Answer::kYes, Answer::kNo};
  const AssetItemData video{AssetKind::kSceneVideoFile, 1};
  Choose({video}, 33136);
  EXPECT_FALSE(document_.IsModified());
  Choose({video}, 33136);
  EXPECT_THAT(Files(), ElementsAre("*Images", "a.avi", "c.avi"));
  EXPECT_TRUE(document_.IsModified());
  Choose({{AssetKind::kGrayscaleTake, 0}}, 33136);
  EXPECT_THAT(user_.asked,
              ElementsAre("Close Scene AV File \"b.avi\"?", "Close Scene AV File \"b.avi\"?",
                          "Close Scene AV File \"Images\"?", testing::HasSubstr("Save")));
  // No answers are left here, which counts as a refusal, so both videos stay until the Yes below.
  Choose({{AssetKind::kSceneFiles}}, 33172);
  EXPECT_THAT(Files(), ElementsAre("a.avi", "c.avi"));
  user_.answers = {Answer::kYes};
  Choose({{AssetKind::kSceneFiles}}, 33172);
  EXPECT_THAT(Files(), IsEmpty());
}

}  // namespace
