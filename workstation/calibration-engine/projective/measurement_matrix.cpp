/*
 * Translates between camera numbers and matrix rows, selects blocks, and normalises or compares
 * stacked image points. Index lists connect the functions: masks and camera lists become
 * positions, which Eigen's indexed views turn into submatrices. FactorizationError builds on
 * several of the others: it intersects two masks, divides both matrices by their third coordinates
 * and averages the distances.
 */
#include "workstation/calibration-engine/projective/measurement_matrix.h"

#include <Eigen/Geometry>
#include <cmath>
#include <numeric>

#include "workstation/calibration-engine/matrices/matrix_decompositions.h"
#include "workstation/calibration-engine/matrices/matrix_toolbox.h"

RMatrix KnownEntries(const RMatrix& measurements) {
  RMatrix known(measurements.Rows() / 3, measurements.Cols());
  for (int j = 0; j < known.Cols(); ++j) {
    for (int k = 0; k < known.Rows(); ++k) {
      // The first coordinate stands for the whole point, so a missing point must carry the marker
      // there. The input needs three rows per camera, which the two-row result of
      // EuclideanMeasurements doesn't have.
      known.Values()(k, j) = measurements.Values()(3 * k, j) == MATRIX_NAN ? 0 : 1;
    }
  }
  return known;
}

std::vector<int> ImageRows(int k, int s) { return ExpandImageRows({k}, s); }

std::vector<int> ExpandImageRows(const std::vector<int>& cameras, int s) {
  std::vector<int> rows;
  rows.reserve(cameras.size() * s);
  for (int camera : cameras) {
    // Cameras {2, 0} with s = 3 give the rows 6, 7, 8, 0, 1, 2.
    for (int i = 0; i < s; ++i) rows.push_back(s * camera + i);
  }
  return rows;
}

std::vector<int> AllIndices(int n) {
  std::vector<int> indices(n);
  std::iota(indices.begin(), indices.end(), 0);
  return indices;
}

std::vector<int> IndicesWithout(int n, const std::vector<int>& removed) {
  std::vector<bool> kept(n, true);
  // Order and duplicates in the list don't matter, but each index must lie in 0 .. n-1.
  for (int i : removed) kept[i] = false;
  std::vector<int> indices;
  for (int i = 0; i < n; ++i) {
    if (kept[i]) indices.push_back(i);
  }
  return indices;
}

std::vector<int> IndicesOf(const RMatrix& mask) {
  std::vector<int> indices;
  for (int i = 0; i < mask.Count(); ++i) {
    if (mask.At(i) != 0) indices.push_back(i);
  }
  return indices;
}

RMatrix SelectBlock(const RMatrix& a, const std::vector<int>& rows, const std::vector<int>& cols) {
  return a.Values()(rows, cols);
}

NormalizedImages NormalizeImages(const RMatrix& measurements) {
  NormalizedImages normalized{measurements, {}};
  const RMatrix known = KnownEntries(measurements);
  for (int k = 0; k < known.Rows(); ++k) {
    const std::vector<int> seen = IndicesOf(known.Values().row(k));
    const RMatrix points = SelectBlock(measurements, ImageRows(k, 3), seen);
    // A camera without points gets the identity, so that transforms[k] still belongs to camera k.
    const RMatrix transform = points.IsEmpty() ? Eye(3) : NormalizingTransform(points);
    // Writes back just the seen columns; the others keep their missing markers.
    normalized.measurements.Values()(ImageRows(k, 3), seen) = Dot(transform, points).Values();
    normalized.transforms.push_back(transform);
  }
  return normalized;
}

RMatrix DenormalizeCameras(const RMatrix& a, const std::vector<RMatrix>& transforms) {
  RMatrix denormalized = a;
  for (int k = 0; k < a.Rows() / 3; ++k) {
    // If the normalised points are T * x, the cameras fitted to them are T * P, and the inverse of
    // T leads back to P.
    denormalized.Values().middleRows<3>(3 * k) =
        Dot(Inv(transforms[k]), a.Values().middleRows<3>(3 * k)).Values();
  }
  return denormalized;
}

RMatrix EuclideanMeasurements(const RMatrix& a, const RMatrix& mask) {
  constexpr double kSmallestDivisor = 2.22044604925e-16;
  RMatrix euclidean(a.Rows() / 3 * 2, a.Cols());
  for (int j = 0; j < a.Cols(); ++j) {
    for (int k = 0; k < a.Rows() / 3; ++k) {
      const double third = a.At(3 * k + 2, j);
      // Missing points and those with a third coordinate near zero keep their first two
      // coordinates undivided. Otherwise (6, 4, 2) becomes (3, 2).
      const bool divide = (mask.IsEmpty() || mask.At(k, j) != 0) && third != MATRIX_NAN &&
                          std::abs(third) > kSmallestDivisor;
      euclidean.At(2 * k, j) = divide ? a.At(3 * k, j) / third : a.At(3 * k, j);
      euclidean.At(2 * k + 1, j) = divide ? a.At(3 * k + 1, j) / third : a.At(3 * k + 1, j);
    }
  }
  return euclidean;
}

double MatrixDistance(const RMatrix& a, const RMatrix& b, const RMatrix& mask, int s) {
  double sum = 0;
  for (int j = 0; j < mask.Cols(); ++j) {
    for (int k = 0; k < mask.Rows(); ++k) {
      if (mask.At(k, j) == 0) continue;
      sum += (a.Values().col(j).segment(s * k, s) - b.Values().col(j).segment(s * k, s)).norm();
    }
  }
  return sum;
}

double FactorizationError(const RMatrix& measured, const RMatrix& reconstructed) {
  const RMatrix mask = And(KnownEntries(measured), KnownEntries(reconstructed));
  const double known = mask.Values().sum();
  // Without common points the result is 0, the same as for a perfect fit. Two common points with
  // distances 5 and 0 give 2.5.
  if (known == 0) return 0;
  return MatrixDistance(EuclideanMeasurements(measured, mask),
                        EuclideanMeasurements(reconstructed, mask), mask, 2) /
         known;
}
