/*
 * Drives the dialog as a user would, through a GridUser on its property grid, and checks what
 * arrives in the sources and in simulated video devices. Show puts a device into the scene and
 * makes it the dialog's target; the tests then enter values, reopen or remove the source, and
 * compare. ShowSceneVideo stands for the window that would normally open the source, with an
 * UnseenWindow as its place to draw.
 */
#include "workstation/reference-video/windows/av_properties_dialog.h"

#include "tools/simulated-video/testing/simulated_video.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/reference-video/scene_av_sources.h"
#include "workstation/reference-video/source_settings.h"
#include "workstation/reference-video/unseen_window.h"
#include "workstation/ui/testing/grid_user.h"

namespace {

// Simulated video devices, of which the scene has one.
class SourceProperties : public CaptureTest {
 protected:
  ~SourceProperties() override { sources_.cameras.clear(); }
  SceneAVSources* GetSceneAVSources() override { return &sources_; }
  bool ShowSceneVideo(CAVSource& source) override {
    return source.Initialize(&window_) && source.InstallCallbacks(true) &&
           source.Open(source.GetName(), source.GetID());
  }

  // Expects the new camera at index 0, so it is meant to be called once per test. The source is
  // chosen before the dialog is shown, and the rows appear with show().
  CAVCamera& Show(const std::string& name, int32_t id) {
    DocAddSceneAVCamera(name, id);
    EXPECT_TRUE(DocSelectSceneAVCamera(0));
    dialog_.ShowSource(DocGetSceneAVCamera(0));
    dialog_.show();
    return *DocGetSceneAVCamera(0);
  }
  static int DeviceHas(CAVSource& source, DeviceProperty property) {
    int32_t value = -1;
    int size = 0;
    source.GetDevice().GetKSProperty(static_cast<long>(property), &value, sizeof value, &size);
    // A property may be answered with a single byte. The other bytes then still hold the -1 set
    // above, so only the low one counts: 9 written over -1 would otherwise read as a large
    // negative number.
    return size == 1 ? value & 0xFF : value;
  }

