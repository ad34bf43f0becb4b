/*
 * Estimates the matrix that ties matching points of two images together, scores pairs against it
 * and works out how many random samples a search needs. FitFundamental normalises both images,
 * runs EpipolarDesignMatrix and SolveEpipolarDesign, then undoes the normalisation.
 * SevenPointCubic and CubicRealRoots find the mixtures of two matrices whose determinant vanishes.
 * No state is shared, but the design matrix and its solver must agree on the column order of F.
 */
#include "workstation/calibration-engine/projective/epipolar_kernels.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "workstation/calibration-engine/matrices/matrix_decompositions.h"
#include "workstation/calibration-engine/matrices/matrix_toolbox.h"

// Column 3 * outer + inner holds p2[outer] * p1[inner], the factor of F(inner, outer), as in
// Eigen's column-major storage. Column 5, for example, belongs to F(2, 1).
RMatrix EpipolarDesignMatrix(const RMatrix& pairs) {
  const Eigen::MatrixXd& points = pairs.Values();
  RMatrix design(pairs.Cols(), 9);
  for (int outer = 0; outer < 3 && !design.IsEmpty(); ++outer) {
    for (int inner = 0; inner < 3; ++inner) {
      design.Values().col(3 * outer + inner) =
          points.row(3 + outer).cwiseProduct(points.row(inner));
    }
  }
  return design;
}

RMatrix SevenPointCubic(const RMatrix& f1, const RMatrix& f2) {
  // det(x * F1 + (1 - x) * F2) = det(F2 + x * D): each power of x takes as many columns from D.
  const Eigen::Matrix3d f = f2.Values();
  const Eigen::Matrix3d d = f1.Values() - f2.Values();
  const auto determinant = [&](bool d0, bool d1, bool d2) {
    Eigen::Matrix3d mixed;
    mixed << (d0 ? d : f).col(0), (d1 ? d : f).col(1), (d2 ? d : f).col(2);
    return mixed.determinant();
  };
  const double square = determinant(true, true, false) + determinant(true, false, true) +
                        determinant(false, true, true);
  const double linear = determinant(true, false, false) + determinant(false, true, false) +
                        determinant(false, false, true);
  return Eigen::Vector4d(d.determinant(), square, linear, f.determinant());
}

RMatrix CubicRealRoots(const RMatrix& coefficients) {
  constexpr double kThird = 0.3333333333333333;
  constexpr double kSixtyDegrees = 1.0471975511965967;
  const double a = coefficients.At(0);
  const double e = coefficients.At(1) / a;
  const double c = coefficients.At(2) / a;
  const double d = coefficients.At(3) / a;
  // Substituting x = t - e / 3 leaves t^3 + 3 q t + 2 r = 0, so each root below ends with - e / 3.
  // This needs a nonzero leading coefficient.
  const double q = (3 * c - e * e) / 9;
  const double r = (2 * e * e * e / 27 - e * c / 3 + d) / 2;
  const double discriminant = q * q * q + r * r;
  RMatrix roots;
  if (discriminant > 0) {
    const double m = std::sqrt(discriminant);
    // pow gives NaN for a negative base and a fractional exponent, hence the two branches. For (1,
    // 0, 1, 1), q = 1/3, r = 0.5 and m = 0.5358, so s = 0.3295 and the root is 0.3295 - 1.0118 =
    // -0.6823.
    if (m - r > 0) {
      const double s = std::pow(m - r, kThird);
      roots = s - q / s - e / 3;
    } else {
      const double s = std::pow(r - m, kThird);
      roots = q / s - s - e / 3;
    }
    return roots;
  }
  const double o = (r > 0 ? 1 : -1) * std::sqrt(-q);
  // Rounding can push the ratio just past 1, where acos would return NaN.
  const double h = std::clamp(r / (o * o * o), -1.0, 1.0);
  const double u = std::acos(h) / 3;
  return Eigen::Vector3d(-2 * o * std::cos(u) - e / 3, 2 * o * std::cos(kSixtyDegrees - u) - e / 3,
                         2 * o * std::cos(u + kSixtyDegrees) - e / 3);
}

RMatrix SampsonDistances(const RMatrix& f, const RMatrix& pairs) {
  const Eigen::Matrix3d fundamental = f.Values();
  RMatrix distances(1, pairs.Cols());
  for (int i = 0; i < pairs.Cols(); ++i) {
    const auto pair = pairs.Values().col(i);
    // The third coordinates are taken as 1 and rows 2 and 5 are not read, so pairs must be scaled
    // to that beforehand.
    const Eigen::Vector3d first(pair[0], pair[1], 1);
    const Eigen::Vector3d second(pair[3], pair[4], 1);
    const Eigen::Vector3d line1 = fundamental * second;
    const Eigen::Vector3d line2 = fundamental.transpose() * first;
    const double residual = first.dot(line1);
    distances.Values()(0, i) =
        residual * residual / (line1.head<2>().squaredNorm() + line2.head<2>().squaredNorm());
  }
  return distances;
}

RMatrix SolveEpipolarDesign(const RMatrix& design) {
  RMatrix eigenvalues;
  // The unit vector f with the smallest |design * f| is the eigenvector of the smallest
  // eigenvalue. Column 0 is used for it, so the order of EigSorted matters here.
  const RMatrix vectors = EigSorted(Dot(Transpose(design), design), eigenvalues);
  RMatrix u, s, v;
  Svd(Eigen::Matrix3d(vectors.Values().col(0).reshaped(3, 3)), u, s, v);
  // Only a singular F lets all epipolar lines of an image meet in one point.
  s.At(2, 2) = 0;
  return Dot(Dot(u, s), Transpose(v));
}

RMatrix FitFundamental(const RMatrix& pairs) {
  const int last = pairs.Cols() - 1;
  const RMatrix first = SubMatrix(pairs, 0, 2, 0, last);
  const RMatrix second = SubMatrix(pairs, 3, 5, 0, last);
  const RMatrix transform1 = NormalizingTransform(first);
  const RMatrix transform2 = NormalizingTransform(second);
  RMatrix normalized = Dot(transform1, first);
  normalized.AppendRows(Dot(transform2, second));

  const RMatrix f = SolveEpipolarDesign(EpipolarDesignMatrix(normalized));
  // With q1 = T1 * p1 and q2 = T2 * p2, q1' * f * q2 equals p1' * (T1' * f * T2) * p2.
  const RMatrix denormalized = Dot(Dot(Transpose(transform1), f), transform2);
  return denormalized / Norm(denormalized, 2);
}

double RansacTrialCount(int inliers, int total, int sample_size, double confidence) {
  double all_inliers = 1;
  // Multiplies the chances of drawing inliers without replacement. For 500 of 1000 and samples of
  // 7 the product is about 0.00765, and ln(0.01) / ln(1 - 0.00765) gives about 600 trials.
  for (int j = 0; j < sample_size; ++j) {
    all_inliers *=
        static_cast<double>(inliers - sample_size + 1 + j) / (total - sample_size + 1 + j);
  }
  if (1 - all_inliers < 2.22044604925e-16) return 1;
  return std::max(1.0, std::log(1 - confidence) / std::log(1 - all_inliers));
}
