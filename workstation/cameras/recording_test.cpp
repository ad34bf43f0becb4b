#include "workstation/cameras/recording.h"

#include <gmock/gmock.h>

#include <deque>
#include <random>
#include <thread>

#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/cameras/take_timer.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/data/testing/frame_groups_for_tests.h"

namespace {

using State = Recording::State;

// A window in front of a slow disk: what waits for the disk is done when the test says so, and
// whoever holds up the window lets it live on.
class SlowDiskTest : public CaptureTest, public DiskWorker {
 protected:
  SlowDiskTest() {
    SetDiskWorker(this);
    AddActiveCamera(1);
    StartStopAllCameras(true);
  }
  void TearDown() override {
    CaptureTest::TearDown();
    SetDiskWorker(nullptr);
  }

  void Do(DiskWork work) override { works_.push_back(std::move(work)); }
  bool FinishWork() {
    if (works_.empty()) return false;
    const DiskWork work = std::move(works_.front());
    works_.pop_front();
    work.work();
    work.then();
    return true;
  }
  void WaitForDisk(const std::string& /*what*/, const std::function<void()>& work,
                   const std::function<double()>& /*get_share*/) override {
    std::atomic<bool> is_done = false;
    const std::jthread worker([&] {
      work();
      is_done = true;
    });
    const auto patience = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (!is_done) {
      if (on_event_) on_event_();
      if (!FinishWork()) std::this_thread::yield();
      if (std::chrono::steady_clock::now() < patience) continue;
      std::fputs("The program hangs for ever.\n", stderr);
      std::_Exit(1);
    }
  }

  // Empty without a report of the synchronisation device.
  void AddGroup(std::optional<bool> trigger = {}) {
    groups_.Begin(time_ += 0.01).AddCamera(0, ++frame_id_ % 256, {{100, 50, 9}});
    if (trigger) groups_.AddSyncDevice(*trigger);
    takes_.AddFrameGroup(groups_.Get());
  }
  std::optional<int> ShownStatus() const {
    for (auto posted = posted_.rbegin(); posted != posted_.rend(); ++posted) {
      const auto& [message, pane, state] = *posted;
      const bool is_status = message == HostMessage::kStatus;
      if (is_status && pane == static_cast<int>(StatusPane::kCameras))
        return state % kMissingCamera;
    }
    return {};
  }

