/*
 * Tests hubs together with the cameras that hang on them: synchronised rates, refused settings,
 * connectivity, and what is left after repeated loss of power. The scenes tie cameras to hubs by
 * serial, and the tests then follow the hub's period register, the groups of frames and the
 * library's device lists. Settings and plugging take effect with a delay, so a test polls for the
 * new state before measuring. The long test compares the process's own resources between an early
 * round and the last one.
 */
#include <gmock/gmock.h>
#include <malloc.h>

#include <list>
#include <thread>

#include "camera-library/core/toolkit/error.h"
#include "camera-library/devices/sync_settings.h"
#include "tests/usb/testing/usb_bench.h"
#include "tools/simulated-cameras/frame_clock.h"

namespace {

using Vistrel::CameraManager;

class UsbHub : public UsbBench {
 protected:
  static constexpr std::uint32_t kHub = 140000;  // of the scene "usb"
  static constexpr int kPeriodRegister = 3;
};

TEST_F(UsbHub, ItsSixCamerasFormGroupsAtItsUsualRateAndAtACustomOne) {
  Play(ShippedScene("usb"));
  HeldCamera hub(kHub);
  EXPECT_TRUE(Eventually([&] { return Register(kHub, kPeriodRegister) == 5210; }));
  {
    GroupedCameras cameras(scene_, 100);
    EXPECT_TRUE(cameras[0]->IsHighPowerModeAvailable());
    EXPECT_EQ(cameras[5]->JunctraConnectivity(), eJunctraConnectivity::kNewHub);
    EXPECT_EQ(cameras.ExpectTrueGroups(10, 0.1).size(), 10u);
  }

  Vistrel::sSyncSettings settings;
  settings.mode = eSyncMode::kCustom;
  settings.internalSyncFrequency = 60;
  CameraManager::X().ApplySyncSettings(settings);
  // The groups below are timed at 60 a second, so the new period must have reached the hub before
  // they start.
  ASSERT_TRUE(Eventually([&] { return Register(kHub, kPeriodRegister) == 8680; }));
  const auto count = [] { return sim::FrameAt(std::chrono::steady_clock::now(), 60); };
  // Taken before the cameras start, so that none of their frames can be older than this count.
  const std::uint64_t before = count();
  GroupedCameras cameras(scene_, 60);
  const std::vector<double> times = cameras.ExpectTrueGroups(10, 0.1);
  ASSERT_EQ(times.size(), 10u);
  // Ten groups span nine periods, so at 60 a second the first and last lie 0.15 s apart.
  EXPECT_NEAR(times[9] - times[0], 9 / 60.0, 1e-6);
  const int latest = cameras[0]->LatestFrameID();
  // Frame numbers wrap at kFrameNumbers, so the distance is taken modulo it. It may not exceed the
  // frames that the clock has counted since, which is why the clock is read after the camera's
  // latest number.
  EXPECT_LE((latest - before) % sim::kFrameNumbers, count() - before);
}

TEST_F(UsbHub, RefusedGogglesKeepNoLaterHubFromComingUp) {
  sim::Scene scene;
  scene.hubs = {{1, 13, 0}, {2, 24, 0}};
  // The second hub stays unplugged until the settings have been refused, so its arrival shows that
  // the manager still works after the exception.
  Play(scene, {"unplug 2"});
  const HeldCamera first(1);
  Vistrel::sSyncSettings settings;
  settings.mode = eSyncMode::kGoggles;
  settings.goggleType = 1;
  settings.videoFrameRate = 60;
  EXPECT_THAT([&] { CameraManager::X().ApplySyncSettings(settings); },
              testing::ThrowsMessage<Vistrel::Error>(testing::StrEq(
                  "Stereographics goggles not supported at a video frame rate of 60")));
  Order("plug", 2);
  EXPECT_EQ(HeldCamera(2)->Name(), "Orvanta Hub #2");
}

TEST_F(UsbHub, CamerasKnowWhatTheyHangOnAndGoWithTheirHub) {
  using enum eJunctraConnectivity;
  const std::pair<std::uint32_t, eJunctraConnectivity> cases[] = {
      {0, kNone}, {136888, kHub}, {136889, kNewHub}, {200000, kHub}};
  sim::Scene scene;
  scene.hubs = {{136888, 13, 0}, {136889, 13, 0}, {200000, 24, 0}};
  for (const auto& [hub, connectivity] : cases) {
    // A camera's serial is its hub's plus 1000, so 137889 hangs on hub 136889, and camera 1000 has
    // hub 0, which means none.
    scene.cameras.push_back(BenchCamera(hub + 1000, 12));
    scene.cameras.back().hub = hub;
  }
  Play(scene);
  for (const auto& [hub, connectivity] : cases) {
    EXPECT_EQ(HeldCamera(hub + 1000)->JunctraConnectivity(), connectivity) << hub;
  }
  Order("unplug", 136889);
  // The hub takes its one camera along: three hubs become two and four cameras become three.
  EXPECT_TRUE(Eventually([] { return !IsListed(137889) && Vistrel::HubList().Count() == 2; }));
  EXPECT_EQ(Vistrel::CameraList().Count(), 3);
}

// What the process has of what the system gives.
struct Possessions {
  std::size_t memory, threads, files;  // bytes in use; under a sanitizer none is known
};

Possessions CountPossessions() {
  const auto entries = [](const char* folder) {
    // A default-constructed iterator marks the end of a folder. Listing the open files opens one
    // more for the folder itself, which is in both counts alike and cancels out.
    return static_cast<std::size_t>(std::distance(std::filesystem::directory_iterator(folder), {}));
  };
  // Bytes in use within the heap's arenas plus those in blocks that were mapped separately.
  const struct mallinfo2 heap = mallinfo2();
  return {heap.uordblks + heap.hblkhd, entries("/proc/self/task"), entries("/proc/self/fd")};
}

// A studio switches its cameras off every night, and leaves the program running.
TEST_F(UsbHub, TwentyNightsWithoutPowerLeaveNothingBehind) {
  constexpr std::size_t kLeeway = 2 << 20;  // bytes
  for (const char* file : {"camerarev12.bit", "camerarev13.bit"}) {
    WriteFile(file, RandomBytes(3000));  // short images keep the rounds short
  }
  sim::Scene scene = ShippedScene("usb");
  Play(scene, {"unplug " + std::to_string(kHub)});
  Possessions first{};
  for (int round = 0; round < 20; ++round) {
    SCOPED_TRACE(round);
    Order("plug", kHub);
    {
      // A list builds its elements in place and does not move them as it grows.
      std::list<HeldCamera> held;
      for (const sim::SceneCamera& entry : scene.cameras) held.emplace_back(entry.serial);
      held.emplace_back(kHub);
      held.front()->SetVideoType(eVideoMode::kGrayscale);
      held.front()->Start();
      held.front().Next(eVideoMode::kGrayscale);
      Order("unplug", kHub);
      // Everything is still held when the hub vanishes; the handles are let go at the end of this
      // block, after the disconnection was noticed.
      ASSERT_TRUE(Eventually([&] { return held.front()->IsDisconnected(); }));
    }
    // The second round is the measure, so that what is set up once and kept does not count as a
    // loss. The remaining 18 rounds must add no thread or file and at most 2 MiB of memory.
    if (round == 1) {
      std::this_thread::sleep_for(std::chrono::seconds(1));
      first = CountPossessions();
    }
  }
  EXPECT_TRUE(Eventually([&] {
    const Possessions last = CountPossessions();
    return last.memory <= first.memory + kLeeway && last.threads <= first.threads &&
           last.files <= first.files;
  })) << "memory "
      << first.memory << " to " << CountPossessions().memory << ", threads " << first.threads
      << " to " << CountPossessions().threads << ", files " << first.files << " to "
      << CountPossessions().files;
}

TEST_F(UsbHub, TwentyFourCamerasAllDeliverWithinTheKernelsLimit) {
  // The helper is called for its spots; its one camera is replaced by the 24 below.
  sim::Scene scene = SceneOfSpots({BenchCamera(1, 12)});
  scene.cameras.clear();
  for (std::uint32_t i = 0; i < 24; ++i) {
    // A new hub starts at i = 0, 6, 12 and 18, which gives four hubs, 100, 106, 112 and 118, with
    // six cameras each.
    if (i % 6 == 0) scene.hubs.push_back({100 + i, 13, 1});
    scene.cameras.push_back(BenchCamera(1 + i, 12));
    scene.cameras.back().hub = scene.hubs.back().serial;
  }
  Play(scene);
  GroupedCameras cameras(scene_, 100);
  EXPECT_EQ(cameras.ExpectTrueGroups(3, 0.1).size(), 3u);
  EXPECT_EQ(Vistrel::HubList().Count(), 4);
}

}  // namespace
