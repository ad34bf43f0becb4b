/*
 * Runs two simulated cameras and a synchronisation device against the capture code, and checks
 * what the device gives to a take: rate, timecode and trigger, and what the status bar says of it.
 * The simulation plays on a thread of its own for the whole life of the fixture, while the tests
 * steer it by orders. Orders and settings take effect with a delay, so waits with Eventually or
 * NextGroups stand between a change and the check of it.
 */
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "camera-library/devices/startup_settings.h"
#include "tests/capture/testing/capture_bench.h"
#include "tools/simulated-cameras/simulation.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/cameras/time_base.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/takes/take_file_name.h"

namespace {

// Two Ethernet cameras and the synchronisation device of the scene "sync".
class SyncCapture : public CaptureBench {
 protected:
  SyncCapture() {
    scene_ = ShippedScene("sync");
    // Has to precede the simulation, which is built from this scene.
    scene_.cameras.resize(2);
    simulation_.emplace(scene_, sim::kUsualBroadcastAddress, Reporter());
    player_ = std::thread([this] { simulation_->Run(-1, stop_); });
    setenv("VISTREL_NETWORK_ADAPTERS", "127.13.0.1/24", 1);
    cVistrelStartupSettings::X().EnableEthernetDevices(true);
    Vistrel::CameraManager::X();
    // The tests rely on the device from their first line. It is EXPECT because ASSERT returns from
    // the function, which a constructor doesn't allow.
    EXPECT_TRUE(Eventually([] { return !Vistrel::CameraManager::X().SyncDeviceName().empty(); }));
    ConnectSceneCameras();
    StartStopAllCameras(true);
  }
  // The cameras are let go while the simulation still answers. Then the event ends Run, and the
  // descriptor may be closed only after the join, since the thread uses it until then.
  ~SyncCapture() override {
    CloseDocument();
    Vistrel::CameraManager::DestroyInstance();
    eventfd_write(stop_, 1);
    player_.join();
    close(stop_);
  }

  void ShowMessage(const std::string& text) override {
    if (expected_message_.empty() || text.find(expected_message_) == std::string::npos) {
      CaptureBench::ShowMessage(text);
    }
    // The first message uses up the expectation, whatever it says, and one that doesn't match goes
    // to the bench as well. An empty string thus tells the test that something was shown.
    expected_message_.clear();
  }

  void PostMessage(HostMessage message, int first, int second) override {
    if (message == HostMessage::kStatus &&
        first == static_cast<int>(StatusPane::kSynchronisation)) {
      synchronisation_ = second != 0;
    }
  }

  static void Tell(const std::string& order) {
    EXPECT_EQ(sim::SendOrder(order, sim::kUsualBroadcastAddress), "") << order;
  }

  std::string expected_message_;               // a part of it
  std::atomic<bool> synchronisation_ = false;  // as the status bar says

