#pragma once

#include <vector>

#include "workstation/calibration-engine/matrices/dense_matrix.h"
#include "workstation/calibration-engine/projective/fill_options.h"
#include "workstation/calibration-engine/run/calibration_run.h"

// The rank-4 fit M = P * X of a measurement matrix with missing image points and partly unknown
// projective depths. Points and cameras that the known entries don't determine are left out.
struct MatrixCompletion {
  RMatrix p;  // 3m' x 4, the recovered cameras
  RMatrix x;  // 4 x n', the recovered points
  std::vector<int> unrecovered_cameras;
  std::vector<int> unrecovered_points;
  RMatrix scaled_measurements;  // 3m x n: the input with all depths applied
};

// known_depths masks the entries that already carry their depth. central_camera counts from 1; 0
// when there is none. Without a fit every camera and point is unrecovered and the matrices are
// empty.
MatrixCompletion CompleteMeasurementMatrix(const RMatrix& m, const RMatrix& known_depths,
                                           int central_camera, const FillOptions& options,
                                           FillInfo& info, CalibrationRun& run);
