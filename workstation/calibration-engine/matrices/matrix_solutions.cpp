/*
 * Wraps Eigen's solvers for symmetric eigenproblems, inverses, determinants and positive definite
 * systems; shapes that Inv and Det can't handle get a fixed answer instead of reaching Eigen.
 */
#include <Eigen/Cholesky>
#include <Eigen/Eigenvalues>
#include <Eigen/LU>

#include "workstation/calibration-engine/matrices/matrix_decompositions.h"

void EigJacobi(const RMatrix& a, RMatrix& d, RMatrix& v) {
  // The solver reads only the lower triangle, so the upper one must mirror it.
  const Eigen::SelfAdjointEigenSolver<Eigen::MatrixXd> solver(a.Values());
  d = solver.eigenvalues();
  v = solver.eigenvectors();
}

RMatrix EigSorted(const RMatrix& a, RMatrix& values) {
  RMatrix vectors;
  // The solver already delivers ascending eigenvalues with matching columns, so nothing is left to
  // sort.
  EigJacobi(a, values, vectors);
  return vectors;
}

RMatrix Inv(const RMatrix& a) {
  if (a.Rows() != a.Cols() || a.IsEmpty()) return a;
  return a.Values().inverse();
}

double Det(const RMatrix& a) {
  if (a.Rows() != a.Cols() || a.IsEmpty()) return 1;
  return a.Values().determinant();
}

RMatrix SolvePositiveDefinite(const RMatrix& a, const RMatrix& b) {
  const Eigen::LLT<Eigen::MatrixXd> cholesky(a.Values());
  // A failed factorization has no usable factor, so this check must precede solve.
  if (cholesky.info() != Eigen::Success) return RMatrix();
  return cholesky.solve(b.Values());
}
