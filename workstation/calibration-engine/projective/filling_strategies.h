#pragma once

#include <vector>

#include "workstation/calibration-engine/matrices/dense_matrix.h"
#include "workstation/calibration-engine/projective/fill_options.h"
#include "workstation/calibration-engine/run/calibration_run.h"

// One projective reconstruction of all cameras and points out of a measurement matrix with holes.
struct FilledReconstruction {
  RMatrix p;                         // 3m' x 4; empty when the filling failed
  RMatrix x;                         // 4 x n'
  std::vector<int> missing_cameras;  // what could not be reconstructed, as numbered in the input
  std::vector<int> missing_points;
  FillInfo info;
};

// Solves sub-problems, best first, and writes what they predict into the holes until none is left.
// Measured image points are never changed. Points that only one camera sees take no part.
FilledReconstruction FillMeasurementMatrix(const RMatrix& measurements, const FillOptions& options,
                                           CalibrationRun& run);
