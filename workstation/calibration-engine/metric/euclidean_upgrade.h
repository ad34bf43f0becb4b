#pragma once

#include <vector>

#include "workstation/calibration-engine/projective/projective_bundle.h"

// Cameras and points up to a similarity, perhaps mirrored. Points have the fourth coordinate 1;
// camera i is P_i = K * [R, -R * C] in pixel coordinates.
struct EuclideanReconstruction {
  RMatrix p;  // 3m x 4
  RMatrix x;  // 4 x n
};

// Finds the metric frame of a projective reconstruction from what is known of every camera: square
// pixels, no skew, and the principal point, which is the origin of the projective reconstruction's
// image coordinates.
EuclideanReconstruction EuclideanUpgrade(const ProjectiveReconstruction& projective,
                                         const std::vector<Eigen::Vector2d>& principal_points);
