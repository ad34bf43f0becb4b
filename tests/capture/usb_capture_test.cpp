/*
 * Exercises the capture code with simulated USB cameras, from connecting them to playing back a
 * saved take. A test hands its scene to Connect, which plays it and waits until its cameras are
 * listed before it connects them; where a camera has to be missing, the test calls Play and
 * ConnectCameras itself. StartStopAllCameras then sets the frames going, and the bench's document
 * callback collects the times of the groups, for which NextGroups waits. Cameras and document are
 * global state, so the bench's destructor stops the cameras and drops the document after a test.
 */
#include <gmock/gmock.h>

#include "tests/capture/testing/capture_bench.h"
#include "workstation/base/log.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_preview.h"
#include "workstation/cameras/capture_state.h"

namespace {

class UsbCapture : public CaptureBench {
 protected:
  void Connect(sim::Scene scene) {
    Play(std::move(scene));
    ConnectSceneCameras();
  }
  // Two cameras on the hub of the scene "usb".
  static sim::Scene KestrelsOnHub() {
    sim::Scene scene = ShippedScene("usb");
    // Keeps the first two cameras; a shorter list would be filled up with blank ones.
    scene.cameras.resize(2);
    return scene;
  }
};

// What is set, and the rate that has to come of it. The two may differ: in KestrelsAt75 75 is
// chosen and 100 come, and with the hub at 80 Hz and 50 chosen it is 40, half of the hub's rate.
struct PaceCase {
  const char* name;
  int revision;     // 0 for Kestrels on a hub, 16 for the bar
  int chosen;       // frames per second
  int internal;     // Hz of a custom synchronisation, or 0
  int really_come;  // frames per second
};

class UsbTake : public UsbCapture, public testing::WithParamInterface<PaceCase> {};

TEST_P(UsbTake, HasTheRateAtWhichFramesReallyCome) {
  const PaceCase& pace = GetParam();
  // A revision other than 0 and 16 makes a scene of one bench camera.
  Connect(pace.revision == 0    ? KestrelsOnHub()
          : pace.revision == 16 ? ShippedScene("bar")
                                : SceneOfSpots({BenchCamera(1, pace.revision)}));
  ApplyFrameRate(pace.chosen, true);
  if (pace.internal > 0) {
    Vistrel::CameraManager::X().ApplySyncSettings(
        {.mode = eSyncMode::kCustom, .internalSyncFrequency = static_cast<float>(pace.internal)});
    FollowSyncSettings();
  }
  StartStopAllCameras(true);
  // Recording waits for five complete groups in hardware mode, so the rate is judged on a stream
  // that is already synchronised.
  NextGroups(5);
  ASSERT_TRUE(SetRecordingState(true));
  // A lost group only lengthens an interval, so the shortest one is the true period: at 60 a
  // second 1/60 s, where a gap with one group lost would be 1/30 s.
  EXPECT_NEAR(ShortestInterval(), 1.0 / pace.really_come, 1e-6);
  EXPECT_EQ(CaptureFrameRate, pace.really_come);
  StartStopAllCameras(false);

  // The rate must also be found in the recorded take, not just in the live setting.
  ASSERT_TRUE(SetAppMode(AppMode::kEdit));
  DocSelect2DTake(0, true);
  EXPECT_EQ(DocGet2DFrameRate(), pace.really_come);
}

INSTANTIATE_TEST_SUITE_P(
    Paces, UsbTake,
    testing::Values(PaceCase{"KestrelsAt50", 0, 50, 0, 50}, PaceCase{"KestrelsAt75", 0, 75, 0, 100},
                    PaceCase{"HubAt60", 0, 100, 60, 60},
                    PaceCase{"HubAt80AndKestrelsAt50", 0, 50, 80, 40},
                    PaceCase{"MerlinAt50", 14, 50, 0, 60}, PaceCase{"OspreyAt75", 21, 75, 0, 75},
                    PaceCase{"OspreyWispenAt75", 27, 75, 0, 75},
                    PaceCase{"BarAt50", 16, 50, 0, 120}, PaceCase{"BarAt60Hz", 16, 100, 60, 60}),
    [](const auto& info) { return info.param.name; });

TEST_F(UsbCapture, ATakeBehindAnExternalSignalHasTheMeasuredRate) {
  Connect(KestrelsOnHub());
  ApplyFrameRate(25, true);
  Vistrel::CameraManager::X().ApplySyncSettings({.mode = eSyncMode::kGoggles});
  FollowSyncSettings();
  StartStopAllCameras(true);
  // The signal's rate isn't known from the settings, so recording begins only once a rate has been
  // measured.
  ASSERT_TRUE(Eventually([] { return DocGet2DMeasuredFrameRate() >= 1; }));
  ASSERT_TRUE(SetRecordingState(true));
  EXPECT_LT(DocGet2DFrameRate(), 50);  // 25 on a quiet machine; 100 is what a stream begins with
  NextGroups(3);
}

TEST_F(UsbCapture, TimePassesAsOnTheClockWhereCamerasCountAtDifferentRates) {
  using namespace std::chrono_literals;
  Connect(SceneOfSpots({BenchCamera(1, 12), BenchCamera(2, 12), BenchCamera(3, 21)}));
  const auto newest_frame = [] {
    const auto frame = DocGet2DCurrentFrame();
    return frame != nullptr ? frame->GetTimeStamp() : 0;
  };
  // Starting with 30, the later ApplyFrameRate sets the same rate again; starting with 100, it
  // changes the rate while the cameras run.
  for (const int first_rate : {30, 100}) {
    SCOPED_TRACE(first_rate);
    ApplyFrameRate(first_rate, true);
    StartStopAllCameras(true);
    ASSERT_TRUE(Eventually([&] { return newest_frame() > 0.2; }));
    ApplyFrameRate(30, true);  // the Kestrels still count 100 a second
    // Lets frames from before the change pass before the measurement begins.
    std::this_thread::sleep_for(200ms);
    const cPrecisionTimeBase clock;
    const double before = newest_frame();
    std::this_thread::sleep_for(1s);
    // If 100 counts were taken for 30 a second, one second would become 3.33 s, an error of 2.33
    // s. The tolerance of 0.8 s catches that but leaves room for frames that arrive in bursts on a
    // busy machine.
    EXPECT_NEAR(newest_frame() - before, clock.Elapsed(), 0.8) << "it was 2.3 s off";
    StartStopAllCameras(false);
  }
}

TEST_F(UsbCapture, CamerasKnowTheirWayAndTheHubStaysOutOfTheirGroups) {
  Connect(KestrelsOnHub());
  EXPECT_THAT(DocGetCamera(0)->usb_path, testing::MatchesRegex(R"(USB EHCI 1\\Hub [0-9]+\\)"));
  EXPECT_EQ(CCameraFrameListener::Get().GetSynchroniser().CameraCount(), 2);
}

TEST_F(UsbCapture, TheHubStartsWithTheCamerasHoweverOftenTheyAreChosen) {
  Connect(KestrelsOnHub());
  // The cameras aren't stopped between the rounds: ConnectCameras runs while they stream, and the
  // next start has to bring the hub up again.
  for (int round = 0; round < 4; ++round) {
    StartStopAllCameras(true);
    Vistrel::Camera* const hub = Vistrel::CameraManager::X().GetHub(Vistrel::HubList()[0].UID());
    ASSERT_NE(hub, nullptr);
    EXPECT_TRUE(Eventually([&] { return hub->IsCameraRunning(); })) << "round " << round;
    // Gives back what GetHub handed out, before the cameras are connected anew.
    hub->Release();
    ConnectCameras();
  }
}

TEST_F(UsbCapture, ACameraThatCouldNotBeOpenedIsFoundByTheNextLook) {
  // The same recovery in two ways: by connecting again, and by refreshing the list that a window
  // shows.
  for (const bool in_window : {false, true}) {
    Play(SceneOfSpots({BenchCamera(1, 12), BenchCamera(2, 21)}), {"deny 2"});
    // Connecting earlier might miss the refused camera merely because the bus hadn't reported it
    // yet.
    ASSERT_TRUE(Eventually([] { return !DescribeUnavailableDevices().empty(); }));
    ConnectCameras();
    EXPECT_EQ(DocGetCameraCount(), 1);
    CameraChoices list;
    FillCameraList(list, SceneItemType::kLumoraCam);
    EXPECT_EQ(list.size(), 1u);
    Order("allow", 2);
    if (in_window) {
      EXPECT_TRUE(Eventually([&] { return RefreshCameraListIfChanged(list); }));
      EXPECT_EQ(list.size(), 2u);
    } else {
      // The simulated bus takes a moment to hear of the order.
      EXPECT_TRUE(Eventually([&] {
        ConnectCameras();
        return DocGetCameraCount() == 2;
      }));
    }
    EXPECT_TRUE(DescribeUnavailableDevices().empty());
    // List and document are emptied before the camera manager is destroyed, and the simulated
    // devices go last, so that the second round starts from nothing.
    ClearCameraList(list);
    document_->OnNewDocument();
    Vistrel::CameraManager::DestroyInstance();
    devices_.reset();
  }
}

TEST_F(UsbCapture, ABarsImagersHaveTheirNumbersAndTakeItsCalibrationUnlessTheyHaveOne) {
  Connect(ShippedScene("bar"));
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(DocGetCamera(i)->number, i + 1);
    EXPECT_TRUE(DocGetCamera(i)->calibrated);
  }
  EXPECT_TRUE(DocIsCalibrated());

