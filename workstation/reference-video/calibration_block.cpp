/*
 * Packs the calibrations and ids of cameras into one record of fixed size and unpacks them again,
 * plain or enciphered. Both directions go through a CalibrationResult, whose bytes are the block.
 * Reading checks size, version, count and numbers in this order and gives either all cameras or
 * nothing.
 */
#include "workstation/reference-video/calibration_block.h"

#include <algorithm>
#include <cstring>

#include "workstation/calibration-engine/files/result_block.h"

// The record is copied byte for byte, so a change of its layout's size must not go unnoticed.
static_assert(kCalibrationBlockSize == sizeof(CalibrationResult));

std::vector<uint8_t> MakeCalibrationBlock(std::span<const FilmedFrom> cameras, bool enciphered) {
  // Zeroed, so that records without a camera have defined bytes in the block.
  CalibrationResult plain{};
  plain.format = 1;
  plain.camera_count =
      static_cast<int32_t>(std::min<size_t>(cameras.size(), CalibrationResult::kMaxCameras));
  for (int i = 0; i < plain.camera_count; ++i) {
    std::memcpy(plain.results[i], cameras[i].calibration.slots.data(), sizeof(plain.results[i]));
    std::memcpy(plain.configurations[i].bytes, &cameras[i].source_id, sizeof(int32_t));
  }
  std::vector<uint8_t> block(kCalibrationBlockSize);
  if (enciphered) {
    WriteResultBlock(plain, block.data());
  } else {
    std::memcpy(block.data(), &plain, block.size());
  }
  return block;
}

std::optional<std::vector<FilmedFrom>> ReadCalibrationBlock(std::span<const uint8_t> block,
                                                            bool enciphered) {
  if (block.size() < kCalibrationBlockSize) return {};
  std::optional<CalibrationResult> plain;
  if (enciphered) {
    plain = ReadResultBlock(block.data(), kCalibrationBlockSize);
  } else {
    std::memcpy(&plain.emplace(), block.data(), kCalibrationBlockSize);
  }
  // The count must be checked before it sizes the vector and indexes the arrays below.
  if (!plain || plain->format < 1 || plain->format > 2 || plain->camera_count < 1 ||
      plain->camera_count > CalibrationResult::kMaxCameras) {
    return {};
  }
  std::vector<FilmedFrom> cameras(plain->camera_count);
  for (int i = 0; i < plain->camera_count; ++i) {
    StoredCalibration stored;
    std::ranges::copy(plain->results[i], stored.begin());
    // One bad number rejects the whole block, but records beyond the count aren't looked at.
    if (!HasFiniteNumbers(stored)) return {};
    std::memcpy(cameras[i].calibration.slots.data(), stored.data(), stored.size());
    std::memcpy(&cameras[i].source_id, plain->configurations[i].bytes, sizeof(int32_t));
  }
  return cameras;
}
