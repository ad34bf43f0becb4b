#pragma once

#include <vector>

#include "workstation/calibration-engine/metric/euclidean_upgrade.h"

// How well a reconstruction explains what one camera is trusted with.
struct CameraErrors {
  std::vector<int> columns;    // of the reconstruction, ascending
  std::vector<double> errors;  // pixels from where the reconstruction puts them
  double mean2Derr = 0;
  double std2Derr = 0;
};

// Compares the trusted ones (m x n mask) of the image points (3m x n, relative to the principal
// points) with a reconstruction whose columns are the listed samples.
std::vector<CameraErrors> EvaluateReprojection(const RMatrix& centred,
                                               const std::vector<Eigen::Vector2d>& principal_points,
                                               const RMatrix& trusted,
                                               const EuclideanReconstruction& reconstruction,
                                               const std::vector<int>& samples);

// Clears the samples that some camera finds far off in all rows of the mask and returns how many
// there were. Far off is beyond both the tolerance and three standard deviations.
int FindOutliers(const std::vector<CameraErrors>& cameras, const std::vector<int>& samples,
                 double tolerance, RMatrix& trusted);