  // Both positions are overwritten, but only camera 2 loses its calibrated flag. Connecting again
  // must therefore leave the 7 of camera 1 alone and fetch the stored position for camera 2.
  const float stored_x = DocGetCamera(2)->position.x;
  DocGetCamera(1)->position.x = 7;
  DocGetCamera(2)->position.x = 7;
  DocGetCamera(2)->calibrated = false;
  ConnectCameras();
  EXPECT_EQ(DocGetCamera(1)->position.x, 7);
  EXPECT_EQ(DocGetCamera(2)->position.x, stored_x);
  EXPECT_EQ(DocGetCamera(2)->number, 3);
}

TEST_F(UsbCapture, ABarWithADamagedCalibrationStaysUncalibratedAndTheLogSaysWhy) {
  sim::Scene scene = ShippedScene("bar");
  scene.cameras[0].stored_file.resize(100);
  // The log has to be open before Connect, during which the message is written.
  ASSERT_TRUE(OpenLogFile(home_ / "log"));
  Connect(std::move(scene));
  EXPECT_FALSE(DocIsCalibrated());
  const sim::Bytes log = ReadFile(home_ / "log");
  EXPECT_THAT(std::string(log.begin(), log.end()),
              testing::HasSubstr("\"calibration.cal\" of Merlin:Ondrel 160001a can't be used"));
}

