/*
 * Checks the decompositions mainly by their defining equations, multiplying factors back together,
 * because the signs of singular vectors and eigenvectors are arbitrary. Small diagonal matrices
 * with known answers cover the scalar measures. A last test checks DecomposeKR on seeded random 3
 * x 3 matrices.
 */
#include "workstation/calibration-engine/matrices/matrix_decompositions.h"

#include <gtest/gtest.h>

#include <Eigen/LU>
#include <random>

#include "workstation/calibration-engine/matrices/matrix_toolbox.h"
#include "workstation/calibration-engine/metric/camera_decomposition.h"

namespace {

// The seed follows from the shape, so two calls with the same shape return the same matrix.
// MeasuresAndSolves relies on this when it asks again for the expected solution.
RMatrix RandomMatrix(int rows, int cols) {
  std::mt19937 random(rows * 10 + cols);
  std::uniform_real_distribution<double> uniform(-1, 1);
  RMatrix a(rows, cols);
  for (double& x : a.Values().reshaped()) x = uniform(random);
  return a;
}

void ExpectNear(const RMatrix& actual, const RMatrix& expected) {
  // The shapes must agree before the subtraction, which Eigen defines only for equal sizes. A
  // failed ASSERT leaves this helper, not the calling test.
  ASSERT_EQ(actual.Rows(), expected.Rows());
  ASSERT_EQ(actual.Cols(), expected.Cols());
  EXPECT_LT((actual.Values() - expected.Values()).cwiseAbs().maxCoeff(), 1e-10);
}

TEST(MatrixDecompositions, FactorsGiveTheMatrixBackInEveryShape) {
  for (const auto& [rows, cols] : {std::pair{3, 3}, {5, 2}, {2, 5}}) {
    const RMatrix a = RandomMatrix(rows, cols);
    RMatrix u, s, v;
    Svd(a, u, s, v);
    EXPECT_EQ(u.Cols(), rows);
    EXPECT_EQ(v.Cols(), cols);
    EXPECT_GE(s.At(0, 0), s.At(1, 1));
    ExpectNear(Dot(Dot(u, s), Transpose(v)), a);
    SvdEconomy(a, 0, u, s, v);
    EXPECT_EQ(u.Cols(), rows > cols ? cols : rows);
    ExpectNear(Dot(Dot(u, s), Transpose(v)), a);

    RMatrix q, r;
    Qr(a, q, r);
    ExpectNear(Dot(q, Transpose(q)), Eye(rows));
    ExpectNear(Dot(q, r), a);
    EXPECT_EQ(r.At(1, 0), 0);
  }
}

TEST(MatrixDecompositions, SortsEigenvalues) {
  RMatrix d;
  EigSorted(Diag(Range(1, 3) * -1), d);
  ExpectNear(d, Eigen::Vector3d(-3, -2, -1));

  const RMatrix a = RandomMatrix(4, 4);
  const RMatrix symmetric = a + Transpose(a);
  const RMatrix vectors = EigSorted(symmetric, d);
  // A * V = V * D holds whatever sign each eigenvector has.
  ExpectNear(Dot(symmetric, vectors), Dot(vectors, Diag(d)));
  EXPECT_LE(d.At(0), d.At(3));
}

TEST(MatrixDecompositions, MeasuresAndSolves) {
  const RMatrix tall = RandomMatrix(6, 3);
  RMatrix x;
  // The right side is built from a known 3 x 2 solution, which the 6 x 3 matrix of full column
  // rank determines uniquely.
  PinvSolve(tall, Dot(tall, RandomMatrix(3, 2)), x);
  ExpectNear(x, RandomMatrix(3, 2));
  const RMatrix null_space = Null(Transpose(tall));
  EXPECT_EQ(null_space.Cols(), 3);
  ExpectNear(Dot(Transpose(tall), null_space), Zeros(3, 3));

  const RMatrix diagonal = Diag(Range(1, 4));
  EXPECT_NEAR(Norm(diagonal, 2), 4, 1e-12);
  // The squares 1 + 4 + 9 + 16 add up to 30.
  EXPECT_NEAR(Norm(diagonal, 3), std::sqrt(30.0), 1e-12);
  EXPECT_NEAR(Norm(Range(3, 4), 2), 5, 1e-12);
  EXPECT_NEAR(Cond(diagonal), 4, 1e-12);
  // Of the singular values 4, 3, 2 and 1, two exceed 2.5.
  EXPECT_EQ(Rank(diagonal, 2.5), 2);
  EXPECT_NEAR(Det(diagonal), 24, 1e-12);
  EXPECT_EQ(Det(tall), 1);
  ExpectNear(Dot(Inv(diagonal), diagonal), Eye(4));
  ExpectNear(Dot(diagonal, SolvePositiveDefinite(diagonal, Ones(4, 1))), Ones(4, 1));
  // Negation makes all eigenvalues negative, so the Cholesky factorization fails.
  EXPECT_TRUE(SolvePositiveDefinite(diagonal * -1, Ones(4, 1)).IsEmpty());
}

TEST(DecomposeKR, GivesAProperRotationWhateverTheMatrix) {
  for (int seed = 1; seed <= 20; ++seed) {
    std::mt19937 random(seed);
    std::normal_distribution<double> normal;
    Eigen::Matrix3d a;
    for (double& x : a.reshaped()) x = normal(random);
    const auto [k, r] = DecomposeKR(a);
    ExpectNear(k * r, a);
    ExpectNear(r * r.transpose(), Eye(3));
    EXPECT_NEAR(r.determinant(), 1, 1e-10);
    // With both of these negative and the determinant of r equal to 1, k(0, 0) carries the sign of
    // the determinant of a.
    EXPECT_LT(k(1, 1), 0);
    EXPECT_LT(k(2, 2), 0);
    EXPECT_TRUE(k.isUpperTriangular());
  }
}

}  // namespace
