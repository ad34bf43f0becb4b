/*
 * Runs workers that loop until their stop flag is set, to check restarting, a refused second start
 * and a stop from inside the thread.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "camera-library/core/toolkit/thread_info.h"

namespace {

void RunUntilStopped(ThreadInfo& thread) {
  while (!thread.StopRequested()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

TEST(ThreadInfo, StopsAndStartsAgain) {
  ThreadInfo thread;
  thread.StopThread();  // never started
  std::atomic<int> runs{0};
  for (int i = 0; i < 3; ++i) {
    ASSERT_TRUE(thread.StartThread([&runs](ThreadInfo& self) {
      ++runs;
      RunUntilStopped(self);
    }));
    EXPECT_FALSE(thread.StartThread(RunUntilStopped)) << "runs already";
    thread.StopThread();
    EXPECT_FALSE(thread.IsThreadRunning());
  }
  EXPECT_EQ(runs, 3);
}

TEST(ThreadInfo, AThreadMayStopItself) {
  std::atomic<bool> done{false};
  {
    ThreadInfo thread;
    ASSERT_TRUE(thread.StartThread([&done](ThreadInfo& self) {
      // On its own thread this only sets the flag, so the loop after it ends at once.
      self.StopThread();
      RunUntilStopped(self);
      done = true;
    }));
  }
  // The destructor at the end of the block joined the thread.
  EXPECT_TRUE(done) << "its owner waits for it";
}

}  // namespace
