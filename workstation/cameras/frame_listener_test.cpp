/*
 * Checks which slot each camera's points land in, and which time each group carries, after cameras
 * leave, resets, pauses and late frames. The first two tests send frames through the capture
 * fixture and read the results from the document or from on_group_. The last one feeds the
 * listener's synchroniser directly with two test cameras, and must undo its changes there because
 * the listener is shared.
 */
#include "workstation/cameras/frame_listener.h"

#include <gmock/gmock.h>

#include "camera-library/core/testing/sync_test_camera.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/doors/outside_calls.h"

namespace {

using testing::ElementsAre;

class FrameListener : public CaptureTest {
 protected:
  // The x of the point that each slot has in the document's current frame.
  std::vector<int> CurrentFrame() {
    std::vector<int> places;
    for (int slot = 0; slot < takes_.GetCameraCount(); ++slot) {
      const auto points = DocGet2DCameraPointSet(-1, slot);
      // A slot without a point set gives -1; a set that exists must hold at least one point for
      // front().
      places.push_back(points != nullptr ? static_cast<int>(points->points.front().x) : -1);
    }
    return places;
  }
  std::vector<uint32_t> CameraTable() {
    std::vector<uint32_t> serials;
    for (int slot = 0; slot < takes_.GetCameraCount(); ++slot) {
      serials.push_back(takes_.GetCameraSerial(slot));
    }
    return serials;
  }
};

std::vector<MarkerDevice::Point> OwnPoint(size_t device) {
  // The x tells the devices apart: device 0 gives 100, device 3 gives 400.
  return {{100 * (static_cast<float>(device) + 1), 50}};
}

TEST_F(FrameListener, KeepsEveryCameraInItsSlotWhenOthersLeave) {
  for (const int serial : {1, 2, 3, 4}) AddActiveCamera(serial);
  StartStopAllCameras(true);
  DeliverFrame(OwnPoint);
  EXPECT_THAT(CurrentFrame(), ElementsAre(100, 200, 300, 400));

  auto& listener = CCameraFrameListener::Get();
  const auto second = std::static_pointer_cast<CLumoraCam>(DocFindCamera(2, true));
  listener.RemoveCamera(*second);
  DeliverFrame(OwnPoint);
  // The table closes the gap without changing the order: camera 3 moves from slot 2 to slot 1,
  // camera 4 from 3 to 2.
  EXPECT_THAT(CurrentFrame(), ElementsAre(100, 300, 400));
  EXPECT_THAT(CameraTable(), ElementsAre(1, 3, 4));

  listener.AddCamera(*second);
  DeliverFrame(OwnPoint);
  // A camera that comes back is appended, so its 200 is now last and the others stay where they
  // were.
  EXPECT_THAT(CurrentFrame(), ElementsAre(100, 300, 400, 200));
  EXPECT_THAT(CameraTable(), ElementsAre(1, 3, 4, 2));
}

TEST_F(FrameListener, DeliversNothingFromBeforeAResetOrDuringAPause) {
  AddActiveCamera(1);
  StartStopAllCameras(true);
  std::vector<double> times;
  on_group_ = [&](const Vistrel::FrameGroup& group) { times.push_back(group.TimeStamp()); };
  for (int i = 0; i < 3; ++i) DeliverFrame(OwnPoint);

  {
    const FrameGroupPause pause;
    CCameraFrameListener::Get().ResetTimeStamps();
    for (int i = 0; i < 5; ++i) SendFrame(OwnPoint);
  }
  for (int i = 0; i < 2; ++i) DeliverFrame(OwnPoint);
  // Three groups before the pause and two after it make five; the five frames sent during the
  // pause add none. So times[3] is the first after the reset.
  ASSERT_EQ(times.size(), 5U);
  EXPECT_EQ(times[3], 0);
  EXPECT_GT(times[4], 0);
}

TEST_F(FrameListener, ALateCameraDoesNotTurnTimeBackBehindAnExternalSignal) {
  auto& synchroniser = CCameraFrameListener::Get().GetSynchroniser();
  synchroniser.SetTimeStampMode(Vistrel::cModuleSync::kFromFrames);
  Vistrel::SyncTestCamera prompt, late;
  // The late camera delivers only every second frame, so group 3 consists of the prompt one's
  // frame alone.
  late.decimation = 2;
  synchroniser.AddCamera(&prompt, 0);
  synchroniser.AddCamera(&late, 1);
  CCameraFrameListener::Get().ResetTimeStamps();
  std::mutex mutex;
  std::vector<double> times;
  on_group_ = [&](const Vistrel::FrameGroup& group) {
    std::lock_guard guard(mutex);
    times.push_back(group.TimeStamp());
  };
  prompt.Post(2, 1.00);
  late.Post(2, 1.08);  // The group's mean is 1.04.
  prompt.Post(3, 1.02);
  prompt.Post(4, 1.04);
  late.Post(4, 1.12);
  EXPECT_TRUE(Eventually([&] {
    std::lock_guard guard(mutex);
    return times.size() == 3;
  }));
  const FrameGroupPause pause;  // The last group lets go of its frames.
  // Group 2 sets the origin at 1.04. Group 3 has only 1.02, which would be -0.02 and is held at 0.
  // Group 4 has the mean of 1.04 and 1.12, which is 1.08, so 0.04.
  EXPECT_THAT(times, ElementsAre(0, 0, testing::DoubleNear(0.04, 1e-9)));
  // The synchroniser was given pointers to two local cameras, so they must leave before the test
  // returns.
  synchroniser.RemoveAllCameras();
  synchroniser.SetTimeStampMode(Vistrel::cModuleSync::kFromFrameID);
}

}  // namespace
