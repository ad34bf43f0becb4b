/*
 * Runs whole takes against a disk whose work is done only when FinishWork is called, so that a
 * test can act while a take is being prepared or saved. WaitUntil stands in for the window's event
 * loop: it finishes work and lets on_event_ interfere until the wait is over. Two tests follow
 * fixed sequences; the last one mixes commands, timers and frames at random and compares the
 * frames that went into takes with those that came out.
 */
#include "workstation/cameras/recording.h"

#include <gmock/gmock.h>

#include <random>

#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/cameras/take_timer.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/data/testing/frame_groups_for_tests.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"

namespace {

using State = Recording::State;

// A window in front of a slow disk. Whoever holds it up lets it live on.
class SlowDiskTest : public CaptureTest {
 protected:
  SlowDiskTest() {
    is_disk_slow_ = true;
    AddActiveCamera(1);
    StartStopAllCameras(true);
  }

  // Each round may run on_event_, which can itself start a wait, so calls may be nested. Finished
  // work sets the count back; 1000 rounds in a row without any count as a hang.
  void WaitUntil(const std::function<bool()>& is_done, const std::string& /*what*/,
                 const std::function<double()>& get_share) override {
    ++waits_;
    for (int events = 0; !is_done(); ++events) {
      get_share();
      if (on_event_) on_event_();
      if (FinishWork()) events = 0;
      if (events < 1000) continue;
      std::fputs("The program hangs for ever.\n", stderr);
      // Nothing could end the wait any more, so the process ends here instead of blocking the test
      // run.
      std::_Exit(1);
    }
    --waits_;
  }
  bool IsHeldUp() const override { return waits_ > 0; }

  // Empty without a report of the synchronisation device.
  void AddGroup(std::optional<bool> trigger = {}) {
    // The frame id wraps from 255 to 0, and groups are 0.01 apart. Camera 0 brings a marker,
    // camera 1 only an image.
    groups_.Begin(time_ += 0.01).AddCamera(0, ++frame_id_ % 256, {{100, 50, 9}});
    if (trigger) groups_.AddSyncDevice(*trigger);
    SetCompressedImage(groups_.AddCamera(1, frame_id_ % 256, {}), device_, 8);
    // Images follow the points: a group that the 2D takes refuse isn't offered to them.
    const auto result = takes_.AddFrameGroup(groups_.Get());
    if (result != C2DStreamManager::kNotRecording) images_.AddFrameGroup(groups_.Get());
  }
  std::optional<int> ShownStatus() const {
    // From the newest message backwards, as older ones show states that are past. The remainder
    // drops what is added for a missing camera.
    for (auto posted = posted_.rbegin(); posted != posted_.rend(); ++posted) {
      const auto& [message, pane, state] = *posted;
      const bool is_status = message == HostMessage::kStatus;
      if (is_status && pane == static_cast<int>(StatusPane::kCameras))
        return state % kMissingCamera;
    }
    return {};
  }

