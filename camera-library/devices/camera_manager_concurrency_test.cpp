/*
 * Runs the camera manager under load from several threads: scans while it is being made, lookups,
 * settings changes, a listener that comes and goes, and devices lost up to and during shutdown.
 * Fake inputs connect and lose devices by serial number, and the manager behind X() turns them
 * into device objects. Each test makes its FakeInputManager before it first touches the manager
 * and ends with DestroyInstance, so the manager goes before the inputs and the next test gets a
 * new one.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "camera-library/devices/camera_list.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/testing/fake_devices.h"
#include "camera-library/devices/testing/scripted_input.h"

namespace Vistrel {
namespace {

// Looks at the devices from within its calls, which come on the threads of lost devices too.
struct LookingListener : CameraManagerListener {
  void CameraConnected() override { CameraList(); }
  void CameraRemoved() override {
    CameraList();
    // Counted last, so whoever sees the count knows that the list above was taken without
    // blocking.
    ++removed;
  }
  void CameraInitialized() override { HardwareDeviceList(); }
  std::atomic<int> removed{0};
};

TEST(CameraManagerConcurrency, DevicesThatReportWhileTheManagerIsMadeAreFoundOnce) {
  constexpr int kDevices = 6;
  FakeInputManager inputs;
  {
    std::vector<std::jthread> threads;
    threads.emplace_back([&] {
      for (int serial = 1; serial <= kDevices; ++serial) inputs.Connect(serial);
    });
    // X() may make the manager on any of these threads while Connect is still running, so scans
    // can meet the same input twice.
    for (int i = 0; i < 3; ++i) threads.emplace_back([] { CameraManager::X().ScanForCameras(); });
  }
  // The threads were joined at the brace above. Five would mean a missed device, seven one that
  // was added twice.
  EXPECT_EQ(CameraList().Count(), kDevices);
  EXPECT_TRUE(Eventually([] { return CameraManager::X().AreCamerasInitialized(); }));
  CameraManager::DestroyInstance();
}

// Devices come and go on their own threads while others use the manager in every way, up to its end
// in the midst of it.
TEST(CameraManagerConcurrency, DevicesComeAndGoWhileTheManagerIsInUse) {
  constexpr int kDevices = 12;
  FakeInputManager inputs;
  LookingListener listener;
  CameraManager& manager = CameraManager::X();
  AddDevice(1000, kHub);
  {
    std::atomic<bool> done{false};
    std::vector<std::jthread> users;
    const auto repeat = [&](auto action) {
      // The action is copied because the caller's lambda is gone once repeat returns; the flag
      // outlives the threads, being declared before them.
      users.emplace_back([&done, action] {
        for (int i = 0; !done; ++i) {
          action(i);
          std::this_thread::yield();
        }
      });
    };
    repeat([&](int i) {
      const CameraList list;
      Camera* const camera = manager.GetCamera(list[i % kDevices].UID());
      // The camera may have been lost between taking the list and looking it up.
      if (camera == nullptr) return;
      camera->SetExposure(20 + i % 5);
      camera->SetFrameRate(100 + i % 5);
      camera->Release();
    });
    repeat([&](int i) {
      sSyncSettings settings;
      settings.mode = eSyncMode::kCustom;
      settings.output1Pulse = 2;
      manager.ApplySyncSettings(settings);
      // Pulse 2 shows the recording state, and applying settings resets the bit, so each even pass
      // distributes the settings a second time.
      manager.UpdateRecordingBit(i % 2 == 0);
      manager.ProcessCameraIDs();
    });
    repeat([&](int) {
      manager.RegisterListener(&listener);
      manager.ScanForCameras();
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      manager.UnregisterListener(&listener);
    });

    std::vector<FakeConnection*> connections;
    for (int serial = 1; serial <= kDevices; ++serial) {
      connections.push_back(&inputs.Connect(serial));
      if (serial % 2 == 0) {
        EXPECT_TRUE(Eventually([&] { return connections.back()->opened.load(); }));
        connections.back()->Lose();
      }
    }
    EXPECT_TRUE(Eventually([] { return CameraList().Count() == kDevices / 2; }));
    // The last ones are lost while everything is being shut down.
    connections[0]->Lose();
    // Indexes 0 and 2 are serials 1 and 3, which the loop above left connected.
    connections[2]->Lose();
    manager.Shutdown();
    EXPECT_TRUE(manager.AreCamerasShutdown());
    // Set only after the shutdown, so that the users keep calling throughout it. They are joined
    // at the brace, before the manager they refer to is destroyed.
    done = true;
  }
  CameraManager::DestroyInstance();
}

TEST(CameraManagerConcurrency, AListTakenOnALostDevicesThreadFreesTheDeviceElsewhere) {
  FakeInputManager inputs;
  LookingListener listener;
  CameraManager& manager = CameraManager::X();
  manager.RegisterListener(&listener);
  FakeConnection& connection = inputs.Connect(1);
  ASSERT_TRUE(Eventually([&] { return manager.AreCamerasInitialized(); }));
  connection.Lose();
  // The device unbinds its input when it is deleted.
  EXPECT_TRUE(Eventually([&] { return connection.Listener() == nullptr; }));
  // Closing joins the device's thread, which that thread can't do for itself, so another one has
  // to delete the device.
  EXPECT_FALSE(connection.closed_by_own_thread);
  EXPECT_TRUE(Eventually([&] { return listener.removed == 1; }));
  CameraManager::DestroyInstance();
}

}  // namespace
}  // namespace Vistrel