TEST_F(UsbCapture, ABarThatIsUnpluggedWhileConnectingIsLeftOut) {
  // Connect won't do here, as it asserts that all of the scene's cameras get connected.
  Play(ShippedScene("bar"));
  for (const sim::SceneCamera& camera : scene_.cameras) {
    ASSERT_TRUE(Eventually([&] { return IsListed(camera.serial); }));
  }
  Vistrel::CameraManager::X().WaitForInitialization();
  // Nothing waits for the unplugging to be noticed, so ConnectCameras may still find the bar
  // listed while it is going away.
  Order("unplug", 160001, "3");
  ConnectCameras();
  EXPECT_EQ(DocGetCameraCount(), 0);
}

struct ImageCase {
  const char* name;
  int revision;
  int mode;  // of CLumoraCam::SetGrayscaleMode
};

class UsbImages : public UsbCapture, public testing::WithParamInterface<ImageCase> {};

TEST_P(UsbImages, ComeBackFromASavedTakeAsTheDeviceItselfDecodesThem) {
  const auto [name, revision, mode] = GetParam();
  Connect(revision == 16
              ? SceneOfSpots({BenchCamera(1, 16, 0), BenchCamera(1, 16, 1), BenchCamera(1, 16, 2)})
              : SceneOfSpots({BenchCamera(1, revision)}));
  // The last camera is the one under test; for the bar that is slot 2, the third imager.
  const int slot = DocGetCameraCount() - 1;
  const auto camera = std::static_pointer_cast<CLumoraCam>(DocGetCamera(slot));
  ApplyFrameRate(30, true);
  camera->SetGrayscaleMode(mode);
  DocSetGrayscaleCamera(slot, *camera, true);

  sim::Bytes seen;
  {
    // Takes the cameras from the listener while the test fetches a frame from the device itself.
    CCameraFrameListener::Get().RemoveAllCameras();
    HeldCamera device(camera->GetId());
    // With late decompression off, the device delivers decoded pixels, which serve as the
    // reference. It is switched on again below, so that the recorded take has to be decoded in
    // playback.
    device->SetLateMJPEGDecompression(false);
    camera->Start();
    seen = device.Next(mode == CLumoraCam::kMJPEG ? eVideoMode::kMJPEG : eVideoMode::kGrayscale)
               .pixels;
    device->SetLateMJPEGDecompression(true);
  }
  // Keeps two black pictures from passing as equal.
  ASSERT_GT(std::ranges::max(seen), 128);
  for (int i = 0; i <= slot; ++i) {
    CCameraFrameListener::Get().AddCamera(static_cast<CLumoraCam&>(*DocGetCamera(i)));
  }

  StartStopAllCameras(true);
  ASSERT_TRUE(DocAddGrayscaleTake(false));
  NextGroups(6);
  ASSERT_TRUE(DocStopGrayscaleRecording());
  StartStopAllCameras(false);
  ASSERT_TRUE(document_->SaveFile(home_ / "images.grs"));

  // Empties the document, so that the picture can come only from the saved file.
  document_->OnNewDocument();
  document_->LoadFile(home_ / "images.grs");
  ASSERT_TRUE(SetAppMode(AppMode::kEdit));
  // At 30 frames a second this lies between the second frame at 0.033 s and the third at 0.067 s,
  // well within the six groups waited for.
  DocSetPlaybackTime(0.05F);
  GrayscalePicture picture;
  ASSERT_TRUE(Eventually([&] { return (picture = GetShownPicture(slot)).pixels != nullptr; }));
  // Mode 2 halves the width, 640 to 320 for instance; max keeps a mode of 0 from being a divisor.
  EXPECT_EQ(picture.width, camera->image_width / std::max(mode, 1));
  // Exact equality needs a scene that looks the same in each frame, since the reference was taken
  // before the recording.
  EXPECT_TRUE(*picture.pixels == seen);
}

INSTANTIATE_TEST_SUITE_P(Models, UsbImages,
                         testing::Values(ImageCase{"KestrelHalved", 12, 2},
                                         ImageCase{"BarCompressed", 16, CLumoraCam::kMJPEG},
                                         ImageCase{"Revision25", 25, CLumoraCam::kMJPEG},
                                         ImageCase{"Revision27", 27, CLumoraCam::kMJPEG}),
                         [](const auto& info) { return info.param.name; });

}  // namespace
