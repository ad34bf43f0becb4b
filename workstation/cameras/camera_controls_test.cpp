/*
 * Tests the camera controls with three active cameras, serial numbers 1 to 3. The cases change
 * settings through the public functions and read them back from the document's cameras, the
 * synchronisation or the messages posted to the host. The masking case also needs a second thread,
 * which sends frames while the call under test sleeps.
 */
#include "workstation/cameras/camera_controls.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "workstation/cameras/testing/capture_for_tests.h"

namespace {

using testing::Contains;
using testing::ElementsAre;

class CameraControls : public CaptureTest {
 protected:
  CameraControls() {
    for (const int serial : {1, 2, 3}) AddActiveCamera(serial);
  }
  std::vector<int> GetAll(int CameraSettings::*setting) {
    std::vector<int> values;
    // Goes through the places in the document, virtual cameras included, unlike the index that the
    // setters take.
    for (int i = 0; const auto camera = DocGetCamera(i); ++i) {
      values.push_back(static_cast<CLumoraCam&>(*camera).GetSettings().*setting);
    }
    return values;
  }
  CLumoraCam& Camera(int i) { return static_cast<CLumoraCam&>(*DocGetCamera(i)); }
};

TEST_F(CameraControls, ReachOneCameraOrAllThatTrackMarkers) {
  Camera(1).SetVirtual(true);
  EXPECT_EQ(GetPhysicalCameraCount(), 2);
  EXPECT_EQ(GetPhysicalCamera(1)->GetId(), 3);
  EXPECT_EQ(GetPhysicalCamera(2), nullptr);
  SetCameraThreshold(-1, 90);
  EXPECT_THAT(GetAll(&CameraSettings::threshold), ElementsAre(90, 150, 90));
  // With the middle camera virtual, physical place 1 is the third camera, and the 150 in between
  // stays.
  SetCameraThreshold(1, 70);
  EXPECT_THAT(GetAll(&CameraSettings::threshold), ElementsAre(90, 150, 70));
}

TEST_F(CameraControls, ExposuresAreSharedWhenTheSynchronisationSaysSo) {
  SetCameraExposure(1, 600, 100);
  EXPECT_THAT(GetAll(&CameraSettings::exposure), ElementsAre(55, 600, 55));

  Vistrel::sSyncSettings settings;
  settings.mode = eSyncMode::kCustom;
  Vistrel::CameraManager::X().ApplySyncSettings(settings);
  SetCameraExposure(1, 700, 100);
  EXPECT_THAT(GetAll(&CameraSettings::exposure), ElementsAre(700, 700, 700));
  Vistrel::CameraManager::X().GetSyncSettings(settings);
  EXPECT_EQ(settings.cameraExposure, 700);
  EXPECT_EQ(settings.cameraRate, 100);
}

TEST_F(CameraControls, ANewFrameRateFitsTheExposureAndIsMadeKnown) {
  SetCameraExposure(-1, 9000, 100);
  SetCameraFrameRate(-1, 200);
  EXPECT_THAT(GetAll(&CameraSettings::frame_rate), ElementsAre(200, 200, 200));
  EXPECT_THAT(GetAll(&CameraSettings::exposure), ElementsAre(4800, 4800, 4800));
  EXPECT_THAT(posted_, Contains(std::tuple(HostMessage::kFrameRate, 200, 1)));
  // The exposure of 9000 had to shrink to 4800, which is also the maximum in the upper half; 10 is
  // the minimum.
  EXPECT_THAT(posted_, Contains(std::tuple(HostMessage::kExposureRange, 4800, 4800 << 16 | 10)));

  int minimum = 0, maximum = 0;
  EXPECT_EQ(GetCamerasFrameRateRange(minimum, maximum), 3);
  EXPECT_EQ(minimum, 30);
  EXPECT_EQ(maximum, 125);
}

TEST_F(CameraControls, MaskWhatTheCamerasSee) {
  StartStopAllCameras(true);
  std::atomic<bool> done{false};
  std::thread lamps([&] {
    // Each camera sees a lamp that flickers a little and, far from it, somebody who walks by.
    for (int i = 0; !done; ++i) {
      SendFrame([&](size_t device) -> std::vector<MarkerDevice::Point> {
        // For device 1 the lamp stays between x = 200 and 200.49, while the walker goes from (100,
        // 300) to (590, 790) in 50 steps and starts again.
        const auto x = static_cast<float>(100 * (device + 1)), step = static_cast<float>(i % 50);
        return {{x + step / 100, 50}, {100 + 10 * step, 300 + 10 * step}};
      });
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
  });
  BlockVisiblePoints(1, nullptr, {2, 3});
  done = true;
  lamps.join();

  EXPECT_TRUE(Camera(0).blocking_rectangles.empty());
  std::vector<uint8_t> mask(832 * 832);
  devices_[1]->GetCamera().GetBlockingMask(mask);
  const auto is_masked = [&](int x, int y) { return mask[y * 832 + x] != 0; };
  EXPECT_TRUE(is_masked(200, 50));
  // The margins reach 200 - 2 = 198 and 50 - 3 = 47, while 220 is well beyond 200.49 + 2.
  EXPECT_TRUE(is_masked(198, 47));
  EXPECT_FALSE(is_masked(220, 50));
  // A box around the whole walk would contain this point, though the walker passes x = 500 at y =
  // 700.
  EXPECT_FALSE(is_masked(500, 350)) << "only where the other one was";

  ClearCameraBlocking(-1);
  EXPECT_TRUE(Camera(1).blocking_rectangles.empty());
}

}  // namespace
