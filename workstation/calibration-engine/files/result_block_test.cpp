/*
 * Tests the byte layout of a result block, the answers and updates through its enciphered form,
 * and the refusal of bad sizes, counts and camera numbers. MakeBlock forms a plain block whose
 * numbers tell their camera and slot, and Enciphered turns a copy into the form that the accessors
 * expect. The expected values are worked out from byte positions, so a shifted layout shows up.
 * The last test feeds in noise and turned bits from a fixed seed.
 */
#include "workstation/calibration-engine/files/result_block.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <random>
#include <vector>

#include "workstation/calibration-engine/calibration.h"

namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using Block = std::vector<uint8_t>;

// Written out instead of asking CalibrationResultSize, so a struct that changes its size fails the
// layout test.
constexpr int kSize = 8480;

// Camera i has 1000 * i + slot in its slots 2 to 40 and i in its configuration.
Block MakeBlock(int cameras) {
  std::vector<CALIB_RESULT> results(static_cast<size_t>(cameras));
  std::vector<CameraConfiguration> configurations(results.size());
  for (int i = 0; i < cameras; ++i) {
    CALIB_RESULT& result = results[static_cast<size_t>(i)];
    // These 41 slots end just in front of iWandPoints, so the copy leaves that number and the null
    // pointer behind it alone.
    float slots[41] = {};
    for (int slot = 2; slot < 41; ++slot) slots[slot] = static_cast<float>(1000 * i + slot);
    std::memcpy(&result, slots, sizeof(slots));
    result.iWandPoints = 77;
    std::ranges::fill(configurations[static_cast<size_t>(i)].bytes, static_cast<uint8_t>(i));
  }
  Block block(kSize);
  EXPECT_TRUE(
      FormCalibrationResult(cameras, results.data(), configurations.data(), block.data(), kSize));
  return block;
}

Block Enciphered(Block block) {
  EXPECT_TRUE(EncryptCalibrationResult(block.data(), static_cast<int>(block.size())));
  return block;
}

