#pragma once

#include <vector>

#include "workstation/calibration-engine/matrices/dense_matrix.h"
#include "workstation/calibration-engine/projective/fill_options.h"
#include "workstation/calibration-engine/run/calibration_run.h"

// A projective reconstruction of some cameras and points: projective depths from the epipolar
// geometry of camera pairs, then a rank-4 fit of the depth-scaled measurements.

// How a camera's depths follow from those of its reference camera.
struct EpipolarLink {
  int reference = -1;   // the partner camera; -1 for a camera without one
  RMatrix fundamental;  // 3 x 3; empty when the two share fewer than 8 points
  RMatrix epipole;      // 3 x 1, in this camera's image
};

// F with q1' * F * q2 = 0 over the points that both cameras of a 6 x n pair matrix know. Empty with
// fewer than 8 of them.
RMatrix EstimateFundamental(const RMatrix& pair);

// Links every camera to the central one (counted from 1) or, when that is 0, to the one before it.
std::vector<EpipolarLink> EstimateEpipolarGeometry(const RMatrix& m, int central_camera);

struct ProjectiveDepths {
  RMatrix depths;  // m x n, 1 where undetermined
  RMatrix known;   // m x n mask of the determined ones
};
ProjectiveDepths EstimateDepths(const RMatrix& m, int central_camera,
                                const std::vector<EpipolarLink>& links);

// The longest run of known entries in every column of a mask.
struct KnownRun {
  int start = 0;
  int length = 0;
};
std::vector<KnownRun> LongestKnownRun(const RMatrix& known);

// Scales columns and cameras in turns until all image points have about the same size.
void BalanceDepths(RMatrix& b, const CalibrationRun& run);

struct SubproblemSolution {
  RMatrix p;                                 // 3m' x 4
  RMatrix x;                                 // 4 x n'
  std::vector<int> unreconstructed_cameras;  // positions in the sub-problem
  std::vector<int> unreconstructed_points;
  RMatrix scaled_measurements;  // 3m x n: all points of the sub-problem times their depths
};

// all_points and chosen_points hold the same cameras' normalised rows; the first gives the epipolar
// geometry, the second what is to be reconstructed.
SubproblemSolution SolveSubproblem(const RMatrix& all_points, const RMatrix& chosen_points,
                                   int central_camera, const FillOptions& options, FillInfo& info,
                                   CalibrationRun& run);
