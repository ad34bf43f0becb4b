/*
 * Checks that items pushed by several threads all reach one consumer, and in order for each
 * producer. The test ends only when the full count has arrived.
 */
#include <gtest/gtest.h>

#include <memory>
#include <thread>
#include <vector>

#include "camera-library/core/toolkit/queue.h"

namespace {

TEST(Queue, NothingIsLostBetweenProducersAndAWaitingConsumer) {
  constexpr int kProducers = 3, kItems = 500;
  using Item = std::unique_ptr<std::pair<int, int>>;  // producer and number
  Queue<Item> queue;
  std::vector<std::jthread> producers;
  for (int producer = 0; producer < kProducers; ++producer) {
    producers.emplace_back([&queue, producer] {
      for (int i = 0; i < kItems; ++i) {
        queue.Push(std::make_unique<std::pair<int, int>>(producer, i));
      }
    });
  }
  std::vector<int> next(kProducers);
  for (int received = 0; received < kProducers * kItems;) {
    queue.Wait();
    // Several pushes can share one signal, so each wake-up empties the queue until a null item.
    while (Item item = queue.Pop()) {
      EXPECT_EQ(item->second, next[item->first]++);
      ++received;
    }
  }
  EXPECT_TRUE(queue.IsEmpty());
}

}  // namespace
