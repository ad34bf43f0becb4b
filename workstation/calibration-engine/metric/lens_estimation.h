#pragma once

#include "workstation/calibration-engine/metric/lens_model.h"
#include "workstation/calibration-engine/run/calibration_run.h"

struct LensEstimationOptions {
  int field_of_view = 50;  // degrees, of the first guess
  // k1, k2, p1, p2; the others stay 0.
  bool estimate[4] = {true, false, false, false};
};

// The focal lengths and the lens distortion with which a camera sees world points (3 x n) at pixels
// (2 x n) best. The principal point stays at the centre of the image.
LensModel EstimateLensDistortion(const RMatrix& world, const RMatrix& pixels,
                                 const LensEstimationOptions& options, int width, int height,
                                 const CalibrationRun& run);