TEST(ResultBlock, HasAFixedLayout) {
  EXPECT_EQ(CalibrationResultSize(), kSize);
  // With 24 cameras each place is in use, so the last one holds known values instead of noise.
  const Block block = MakeBlock(24);
  int32_t header[2];
  float last_camera[43];
  std::memcpy(header, block.data(), sizeof(header));
  // The header takes 28 bytes and each calibration 172, so camera 23 starts at 28 + 3956 = 3984.
  // Its slot 40 holds 1000 * 23 + 40 = 23040.
  std::memcpy(last_camera, &block[28 + 23 * 172], sizeof(last_camera));
  EXPECT_THAT(header, ElementsAre(2, 24));
  EXPECT_EQ(last_camera[40], 23'040);
  EXPECT_EQ(std::bit_cast<int32_t>(last_camera[41]), 77);
  EXPECT_EQ(std::bit_cast<int32_t>(last_camera[42]), 0);
  // The configurations start at 28 + 24 * 172 = 4156 and take 180 bytes each, so the last one
  // starts at 4156 + 23 * 180 = 8296.
  EXPECT_THAT(std::span(block).subspan(8296, 180), Each(23));
}

TEST(ResultBlock, AnswersFromTheEncipheredBlock) {
  const Block block = Enciphered(MakeBlock(2));
  EXPECT_EQ(GetCameraCount(block.data(), kSize), 2);
  float matrix[16];
  GetCameraMatrix(1, block.data(), kSize, matrix);
  // Camera 1 holds 1000 plus the slot number: slots 13 to 21 fill the first three rows, and slots
  // 25 to 27 the last one.
  EXPECT_THAT(matrix, ElementsAre(1013, 1014, 1015, 0, 1016, 1017, 1018, 0, 1019, 1020, 1021, 0,
                                  1025, 1026, 1027, 1));
  CameraConfiguration configuration{};
  GetCameraConfiguration(1, block.data(), kSize, &configuration);
  EXPECT_THAT(configuration.bytes, Each(1));
}

TEST(ResultBlock, ReplacesOneConfiguration) {
  const Block old_block = MakeBlock(3);
  Block block = Enciphered(old_block);
  CameraConfiguration configuration;
  std::ranges::fill(configuration.bytes, uint8_t{9});
  UpdateCameraConfiguration(1, block.data(), kSize, &configuration);

  // Starts from the same formed block, because a second one would have other noise in the places
  // of its 21 unused cameras. The comparison then also shows that the update changed nothing else.
  Block expected = old_block;
  std::ranges::fill(std::span(expected).subspan(4156 + 180, 180), uint8_t{9});
  ASSERT_TRUE(DecryptCalibrationResult(block.data(), kSize));
  EXPECT_EQ(block, expected);
}

TEST(ResultBlock, RefusesWhatItDoesNotHold) {
  const Block good = Enciphered(MakeBlock(2));
  Block too_many = MakeBlock(2);
  // Byte 4 is the low byte of the camera count, behind the 4 bytes of the format. It is changed
  // while the block is plain, so the block deciphers properly and is refused for its count alone.
  too_many[4] = 25;
  too_many = Enciphered(too_many);
  struct Case {
    const char* name;
    Block block;
    int size;
    int camera;
  };
  for (const Case& c :
       {Case{"short block", good, kSize - 1, 0}, Case{"no such camera", good, kSize, 2},
        Case{"camera -1", good, kSize, -1}, Case{"25 cameras", too_many, kSize, 0}}) {
    SCOPED_TRACE(c.name);
    Block block = c.block;
    // Starts with values other than 0, so a matrix that was left untouched fails the check.
    float matrix[16] = {5, 5};
    GetCameraMatrix(c.camera, block.data(), c.size, matrix);
    EXPECT_THAT(matrix, Each(0));
    CameraConfiguration configuration{{7, 7}};
    GetCameraConfiguration(c.camera, block.data(), c.size, &configuration);
    EXPECT_EQ(configuration.bytes[0], 7);
    UpdateCameraConfiguration(c.camera, block.data(), c.size, &configuration);
    EXPECT_EQ(block, c.block);
    // A wrong camera number doesn't make the block itself invalid, so in those two cases the count
    // is still 2.
    EXPECT_EQ(GetCameraCount(block.data(), c.size), c.block == good && c.size == kSize ? 2 : 0);
  }
}

TEST(ResultBlock, StaysUntouchedWhenItCannotBeFormed) {
  const std::vector<CALIB_RESULT> results(25);
  const std::vector<CameraConfiguration> configurations(25);
  // Noise written before a failed check would show among the threes.
  Block block(kSize, 3);
  EXPECT_FALSE(
      FormCalibrationResult(25, results.data(), configurations.data(), block.data(), kSize));
  EXPECT_FALSE(
      FormCalibrationResult(0, results.data(), configurations.data(), block.data(), kSize));
  EXPECT_FALSE(FormCalibrationResult(2, results.data(), nullptr, block.data(), kSize));
  EXPECT_FALSE(
      FormCalibrationResult(2, results.data(), configurations.data(), block.data(), kSize - 1));
  EXPECT_THAT(block, Each(3));
}

// For the address sanitizer. Half of the blocks are noise, the others have some bits turned.
TEST(ResultBlock, SurvivesDamage) {
  std::mt19937 random(1);
  const Block good = Enciphered(MakeBlock(24));
  for (int i = 0; i < 1000; ++i) {
    Block block = good;
    if (i % 2 == 0) {
      std::ranges::generate(block, [&] { return static_cast<uint8_t>(random()); });
    } else {
      // Half of these hit the block that holds the number of cameras.
      const size_t range = i % 4 == 1 ? 8 : block.size();
      for (int bit = 0; bit < 3; ++bit) block[random() % range] ^= 1 << random() % 8;
    }
    // Runs from -3 to 26, so some numbers lie below 0 and some above the last possible camera, 23.
    const int camera = static_cast<int>(random() % 30) - 3;
    float matrix[16];
    GetCameraMatrix(camera, block.data(), kSize, matrix);
    const CameraConfiguration configuration{};
    UpdateCameraConfiguration(camera, block.data(), kSize, &configuration);
    const float markers[9] = {0, 0, 1, 0, 0, 0, 1, 0, 0};
    GroundPlaneCalculation(1, 0, markers, block.data(), kSize);
    // The cast turns a negative count into a very large one, so a single comparison checks both
    // ends of the range.
    ASSERT_LE(static_cast<unsigned>(GetCameraCount(block.data(), kSize)), 24U);
  }
}

}  // namespace
