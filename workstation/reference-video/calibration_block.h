#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "workstation/data/scene/camera_base.h"

// From where video cameras film, as the headers of their recordings and a project's "sceneav.cal"
// keep it.
struct FilmedFrom {
  int32_t source_id = 0;
  StoredCalibResult calibration;
};

inline constexpr int kCalibrationBlockSize = 8480;                  // bytes
inline constexpr char kCalibrationBlockName[] = "DISP/0000000008";  // in the header of a video

// At most 24 cameras are kept.
std::vector<uint8_t> MakeCalibrationBlock(std::span<const FilmedFrom> cameras, bool enciphered);
// Of a longer block only the first bytes count. Nothing for a shorter one, another version, a block
// without a camera, and one with a number that isn't finite.
std::optional<std::vector<FilmedFrom>> ReadCalibrationBlock(std::span<const uint8_t> block,
                                                            bool enciphered);
