#pragma once

#include "workstation/calibration-engine/matrices/dense_matrix.h"
#include "workstation/calibration-engine/run/calibration_run.h"

// Which wand samples each camera can be trusted with. Every camera is checked by epipolar geometry
// against the camera that shares most samples with it, then against others for what that one
// missed.
//
// measurements is 3m x n with homogeneous, centred image points; visibility and the result are
// m x n masks. tolerance limits the squared distance from the epipolar line, in square pixels.
// Throws a CalibrationFailure that names a camera which shares fewer than 7 samples with any other.
RMatrix ValidateByPairs(const RMatrix& measurements, const RMatrix& visibility, double tolerance,
                        CalibrationRun& run);

struct FundamentalModel {
  RMatrix f;        // empty when no model has more than 8 inliers
  RMatrix inliers;  // 1 x n mask
};

// The fundamental matrix with most inliers among those of random samples of 7 points and their
// refits. pairs is 6 x n with n of at least 7.
FundamentalModel RansacFundamental(const RMatrix& pairs, double threshold, double refit_threshold,
                                   double confidence, CalibrationRun& run);

// Up to three candidates for F from a 6 x 7 sample; returns how many.
int SevenPointSolutions(const RMatrix& sample, RMatrix out[3]);

// The row with element i set to -1.
RMatrix MarkProcessed(const RMatrix& row, int i);
