/*
 * Runs calibrations on threads of their own, to see that they leave each other's results alone and
 * that a running one can be stopped. The seed is fixed, so that two runs over the same samples can
 * be compared for equal numbers.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "workstation/calibration-engine/calibration.h"
#include "workstation/calibration-engine/testing/synthetic_wand.h"

namespace {

std::vector<CALIB_RESULT> Calibrated(const SyntheticWand& wand, int& success,
                                     std::stop_token cancel = {}) {
  std::vector<CALIB_RESULT> results(wand.Samples().size());
  success = CalibrateWithControl(static_cast<int>(results.size()), wand.Samples().data(),
                                 results.data(), {}, {.cancel = cancel, .seed = 7});
  return results;
}

TEST(CalibrationConcurrency, CalibrationsSideBySideDoNotDisturbEachOther) {
  const SyntheticWand good({.cameras = 4, .samples = 40}, 1);
  // The driver wants at least 20 samples, so 15 are bound to fail.
  const SyntheticWand hopeless({.cameras = 4, .samples = 15}, 1);
  int alone, together, failure;
  const std::vector<CALIB_RESULT> expected = Calibrated(good, alone);
  std::vector<CALIB_RESULT> results;
  {
    // Both threads are joined at the end of this block, before their results are read.
    std::jthread first([&] { results = Calibrated(good, together); });
    std::jthread second([&] { Calibrated(hopeless, failure); });
  }
  EXPECT_EQ(alone, 1);
  EXPECT_EQ(together, 1);
  EXPECT_EQ(failure, 0);
  for (size_t i = 0; i < expected.size(); ++i) EXPECT_EQ(results[i].K[0], expected[i].K[0]);
}

std::atomic<int> line_count = 0;

TEST(CalibrationConcurrency, ACancelledCalibrationEndsAndWritesNothing) {
  const SyntheticWand wand({.cameras = 8, .samples = 500}, 1);
  std::stop_source cancel;
  SetOutputCallback([](int, const char*) { ++line_count; });
  // Neither of the values that a calibration returns, so the 0 below must come from the call.
  int success = -1;
  std::vector<CALIB_RESULT> results;
  {
    std::jthread calibration([&] { results = Calibrated(wand, success, cancel.get_token()); });
    while (line_count < 30) std::this_thread::yield();  // well under way
    cancel.request_stop();
  }
  SetOutputCallback(nullptr);
  EXPECT_EQ(success, 0);
  // The records start zeroed, so a 0 here shows that not even the resolution was stored.
  EXPECT_EQ(results[0].iResX, 0);
  EXPECT_EQ(results[0].K[0], 0);
}

}  // namespace
