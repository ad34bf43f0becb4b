#pragma once

#include "workstation/calibration-engine/matrices/dense_matrix.h"

// Estimation and scoring of fundamental matrices from points that two cameras share.
//
// A pair matrix is 6 x n: rows 0 to 2 are the homogeneous image points p1 in the first camera, rows
// 3 to 5 the points p2 in the second. F satisfies p1' * F * p2 = 0.

// n x 9: the factors of F's entries, in storage order, in p1' * F * p2.
RMatrix EpipolarDesignMatrix(const RMatrix& pairs);

// The coefficients (a, b, c, d) of det(x * F1 + (1 - x) * F2) = a x^3 + b x^2 + c x + d.
RMatrix SevenPointCubic(const RMatrix& f1, const RMatrix& f2);

// The one or three real roots of a cubic given as (a, b, c, d).
RMatrix CubicRealRoots(const RMatrix& coefficients);

// Per pair the squared first-order distance of the points from F's epipolar lines, in square
// pixels.
RMatrix SampsonDistances(const RMatrix& f, const RMatrix& pairs);

// The normalised eight-point fit, of rank 2 and with the largest singular value 1.
RMatrix FitFundamental(const RMatrix& pairs);

// How many samples make it sure, at the given confidence, that one of them holds only inliers.
double RansacTrialCount(int inliers, int total, int sample_size, double confidence);

// The matrix of rank 2 that fits an n x 9 design matrix best.
RMatrix SolveEpipolarDesign(const RMatrix& design);
