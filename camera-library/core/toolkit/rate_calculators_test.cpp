/*
 * Checks both rates against real sleeps. As a sleep may last longer than asked, the tests use
 * bounds instead of exact rates.
 */
#include "camera-library/core/toolkit/rate_calculators.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

namespace {

using std::chrono::milliseconds;

TEST(FrameRateCalculator, CountsClosedBucketsOnly) {
  const cPrecisionTimeBase clock;
  cFrameRateCalculator rate;
  rate.Push(30);
  EXPECT_EQ(rate.Calculate(), 0);
  std::this_thread::sleep_for(milliseconds(160));
  // Closes the first bucket; its own 1,000 stay in the open one and mustn't show.
  rate.Push(1000);
  // The clock started before the calculator, so its time is at least the bucket's. The extra
  // millisecond covers the tiny durations of the empty buckets.
  EXPECT_GE(rate.Calculate(), 30 / (clock.Elapsed() + 0.001));
  EXPECT_LE(rate.Calculate(), 30 / 0.15);
}

TEST(DataRateCalculator, DividesBytesByTheTimeTheyTook) {
  cDataRateCalculator rate;
  EXPECT_EQ(rate.Calculate(), 0);
  rate.Push(1000);
  EXPECT_EQ(rate.Calculate(), 0) << "one sample has no duration";
  std::this_thread::sleep_for(milliseconds(20));
  rate.Push(3000);
  EXPECT_GT(rate.Calculate(), 0);
  EXPECT_LE(rate.Calculate(), 4000 / 0.0199);
  EXPECT_EQ(rate.MeanSize(), 2000);
}

}  // namespace
