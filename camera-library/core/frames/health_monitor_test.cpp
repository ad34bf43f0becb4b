/*
 * Tests the monitor through its public methods: what is shown, what expires, and where it is
 * drawn. Reports meant to stay get an hour or no limit, and those meant to expire a millisecond,
 * so the results don't depend on the machine's speed.
 */
#include "camera-library/core/frames/health_monitor.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <string>
#include <thread>

#include "camera-library/core/frames/bitmap.h"
#include "camera-library/core/toolkit/library_clock.h"

namespace Vistrel {
namespace {

// Update has to be called in the loop, because ItemCount doesn't remove expired reports itself.
void WaitForItems(HealthMonitor& health, int count) {
  while (health.ItemCount() != count) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    health.Update();
  }
}

TEST(HealthMonitor, AnInverseTextShowsWhileItsReportIsSilent) {
  HealthMonitor health;
  health.InverseReport(HealthMonitor::kReceivingFrameData, "Not Receiving Frames");
  EXPECT_EQ(health.InverseText(0), "Not Receiving Frames");
  health.Report(HealthMonitor::kReceivingFrameData, 3600, "Receiving Frame Data");
  health.Update();
  EXPECT_EQ(health.ItemCount(), 1);
  EXPECT_EQ(health.ItemText(0), "");
  EXPECT_EQ(health.InverseText(0), "");

  // Reporting the type again replaces the hour by a millisecond.
  health.Report(HealthMonitor::kReceivingFrameData, 0.001, "Receiving Frame Data");
  WaitForItems(health, 0);
  EXPECT_EQ(health.InverseText(0), "Not Receiving Frames");
}

TEST(HealthMonitor, ExpiredReportsGoAndTheOthersKeepTheirOrder) {
  HealthMonitor health;
  for (int type = 2; type <= 6; ++type) {
    // Types 2, 4 and 6 stay, 3 and 5 expire.
    health.Report(type, type % 2 == 0 ? 3600 : 0.001, std::to_string(type));
  }
  // The renewed report keeps its place between 2 and 6.
  health.Report(4, 0, "again");  // for ever
  WaitForItems(health, 3);
  EXPECT_EQ(health.ItemText(0), "2");
  EXPECT_EQ(health.ItemText(1), "again");
  EXPECT_EQ(health.ItemText(2), "6");
  EXPECT_EQ(health.ItemText(3), "");
}

TEST(HealthMonitor, ReportsDontOutliveAResetOfTheClock) {
  HealthMonitor health;
  health.Report(HealthMonitor::kFrameQueueOverflow, 1, "Frame Queue Overflow");
  // The report's start now lies ahead of the clock, so it goes at once, without its second
  // passing.
  ResetLibraryTime();
  health.Update();
  EXPECT_EQ(health.ItemCount(), 0);
}

TEST(HealthMonitor, StaysWithinItsTables) {
  HealthMonitor health;
  // More types than places: the late ones are dropped, as no earlier report has expired.
  for (int type = 0; type < 100; ++type) health.Report(type, 3600, std::string(100, 'x'));
  EXPECT_GE(health.ItemCount(), 13);
  EXPECT_EQ(health.ItemText(0), std::string(39, 'x'));
  // Of these just 0 to 11 are accepted.
  for (int type = -1; type < 100; ++type) health.InverseReport(type, "inverse");
  EXPECT_EQ(health.InverseCount(), 12);
}

TEST(HealthMonitor, WritesUpwardsFromTheLowerLeftCorner) {
  HealthMonitor health;
  health.InverseReport(HealthMonitor::kAlive, "Camera Is Dead");
  health.Report(HealthMonitor::kObjectOverflow, 3600, "Object Overflow");
  Bitmap drawn(200, 100, 0, Bitmap::kDepth32), expected(200, 100, 0, Bitmap::kDepth32);
  health.Rasterize(drawn);
  // 100 - 25 = 75 for the inverse text, and one line of 11 pixels higher, 64, for the report.
  expected.PrintMedium(15, 75, "Camera Is Dead", 0xFFFFFF);
  expected.PrintMedium(15, 64, "Object Overflow", 0xFFFFFF);
  EXPECT_EQ(std::memcmp(drawn.GetBits(), expected.GetBits(), drawn.BufferSize()), 0);
}

}  // namespace
}  // namespace Vistrel
