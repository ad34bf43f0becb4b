/*
 * Feeds numbered frames into a FrameQueue and checks which numbers come out, so that a dropped or
 * reordered frame shows as a wrong number. The helpers share one queue and one running counter, so
 * the newest frame added is next_ - 1 throughout.
 */
#include "workstation/base/frame_queue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

namespace {

class FrameQueueTest : public testing::Test {
 protected:
  void Add(int count) {
    for (int i = 0; i < count; ++i) queue_.Add(std::make_shared<int>(next_++));
  }
  // -1 for none.
  int Take() {
    const auto frame = queue_.Take();
    return frame != nullptr ? *frame : -1;
  }

  static constexpr int kMost = FrameQueue<int>::kMostWaiting;

  FrameQueue<int> queue_{"The test"};
  int next_ = 0;
};

TEST_F(FrameQueueTest, GivesAllThatCameInAMomentInOrder) {
  for (int round = 0; round < 3; ++round) {
    Add(kMost);
    for (int i = 0; i < kMost; ++i) EXPECT_EQ(Take(), round * kMost + i);
    EXPECT_EQ(Take(), -1);
  }
}

TEST_F(FrameQueueTest, WhoDoesNotKeepUpAlwaysGetsTheNewest) {
  // Three frames come while one is worked on.
  int oldest = 0;
  for (int i = 0; i < 100; ++i) {
    Add(3);
    const int frame = Take();
    EXPECT_TRUE(i < kMost || frame == next_ - 1) << frame;
    // The newest frame has age 1; if frames 0 to 2 have come and 0 is taken, its age is 3.
    oldest = std::max(oldest, next_ - frame);
  }
  EXPECT_LE(oldest, kMost);
}

TEST_F(FrameQueueTest, WhoDidNotKeepUpGetsAllFramesOnlyAfterAWhile) {
  constexpr int kWhile = FrameQueue<int>::kFramesToCatchUp;
  Add(kMost + 1);
  EXPECT_EQ(Take(), kMost);
  // A moment in which nothing waits isn't enough, nor a while that is interrupted.
  for (const int kept_up : {1, kWhile - 2}) {
    for (int i = 0; i < kept_up; ++i) {
      Add(1);
      EXPECT_EQ(Take(), next_ - 1);
      EXPECT_EQ(Take(), -1);
    }
    Add(3);
    EXPECT_EQ(Take(), next_ - 1);
    EXPECT_EQ(Take(), -1);
  }
  // This time nothing breaks the run of kWhile rounds, so the three frames added after it come out
  // singly, not just the last.
  for (int i = 0; i < kWhile; ++i) {
    Add(1);
    Take();
  }
  Add(3);
  for (const int frame : {next_ - 3, next_ - 2, next_ - 1, -1}) EXPECT_EQ(Take(), frame);
}

}  // namespace
