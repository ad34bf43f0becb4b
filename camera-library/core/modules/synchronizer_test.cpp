/*
 * Checks from a single thread in which order indices leave the stack and the ring, and that
 * releasing or posting one twice has no further effect.
 */
#include "camera-library/core/modules/synchronizer.h"

#include <gtest/gtest.h>

#include <vector>

namespace Vistrel {
namespace {

std::vector<int> TakeAllFree(Synchronizer& pool) {
  std::vector<int> indices;
  for (int index; pool.GetAvailableFrame(index);) indices.push_back(index);
  return indices;
}

TEST(Synchronizer, HandsOutEachIndexOnce) {
  Synchronizer pool;
  EXPECT_EQ(TakeAllFree(pool), (std::vector{9, 8, 7, 6, 5, 4, 3, 2, 1, 0}));
  pool.ReleaseFrame(4);
  pool.ReleaseFrame(4);
  EXPECT_EQ(pool.AvailableCount(), 1);
}

TEST(Synchronizer, CompletedFramesComeInTheirOrder) {
  Synchronizer pool;
  TakeAllFree(pool);
  int index;
  EXPECT_FALSE(pool.GetCompletedFrame(index));
  // Each round moves the ring on by three places, so the fourth starts at place 9 and its indices
  // lie in 9, 0 and 1.
  for (int round = 0; round < 7; ++round) {  // goes round the ring twice
    for (int posted : {3, 7, 1, 7}) pool.PostFrame(posted);
    for (int expected : {3, 7, 1}) {
      ASSERT_TRUE(pool.GetCompletedFrame(index));
      EXPECT_EQ(index, expected);
    }
    EXPECT_FALSE(pool.GetCompletedFrame(index)) << "an index posted twice comes once";
  }
}

}  // namespace
}  // namespace Vistrel
