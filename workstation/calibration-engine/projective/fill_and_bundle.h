#pragma once

#include <vector>

#include "workstation/calibration-engine/projective/projective_bundle.h"

struct FilledBundle {
  ProjectiveReconstruction reconstruction;
  std::vector<int> missing_cameras;  // what could not be reconstructed
  std::vector<int> missing_points;
  bool complete = false;  // false: some predictions are not finite, and nothing was adjusted
};

// Fills the holes of the measurement matrix and, unless the options skip it, adjusts the
// reconstruction to the measured image points.
FilledBundle FillAndBundle(const RMatrix& measurements,
                           const std::vector<Eigen::Vector2d>& image_scales,
                           const FillOptions& options, CalibrationRun& run);
