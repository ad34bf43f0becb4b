/*
 * Drives the two scene camera dialogs as a user would: the properties dialog through its grid, and
 * the dialog in which marker cameras are chosen. Each test first puts cameras in the document,
 * then works a dialog and checks what reached the camera or the document. The fixture keeps one
 * properties dialog, which has no camera until Show hands it one.
 */
#include <gmock/gmock.h>

#include <QDialog>
#include <QListWidget>
#include <QPushButton>

#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/reference-video/windows/av_properties_dialog.h"
#include "workstation/reference-video/windows/select_scene_camera_dialog.h"
#include "workstation/ui/testing/grid_user.h"

namespace {

using testing::ElementsAre;

class SceneCameraWindows : public CaptureTest {
 protected:
  // The new camera sits in the last slot, so with one camera the count of 1 gives slot 0.
  CLumoraCam& Film(int serial) {
    CLumoraCam& camera = AddActiveCamera(serial);
    MakeSceneCamera(DocGetCameraCount() - 1);
    return camera;
  }
  void Show(int slot) {
    dialog_.ShowCamera(std::dynamic_pointer_cast<CLumoraCam>(DocGetCamera(slot)));
    dialog_.show();
  }

  CAVPropertiesDlg dialog_{nullptr};
  // Must stay below dialog_: members are built in their order here, and this one searches the
  // finished dialog for its grid.
  GridUser grid_{dialog_.findChild<PropertyGrid*>()};
};

TEST_F(SceneCameraWindows, WhatIsSetOnACameraReachesItAtOnce) {
  CLumoraCam& camera = Film(2001);
  Show(0);
  EXPECT_EQ(dialog_.windowTitle().toStdString(), camera.name + " Properties");
  EXPECT_EQ(grid_.Row("Framerate").GetSlider()->maximum, 125);
  EXPECT_THAT(grid_.Row("Framerate").GetDescription().toStdString(), testing::EndsWith("is 125."));
  EXPECT_THAT(grid_.Choices("Video Type"), ElementsAre("MJPEG"));
  EXPECT_FALSE(grid_.Sees("Automatic Gain Control")) << "this model has none";

  grid_.Enter("Framerate", "50");
  grid_.Enter("Exposure", "15000");
  grid_.Enter("LED Intensity", "3");
  grid_.Choose("IR Band-Pass Filter", "Off");
  grid_.Choose("Frame Decimation", "Every Fourth Frames");
  grid_.Choose("Size Decimation", "Half Size");
  // A reference, as the checks below read it again after the second framerate is entered.
  const CameraSettings& settings = camera.GetSettings();
  EXPECT_EQ(std::tuple(settings.frame_rate, settings.exposure, settings.intensity),
            std::tuple(50, 15000, 3));
  EXPECT_FALSE(settings.ir_filter);
  EXPECT_EQ(DocGetCameraGrayscaleFrameDecimation(2001), 4);
  EXPECT_EQ(DocGetCameraGrayscaleSizeDecimation(2001), 2);

  // The higher rate leaves less room for the exposure, so the 15000 entered above has to shrink,
  // and the row's text and slider follow it.
  grid_.Enter("Framerate", "125");
  EXPECT_EQ(grid_.Text("Exposure"), std::to_string(settings.exposure));
  EXPECT_EQ(grid_.Row("Exposure").GetSlider()->maximum, settings.exposure);
  EXPECT_LT(settings.exposure, 15000);
}

TEST_F(SceneCameraWindows, NothingInterruptsATakeThatIsRecorded) {
  Film(2001);
  StartStopAllCameras(true);
  Show(0);
  const auto is_locked = [&](const char* row) { return grid_.Row(row).IsReadOnly(); };
  ASSERT_TRUE(SetRecordingState(true));
  // The rows lock some time after the recording starts, so the test has to wait for them.
  EXPECT_TRUE(WorkUntil([&] { return is_locked("Framerate") && is_locked("Size Decimation"); }));
  EXPECT_FALSE(is_locked("Exposure"));
  SetRecordingState(false);
  EXPECT_TRUE(WorkUntil([&] { return !is_locked("Framerate"); }));
}

TEST_F(SceneCameraWindows, SettingsGoWithTheirCamera) {
  Film(2001);
  Show(0);
  RevertSceneCamera(0);
  dialog_.ClearTargetIfGone();
  EXPECT_FALSE(grid_.Sees("Exposure"));
}

// The first camera in the dialog is the second of the active ones.
TEST_F(SceneCameraWindows, ChosenCamerasFilmTheScene) {
  // Takes slot 0 without being listed, so row 0 of the dialog is slot 1. A dialog that mistook
  // rows for slots would fail here.
  AddCamera(std::make_shared<CCameraBase>(7));
  for (const int serial : {2001, 2002, 2003}) AddActiveCamera(serial);
  CSelectSceneAVCamera dialog(CSelectSceneAVCamera::Mode::kMarkerCameras);
  // Set up before DoModal, which doesn't return until the dialog is closed.
  InNextDialog([&](QWidget* window) {
    auto* const list = dialog.Item<QListWidget>(CSelectSceneAVCamera::kList);
    auto* const ok = dialog.Item<QPushButton>(Form::kOkButton);
    EXPECT_EQ(list->count(), 3);
    EXPECT_TRUE(list->item(0)->isSelected() && ok->isEnabled());
    list->clearSelection();
    EXPECT_FALSE(ok->isEnabled());
    for (const int row : {0, 2}) list->item(row)->setSelected(true);
    EXPECT_TRUE(ok->isEnabled());
    static_cast<QDialog*>(window)->accept();
  });
  ASSERT_TRUE(dialog.DoModal(nullptr));
  // Rows 0 and 2 were chosen, which are 2001 and 2003; 2002 stays a marker camera.
  for (const int serial : {2001, 2002, 2003}) {
    EXPECT_EQ(DocFindCamera(serial, true)->IsVirtual(), serial != 2002);
    EXPECT_EQ(DocIsGrayscaleRecordingEnabled(serial), serial != 2002);
  }
}

}  // namespace
