/*
 * Checks how the camera manager spreads sync settings, triggers, the recording bit, frame rates
 * and exposures over the devices, and which device it takes as the sync authority. Each test adds
 * fake devices in chosen states, calls the manager and reads what the fakes have noted down. Pairs
 * in a fake's list of applied settings hold the new settings first and the previous ones second.
 * The manager is a single shared instance, so the fixture destroys it after each test to keep
 * devices and settings from leaking into the next one.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "camera-library/core/toolkit/error.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/testing/fake_devices.h"

namespace Vistrel {
namespace {

using testing::ElementsAre;

struct SettingsListener : CameraManagerListener {
  void SyncSettingsChanged() override { ++changes; }
  int changes = 0;
};

class Synchronisation : public testing::Test {
 protected:
  // The body runs after all members are constructed, so both the manager and the listener exist
  // here.
  Synchronisation() { manager.RegisterListener(&listener); }
  // The body runs before the members are destroyed, so the manager is gone before the listener and
  // the inputs it may still use.
  ~Synchronisation() override { CameraManager::DestroyInstance(); }

  sSyncSettings Current() {
    sSyncSettings settings;
    manager.GetSyncSettings(settings);
    return settings;
  }

  // Declared ahead of the manager reference, because members are constructed in this order and the
  // first call of X() may already need the inputs.
  FakeInputManager inputs;
  SettingsListener listener;
  CameraManager& manager = CameraManager::X();
};

sSyncSettings CustomSettings(int output_pulse) {
  sSyncSettings settings;
  settings.mode = eSyncMode::kCustom;
  settings.output1Pulse = output_pulse;
  return settings;
}

TEST_F(Synchronisation, SettingsReachEveryInitialisedDevice) {
  FakeDevice& hub = AddDevice(1, kHub);
  FakeDevice& camera = AddDevice(2);
  FakeDevice& starting = AddDevice(3, {}, eCameraState::kInitializingSettings);
  // What a device changes in its preview holds for all.
  hub.preview = [](sSyncSettings& settings) { settings.inputDivider = 7; };

  sSyncSettings settings = CustomSettings(1);
  // The caller can't set the recording bit this way: the manager's settings have it false
  // afterwards. It is changed through UpdateRecordingBit.
  settings.recording = true;
  manager.ApplySyncSettings(settings);
  EXPECT_EQ(manager.SyncMode(), eSyncMode::kCustom);
  EXPECT_FALSE(Current().recording);
  EXPECT_EQ(listener.changes, 1);
  ASSERT_EQ(camera.applied.size(), 1u);
  EXPECT_EQ(camera.applied[0].first.output1Pulse, 1);
  // The hub's preview put 7 into the shared settings, and the camera gets it too, so previews come
  // before the settings are applied.
  EXPECT_EQ(camera.applied[0].first.inputDivider, 7);
  EXPECT_EQ(camera.applied[0].second.mode, eSyncMode::kDefault);
  // A device that isn't initialised is left out of both passes, not just the second.
  EXPECT_TRUE(starting.previewed.empty() && starting.applied.empty());

  manager.SoftwareTrigger();
  EXPECT_EQ(hub.triggers, 1);
  EXPECT_EQ(starting.triggers, 0);
}

TEST_F(Synchronisation, OnlyBarsFollowTheSettingsBesideABar) {
  FakeDevice& hub = AddDevice(1, kHub);
  FakeDevice& bar = AddDevice(2, kBar);
  // The first bar has brought its own frequency of 120 into the manager's settings, before
  // anything was applied.
  EXPECT_EQ(Current().internalSyncFrequency, 120);
  sSyncSettings settings = CustomSettings(1);
  settings.internalSyncFrequency = 60;
  manager.ApplySyncSettings(settings);
  AddDevice(3, kBar);
  EXPECT_EQ(Current().internalSyncFrequency, 60);  // only the first bar sets it

  // With a bar present the hub takes part in both passes, but with default settings: it sees 100,
  // neither the bar's 120 nor the requested 60.
  for (const auto* passes : {&hub.previewed, &hub.applied}) {
    ASSERT_EQ(passes->size(), 1u);
    EXPECT_EQ((*passes)[0].first.mode, eSyncMode::kDefault);
    EXPECT_EQ((*passes)[0].first.internalSyncFrequency, 100);
  }
  ASSERT_EQ(bar.applied.size(), 1u);
  EXPECT_EQ(bar.applied[0].first.mode, eSyncMode::kCustom);
}

TEST_F(Synchronisation, RefusalReachesTheCallerAndLeavesTheManagerUsable) {
  FakeDevice& hub = AddDevice(1, kHub);
  FakeDevice& camera = AddDevice(2);
  hub.refusal = "The goggles can't do that";
  try {
    manager.ApplySyncSettings(CustomSettings(1));
    // Without this line the test would pass even if the manager swallowed the error.
    FAIL() << "the refusal was lost";
  } catch (const Error& error) {
    EXPECT_EQ(error.what(), hub.refusal);
  }
  EXPECT_EQ(listener.changes, 0);
  EXPECT_TRUE(camera.applied.empty());
  // The new mode is stored although a device refused it, while neither the listener nor the camera
  // has heard of it.
  EXPECT_EQ(manager.SyncMode(), eSyncMode::kCustom);
  // From another thread, since the lock would let this one in again.
  std::jthread([&] { manager.SoftwareTrigger(); }).join();
  EXPECT_EQ(camera.triggers, 1);
}

TEST_F(Synchronisation, RecordingIsSentAgainOnlyWhereAnOutputShowsIt) {
  FakeDevice& camera = AddDevice(1);
  manager.UpdateRecordingBit(true);
  EXPECT_THAT(camera.recording_states, ElementsAre(true));
  EXPECT_TRUE(camera.applied.empty());

  // With either of these pulses a change of the recording bit goes out as settings again, unlike
  // with the settings the test began with.
  for (const int pulse : {2, 3}) {
    manager.ApplySyncSettings(CustomSettings(pulse));
    // Drops the entry made by ApplySyncSettings, so that only what the recording bit causes is
    // counted.
    camera.applied.clear();
    manager.UpdateRecordingBit(true);
    // The second call changes nothing and so sends nothing, which is why one entry is expected.
    manager.UpdateRecordingBit(true);
    ASSERT_EQ(camera.applied.size(), 1u);
    EXPECT_TRUE(camera.applied[0].first.recording);
    EXPECT_FALSE(camera.applied[0].second.recording);
  }
  EXPECT_EQ(listener.changes, 2);  // of the two ApplySyncSettings
}

TEST_F(Synchronisation, TheAuthorityIsTheFirstOneOrTheLastBar) {
  EXPECT_FALSE(manager.IsSyncAuthorityPresent());
  EXPECT_EQ(manager.SyncDeviceName(), "");
  EXPECT_EQ(manager.GetSyncFeatures().outputCount, 1);

  // The features don't ask for the state; the name does. The fakes have as many outputs as their
  // serial number says.
  AddDevice(5, kHub, eCameraState::kInitializingFPGA);
  EXPECT_EQ(manager.SyncDeviceName(), "");
  AddDevice(6, kSyncDevice);
  EXPECT_TRUE(manager.IsSyncAuthorityPresent());
  EXPECT_EQ(manager.SyncDeviceName(), "Fake 6");
  // The hub with serial 5 comes first and counts here although it isn't ready, whereas the name
  // above is that of device 6.
  EXPECT_EQ(manager.GetSyncFeatures().outputCount, 5);

  AddDevice(7, kBar);
  AddDevice(8, kBar);
  AddDevice(9, kBar, eCameraState::kInitializingFPGA);
  // Bars take precedence over the hub and the sync device before them, and the last one wins. Bar
  // 9 isn't ready, so the name stops at 8 while the features come from 9.
  EXPECT_EQ(manager.SyncDeviceName(), "Fake 8");
  EXPECT_EQ(manager.GetSyncFeatures().outputCount, 9);
}

TEST_F(Synchronisation, LocksExposuresWhileAnOutputShowsThem) {
  EXPECT_FALSE(manager.ShouldLockCameraExposures());
  manager.ApplySyncSettings(CustomSettings(0));
  EXPECT_TRUE(manager.ShouldLockCameraExposures());
  manager.ApplySyncSettings(CustomSettings(1));
  EXPECT_FALSE(manager.ShouldLockCameraExposures());
  sSyncSettings goggles = CustomSettings(1);
  // The pulse stays at 1, so the mode is the only difference from the settings before.
  goggles.mode = eSyncMode::kGoggles;
  manager.ApplySyncSettings(goggles);
  EXPECT_TRUE(manager.ShouldForceCameraRateControls());
}

TEST_F(Synchronisation, SyncDevicesFollowTheMajorityOfTheCameras) {
  EXPECT_EQ(manager.MajorityFrameRate(), 0);
  FakeDevice& hub = AddDevice(1, kHub);
  FakeDevice& starting = AddDevice(2, kHub, eCameraState::kInitializingFPGA);
  // Hubs have a frame rate too, but only cameras are counted.
  EXPECT_EQ(manager.MajorityFrameRate(), 0);
  std::vector<FakeDevice*> cameras;
  for (int i = 0; i < 4; ++i) cameras.push_back(&AddDevice(10 + i));

  cameras[1]->SetFrameRate(120);
  EXPECT_EQ(hub.FrameRate(), 100);
  cameras[2]->SetFrameRate(120);
  EXPECT_EQ(manager.MajorityFrameRate(), 100);  // two each, and 100 comes first
  cameras[3]->SetFrameRate(120);
  // Now three of four cameras run at 120, and the initialised hub is changed with them. The one
  // still starting keeps its 100.
  EXPECT_EQ(hub.FrameRate(), 120);
  EXPECT_EQ(starting.FrameRate(), 100);

  for (FakeDevice* camera : cameras) camera->SetExposure(40);
  EXPECT_EQ(hub.Exposure(), 40);
  EXPECT_EQ(starting.Exposure(), 0);

  // A camera that has just been initialised changes only sync devices that have no rate yet.
  hub.SetFrameRate(50);
  manager.NotifySyncFrameRate(cameras[0], 100, CameraManager::kInitialized);
  EXPECT_EQ(hub.FrameRate(), 50);
  hub.frame_rate_initialized = false;
  manager.NotifySyncFrameRate(cameras[0], 100, CameraManager::kInitialized);
  // The hub gets the majority's 120, not the 100 passed in the call.
  EXPECT_EQ(hub.FrameRate(), 120);
}

TEST_F(Synchronisation, ASyncDeviceThatIsReadyAfterTheCamerasFollowsThemToo) {
  FakeDevice& device = AddDevice(1, kSyncDevice, eCameraState::kInitializingSettings);
  // Without a rate of its own the device may take the cameras' rate once it is initialised.
  device.frame_rate_initialized = false;
  FakeDevice& camera = AddDevice(2);
  camera.SetFrameRate(120);
  camera.SetExposure(500);
  EXPECT_EQ(device.Exposure(), 0);
  // The state has to change before the manager is told, since devices that aren't initialised are
  // passed over, as the exposure of 0 above shows.
  device.SetState(eCameraState::kInitialized);
  manager.DeviceInitialized(&device);
  EXPECT_EQ(device.Exposure(), 500);
  EXPECT_EQ(device.FrameRate(), 120);
}

}  // namespace
}  // namespace Vistrel
