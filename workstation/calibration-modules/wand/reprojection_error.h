#pragma once

#include "workstation/calibration-modules/wand-engine/wand_display.h"
#include "workstation/data/scene/camera_base.h"

// Notes with a camera how well the solution fits it: a calibration from parts doesn't say so, and
// zeros would pass for a perfect one.
inline void StoreReprojectionError(const CWandCameraDisplay& solved, CCameraBase& camera) {
  constexpr int kDeviationSlot = 2, kMeanSlot = 3;  // of the result, which files keep
  auto& slots = camera.calib_result.slots;
  slots[kDeviationSlot] = camera.error_deviation = solved.reprojectionDeviation;
  slots[kMeanSlot] = camera.mean_error = solved.meanReprojectionError;
}
