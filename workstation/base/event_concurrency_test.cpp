/*
 * Checks CEvent and WaitForAny first from one thread, for what setting, taking and resetting leave
 * behind, and then between threads. There a worker sleeps on one event and answers through
 * another, and the test goes on only after the answer.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "workstation/base/event.h"

namespace {

using std::chrono::milliseconds;

constexpr milliseconds kShort{1};
constexpr milliseconds kLong{60'000};  // more than any machine needs

TEST(EventConcurrency, StaysSetUntilOneWaitHasSeenIt) {
  CEvent event;
  EXPECT_FALSE(event.Wait(milliseconds(0)));
  EXPECT_FALSE(event.Wait(kShort));
  event.Set();
  // Two calls bring the counter to 2, but one read takes it all back to 0, so the second wait
  // finds nothing.
  event.Set();
  EXPECT_TRUE(event.Wait(milliseconds(0)));
  EXPECT_FALSE(event.Wait(milliseconds(0)));
  event.Set();
  event.Reset();
  EXPECT_FALSE(event.Wait(milliseconds(0)));
}

TEST(EventConcurrency, TheForemostOfSeveralCountsAndTheOthersStay) {
  CEvent frame, stop;
  EXPECT_EQ(WaitForAny({&stop, &frame}, kShort), std::nullopt);
  frame.Set();
  stop.Set();
  EXPECT_EQ(WaitForAny({&stop, &frame}), 0U);
  EXPECT_EQ(WaitForAny({&stop, &frame}), 1U);
  EXPECT_EQ(WaitForAny({&stop, &frame}, milliseconds(0)), std::nullopt);
}

// What is written before Set must be seen after the wait; the thread sanitizer watches.
TEST(EventConcurrency, HandsWorkFromThreadToThread) {
  constexpr int kRounds = 2000;
  CEvent request, answer, stop;
  // A plain int will do: the worker touches it only between request and answer, and this thread
  // only outside that time.
  int work = 0;
  std::jthread worker([&] {
    while (WaitForAny({&stop, &request}) == 1U) {
      ++work;
      answer.Set();
    }
  });
  for (int round = 0; round < kRounds; ++round) {
    request.Set();
    ASSERT_TRUE(answer.Wait(kLong));
    ASSERT_EQ(work, round + 1);
  }
  // Position 0 ends the worker's loop; without it the jthread's destructor would wait for ever to
  // join.
  stop.Set();
}

TEST(EventConcurrency, WakesOneWaitingThreadForEachTime) {
  constexpr int kThreads = 4;
  CEvent event, woken;
  std::atomic<int> count = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&] {
      event.Wait();
      ++count;
      woken.Set();
    });
  }
  for (int i = 1; i <= kThreads; ++i) {
    event.Set();
    // Setting the event again before a thread has taken it would merge both into one wake-up.
    ASSERT_TRUE(woken.Wait(kLong));
    EXPECT_EQ(count, i);
  }
}

}  // namespace
