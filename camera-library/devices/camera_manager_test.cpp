/*
 * Checks the life of devices in the camera manager: how they are found behind fake inputs, handed
 * out with counted references, waited for, suspended and shut down. The first call of
 * CameraManager::X() starts the search for devices, so tests choose whether to connect inputs
 * before or after it, and register the listener themselves. The fixture destroys the shared
 * manager after each test. Several tests run against the real clock with sleeping threads and
 * therefore take seconds.
 */
#include "camera-library/devices/camera_manager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <chrono>
#include <thread>

#include "camera-library/devices/camera_list.h"
#include "camera-library/devices/ethernet/ethernet_camera.h"
#include "camera-library/devices/testing/fake_devices.h"
#include "camera-library/devices/testing/scripted_input.h"

namespace Vistrel {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// Counts what it is told and offers an own device for what the library doesn't know.
struct RecordingListener : CameraManagerListener {
  void CameraConnected() override { ++connected; }
  void CameraRemoved() override { ++removed; }
  void CameraInitialized() override { ++initialized; }
  Camera* RequestUnknownDeviceImplementation(int revision) override {
    requested_revision = revision;
    // Hands the device over once and leaves null behind, so a second request can't give the same
    // object away again.
    return std::exchange(own_device, nullptr);
  }

  // Atomic because callbacks may arrive on another thread while a test polls the counts.
  std::atomic<int> connected{0}, removed{0}, initialized{0}, requested_revision{0};
  Camera* own_device = nullptr;
};

class Manager : public testing::Test {
 protected:
  // Runs before the members are destroyed, so the manager can still reach the listener and the
  // inputs while it goes down.
  ~Manager() override { CameraManager::DestroyInstance(); }

