/*
 * Checks the calibration block from both sides: what is written must be read back, and the bytes
 * must lie at fixed offsets, since files keep them. Then single fields are changed to see which
 * blocks still count, and random damage must lead to a refusal or to finite numbers.
 */
#include "workstation/reference-video/calibration_block.h"

#include <gmock/gmock.h>

#include <bit>
#include <cstring>
#include <limits>
#include <random>

#include "workstation/calibration-engine/calibration.h"

namespace {

using testing::SizeIs;

// Camera 2 gets 200, 201, 202 and so on, so that a mixed-up record or slot shows. The last slot
// keeps its initial value.
FilmedFrom NumberedCamera(int32_t number) {
  FilmedFrom camera{number, {}};
  for (int i = 0; i < StoredCalibResult::kSlots - 1; ++i) {
    camera.calibration.slots[i] = static_cast<float>(100 * number + i);
  }
  return camera;
}

// Copies bytes, because a block gives no alignment for T.
template <typename T>
void Put(std::vector<uint8_t>& block, size_t offset, T value) {
  std::memcpy(&block.at(offset), &value, sizeof(value));
}

TEST(CalibrationBlock, HasAFixedLayoutAndRoomForTwentyFourCameras) {
  std::vector<FilmedFrom> cameras;
  for (int i = 0; i < 30; ++i) cameras.push_back(NumberedCamera(i + 1));
  std::vector<uint8_t> block = MakeCalibrationBlock(cameras, true);
  const auto read = ReadCalibrationBlock(block, true);
  ASSERT_TRUE(read);
  ASSERT_THAT(*read, SizeIs(24));
  EXPECT_EQ(read->back().source_id, 24);
  EXPECT_EQ(read->back().calibration, cameras[23].calibration);

  ASSERT_EQ(block.size(), 8480U);
  // This deciphers the block in place, so it has to come after the enciphered one was read above.
  ASSERT_TRUE(DecryptCalibrationResult(block.data(), 8480));
  const auto number_at = [&](size_t offset) {
    int32_t number = 0;
    std::memcpy(&number, &block.at(offset), sizeof(number));
    return number;
  };
  EXPECT_EQ(number_at(0), 1);
  EXPECT_EQ(number_at(4), 24);
  EXPECT_EQ(number_at(8), 0);
  // The calibrations begin at byte 28 with 172 bytes for each camera. 24 of them end at 28 + 24 *
  // 172 = 4156, where the configurations begin, 180 bytes each, with the source's id in front.
  EXPECT_EQ(std::memcmp(&block[28 + 172], cameras[1].calibration.slots.data(), 172), 0);
  EXPECT_EQ(number_at(4156 + 180), 2);
  EXPECT_EQ(number_at(4156 + 184), 0);
}

TEST(CalibrationBlock, CountsOnlyWhenEverythingInItCanBeTrue) {
  const FilmedFrom cameras[] = {NumberedCamera(1), NumberedCamera(2)};
  const std::vector<uint8_t> good = MakeCalibrationBlock(cameras, false);
  constexpr float kInfinite = std::numeric_limits<float>::infinity();
  // With two cameras, the record at 28 + 2 * 172 is the first unused one, and an infinite number
  // there does no harm. The same at 28 + 160, in the first camera's record, rejects the block.
  const struct {
    const char* what;
    std::function<void(std::vector<uint8_t>&)> change;
    bool counts;
  } cases[] = {
      {"nothing", [](auto&) {}, true},
      {"the calibration engine's own version", [](auto& b) { Put<int32_t>(b, 0, 2); }, true},
      {"something behind it", [](auto& b) { b.resize(9000, 7); }, true},
      {"a record that isn't used", [](auto& b) { Put(b, 28 + 2 * 172 + 40, kInfinite); }, true},
      {"a byte less", [](auto& b) { b.pop_back(); }, false},
      {"version 0", [](auto& b) { Put<int32_t>(b, 0, 0); }, false},
      {"version 3", [](auto& b) { Put<int32_t>(b, 0, 3); }, false},
      {"no camera", [](auto& b) { Put<int32_t>(b, 4, 0); }, false},
      {"25 cameras", [](auto& b) { Put<int32_t>(b, 4, 25); }, false},
      {"a number that is none", [](auto& b) { Put(b, 28 + 172 + 40, std::nanf("")); }, false},
      {"an infinite number", [](auto& b) { Put(b, 28 + 160, kInfinite); }, false},
  };
  for (const auto& c : cases) {
    std::vector<uint8_t> block = good;
    c.change(block);
    EXPECT_EQ(ReadCalibrationBlock(block, false).has_value(), c.counts) << c.what;
  }
  EXPECT_FALSE(ReadCalibrationBlock(good, true)) << "it isn't enciphered";
}

TEST(CalibrationBlock, SurvivesDamage) {
  // The fixed seed makes a failure repeatable.
  std::mt19937 random(1);
  const FilmedFrom camera = NumberedCamera(7);
  for (int round = 0; round < 1000; ++round) {
    std::vector<uint8_t> block = MakeCalibrationBlock({&camera, 1}, true);
    if (round % 2 == 0) {
      std::ranges::generate(block, [&] { return static_cast<uint8_t>(random()); });
    } else {
      // One bit is flipped: % binds more tightly than <<, so the shift is 0 to 7.
      block[random() % block.size()] ^= static_cast<uint8_t>(1U << random() % 8);
    }
    const auto read = ReadCalibrationBlock(block, true);
    // A refusal is a good answer to damage. What is accepted must be bearable for a camera.
    if (!read) continue;
    for (const FilmedFrom& stored : *read) {
      CCameraBase().ApplyCalibResult(stored.calibration);
      EXPECT_TRUE(std::isfinite(stored.calibration.slots[10]));
    }
  }
}

}  // namespace
