#pragma once

#include <vector>

#include "workstation/calibration-engine/calibration.h"
#include "workstation/calibration-modules/wand_samples.h"
#include "workstation/data/scene/camera_base.h"

// Calibrates the cameras from the samples of one waved marker, which were chosen with this minimum
// of cameras. Takes seconds. Empty when it fails or is cancelled.
std::vector<StoredCalibResult> CalibrateFromWand(const std::vector<WandCamera>& cameras,
                                                 int minimum_cameras,
                                                 const CalibrationControl& control = {});
