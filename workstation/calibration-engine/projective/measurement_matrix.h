#pragma once

#include <vector>

#include "workstation/calibration-engine/matrices/dense_matrix.h"

// The measurement matrix of m cameras and n wand points is 3m x n. Rows 3k, 3k+1 and 3k+2 hold
// camera k's homogeneous image points; one that the camera did not see is missing as a whole.

// m x n mask of the image points that are not missing.
RMatrix KnownEntries(const RMatrix& measurements);

// The s rows of camera k, and those of every listed camera in list order. s is 3 for homogeneous
// and 2 for Euclidean image points.
std::vector<int> ImageRows(int k, int s);
std::vector<int> ExpandImageRows(const std::vector<int>& cameras, int s);

// 0 .. n-1, and the same without the listed ones.
std::vector<int> AllIndices(int n);
std::vector<int> IndicesWithout(int n, const std::vector<int>& removed);
// The positions of non-zero elements.
std::vector<int> IndicesOf(const RMatrix& mask);

RMatrix SelectBlock(const RMatrix& a, const std::vector<int>& rows, const std::vector<int>& cols);

struct NormalizedImages {
  RMatrix measurements;
  std::vector<RMatrix> transforms;  // one per camera, 3 x 3
};

// Moves every camera's known points to the origin and scales them to a mean distance of sqrt(2).
NormalizedImages NormalizeImages(const RMatrix& measurements);

// Takes the normalisation back: multiplies every camera's three rows by the inverse of its
// transform.
RMatrix DenormalizeCameras(const RMatrix& a, const std::vector<RMatrix>& transforms);

// 2m x n: image points divided by their third coordinate, where the mask is set (everywhere when it
// is empty).
RMatrix EuclideanMeasurements(const RMatrix& a, const RMatrix& mask);

// The sum of distances between the s-vectors of a and b, over the mask's entries.
double MatrixDistance(const RMatrix& a, const RMatrix& b, const RMatrix& mask, int s);

// The mean image distance between measured and reconstructed points, over what both know.
double FactorizationError(const RMatrix& measured, const RMatrix& reconstructed);
