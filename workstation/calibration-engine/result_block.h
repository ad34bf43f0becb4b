#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "workstation/calibration-engine/calibration_records.h"

// The inner side of the enciphered result blocks; their exported functions stand in calibration.h.

// One calibrated camera as blocks and files keep it: the 43 slots of a CALIB_RESULT.
using StoredCalibration = std::array<uint8_t, kStoredCalibResultSize>;

// A stored calibration has no wand points: the pointer comes back as null and is stored as 0.
CALIB_RESULT FromStored(std::span<const uint8_t, kStoredCalibResultSize> stored);
void ToStored(const CALIB_RESULT& result, std::span<uint8_t, kStoredCalibResultSize> stored);

// A plain copy of an enciphered block. Nothing when it is too short or has an impossible number of
// cameras, as blocks under other keys nearly always have.
std::optional<CalibrationResult> ReadResultBlock(const uint8_t* block, int size);
// Enciphers the first 8,480 bytes of a block anew.
void WriteResultBlock(CalibrationResult plain, uint8_t* block);