  // A count and not a flag, because the end of an inner wait must not free the outer one.
  int waits_ = 0;
  std::function<void()> on_event_;  // while somebody waits
  FrameGroupMaker groups_;
  ImageDevice device_{4001, 64, 48};
  double time_ = 0;
};

TEST_F(SlowDiskTest, ATakeGoesThroughItsStatesWhateverIsPressedMeanwhile) {
  Recording& recording = Recording::Get();
  TakeTimer button;
  const auto press_until_settled = [&] {
    while (recording.IsChanging()) {
      // Ends with a press for recording: if it were remembered, a second take would follow the
      // first and the state at the end wouldn't be kKept.
      for (const bool on : {true, false, true}) button.Record(on);
      EXPECT_FALSE(MayMaskCameras() || MayChangeFrameRate());
      // A failure leaves only the lambda; the check of the state after each call then reports it
      // too.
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
    // Cleared first, so that a wait within SetRecordingState doesn't come back here.
    on_event_ = {};
    EXPECT_EQ(Recording::Get().GetState(), State::kEnding);
    EXPECT_TRUE(SetRecordingState(true, true));
  };
  SetRecordingState(false);
  EXPECT_TRUE(Recording::Get().IsRunning() && Recording::Get().IsScratch());
  // Only the first take makes a file; the scratch take that now runs has none.
  EXPECT_EQ(CountTakeFiles(), 1);
}

TEST_F(SlowDiskTest, NoOrderOfThingsLosesATakeHangsOrSaysSomethingWrong) {
  constexpr int kOrders = 1000;
  constexpr int kTrigger = 10;
  int all_recorded = 0;
  for (int order = 0; order < kOrders && !HasFailure(); ++order) {
    SCOPED_TRACE(order);
    // Seeded with the order, which the trace names, so a failing one can be repeated alone.
    std::mt19937 random(order);
    const auto pick = [&](int count) { return static_cast<int>(random() % count); };
    const bool is_triggered = order % 4 == 0;
    Vistrel::CameraManager::X().ApplySyncSettings(
        {.mode = eSyncMode::kCustom, .recordTriggerSource = is_triggered ? kTrigger : 13});
    FollowSyncSettings();
    images_.SetCamera(1, CompressingCamera(device_), order % 3 == 0);
    double now = 0;
    // The bar's clock is now, which moves by one with each Tick, so delays and lengths need no
    // real time.
    TakeTimer operator_bar([&] { return now; });
    int recorded = 0;  // frames that went into takes
    int saved = 0;     // and those that came out of them
    int recorded_images = 0, saved_images = 0;

    const auto add_group = [&] {
      // Asked before the group is added. Scratch takes are left out here and in leave_project, or
      // the sums would differ.
      const bool counts = Recording::Get().IsRunning() && !Recording::Get().IsScratch();
      const int before = takes_.GetTakeStream().GetCapturedCount();
      const int images_before = images_.GetTakeStream().GetCapturedCount();
      // With a trigger, about a third of the groups have no report, a third report it on and a
      // third off.
      AddGroup(is_triggered && pick(3) > 0 ? std::optional(pick(2) == 0) : std::nullopt);
      if (!counts) return;
      // Adds what the take has counted, not one per group, since a take that waits for its trigger
      // may leave a group out.
      recorded += takes_.GetTakeStream().GetCapturedCount() - before;
      recorded_images += images_.GetTakeStream().GetCapturedCount() - images_before;
    };
    const auto leave_project = [&] {
      // May be refused, and then the takes stay for a later call. Otherwise they are counted and
      // removed together, so none is counted twice.
      if (!MayInterruptTake()) return;
      SetRecordingState(false);
      StartStopAllCameras(false);
      for (int take = 0; take < takes_.GetTakeCount(); ++take) {
        if (!takes_.IsScratchTake(take)) saved += takes_.GetTakeFrameCount(take);
      }
      for (int take = 0; take < images_.GetTakeCount(); ++take) {
        if (!images_.IsScratchTake(take)) saved_images += images_.GetTakeFrameCount(take);
      }
      takes_.RemoveAllTakes();
      images_.RemoveAllTakes();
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
          if (Recording::Get().IsRunning() && pick(4) == 0) operator_bar.RecordAtOnce(false);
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
          if (Recording::Get().IsScratch()) SetRecordingState(false);
        },
        leave_project,
    };
    int depth = 0;
    on_event_ = [&] {
      // One event in four does something, at most three deep, because a timer may wait and so
      // raise events itself.
      if (depth > 2 || pick(4) > 0) return;
      ++depth;
      timers[pick(std::size(timers))]();
      --depth;
    };
    for (int step = 0; step < 30; ++step) {
      may_end_take_ = pick(3) > 0;
      if (pick(3) == 0) commands[pick(std::size(commands))]();
      timers[pick(std::size(timers))]();
      // In about half of the steps the work stays undone, so that later commands meet a take in
      // the middle of a change.
      if (pick(2) == 0) FinishWork();
      add_group();
      // Whatever comes of it is shown at once, but the watch sees when the trigger comes.
      if (is_triggered) ShowCameraStatus();
      const auto& take = takes_.GetTakeStream();
      // With a trigger a running take isn't enough: it must have a frame before the status may say
      // so.
      const bool is_recorded =
          Recording::Get().IsRunning() &&
          (!is_triggered || (take.GetInMemory() ? take.GetCount() : take.GetCapturedCount()) > 0);
      // 3 while a take is recorded, 2 while the cameras only run, 1 when they are stopped.
      EXPECT_EQ(ShownStatus(), is_recorded ? 3 : CamerasRunning ? 2 : 1) << step;
    }
    // It refers to locals of this round and could begin another take during the last
    // leave_project, which must not be refused either.
    on_event_ = {};
    may_end_take_ = true;
    leave_project();
    EXPECT_EQ(saved, recorded);
    EXPECT_EQ(saved_images, recorded_images);
    all_recorded += recorded;
    EXPECT_FALSE(Recording::Get().IsRunning() || CamerasRunning);
    // Work left over would otherwise reach into the next order, whose folder is made anew below.
    while (FinishWork()) {
    }
    posted_.clear();
    shown_.clear();
    std::filesystem::remove_all(folder_ / "project");
    std::filesystem::create_directory(folder_ / "project");
    StartStopAllCameras(true);
  }
  // Without this the sums could agree because hardly anything was recorded: it asks for more than
  // one frame per order on average.
  EXPECT_GT(all_recorded, kOrders);
}

}  // namespace
