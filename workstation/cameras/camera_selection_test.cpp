/*
 * Runs the camera selection against fake devices and looks at what the document then holds. The
 * tests plug devices in with AddDevice, connect them or fill a list, and compare IDs, numbers,
 * rates and camera objects. Several do so twice, with a device added, lost or left out in between,
 * because what has to survive such a change is the point: calibration, settings, numbers and the
 * common frame rate.
 */
#include "workstation/cameras/camera_selection.h"

#include <gmock/gmock.h>

#include <atomic>
#include <optional>

#include "camera-library/devices/testing/fake_devices.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/kept_cameras.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/data/testing/cameras_for_tests.h"

namespace {

using testing::ElementsAre;
using testing::Pair;

class CameraSelection : public CaptureTest {
 protected:
  std::vector<int32_t> ActiveCameras() {
    std::vector<int32_t> ids;
    // The active cameras are read in the document's order, up to the first index that has none.
    for (int i = 0; const auto camera = DocGetCamera(i); ++i) ids.push_back(camera->GetId());
    return ids;
  }
};

TEST_F(CameraSelection, ConnectsCamerasInTheOrderOfTheirNumbers) {
  // Neither this order nor that of the serials is the expected one, so only the suggested order
  // can lead to 200, 300, 100.
  for (const int serial : {300, 100, 200}) AddDevice(serial);
  ::AddDevice(7, kSyncDevice);
  const int order[] = {200, 300, 100};
  Vistrel::CameraManager::X().SuggestCameraIDOrder(order, 3);

  ConnectCameras();
  EXPECT_THAT(ActiveCameras(), ElementsAre(200, 300, 100));
  EXPECT_EQ(DocGetCamera(0)->number, 1);
  EXPECT_EQ(DocGetCamera(0)->image_width, 832);
  // The synchronisation device is connected too, but isn't among the active cameras above.
  ASSERT_EQ(sync_devices_.size(), 1U);
  EXPECT_EQ(sync_devices_.front()->Serial(), 7);

  StartStopAllCameras(true);
  DeliverFrame([](size_t device) {
    // Each device sees a point at its own index.
    return std::vector<MarkerDevice::Point>{{static_cast<float>(device), 50}};
  });
  EXPECT_EQ(takes_.GetCameraSerial(0), 200U);
}

TEST_F(CameraSelection, KnownCamerasKeepWhatIsKnownOfThem) {
  AddDevice(1);
  AddDevice(2);
  ConnectCameras();
  const auto first = DocGetCamera(0);
  first->ApplyCalibResult(SyntheticCamera({2, 1, 2}, {0, 1, 0}, {}).Result());
  static_cast<CLumoraCam&>(*first).SetThreshold(99);

  CameraChoices list;
  FillCameraList(list, SceneItemType::kLumoraCam);
  SortCameraList(list);
  ASSERT_EQ(list.size(), 2U);
  EXPECT_EQ(list[1].number, 2);
  // FillCameraList leaves all items unchecked, and the active cameras stay as they are.
  EXPECT_FALSE(ApplyCameraListSelection(list)) << "none is checked";
  const std::vector<int32_t> ids{1};
  SelectCameraListItems(list, SceneItemType::kLumoraCam, &ids);
  EXPECT_TRUE(ApplyCameraListSelection(list));

  EXPECT_THAT(ActiveCameras(), ElementsAre(1));
  EXPECT_EQ(takes_.GetCameraCount(), 1);
  // The device was never away, so MakeCamera hands out the document's own camera, not a copy of
  // it.
  EXPECT_EQ(DocGetCamera(0), first);
  EXPECT_TRUE(first->calibrated);
  // Two cameras are ready and two are listed, though only one is in use. The third device makes it
  // three against two.
  EXPECT_FALSE(RefreshCameraListIfChanged(list));
  AddDevice(3);
  EXPECT_TRUE(RefreshCameraListIfChanged(list));
  EXPECT_EQ(list.size(), 3U);
}

TEST_F(CameraSelection, AListThatIsOnlyLookedAtLeavesTheCamerasInUseAsTheyAre) {
  const auto numbers = [] {
    std::vector<std::pair<int32_t, int32_t>> numbers;
    for (int i = 0; const auto camera = DocGetCamera(i); ++i) {
      numbers.emplace_back(camera->GetId(), camera->number);
    }
    return numbers;
  };
  for (const int serial : {1, 2, 3}) AddDevice(serial);
  ConnectCameras();
  ApplyFrameRate(60, true);
  const auto before = numbers();
  ASSERT_THAT(before, ElementsAre(Pair(1, 1), Pair(2, 2), Pair(3, 3)));

  // While one is away, the others count without it.
  devices_[1]->GetCamera().IncomingDisconnect();
  // Takes out serial 2. With 4 added, the devices are 1, 3 and 4, and the list counts them as 1, 2
  // and 3.
  devices_.erase(devices_.begin() + 1);
  AddDevice(4);
  CameraChoices list;
  FillCameraList(list, SceneItemType::kLumoraCam);
  ASSERT_EQ(list.size(), 3U);
  EXPECT_EQ(list[1].camera->GetId(), 3);
  EXPECT_EQ(list[1].number, 2);
  // Camera 3 has the number 2 in the list but still 3 in the document, until the selection is
  // applied.
  EXPECT_EQ(numbers(), before);
  EXPECT_TRUE(AreCamerasSynchronised());
  EXPECT_EQ(CaptureFrameRate, 60) << "the new one's doesn't count yet";

  const KeptCameras kept;  // as by a wizard
  SelectCameraListItems(list, SceneItemType::kLumoraCam);
  ASSERT_TRUE(ApplyCameraListSelection(list));
  EXPECT_THAT(numbers(), ElementsAre(Pair(1, 1), Pair(3, 2), Pair(4, 3)));
  kept.Restore();
  // Brings back camera 2 as well, although its device is gone.
  EXPECT_EQ(numbers(), before);
}

TEST_F(CameraSelection, AListThatIsOnlyLookedAtLeavesTheNumbersOnTheDisplaysOfUSBCameras) {
  class Display : public FakeDevice {
   public:
    using FakeDevice::FakeDevice;
    void Internal_Stop(bool clear_numeric) override { is_dark = clear_numeric; }

    // Empty until the device is stopped, then whether its display was to be cleared. Atomic, since
    // the test polls it while the stop may still be on its way.
    std::atomic<std::optional<bool>> is_dark;
  };
  auto* const device = new Display(1);
  Vistrel::CameraManager::X().AddCamera(device);
  ConnectCameras();
  // The exchange empties the value again, so that the next wait can't be satisfied by the stop
  // that ConnectCameras caused.
  ASSERT_TRUE(Eventually([&] { return device->is_dark.exchange({}).has_value(); }));
  CameraChoices list;
  FillCameraList(list, SceneItemType::kLumoraCam);
  ASSERT_TRUE(Eventually([&] { return device->is_dark.load().has_value(); }));
  // ConnectCameras made the camera show its number, so filling the list has to stop it with false.
  EXPECT_EQ(device->is_dark.load(), false);
}

TEST_F(CameraSelection, ACameraThatJoinsKeepsPaceWithTheOthers) {
  const auto rates = [&] {
    std::vector<int> rates;
    for (int i = 0; const auto camera = DocGetCamera(i); ++i)
      rates.push_back(camera->GetFrameRate());
    return rates;
  };
  for (const int serial : {1, 2}) AddDevice(serial);
  ConnectCameras();
  ApplyFrameRate(200, true);
  AddDevice(3);
  ConnectCameras();
  EXPECT_THAT(rates(), ElementsAre(200, 200, 200)) << "a new one";

  const std::vector<std::shared_ptr<CCameraBase>> all{DocGetCamera(0), DocGetCamera(1),
                                                      DocGetCamera(2)};
  // The first camera is left out and stays at 200 while the other two go to 60. When it joins
  // again, the rate comes from those that were in use.
  UseCameras({all[1], all[2]});
  ApplyFrameRate(60, true);
  UseCameras(all);
  EXPECT_THAT(rates(), ElementsAre(60, 60, 60)) << "one that was left out";
}

TEST_F(CameraSelection, ADeviceThatCameBackIsTheSameCamera) {
  AddDevice(1);
  ConnectCameras();
  const auto before = DocGetCamera(0);
  before->ApplyCalibResult(SyntheticCamera({2, 1, 2}, {0, 1, 0}, {}).Result());
  static_cast<CLumoraCam&>(*before).SetThreshold(99);
  // Set on the device itself, not on the camera, so the new device can only have it if it was
  // carried over.
  devices_.front()->GetCamera().AddBlockingRectangle(300, 300, 340,
                                                     340);  // as a file's mask has it
  devices_.front()->GetCamera().IncomingDisconnect();
  devices_.clear();
  AddDevice(1);

  ConnectCameras();
  ASSERT_THAT(ActiveCameras(), ElementsAre(1));
  const auto after = std::static_pointer_cast<CLumoraCam>(DocGetCamera(0));
  // The device is another object now, so a new camera has taken over the settings of the old one.
  EXPECT_NE(after, before);
  EXPECT_EQ(after->pose, before->pose);
  EXPECT_EQ(after->GetSettings().threshold, 99);
  std::vector<uint8_t> mask(832 * 832);
  after->GetDevice()->GetBlockingMask(mask);
  // The mask holds rows of 832 pixels, so this is the pixel at 320, 320, within the rectangle from
  // 300 to 340.
  EXPECT_EQ(mask[320 * 832 + 320], 1);
  DeliverFrame([](size_t) { return std::vector<MarkerDevice::Point>{{5, 5}}; });
}

}  // namespace
