/*
 * Converts camera calibrations between their form in memory and a fixed block of 8480 bytes, and
 * answers questions about an enciphered block. Each accessor deciphers a copy, checks it and takes
 * what it needs, so the caller's block stays enciphered. Only an update writes back, after it has
 * changed the copy and enciphered it anew. A newly formed block is still plain, and the caller has
 * to encipher it before the accessors can read it.
 */
#include "workstation/calibration-engine/files/result_block.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

#include "workstation/calibration-engine/files/result_cipher.h"
#include "workstation/calibration-engine/run/engine_output.h"

namespace {

// Everything in front of the pointer: 42 slots of 4 bytes, 168 in all. An address means nothing in
// a file or another process, and its size depends on the platform.
constexpr size_t kStoredFields = offsetof(CALIB_RESULT, pWandPoints);

bool HasCamera(const std::optional<CalibrationResult>& result, int camera) {
  return result && camera >= 0 && camera < result->camera_count;
}

// What no camera uses is noise, so that equal parts don't show in the enciphered block.
void FillWithNoise(std::span<uint8_t> bytes) {
  std::mt19937 random(std::random_device{}());
  std::ranges::generate(bytes, [&] { return static_cast<uint8_t>(random()); });
}

}  // namespace

CALIB_RESULT FromStored(std::span<const uint8_t, kStoredCalibResultSize> stored) {
  CALIB_RESULT result{};
  std::memcpy(&result, stored.data(), kStoredFields);
  return result;
}

void ToStored(const CALIB_RESULT& result, std::span<uint8_t, kStoredCalibResultSize> stored) {
  std::ranges::fill(stored, uint8_t{0});
  std::memcpy(stored.data(), &result, kStoredFields);
}

// Copies the bytes into real floats first, since a byte array needn't be aligned for them. The
// range ends in front of iWandPoints, which is no float.
bool HasFiniteNumbers(const StoredCalibration& stored) {
  constexpr size_t kFirst = offsetof(CALIB_RESULT, std2Derr);
  std::array<float, (offsetof(CALIB_RESULT, iWandPoints) - kFirst) / sizeof(float)> numbers;
  std::memcpy(numbers.data(), stored.data() + kFirst, sizeof(numbers));
  return std::ranges::all_of(numbers, [](float number) { return std::isfinite(number); });
}

std::optional<CalibrationResult> ReadResultBlock(const uint8_t* block, int size) {
  if (!block || size < CalibrationResultSize()) return {};
  CalibrationResult plain;
  std::memcpy(&plain, block, sizeof(plain));
  DecryptCalibrationResult(reinterpret_cast<uint8_t*>(&plain), sizeof(plain));
  // HasCamera and the array accesses behind it rely on this check: a count of 25 would let camera
  // 24 read past the arrays.
  if (plain.camera_count < 0 || plain.camera_count > CalibrationResult::kMaxCameras) return {};
  return plain;
}

// Enciphers its own copy of the plain data. It can't see the size of the block, so the caller must
// have checked it, as ReadResultBlock does.
void WriteResultBlock(CalibrationResult plain, uint8_t* block) {
  EncryptCalibrationResult(reinterpret_cast<uint8_t*>(&plain), sizeof(plain));
  std::memcpy(block, &plain, sizeof(plain));
}

bool FormCalibrationResult(int camera_count, const CALIB_RESULT* results,
                           const CameraConfiguration* configurations, uint8_t* block, int size) {
  if (camera_count < 1 || camera_count > CalibrationResult::kMaxCameras) {
    LogLine("FormCalibrationResult: Invalid Camera Count (%d)\n", camera_count);
    return false;
  }
  if (!results || !configurations || !block) {
    LogLine("FormCalibrationResult: CameraConfig, CALIB_RESULT, or CalibrationResult is NULL\n");
    return false;
  }
  if (size < CalibrationResultSize()) return false;

  // Nothing can fail from here on, so the block is first touched now. The plain result starts as a
  // copy of the noise, and the places of unused cameras keep it: with 2 cameras, places 2 to 23.
  FillWithNoise({block, static_cast<size_t>(size)});
  CalibrationResult plain;
  std::memcpy(&plain, block, sizeof(plain));
  plain.format = 2;
  plain.camera_count = camera_count;
  for (int i = 0; i < camera_count; ++i) {
    ToStored(results[i], plain.results[i]);
    plain.configurations[i] = configurations[i];
  }
  std::memcpy(block, &plain, sizeof(plain));
  LogLine("FormCalibrationResult: Success\n");
  return true;
}

int CalibrationResultSize() { return sizeof(CalibrationResult); }

int GetCameraCount(const uint8_t* block, int size) {
  const auto plain = ReadResultBlock(block, size);
  return plain ? plain->camera_count : 0;
}

void GetCameraMatrix(int camera, const uint8_t* block, int size, float matrix[16]) {
  std::fill_n(matrix, 16, 0.0F);
  const auto plain = ReadResultBlock(block, size);
  if (!HasCamera(plain, camera)) return;
  const CALIB_RESULT result = FromStored(plain->results[camera]);
  // Spreads the nine values of R over three rows of four: R[3] to R[5] go to matrix[4] to
  // matrix[6], and matrix[7] stays 0. A refused camera leaves matrix[15] at 0, too.
  for (int row = 0; row < 3; ++row) std::copy_n(result.R + 3 * row, 3, matrix + 4 * row);
  std::copy_n(result.C, 3, matrix + 12);
  matrix[15] = 1;
}

void GetCameraConfiguration(int camera, const uint8_t* block, int size,
                            CameraConfiguration* configuration) {
  const auto plain = ReadResultBlock(block, size);
  if (HasCamera(plain, camera)) *configuration = plain->configurations[camera];
}

void UpdateCameraConfiguration(int camera, uint8_t* block, int size,
                               const CameraConfiguration* configuration) {
  auto plain = ReadResultBlock(block, size);
  if (!HasCamera(plain, camera)) return;
  plain->configurations[camera] = *configuration;
  WriteResultBlock(*plain, block);
}
