#pragma once

#include <Eigen/Core>
#include <vector>

#include "workstation/calibration-engine/matrices/dense_matrix.h"
#include "workstation/calibration-engine/metric/lens_model.h"

struct CalibratedCamera {
  // Also as the floats that callers and files get.
  bool IsFinite() const;

  Eigen::Matrix3d k = Eigen::Matrix3d::Zero();
  Eigen::Matrix3d r = Eigen::Matrix3d::Zero();
  Eigen::Vector3d centre = Eigen::Vector3d::Zero();
  LensModel lens;
  bool has_lens = false;
  double mean2Derr = 0;
  double std2Derr = 0;
};

struct CalibrationOutcome {
  std::vector<CalibratedCamera> cameras;
  RMatrix wand_points;  // 3 x n; empty when nothing was reconstructed
};

// Brings an outcome into its final frame: never mirrored, the wand points' centroid at the origin,
// the cameras' average orientation as the axes and their mean distance 2. Throws a
// ReconstructionFailure when the cameras contradict each other about left and right.
void NormalizeOutcome(CalibrationOutcome& outcome);
