#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "workstation/calibration-engine/run/calibration_records.h"

// The inner side of the enciphered result blocks; their exported functions stand in calibration.h.

// One calibrated camera as blocks and files keep it: the 43 slots of a CALIB_RESULT.
using StoredCalibration = std::array<uint8_t, kStoredCalibResultSize>;

// A stored calibration has no wand points: the pointer comes back as null and is stored as 0.
CALIB_RESULT FromStored(std::span<const uint8_t, kStoredCalibResultSize> stored);
void ToStored(const CALIB_RESULT& result, std::span<uint8_t, kStoredCalibResultSize> stored);
// Whether all its floats are finite.
bool HasFiniteNumbers(const StoredCalibration& stored);

// A plain copy of an enciphered block. Nothing when it is too short or has an impossible number of
// cameras, as blocks under other keys nearly always have.
std::optional<CalibrationResult> ReadResultBlock(const uint8_t* block, int size);
// Enciphers the first 8,480 bytes of a block anew.
void WriteResultBlock(CalibrationResult plain, uint8_t* block);

// Forms a plain block of format 2; false when an argument is invalid (the block stays untouched).
bool FormCalibrationResult(int camera_count, const CALIB_RESULT* results,
                           const CameraConfiguration* configurations, uint8_t* block, int size);

// Exported, for outside programs.
extern "C" {
// The size of a result block: 8480.
int CalibrationResultSize();

// Accessors of an enciphered block. They leave it enciphered; an invalid block or camera gives a
// zero matrix, an unchanged configuration and a count of 0.
void GetCameraMatrix(int camera, const uint8_t* block, int size, float matrix[16]);
void GetCameraConfiguration(int camera, const uint8_t* block, int size,
                            CameraConfiguration* configuration);
void UpdateCameraConfiguration(int camera, uint8_t* block, int size,
                               const CameraConfiguration* configuration);
int GetCameraCount(const uint8_t* block, int size);
}
