/*
 * Computes factorizations of a dense matrix and the quantities read from them. Most of the work
 * rests on one Jacobi SVD type: Svd and SvdEconomy return its factors, Norm, Rank and Cond use
 * only the singular values, and PinvSolve and Null combine the factors further. Results go into
 * the caller's matrices only after the inputs have been read.
 */
#include "workstation/calibration-engine/matrices/matrix_decompositions.h"

#include <Eigen/SVD>
#include <algorithm>

namespace {

using Decomposition = Eigen::JacobiSVD<Eigen::MatrixXd>;

Eigen::VectorXd SingularValues(const RMatrix& a) {
  return Decomposition(a.Values()).singularValues();
}

}  // namespace

int Svd(const RMatrix& a, RMatrix& u, RMatrix& s, RMatrix& v) {
  const Decomposition svd(a.Values(), Eigen::ComputeFullU | Eigen::ComputeFullV);
  RMatrix singular(a.Rows(), a.Cols());
  singular.Values().diagonal() = svd.singularValues();
  u = svd.matrixU();
  s = singular;
  v = svd.matrixV();
  return 1;
}

int SvdEconomy(const RMatrix& a, int full, RMatrix& u, RMatrix& s, RMatrix& v) {
  // Only a tall matrix has columns of U to drop. A 5 x 2 one gives U 5 x 2 and S 2 x 2, while a 2
  // x 5 one takes the full path with U 2 x 2 and S 2 x 5.
  if (full != 0 || a.Rows() <= a.Cols()) return Svd(a, u, s, v);
  const Decomposition svd(a.Values(), Eigen::ComputeThinU | Eigen::ComputeThinV);
  u = svd.matrixU();
  s = Eigen::MatrixXd(svd.singularValues().asDiagonal());
  v = svd.matrixV();
  return 1;
}

void Qr(const RMatrix& a, RMatrix& q, RMatrix& r) {
  const Eigen::HouseholderQR<Eigen::MatrixXd> qr(a.Values());
  const Eigen::MatrixXd orthogonal = qr.householderQ();
  // Eigen stores the Householder vectors below the diagonal of matrixQR, so only the upper
  // triangle belongs to R.
  r = Eigen::MatrixXd(qr.matrixQR().triangularView<Eigen::Upper>());
  q = orthogonal;
}

double Norm(const RMatrix& a, int type) {
  if (a.IsEmpty()) return 0;
  if (type == 3 || (type == 2 && a.IsVector())) return a.Values().norm();
  // Singular values come in descending order, which makes the first one the largest.
  return type == 2 ? SingularValues(a)[0] : 0;
}

int Rank(const RMatrix& a, double tolerance) {
  if (a.IsEmpty()) return 0;
  return static_cast<int>((SingularValues(a).array() > tolerance).count());
}

double Cond(const RMatrix& a) {
  const Eigen::VectorXd values = SingularValues(a);
  return values[0] / values[values.size() - 1];
}

int PinvSolve(const RMatrix& a, const RMatrix& b, RMatrix& x) {
  const Decomposition svd(a.Values(), Eigen::ComputeThinU | Eigen::ComputeThinV);
  RMatrix coefficients = Dot(svd.matrixU().transpose(), b);
  // Row i of U transposed times B is divided by singular value i, which applies the inverse of S
  // without building it.
  coefficients.Values().array().colwise() /= svd.singularValues().array();
  x = Dot(svd.matrixV(), coefficients);
  return 1;
}

RMatrix Null(const RMatrix& a) {
  RMatrix u, s, v;
  Svd(a, u, s, v);
  int rank = 0;
  while (rank < std::min(a.Rows(), a.Cols()) && s.At(rank, rank) != 0) ++rank;
  // The first rank columns of V span the row space and the others the null space. This needs the
  // full V: for a 3 x 6 matrix of rank 3, columns 3 to 5 remain, which a thin V would lack.
  return v.Values().rightCols(a.Cols() - rank);
}
