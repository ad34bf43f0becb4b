/*
 * Pits the frame listener against a thread that sends frames without rest, while the test's own
 * thread removes and adds cameras or resets the time. The group callbacks only count mismatches in
 * atomics. Each round waits for further groups, so every change meets live traffic. The counts are
 * checked after the callback has been taken away.
 */
#include <atomic>
#include <thread>

#include "camera-library/core/frames/frame.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/data/takes/held_frame.h"

namespace {

class FrameListenerConcurrency : public CaptureTest {
 protected:
  // Groups may still be on their way when the test's own variables end.
  void StopLooking() {
    // The pause must cover the assignment, or a group could call on_group_ while it is being
    // replaced.
    const FrameGroupPause pause;
    on_group_ = nullptr;
  }
};

std::vector<MarkerDevice::Point> OnePoint(size_t /*device*/) { return {{100, 50}}; }

// Sends frames as fast as it can for as long as it exists.
class FrameStorm {
 public:
  explicit FrameStorm(std::function<void()> send)
      : thread_([this, send = std::move(send)] {
          while (!stop_) send();
        }) {}
  ~FrameStorm() {
    stop_ = true;
    thread_.join();
  }

 private:
  // Must stay above the thread: members are built in order, and the thread reads this flag at
  // once.
  std::atomic<bool> stop_{false};
  std::thread thread_;
};

TEST_F(FrameListenerConcurrency, EveryFrameHasTheSlotThatTheCameraTableSays) {
  std::vector<std::shared_ptr<CLumoraCam>> cameras;
  for (int serial = 1; serial <= 4; ++serial) {
    AddActiveCamera(serial);
    cameras.push_back(std::static_pointer_cast<CLumoraCam>(DocFindCamera(serial, true)));
  }
  std::atomic<int> misplaced{0};
  on_group_ = [&](const Vistrel::FrameGroup& group) {
    for (int i = 0; i < group.Count(); ++i) {
      const HeldFrame frame(group.GetFrame(i));
      // A frame's user data is its slot, so the table's serial for that slot must be that of the
      // camera which took the frame.
      const uint32_t expected = takes_.GetCameraSerial(group.GetFrameUserData(i));
      misplaced += static_cast<uint32_t>(frame->GetCamera()->Serial()) != expected;
    }
  };
  StartStopAllCameras(true);
  {
    const FrameStorm storm([this] { SendFrame(OnePoint); });
    for (int round = 0; round < 50; ++round) {
      const CLumoraCam& camera = *cameras[round % cameras.size()];
      const int before = groups_;
      CCameraFrameListener::Get().RemoveCamera(camera);
      // With 10 groups before, this waits for the 13th, so groups keep coming while one camera is
      // out.
      EXPECT_TRUE(Eventually([&] { return groups_ > before + 2; }));
      CCameraFrameListener::Get().AddCamera(camera);
    }
  }
  StopLooking();
  EXPECT_EQ(misplaced, 0);
}

TEST_F(FrameListenerConcurrency, TimeBeginsAtZeroAfterEveryReset) {
  AddActiveCamera(1);
  AddActiveCamera(2);
  std::atomic<int> resets{0};
  int seen_resets = 0;
  std::atomic<int> late{0};
  on_group_ = [&](const Vistrel::FrameGroup& group) {
    // Checks only the first group after each reset; later ones rightly have times above zero.
    if (seen_resets == resets) return;
    seen_resets = resets;
    late += group.TimeStamp() != 0;
  };
  StartStopAllCameras(true);
  const FrameStorm storm([this] { SendFrame(OnePoint); });
  for (int round = 0; round < 50; ++round) {
    const int before = groups_;
    {
      // Count and reset change under one pause, so no group can see the new count with the old
      // time.
      const FrameGroupPause pause;
      ++resets;
      CCameraFrameListener::Get().ResetTimeStamps();
    }
    EXPECT_TRUE(Eventually([&] { return groups_ > before + 2; }));
  }
  StopLooking();
  EXPECT_EQ(late, 0);
}

}  // namespace
