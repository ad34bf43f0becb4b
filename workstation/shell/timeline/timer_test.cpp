/*
 * Plays the target itself: OnTimer notes each id and can stop the timer from inside a tick. Ticks
 * come only when events are handled, so a sleep of the test's thread stands for busy windows.
 */
#include "workstation/shell/timeline/timer.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <iterator>

#include "workstation/ui/testing/user_for_tests.h"

namespace {

class PlaybackTimerTest : public testing::Test, public CTimer::Target {
 protected:
  void OnTimer(int id) override {
    ticks_.push_back(id);
    // With stop_at_ at 0 this never holds, as the list has just grown to at least one.
    if (ticks_.size() == stop_at_) timer_.Stop();
  }
  static auto CountThreads() {
    // Linux keeps one entry here for each thread of the process.
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
  }

  std::vector<int> ticks_;
  size_t stop_at_ = 0;
  CTimer timer_;
};

TEST_F(PlaybackTimerTest, MakesUpForBusyWindowsButDropsTheTicksOfAStoppedRun) {
  timer_.Start(1, this, 250);
  QThread::msleep(50);
  // The first run's event is waiting by now, but none was handled; a 1 among the ticks would show
  // that it outlived its run.
  stop_at_ = 5;
  timer_.Start(2, this, 250);
  QThread::msleep(50);
  int turns_with_ticks = 0;
  size_t seen = 0;
  ASSERT_TRUE(WorkUntil([&] {
    // Counts a turn only if ticks came in it. Five ticks in fewer than five turns prove that one
    // event made up for several.
    turns_with_ticks += std::exchange(seen, ticks_.size()) != ticks_.size();
    return timer_.GetId() == 0;
  }));
  EXPECT_THAT(ticks_, testing::ElementsAre(2, 2, 2, 2, 2));
  EXPECT_LT(turns_with_ticks, 5);
}

TEST_F(PlaybackTimerTest, NeverTicksFasterThanItsPresentRate) {
  const auto begin = std::chrono::steady_clock::now();
  timer_.Start(1, this, 250);
  timer_.SetRate(50);
  ASSERT_TRUE(WorkUntil([&] { return ticks_.size() >= 5; }));
  // Five ticks of 20 ms take 100 ms; at the first rate they would be there after 20.
  EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(100));
}

TEST_F(PlaybackTimerTest, LeavesNoThreadBehind) {
  const auto before = CountThreads();
  for (int run = 0; run < 1000; ++run) {
    timer_.Start(1, this, 1'000'000);
    if (run % 2 == 0) timer_.Stop();
  }
  timer_.Stop();
  EXPECT_TRUE(WorkUntil([&] { return CountThreads() <= before; }));
  // Handles events that stopped runs may have left, which must not tick.
  QApplication::processEvents();
  EXPECT_THAT(ticks_, testing::IsEmpty());
}

}  // namespace