  std::deque<DiskWork> works_;
  std::function<void()> on_event_;  // while somebody waits
  FrameGroupMaker groups_;
  double time_ = 0;
};

TEST_F(SlowDiskTest, ATakeGoesThroughItsStatesWhateverIsPressedMeanwhile) {
  Recording& recording = Recording::Get();
  TakeTimer button;
  const auto press_until_settled = [&] {
    while (recording.IsChanging()) {
      for (const bool on : {true, false, true}) button.Record(on);
      ASSERT_TRUE(FinishWork());
    }
  };
  button.Record(true);
  EXPECT_EQ(recording.GetState(), State::kPreparing);
  press_until_settled();
  ASSERT_EQ(recording.GetState(), State::kRunning);
  AddGroup();
  button.Record(false);
  EXPECT_EQ(recording.GetState(), State::kEnding);
  EXPECT_EQ(ShownStatus(), 2) << "nobody is recorded any more";
  press_until_settled();
  EXPECT_EQ(recording.GetState(), State::kKept) << "nobody has asked for another take";
  EXPECT_EQ(CountTakeFiles(), 1);
  EXPECT_EQ(DocGet2DTakeFrameCount(0), 1);
}

// As the wizard's countdown did while the main window's take was being saved: both waited for ever.
TEST_F(SlowDiskTest, ATakeThatBeginsWhileAnotherIsSavedComesAfterIt) {
  ASSERT_TRUE(SetRecordingState(true));
  AddGroup();
  on_event_ = [this] {
    on_event_ = {};
    EXPECT_EQ(Recording::Get().GetState(), State::kEnding);
    EXPECT_TRUE(SetRecordingState(true, true));
  };
  SetRecordingState(false);
  EXPECT_TRUE(TakeBeingRecorded && Recording::Get().IsScratch());
  EXPECT_EQ(CountTakeFiles(), 1);
}

TEST_F(SlowDiskTest, NoOrderOfThingsLosesATakeHangsOrSaysSomethingWrong) {
  constexpr int kOrders = 1000;
  constexpr int kTrigger = 10;
  int all_recorded = 0;
  for (int order = 0; order < kOrders && !HasFailure(); ++order) {
    SCOPED_TRACE(order);
    std::mt19937 random(order);
    const auto pick = [&](int count) { return static_cast<int>(random() % count); };
    const bool is_triggered = order % 4 == 0;
    Vistrel::CameraManager::X().ApplySyncSettings(
        {.mode = eSyncMode::kCustom, .recordTriggerSource = is_triggered ? kTrigger : 13});
    FollowSyncSettings();
    double now = 0;
    TakeTimer operator_bar([&] { return now; });
    int recorded = 0;  // frames that went into takes
    int saved = 0;     // and those that came out of them

    const auto add_group = [&] {
      const bool counts = Recording::Get().IsRunning() && !Recording::Get().IsScratch();
      const int before = takes_.GetTakeStream().GetCapturedCount();
      AddGroup(is_triggered && pick(3) > 0 ? std::optional(pick(2) == 0) : std::nullopt);
      if (counts) recorded += takes_.GetTakeStream().GetCapturedCount() - before;
    };
    const auto leave_project = [&] {
      if (!MayInterruptTake()) return;
      SetRecordingState(false);
      StartStopAllCameras(false);
      for (int take = 0; take < takes_.GetTakeCount(); ++take) {
        if (!takes_.IsScratchTake(take)) saved += takes_.GetTakeFrameCount(take);
      }
      takes_.RemoveAllTakes();
    };
    const std::function<void()> timers[] = {
        [&] {
          now += 1;
          operator_bar.Tick();
        },
        add_group,
        [&] {  // a wizard's countdown
          if (CamerasRunning && pick(8) == 0 && MayChangeCameras()) SetRecordingState(true, true);
        },
        [&] {  // a device ends the take
          if (TakeBeingRecorded && pick(4) == 0) operator_bar.RecordAtOnce(false);
        },
    };
    const std::function<void()> commands[] = {
        [&] {
          operator_bar.start_delay = pick(3);
          operator_bar.length = pick(3);
          operator_bar.Record(pick(3) > 0);
        },
        [&] { StartStopAllCameras(pick(6) > 0); },
        [&] {  // a wizard is cancelled
          if (takes_.GetTakeStream().GetInMemory()) SetRecordingState(false);
        },
        leave_project,
    };
    int depth = 0;
    on_event_ = [&] {
      if (depth > 2 || pick(4) > 0) return;
      ++depth;
      timers[pick(std::size(timers))]();
      --depth;
    };
    for (int step = 0; step < 30; ++step) {
      may_end_take_ = pick(3) > 0;
      if (pick(3) == 0) commands[pick(std::size(commands))]();
      timers[pick(std::size(timers))]();
      add_group();
      if (pick(2) == 0) FinishWork();
      if (TakeBeingRecorded && is_triggered) continue;  // the watch tells when the trigger comes
      EXPECT_EQ(ShownStatus(), TakeBeingRecorded ? 3 : CamerasRunning ? 2 : 1) << step;
    }
    on_event_ = {};
    may_end_take_ = true;
    leave_project();
    EXPECT_EQ(saved, recorded);
    all_recorded += recorded;
    EXPECT_FALSE(TakeBeingRecorded || CamerasRunning);
    while (FinishWork()) {
    }
    posted_.clear();
    shown_.clear();
    std::filesystem::remove_all(folder_ / "project");
    std::filesystem::create_directory(folder_ / "project");
    StartStopAllCameras(true);
  }
  EXPECT_GT(all_recorded, kOrders);
}

}  // namespace