 private:
  const int stop_ = eventfd(0, EFD_CLOEXEC);
  std::optional<sim::Simulation> simulation_;
  std::thread player_;
};

TEST_F(SyncCapture, ATakeHasTheTimecodeAndTheRateOfTheExternalSignal) {
  constexpr int kLoZ = 2;  // among the periods
  constexpr int kLoZSource = 9;
  Tell("input 2001 lo-z 50");
  EXPECT_TRUE(Eventually([] {
    const auto periods = DocGetSyncInputPeriods();
    // At 50 per second a period lasts 20 ms, so the 2,000,000 are units of 10 ns.
    return periods && (*periods)[kLoZ] == 2'000'000;
  }));
  Vistrel::CameraManager::X().ApplySyncSettings(
      {.mode = eSyncMode::kCustom, .inputSource = kLoZSource});
  FollowSyncSettings();
  EXPECT_TRUE(Eventually([] { return DocGet2DFrameRate() == 50; }));

  Tell("timecode 2001 01:02:03:04");
  // Compares hours and minutes alone, the upper 16 bits: 0x01020304 >> 16 is 0x0102. Seconds and
  // frames may run on meanwhile.
  const auto has_timecode = [](const auto& frame) {
    return frame != nullptr && frame->GetTimecode().valid &&
           frame->GetTimecode().timeCodeWord >> 16 == 0x0102;
  };
  // Awaited before the recording starts, so that the take can't miss the timecode by being too
  // early.
  EXPECT_TRUE(Eventually([&] { return has_timecode(DocGet2DCurrentFrame()); }));
  ASSERT_TRUE(SetRecordingState(true));
  NextGroups(20);
  StartStopAllCameras(false);

  // The take is loaded from its file, so the checks below concern what was saved and not what was
  // still in memory. The path is asked for while the take is current.
  const std::string path = TakeFilePath(DocGet2DTakeFilePath(-1));
  document_->OnNewDocument();
  document_->LoadFile(path);
  EXPECT_EQ(DocGet2DFrameRate(), 50);
  EXPECT_TRUE(std::ranges::any_of(document_->Get2DTakes()->GetTakeStream().GetAll(), has_timecode));
}

// The cameras run on without the signal, but no longer in step with whoever else follows it.
TEST_F(SyncCapture, TheStatusBarTellsWhenTheExternalSignalIsMissing) {
  constexpr int kLoZSource = 9;
  // Each poll calls WatchCapture, as the test has no window that would do it.
  const auto comes_to_show = [this](bool synchronised) {
    return Eventually([&] {
      WatchCapture();
      return synchronisation_ == synchronised;
    });
  };
  EXPECT_TRUE(comes_to_show(true)) << "nobody asked for a signal";
  // The chosen input has no signal yet, so the pane must change although the cameras go on.
  Vistrel::CameraManager::X().ApplySyncSettings(
      {.mode = eSyncMode::kCustom, .inputSource = kLoZSource});
  FollowSyncSettings();
  EXPECT_TRUE(comes_to_show(false));
  Tell("input 2001 lo-z 50");
  EXPECT_TRUE(comes_to_show(true));
  Tell("input 2001 lo-z 0");
  EXPECT_TRUE(comes_to_show(false));
}

// Who believes that it is recorded performs for nothing.
TEST_F(SyncCapture, ATakeThatWaitsForItsTriggerIsNotCalledRecordedAndShowsWhatTheCamerasSee) {
  constexpr int kLoZSource = 9;
  Vistrel::CameraManager::X().ApplySyncSettings(
      {.mode = eSyncMode::kCustom, .recordTriggerSource = kLoZSource});
  FollowSyncSettings();
  // A take without a recording start is one whose trigger is off.
  const auto says_off = [] { return !CurrentDocument().Get2DTakes()->GetRecordingStart(); };
  ASSERT_TRUE(Eventually(says_off));
  ASSERT_TRUE(SetRecordingState(true));
  NextGroups(50);
  EXPECT_EQ(GetTimeInTake(), std::nullopt);
  const auto seen = DocGet2DCurrentFrame();
  ASSERT_NE(seen, nullptr);
  EXPECT_NE(seen->GetAt(-1), nullptr);
  // The picture goes on while the take waits: at about 10 ms a group, 50 groups are half a second.
  EXPECT_GT(seen->GetTimeStamp(), 0.1);

  Tell("record 2001 on");
  EXPECT_TRUE(Eventually([] { return GetTimeInTake().has_value(); }));
  NextGroups(20);
  // The take's time counts from the trigger and the capture's from earlier, so the wait of some 50
  // groups must show as a lag.
  EXPECT_LT(*GetTimeInTake(), GetCaptureTime() - 0.1);
  EXPECT_GT(DocGet2DTakeFrameCount(-1), 0);
  ASSERT_TRUE(SetRecordingState(false));

  // With the trigger off again, this second recording is stopped before it has begun, which the
  // user must be told.
  Tell("record 2001 off");
  ASSERT_TRUE(Eventually(says_off));
  ASSERT_TRUE(SetRecordingState(true));
  NextGroups(5);
  expected_message_ = "the take waited for the trigger";
  ASSERT_TRUE(SetRecordingState(false));
  EXPECT_EQ(expected_message_, "") << "nobody was told";
}

// A cable that is touched, or a switch that hiccups, costs nobody his performance.
TEST_F(SyncCapture, ATakeWaitsForItsTriggerAlsoWhileTheDeviceIsSilent) {
  constexpr int kHiZSource = 10;
  Vistrel::CameraManager::X().ApplySyncSettings(
      {.mode = eSyncMode::kCustom, .recordTriggerSource = kHiZSource});
  FollowSyncSettings();
  ASSERT_TRUE(
      Eventually([] { return !CurrentDocument().Get2DTakes()->GetRecordingStart().has_value(); }));
  ASSERT_TRUE(SetRecordingState(true));
  NextGroups(10);
  Tell("mute 2001");
  NextGroups(70);
  EXPECT_EQ(GetTimeInTake(), std::nullopt);
  Tell("unmute 2001");
  NextGroups(10);
  // The return of the device must not pass for the trigger; only the order below is one.
  EXPECT_EQ(GetTimeInTake(), std::nullopt);
  Tell("record 2001 on");
  EXPECT_TRUE(Eventually([] {
    WatchCapture();  // brings the device back, when it was away for too long
    return GetTimeInTake().has_value();
  }));
  NextGroups(20);
  ASSERT_TRUE(SetRecordingState(false));
  EXPECT_GE(DocGet2DTakeFrameCount(-1), 20);
}

// Not even the program's own user can know when the signal from outside changes.
TEST_F(SyncCapture, ATakesTimeFollowsItsFramesWhateverBecomesOfTheRate) {
  constexpr int kLoZSource = 9;
  // The signal is there beforehand but not chosen, so the take begins at the cameras' own 100
  // frames per second and changes its rate in the middle.
  Tell("input 2001 lo-z 50");
  ASSERT_TRUE(SetRecordingState(true));
  const double before = NextGroups(20).back();
  EXPECT_NEAR(ShortestInterval(), 0.01, 0.002);
  Vistrel::CameraManager::X().ApplySyncSettings(
      {.mode = eSyncMode::kCustom, .inputSource = kLoZSource});
  FollowSyncSettings();
  const auto begin = std::chrono::steady_clock::now();
  const double first = NextGroups(1).back();
  NextGroups(100);
  const double last = NextGroups(1).back();
  const std::chrono::duration<double> passed = std::chrono::steady_clock::now() - begin;
  EXPECT_GT(first, before);
  // The change may cost some time, but must neither turn the clock back nor make it leap.
  EXPECT_LT(first, before + 2);
  // At 50 per second the 100 groups take about 2 s. If their stamps still advanced by 0.01 they
  // would span only 1 s, half of what passed and well outside the 30 percent allowed.
  EXPECT_NEAR(last - first, passed.count(), 0.3 * passed.count());
}

}  // namespace
