#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "workstation/calibration-engine/calibration.h"
#include "workstation/calibration-modules/wand_samples.h"
#include "workstation/data/scene/camera_base.h"

// Cameras fit fewer samples than these well even when they stand centimetres from their places.
inline constexpr int kReliableWandSamples = 100;

// Why a calibration has failed.
struct WandFailure {
  std::string reason;  // half a sentence
  // The numbers of those to look at, if it is due to some of them.
  std::vector<uint32_t> cameras = {};
  bool needs_new_samples = false;    // no calculation from these can succeed
  bool shows_three_markers = false;  // it is rather a take of the three-marker wand
};

// Calibrates the cameras from the samples of one waved marker, which were chosen with this minimum
// of cameras. Takes seconds. Empty when it fails, of which it tells `failure` if that is given, or
// is cancelled.
//
// Behind the engine's own lines, the output callback hears what the result is worth: which cameras
// have too few usable samples and the likely reason, and whether there were too few in all.
std::vector<StoredCalibResult> CalibrateFromWand(const std::vector<WandCamera>& cameras,
                                                 int minimum_cameras,
                                                 const CalibrationControl& control = {},
                                                 WandFailure* failure = nullptr);
