#pragma once

#include <optional>
#include <vector>

#include "workstation/calibration-engine/matrices/dense_matrix.h"
#include "workstation/calibration-engine/run/calibration_run.h"

// Of a complete, rescaled measurement matrix.
inline constexpr int kRank = 4;

// The column space of a rank-4 matrix with missing entries. Every sample of four columns is
// complete in the cameras that see all four; what is perpendicular to these columns there is
// perpendicular to the whole column space. The basis sought is perpendicular to all that many
// samples give.

// The left null space of all samples, N, is only ever needed as N * N transposed.
struct NullSpace {
  RMatrix normal;  // N * N transposed, 3m x 3m
  int width = 0;   // columns of N
  int used = 0;    // samples that contributed
  int failed = 0;  // samples whose columns had no camera in common
  int tried = 0;
};

NullSpace BuildNullSpace(const RMatrix& m, const RMatrix& known_depths, int central_camera,
                         int trials_per_point, double threshold, CalibrationRun& run);

// 3m x 4, orthonormal. Empty when more than four directions are undetermined.
std::optional<RMatrix> NullSpaceBasis(const NullSpace& null_space, double tolerance);

// One column's image points as a block for linear systems: the points of known depth share column
// 0, every point of unknown depth has a column of its own. When no depth is known, the first point
// defines the scale and takes column 0.
struct SpreadColumn {
  RMatrix block;                     // 3k x (1 + unknown)
  std::vector<int> unknown_cameras;  // positions among the k cameras, one per further column
};
SpreadColumn SpreadDepths(const RMatrix& column, const std::vector<bool>& known_depth);

// Removes and returns a random candidate. There must be one.
int PickRandomColumn(std::vector<int>& candidates, UniformRandom& random);

// C(n, k)
double Binomial(int n, int k);
