/*
 * These tests run the capture on fake devices and check what reaches the document's 2D frames and
 * the status messages collected in posted_. Frames are delivered by hand, so each test decides
 * which camera is silent, late or gone.
 */
#include "workstation/cameras/capture_watch.h"

#include "camera-library/devices/testing/fake_devices.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/doors/outside_calls.h"

namespace {

class CaptureWatch : public CaptureTest {
 protected:
  // The x of the point that the slot has in the document's current frame; -1 without one.
  static int PointOf(int slot) {
    // Only the first point is looked at, so a frame's other points don't matter here.
    const auto points = DocGet2DCameraPointSet(-1, slot);
    return points != nullptr ? static_cast<int>(points->points.front().x) : -1;
  }
};

TEST_F(CaptureWatch, GivesACameraThatIsBackItsPlaceInARunningTake) {
  CLumoraCam& first = AddActiveCamera(1);
  AddActiveCamera(2);
  first.SetThreshold(99);
  const BlockingRectangle corner{0, 0, 99, 99};
  first.AddBlockingRectangles({&corner, 1});
  // The x tells which device a point came from: 100 for the first in devices_, 200 for the second.
  // The point at 50, 50 lies in the blocked corner.
  const auto points = [](size_t device) {
    return std::vector<MarkerDevice::Point>{{100 + 100 * static_cast<float>(device), 50}, {50, 50}};
  };
  StartStopAllCameras(true);
  ASSERT_TRUE(SetRecordingState(true));
  DeliverFrame(points);
  EXPECT_EQ(PointOf(0), 100);

  devices_.front()->GetCamera().IncomingDisconnect();
  // The second camera's device moves to index 0 by this, so its x is 100 from here on.
  devices_.erase(devices_.begin());
  TakeBackReturnedCameras();
  DeliverFrame(points);
  EXPECT_EQ(PointOf(0), -1) << "it isn't back yet";
  EXPECT_EQ(PointOf(1), 100);

  // The new device has the same serial number but goes to the end of devices_, so slot 0 must now
  // show 200.
  MarkerDevice& returned = AddDevice(1);
  TakeBackReturnedCameras();
  DeliverFrame(points);
  EXPECT_EQ(PointOf(0), 200);
  EXPECT_EQ(PointOf(1), 100);
  EXPECT_EQ(returned.GetCamera().Threshold(), 99);
  const int width = returned.GetCamera().BlockingMaskWidth();
  std::vector<uint8_t> mask(static_cast<size_t>(width) * width);
  returned.GetCamera().GetBlockingMask(mask);
  // Row 50, column 50 is inside the rectangle that was set on the lost device; column 200 of the
  // same row is outside.
  EXPECT_TRUE(mask[50 * width + 50]);
  EXPECT_FALSE(mask[50 * width + 200]);
}

TEST_F(CaptureWatch, SaysWhichCameraIsMissing) {
  AddActiveCamera(1);
  CLumoraCam& second = AddActiveCamera(2);
  second.number = 17;
  StartStopAllCameras(true);
  second.GetDevice()->IncomingDisconnect();
  ShowCameraStatus();
  // The 2 is the state of started cameras that don't record. One of two cameras is missing, so
  // kNothingComes isn't in the sum.
  const int state = 2 + kMissingCamera + 17 * kMissingNumber;
  EXPECT_EQ(posted_.back(),
            std::tuple(HostMessage::kStatus, static_cast<int>(StatusPane::kCameras), state));
}

TEST_F(CaptureWatch, SaysWhichCameraIsAlwaysLate) {
  AddActiveCamera(1);
  AddActiveCamera(2).number = 17;
  StartStopAllCameras(true);
  const MarkerDevice::Point point{100, 50};
  const int pane = static_cast<int>(StatusPane::kCameras);
  // Three stretches of 100 frames: the second camera is on time, then 6 frames behind, then on
  // time again. The status is checked at the end of each, at 199, 299 and 399, so the lateness
  // must also be taken back.
  for (int32_t id = 100, late = 0; id < 400; ++id) {
    devices_[0]->Deliver(id, {&point, 1});
    devices_[1]->Deliver(id - late, {&point, 1});
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    if (id % 100 != 99) continue;
    ShowCameraStatus();
    // A late camera still delivers, so its number comes without kMissingCamera.
    const int state = 2 + (late > 0 ? 17 * kMissingNumber : 0);
    EXPECT_EQ(posted_.back(), std::tuple(HostMessage::kStatus, pane, state)) << late;
    late = 6 - late;  // frames
  }
}

TEST_F(CaptureWatch, SaysThatTheCamerasRunFreeOnceTheDeviceHasGoneThatPassedASignalOn) {
  constexpr int kHiZ = 10;
  for (const int serial : {1, 2}) AddActiveCamera(serial).number = serial;
  auto* const sync_device = new FakeDevice(9, kSyncDevice);
  Vistrel::CameraManager::X().AddCamera(sync_device);
  Vistrel::CameraManager::X().ApplySyncSettings({.mode = eSyncMode::kCustom, .inputSource = kHiZ});
  StartStopAllCameras(true);
  const auto shows = [&](int state) {
    // Messages from before are cleared, so only one posted during this wait can count.
    posted_.clear();
    return Eventually([&] {
      // Each try sends a frame, so silence of the cameras can't be what turns the state to 0.
      // Repeating is needed too, as WatchCapture skips looks that follow within a quarter of a
      // second.
      SendFrame([](size_t) { return std::vector<MarkerDevice::Point>{{100, 50}}; });
      WatchCapture();
      const auto told =
          std::tuple(HostMessage::kStatus, static_cast<int>(StatusPane::kSynchronisation), state);
      return std::ranges::count(posted_, told) > 0;
    });
  };
  EXPECT_TRUE(shows(1));
  sync_device->SetState(eCameraState::kDisconnected);
  EXPECT_TRUE(shows(0));
}

}  // namespace
