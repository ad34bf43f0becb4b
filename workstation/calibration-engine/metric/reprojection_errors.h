#pragma once

#include <vector>

#include "workstation/calibration-engine/metric/euclidean_upgrade.h"

// One camera's wand points and how well the reconstruction explains them.
struct CameraData {
  std::vector<int> seen;  // the samples that the camera saw, ascending
  RMatrix raw_points;     // 3 x seen: pixels as measured
  RMatrix points;         // 3 x seen: pixels without lens distortion

  // The points that are reconstructed as well: their distance from where the reconstruction puts
  // them, their position among those seen and their column in the reconstruction.
  std::vector<double> errors;  // pixels
  std::vector<int> own_index;
  std::vector<int> reconstruction_index;
  double mean2Derr = 0;
  double std2Derr = 0;
};

// Compares all cameras with a reconstruction whose columns are the listed samples, ascending.
void EvaluateReprojection(std::vector<CameraData>& cameras,
                          const EuclideanReconstruction& reconstruction,
                          const std::vector<int>& samples);

// Clears the samples that some camera finds far off in all rows of the m x n mask and returns how
// many there were. Far off is beyond both the tolerance and three standard deviations.
int FindOutliers(const std::vector<CameraData>& cameras, double tolerance, RMatrix& validated);
