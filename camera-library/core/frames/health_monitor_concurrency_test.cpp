/*
 * Lets four threads report six types while another draws, and checks that no type gets a second
 * entry.
 */
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "camera-library/core/frames/bitmap.h"
#include "camera-library/core/frames/health_monitor.h"

namespace Vistrel {
namespace {

TEST(HealthMonitorConcurrency, ManyThreadsReportWhileOneDraws) {
  HealthMonitor health;
  std::vector<std::jthread> reporters;
  for (int thread = 0; thread < 4; ++thread) {
    reporters.emplace_back([&health, thread] {
      for (int i = 0; i < 300; ++i) health.Report((thread + i) % 6, 3600, "report");
    });
  }
  Bitmap bitmap(200, 200, 0, Bitmap::kDepth8);
  for (int i = 0; i < 20; ++i) health.Rasterize(bitmap);
  // Destroying a jthread joins it, so the items are counted after the last report.
  reporters.clear();
  EXPECT_EQ(health.ItemCount(), 6) << "one item for each type";
}

}  // namespace
}  // namespace Vistrel
