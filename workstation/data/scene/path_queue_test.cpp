/*
 * Puts 101 paths of 0 to 100 points into a queue, so that a path's length tells which one comes
 * back and the last Put is refused.
 */
#include "workstation/data/scene/path_queue.h"

#include <gtest/gtest.h>

namespace {

TEST(PathQueue, GivesTheOldestPathFirstAndHoldsAHundred) {
  C3DPathQueue queue;
  for (size_t length = 0; length <= 100; ++length) {
    auto path = std::make_unique<C3DPath>();
    path->points.resize(length);
    EXPECT_EQ(queue.Put(std::move(path)), length < 100);
  }
  EXPECT_EQ(queue.Take()->points.size(), 0U);
  EXPECT_EQ(queue.Take()->points.size(), 1U);
  queue.Clear();
  EXPECT_EQ(queue.Take(), nullptr);
}

}  // namespace