  FakeInputManager inputs;
  RecordingListener listener;
};

TEST_F(Manager, HandsOutInitialisedDevicesOnly) {
  CameraManager& manager = CameraManager::X();
  FakeDevice& starting = AddDevice(1, {}, eCameraState::kInitializingSettings);
  FakeDevice& hub = AddDevice(2, kHub);
  // One device is still starting and the other is a hub, so there is no camera to hand out yet.
  EXPECT_EQ(manager.GetCamera(), nullptr);
  FakeDevice& camera = AddDevice(3);
  FakeDevice& twin = AddDevice(1);  // as when a device comes back

  EXPECT_EQ(manager.GetCamera(starting.UID()), nullptr);
  // A lookup that fails must not leave a reference behind.
  EXPECT_EQ(starting.RefCount(), 0);
  EXPECT_EQ(manager.GetCamera(-1), nullptr);
  // Two devices share serial 1. The lookup passes over the one that isn't ready and finds the
  // twin.
  EXPECT_EQ(manager.GetCameraBySerial(1), &twin);
  EXPECT_EQ(manager.GetCamera(), &camera);
  EXPECT_EQ(manager.GetCamera(camera.UID()), &camera);
  // One reference from GetCamera() and one from the lookup by UID.
  EXPECT_EQ(camera.RefCount(), 2);
  EXPECT_EQ(manager.GetHub(camera.UID()), nullptr);
  EXPECT_EQ(manager.GetDevice(camera.UID()), nullptr);
  EXPECT_EQ(manager.GetHub(hub.UID()), &hub);
  EXPECT_EQ(manager.GetDevice(hub.UID()), &hub);
  // One release for each successful lookup above: two for the camera, one for the twin, and two
  // for the hub through GetHub and GetDevice.
  for (FakeDevice* device : {&camera, &camera, &twin, &hub, &hub}) device->Release();
}

TEST_F(Manager, MakesADeviceForEveryInput) {
  constexpr int kWithoutClass = 99;
  inputs.Connect(1);
  inputs.Connect(2, kWithoutClass);
  CameraManager& manager = CameraManager::X();
  manager.RegisterListener(&listener);
  // The input of a type without a class gets no device, and the search goes on without it.
  EXPECT_EQ(CameraList().Count(), 1);

  FakeConnection& later = inputs.Connect(3);
  // Only this input counts, since the first one was connected before the listener was registered.
  EXPECT_EQ(listener.connected, 1);
  // The same device on a second input waits until the first one is gone.
  inputs.Connect(3, FakeInputManager::kEthernetCameraType, later.path);
  EXPECT_EQ(CameraList().Count(), 2);

  ASSERT_TRUE(Eventually([&] { return manager.AreCamerasInitialized(); }));
  EXPECT_TRUE(Eventually([&] { return listener.initialized >= 1; }));
  Camera* const camera = manager.GetCameraBySerial(3);
  ASSERT_NE(camera, nullptr);
  EXPECT_TRUE(camera->IsEthernet());
  EXPECT_EQ(camera->DevicePath(), later.path);

  later.Lose();
  ASSERT_TRUE(Eventually([&] { return listener.removed == 1; }));
  // The reference taken above keeps the object usable after its input is lost, until the release
  // below.
  EXPECT_TRUE(camera->IsDisconnected());
  camera->Release();
  // Still two, because the waiting second input has taken the place of the lost one.
  EXPECT_EQ(CameraList().Count(), 2);
  ASSERT_TRUE(Eventually([&] { return manager.AreCamerasInitialized(); }));
  Camera* const successor = manager.GetCameraBySerial(3);
  ASSERT_NE(successor, nullptr);
  successor->Release();
}

TEST_F(Manager, LetsTheListenerMakeDevicesThatTheLibraryDoesNotKnow) {
  constexpr int kUnknownDevice = 17;
  CameraManager& manager = CameraManager::X();
  FakeConnection& connection = inputs.Connect(1, kUnknownDevice);
  manager.RegisterListener(&listener);
  // The listener was registered after the input appeared, so it takes another scan to offer the
  // device to it.
  manager.ScanForCameras();
  EXPECT_EQ(listener.requested_revision, 22);
  // The listener had nothing to give, so the input stays unclaimed and the next scan offers it
  // again.
  EXPECT_EQ(connection.Listener(), nullptr);
  EXPECT_EQ(CameraList().Count(), 0);

  Camera* const own_device = new FakeDevice(5, kEthernetCamera, eCameraState::kUninitialized);
  listener.own_device = own_device;
  manager.ScanForCameras();
  EXPECT_EQ(connection.Listener(), own_device);
  EXPECT_EQ(CameraList().Count(), 1);
}

TEST_F(Manager, UnregistersOnlyTheRegisteredListener) {
  CameraManager& manager = CameraManager::X();
  FakeDevice& camera = AddDevice(1);
  RecordingListener other;
  manager.RegisterListener(&listener);
  // Must have no effect: the registered listener still hears of the next initialised camera.
  manager.UnregisterListener(&other);
  manager.DeviceInitialized(&camera);
  manager.DeviceInitialized(&AddDevice(2, kHub));  // not told
  EXPECT_EQ(listener.initialized, 1);
  manager.UnregisterListener(&listener);
  manager.DeviceInitialized(&camera);
  EXPECT_EQ(listener.initialized, 1);
}

TEST_F(Manager, IgnoresRemovalsWhileSuspended) {
  FakeConnection& connection = inputs.Connect(1);
  CameraManager& manager = CameraManager::X();
  manager.RegisterListener(&listener);
  manager.PrepareForSuspend();
  EXPECT_EQ(connection.suspended, 1);
  // The removal is dropped, not put off: after resuming, one more call brings the count to 1 and
  // not to 2.
  manager.DeviceRemoved();
  EXPECT_EQ(listener.removed, 0);
  manager.ResumeFromSuspend();
  EXPECT_EQ(connection.suspended, 0);
  manager.DeviceRemoved();
  EXPECT_EQ(listener.removed, 1);
}

TEST_F(Manager, ReturnsAtOnceWhenAllDevicesAreInitialised) {
  AddDevice(1);
  // A disconnected device will not become ready, so it must not hold up the wait.
  AddDevice(2, {}, eCameraState::kDisconnected);
  // Lets the quiet time after the last arrival run out, so that nothing is left to wait for.
  std::this_thread::sleep_for(2s);
  // A busy machine takes the processor away, which doesn't count here.
  const auto naps = [] {
    rusage usage{};
    getrusage(RUSAGE_THREAD, &usage);
    // Voluntary context switches of this thread, which is about how often it went to sleep.
    return usage.ru_nvcsw;
  };
  const auto before = naps();
  EXPECT_TRUE(CameraManager::X().WaitForInitialization());
  EXPECT_LT(naps() - before, 20);  // as many as the shortest wait has
}

TEST_F(Manager, WaitsUntilNoMoreDevicesAppearAndAllAreInitialised) {
  FakeDevice& first = AddDevice(1, {}, eCameraState::kInitializingFPGA);
  // Written by the other thread and read only after the join, so it needs no lock.
  std::chrono::steady_clock::time_point last_change;
  std::jthread late([&] {
    std::this_thread::sleep_for(300ms);
    AddDevice(2);
    last_change = std::chrono::steady_clock::now();
    first.SetState(eCameraState::kInitialized);
  });
  EXPECT_TRUE(CameraManager::X().WaitForInitialization());
  late.join();
  // Even with all devices ready the wait goes on for about two seconds after the last arrival. The
  // limit leaves 100 ms of slack.
  EXPECT_GE(std::chrono::steady_clock::now() - last_change, 1900ms);
}

TEST_F(Manager, WaitsForThoseThatFollowTheFirst) {
  AddDevice(1);
  const std::jthread late([&] {
    std::this_thread::sleep_for(500ms);
    // The first device is ready all along, so only the quiet time keeps the wait open for this
    // one.
    AddDevice(2);
  });
  EXPECT_TRUE(CameraManager::X().WaitForInitialization());
  EXPECT_EQ(CameraList().Count(), 2);
}

TEST_F(Manager, WaitsForThoseThatAnEarlierProgramHasLeftBehind) {
  AddDevice(1);
  const std::jthread late([&] {
    for (int call = 0; call < 4; ++call) {
      std::this_thread::sleep_for(1s);
      // Each announcement prolongs the wait. The device comes after 4.1 s, long after the quiet
      // time that follows the first one, but only 0.1 s after the last announcement.
      CameraManager::X().DeviceExpected();
    }
    std::this_thread::sleep_for(100ms);
    AddDevice(2);
  });
  EXPECT_TRUE(CameraManager::X().WaitForInitialization());
  EXPECT_EQ(CameraList().Count(), 2);
}

TEST_F(Manager, DoesNotWaitForEverForADeviceThatComesAndGoes) {
  constexpr int kComings = 50;
  AddDevice(1, {}, eCameraState::kInitializingFPGA);
  const std::jthread loose_plug([](const std::stop_token& stop) {
    // The destructor of the jthread asks for the stop and joins, so the thread ends within one
    // sleep once the wait has returned.
    for (int serial = 2; serial <= kComings && !stop.stop_requested(); ++serial) {
      std::this_thread::sleep_for(1s);
      AddDevice(serial);
    }
  });
  // The result doesn't matter here, only that the call returns while devices still keep coming.
  CameraManager::X().WaitForInitialization();
  EXPECT_LT(CameraList().Count(), kComings) << "it has waited until the plug held";
}

TEST_F(Manager, GivesAFirstDeviceTimeToAppear) {
  const auto start = std::chrono::steady_clock::now();
  EXPECT_TRUE(CameraManager::X().WaitForInitialization());
  // With no device at all the wait is longer than the quiet time after an arrival, and it still
  // ends in success.
  EXPECT_GE(std::chrono::steady_clock::now() - start, 7s);
}

TEST_F(Manager, ShutsAllDevicesDownTogetherAndKeepsTheObjects) {
  CameraManager& manager = CameraManager::X();
  constexpr int kDevices = 5;
  std::atomic<int> arrived{0}, together{0};
  std::vector<FakeDevice*> devices;
  for (int serial = 1; serial <= kDevices; ++serial) {
    devices.push_back(&AddDevice(serial, kEthernetCamera));
    devices.back()->before_shutdown = [&] {
      ++arrived;
      // Each shutdown waits for all five to arrive. Were they shut down one after another, the
      // first would wait in vain and the count would fall short.
      if (Eventually([&] { return arrived >= kDevices; })) ++together;
    };
  }
  Camera* const user = manager.GetCamera();
  EXPECT_FALSE(manager.AreCamerasShutdown());
  manager.Shutdown();
  // The callbacks refer to locals of this test, while the objects may live longer than it does.
  for (FakeDevice* device : devices) device->before_shutdown = nullptr;
  EXPECT_EQ(together, kDevices);
  EXPECT_TRUE(manager.AreCamerasShutdown());
  EXPECT_EQ(inputs.Connect(9).Listener(), nullptr);  // the search is over

  // A list forgets the devices, but their users may still let go of them.
  EXPECT_EQ(CameraList().Count(), 0);
  EXPECT_EQ(user->RefCount(), 1);
  user->Release();
}

TEST_F(Manager, MakesFreeStandingCameras) {
  EXPECT_EQ(CameraManager::CameraFactory(19, true, 0), nullptr);
  Camera* const numbered = CameraManager::CameraFactory(11, true, 77);
  Camera* const camera = CameraManager::CameraFactory(11, true, 0);
  ASSERT_NE(camera, nullptr);
  EXPECT_EQ(numbered->Name(), "CameraRev11 #77");
  // A serial number of 0 asks for a made-up one, derived from the UID. The 77 above is taken as it
  // is.
  const int serial = camera->UID() + 10000;
  EXPECT_EQ(camera->Serial(), serial);
  EXPECT_EQ(camera->Name(), "CameraRev11 #" + std::to_string(serial));
  EXPECT_EQ(camera->PhysicalPixelWidth(), 832);
  EXPECT_EQ(camera->PhysicalPixelHeight(), 832);
  // The second argument decides this: with true the camera is ready at once, with false, as below,
  // it stays uninitialised.
  EXPECT_TRUE(camera->IsInitilized());
  DeleteCamera(camera);
  DeleteCamera(numbered);
  DeleteCamera(nullptr);

  Camera* const plain = CameraManager::CameraFactory(11, false, 0);
  EXPECT_EQ(plain->State(), eCameraState::kUninitialized);
  DeleteCamera(plain);
  EXPECT_FALSE(CameraManager::IsActive());  // none of it starts a search for devices
}

TEST_F(Manager, KnowsTheFastestEthernetRate) {
  CameraManager& manager = CameraManager::X();
  manager.ReportEthernetRate(1, 250);
  manager.ReportEthernetRate(2, 120);
  EXPECT_EQ(manager.EthernetFastestCameraRate(), 250);
  // A new report replaces the camera's old one. If only a maximum were kept, the answer would
  // still be 250.
  manager.ReportEthernetRate(1, 100);
  EXPECT_EQ(manager.EthernetFastestCameraRate(), 120);
  manager.RemoveEthernetRate(2);
  // Removing a rate that was not reported is allowed and changes nothing.
  manager.RemoveEthernetRate(3);
  EXPECT_EQ(manager.EthernetFastestCameraRate(), 100);
  manager.RemoveEthernetRate(1);
  EXPECT_EQ(manager.EthernetFastestCameraRate(), 0);
}

}  // namespace
}  // namespace Vistrel
