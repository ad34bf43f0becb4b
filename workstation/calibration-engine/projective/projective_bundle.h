#pragma once

#include <vector>

#include "workstation/calibration-engine/matrices/dense_matrix.h"
#include "workstation/calibration-engine/projective/fill_options.h"
#include "workstation/calibration-engine/run/calibration_run.h"

struct ProjectiveReconstruction {
  RMatrix p;  // 3m x 4 camera matrices
  RMatrix x;  // 4 x n homogeneous points
};

// Refines a projective reconstruction until its reprojection error is least. measured is 2m x n
// with Euclidean image points, holes marked as missing. image_scales holds half the image width and
// height of every camera and only serves the conditioning. A reconstruction whose error is not
// finite comes back as it was.
ProjectiveReconstruction BundleAdjustProjective(const ProjectiveReconstruction& start,
                                                const RMatrix& measured,
                                                const std::vector<Eigen::Vector2d>& image_scales,
                                                const FillOptions& options,
                                                const CalibrationRun& run);
