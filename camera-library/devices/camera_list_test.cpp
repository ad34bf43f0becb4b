/*
 * Adds fake devices to the camera manager and checks what the lists show, how lost devices are
 * freed and how Ethernet cameras are numbered. Lists are compared by serial numbers, in the order
 * in which the devices were added. Freeing happens on the manager's own thread, so those checks
 * wait for it.
 */
#include "camera-library/devices/camera_list.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/testing/fake_devices.h"
#include "camera-library/devices/testing/scripted_input.h"

namespace Vistrel {
namespace {

using testing::ElementsAre;

std::vector<int> Serials(const DeviceSnapshot& list) {
  std::vector<int> serials;
  for (int i = 0; i < list.Count(); ++i) serials.push_back(list[i].Serial());
  return serials;
}

class DeviceLists : public testing::Test {
 protected:
  // This body runs before the member below is destroyed, so the manager is gone before the fake
  // inputs are.
  ~DeviceLists() override { CameraManager::DestroyInstance(); }

  FakeInputManager inputs;
};

TEST_F(DeviceLists, ShowDevicesByKind) {
  AddDevice(1);
  AddDevice(2, kHub);
  AddDevice(3, kSyncDevice, eCameraState::kInitializingFPGA);
  const FakeDevice& bar = AddDevice(4, kBar, eCameraState::kInitializingSettings);

  const CameraList cameras;
  EXPECT_THAT(Serials(cameras), ElementsAre(1, 4));
  EXPECT_THAT(Serials(HubList()), ElementsAre(2));
  // The hub with serial 2 is in both lists, because it is no camera either.
  EXPECT_THAT(Serials(HardwareDeviceList()), ElementsAre(2, 3));

  EXPECT_STREQ(cameras[1].Name(), "Fake 4");
  EXPECT_EQ(cameras[1].UID(), bar.UID());
  EXPECT_EQ(cameras[1].State(), eCameraState::kInitializingSettings);
  for (const int outside : {-1, 2}) EXPECT_EQ(cameras[outside].Serial(), 1);
}

TEST_F(DeviceLists, HoldAtMost64Devices) {
  for (int serial = 1; serial <= 65; ++serial) AddDevice(serial);
  EXPECT_EQ(CameraList().Count(), 64);
}

TEST_F(DeviceLists, ForgetALostDeviceAndFreeItWhenNobodyUsesIt) {
  FakeDevice& unused = AddDevice(1, kEthernetCamera);
  FakeDevice& used = AddDevice(2, kEthernetCamera);
  FakeDevice& usb = AddDevice(3);
  AddDevice(4);
  // A weak pointer expires with its device, so the test can see the deletion without touching
  // freed memory.
  const std::weak_ptr<int> unused_life = unused.Life(), used_life = used.Life();
  const std::weak_ptr<int> usb_life = usb.Life();
  Camera* const user = CameraManager::X().GetCamera(used.UID());
  ASSERT_EQ(user, &used);
  // A frame that nobody fetched holds nothing up; one in somebody's hands does.
  unused.PostPoolFrame(*unused.TakeFreeFrame());
  used.PostPoolFrame(*used.TakeFreeFrame());
  Frame* const frame = used.GetFrame();
  ASSERT_NE(frame, nullptr);

  CameraList list;
  for (FakeDevice* device : {&unused, &used, &usb}) device->IncomingDisconnect();
  // The list was taken before the loss and still shows all four; the refresh drops the lost ones.
  EXPECT_THAT(Serials(list), ElementsAre(1, 2, 3, 4));
  list.Refresh();
  EXPECT_THAT(Serials(list), ElementsAre(4));
  EXPECT_TRUE(Eventually([&] { return unused_life.expired() && usb_life.expired(); }));
  user->Release();
  // Long enough for several rounds of the deleting thread, which pauses 100 ms between them. The
  // frame alone must keep the device alive.
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  EXPECT_FALSE(used_life.expired());
  frame->Release();
  EXPECT_TRUE(Eventually([&] { return used_life.expired(); }));
}

TEST_F(DeviceLists, NumberTheEthernetCameras) {
  FakeDevice& camera_300 = AddDevice(300, kEthernetCamera);
  FakeDevice& camera_200 = AddDevice(200, kEthernetCamera);
  FakeDevice& hub = AddDevice(1, kHub);
  const auto numbers = [&] {
    return std::vector<int>{camera_200.number, camera_300.number, hub.number};
  };
  // Serial 200 comes before 300 although it was added later, and the hub gets no number.
  EXPECT_THAT(numbers(), ElementsAre(1, 2, 0));
  // USB cameras count from 1 by themselves.
  AddDevice(2);
  EXPECT_THAT(numbers(), ElementsAre(101, 102, 0));

  const int order[] = {300, 200};
  CameraManager::X().SuggestCameraIDOrder(order, 2);
  EXPECT_THAT(numbers(), ElementsAre(102, 101, 0));
  // Serial 100 is not in the suggested order, so it follows those that are, after 101 and 102.
  EXPECT_EQ(AddDevice(100, kEthernetCamera).number, 103);

  camera_300.IncomingDisconnect();
  // A negative count counts as 0 and clears the order, so 100 gets 101 and 200 gets 102.
  CameraManager::X().SuggestCameraIDOrder(order, -1);
  EXPECT_THAT(numbers(), ElementsAre(102, 101, 0));  // 100 comes first, and the lost one keeps its
}

TEST(CameraStateText, NamesTheStates) {
  const std::pair<int, const char*> texts[] = {
      {0, "Uninitialized"},     {1, "Unknown"},
      {2, "Initializing FPGA"}, {3, "Initializing Settings"},
      {6, "Initialized"},       {7, "Disconnected"},
      {8, "Shutdown"},          {99, "Unknown"}};
  for (const auto& [state, text] : texts) {
    EXPECT_STREQ(CameraStateText(static_cast<eCameraState>(state)), text);
  }
}

}  // namespace
}  // namespace Vistrel
