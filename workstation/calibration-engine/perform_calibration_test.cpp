/*
 * Checks what becomes of the caller's block when the calibration itself fails: it is either filled
 * and readable or not touched at all. Both cases return 0, so the tests have to look at the block
 * and the results to tell them apart.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "workstation/calibration-engine/calibration.h"
#include "workstation/calibration-engine/files/result_block.h"

namespace {

using ::testing::Each;
using ::testing::ElementsAre;

constexpr int kSize = 8484;  // no multiple of 8

// Three samples in two cameras, which is too little for a calibration.
class PerformCalibrationTest : public testing::Test {
 protected:
  int Perform(const CameraConfiguration* configurations, int size) {
    const float points[6] = {100, 100, 200, 150, 300, 50};
    const CALIB_PARAM samples[2] = {{640, 480, 3, points}, {320, 240, 3, points}};
    const CALIB_OPTION options{};
    return PerformCalibration(2, samples, results_, configurations, block_.data(), size, &options);
  }

  CALIB_RESULT results_[2] = {};
  // Filled with 7 so that any byte written shows up in the comparison with Each(7).
  std::vector<uint8_t> block_ = std::vector<uint8_t>(kSize, 7);
};

TEST_F(PerformCalibrationTest, FillsTheBlockEvenWhenTheCalibrationFails) {
  CameraConfiguration configurations[2] = {};
  // Set in the second camera, so that a configuration stored at the wrong place would be noticed.
  configurations[1].bytes[179] = 9;
  EXPECT_EQ(Perform(configurations, kSize), 0);
  const auto plain = ReadResultBlock(block_.data(), kSize);
  ASSERT_TRUE(plain);
  EXPECT_EQ(plain->format, 2);
  EXPECT_EQ(plain->camera_count, 2);
  EXPECT_EQ(plain->reserved, 3);
  EXPECT_THAT(plain->reserved_values, ElementsAre(0.02F, 0.2F, 8.0F, 0.157F));
  EXPECT_EQ(FromStored(plain->results[1]).iResX, 320);
  EXPECT_EQ(plain->configurations[1].bytes[179], 9);
}

TEST_F(PerformCalibrationTest, LeavesABlockAloneThatItCannotFill) {
  const CameraConfiguration configurations[2] = {};
  EXPECT_EQ(Perform(nullptr, kSize), 0);
  EXPECT_EQ(Perform(configurations, 8479), 0);
  EXPECT_THAT(block_, Each(7));
  // The results are written before the block is formed, so they are there although the block was
  // refused.
  EXPECT_EQ(results_[1].iResX, 320);
}

}  // namespace