  // The order matters: members are destroyed from last to first, so the dialog, which shares
  // ownership of the source it shows, goes before the window and the simulated machine.
  const SimulatedVideo machine_;
  UnseenWindow window_;
  SceneAVSources sources_;
  CAVPropertiesDlg dialog_{nullptr};
  const GridUser grid_{dialog_.findChild<PropertyGrid*>()};
};

TEST_F(SourceProperties, OfTheMakersCamerasReachTheDeviceAndComeFromIt) {
  CAVCamera& camera = Show("Lumora Camera2001", 2001);
  EXPECT_EQ(grid_.Text("Framerate"), "25");
  grid_.Enter("Exposure", "321");
  grid_.Choose("Framerate", "50");
  grid_.Choose("Size Decimation", "Quarter Size");
  grid_.Choose("IR Band-Pass Filter", "Off");
  EXPECT_EQ(DeviceHas(camera, DeviceProperty::kExposure), 321);
  EXPECT_EQ(DeviceHas(camera, DeviceProperty::kFrameRate), 50);
  EXPECT_EQ(DeviceHas(camera, DeviceProperty::kSizeDecimation), 4);
  EXPECT_EQ(DeviceHas(camera, DeviceProperty::kIRFilter), 0);

  // These changes bypass the dialog. Showing the same source again rebuilds the rows, which must
  // then hold the new values.
  SetDeviceProperty(camera, DeviceProperty::kLedIntensity, 9);
  SetDeviceProperty(camera, DeviceProperty::kFrameRate, 60);
  dialog_.ShowSource(DocGetSceneAVCamera(0));
  EXPECT_EQ(grid_.Text("LED Intensity"), "9");
  EXPECT_EQ(grid_.Text("Framerate"), "25") << "60 isn't offered";
  EXPECT_EQ(camera.exposure, 321);

  // With the device closed, edits have nowhere to go but the source. They must still be shown, and
  // must reach the device when it is opened again.
  camera.Uninitialize();
  grid_.Enter("Exposure", "77");
  grid_.Choose("Framerate", "100");
  dialog_.ShowSource(DocGetSceneAVCamera(0));
  EXPECT_EQ(grid_.Text("Exposure") + grid_.Text("Framerate"), "77100");
  ASSERT_TRUE(ShowSceneVideo(camera));
  EXPECT_EQ(DeviceHas(camera, DeviceProperty::kExposure), 77);
  EXPECT_EQ(DeviceHas(camera, DeviceProperty::kFrameRate), 100);
}

TEST_F(SourceProperties, AMicrophoneRecordsAlongUntilItIsTakenAway) {
  CAVCamera& camera = Show("Lumora Camera2001", 2001);
  ASSERT_TRUE(camera.Play());
  // The position moves on only while sound is being recorded, so it tells whether the microphone
  // is heard.
  const auto hears = [&] {
    const std::lock_guard guard(camera.GetLock());
    return camera.GetSound().write_position;
  };
  const auto sees = [&] {
    const std::lock_guard guard(camera.GetLock());
    return camera.GetFrameCounter();
  };
  grid_.Choose("Audio Source", "Microphone");
  EXPECT_TRUE(WorkUntil([&] { return hears() > 1000; }));
  dialog_.ShowSource(DocGetSceneAVCamera(0));
  EXPECT_EQ(grid_.Text("Audio Source"), "Microphone");

  // Opens the device from scratch, to show that the chosen microphone is remembered and not just
  // left running.
  const auto open_anew = [&] {
    camera.Uninitialize();
    return ShowSceneVideo(camera) && camera.Play();
  };
  const int heard_before = hears();
  ASSERT_TRUE(open_anew());
  EXPECT_TRUE(WorkUntil([&] { return hears() != heard_before; }));

  grid_.Choose("Audio Source", "[None]");
  EXPECT_TRUE(camera.IsPlaying());
  const int heard = hears();
  const uint64_t seen = sees();
  // Waiting for more than five further pictures proves that the camera went on working in the
  // meantime. Only then does an unchanged sound position mean that the microphone is off.
  EXPECT_TRUE(WorkUntil([&] { return sees() > seen + 5; }));
  EXPECT_EQ(hears(), heard);

  // The microphone is chosen while the device is closed and has to take effect at the next
  // opening.
  camera.Uninitialize();
  grid_.Choose("Audio Source", "Microphone");
  ASSERT_TRUE(open_anew());
  EXPECT_TRUE(WorkUntil([&] { return hears() != heard; }));
}

TEST_F(SourceProperties, AWebcamIsPlacedByHandAndKeepsItsIdWhenItIsReset) {
  CAVCamera& camera = Show("HD Webcam", 7);
  grid_.Enter("X", "1.5");
  grid_.Enter("Z", "-2");
  EXPECT_EQ(camera.GetTransform().GetTranslation(), (CVector3{1.5F, 0, -2}));
  // The view matrix takes world points into the camera's space, where the camera itself is at the
  // origin. This shows that the move reached the calibration camera as well.
  EXPECT_EQ(TransformPoint({1.5F, 0, -2}, camera.GetCalibrationCamera().view), CVector3());
  EXPECT_EQ(grid_.Text("Calibration Matrix/41"), "1.500");
  grid_.Enter("FieldOfView", "60");
  EXPECT_EQ(camera.field_of_view, 60);
  grid_.Choose("Audio Source", "Microphone");
  EXPECT_EQ(camera.audio_source, "Microphone");

  ASSERT_TRUE(camera.Play());
  auto* const grid = dialog_.findChild<PropertyGrid*>();
  grid->Select(&grid_.Row("Reset"));
  // Presses the button by keyboard, so the whole path through ButtonPressed to Reset is tested.
  PressKey(grid->focusProxy(), Qt::Key_Space);
  EXPECT_EQ(camera.GetID(), 7);
  EXPECT_TRUE(camera.IsPlaying());

  // Removing the camera from the document doesn't tell the dialog, which lets go only when asked.
  DocRemoveSceneAVCamera(0);
  dialog_.ClearTargetIfGone();
  EXPECT_FALSE(grid_.Sees("X"));
}

TEST_F(SourceProperties, AVideoFileCannotBeMovedAwayFromWhereItWasFilmed) {
  // The file needs no content and no place in the document, because the rows are locked by its
  // kind alone.
  dialog_.ShowSource(std::make_shared<CAVFile>());
  dialog_.show();
  for (const char* row : {"X", "Y", "Z", "FieldOfView"}) {
    EXPECT_TRUE(grid_.Row(row).IsReadOnly()) << row;
  }
}

TEST_F(SourceProperties, OnlyOtherDevicesThanThoseOfTheSceneAreOffered) {
  EXPECT_EQ(ListNewVideoDevices(), std::vector<std::string>{"HD Webcam"});
  AddVideoDevices({"HD Webcam"});
  // The added device has become the current camera, at index 0, and so is no longer offered as
  // new.
  EXPECT_EQ(DocGetCurrentSceneAVCamera(), DocGetSceneAVCamera(0));
  EXPECT_TRUE(ListNewVideoDevices().empty());
}

}  // namespace
