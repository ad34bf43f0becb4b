#pragma once

#include "workstation/calibration-engine/matrices/dense_matrix.h"

// Decompositions and solutions for the engine's dense matrices. Singular values come in descending,
// eigenvalues in ascending order; signs of singular vectors and eigenvectors are arbitrary.
//
// The rest of the engine calls these instead of the library behind them, whose templates take long
// to compile.

// A = U * S * V transposed, with U rows x rows, S of A's size and V cols x cols. Returns 1.
int Svd(const RMatrix& a, RMatrix& u, RMatrix& s, RMatrix& v);

// With full 0 and more rows than columns U keeps its first cols columns and S is square; otherwise
// the same as Svd. Returns 1.
int SvdEconomy(const RMatrix& a, int full, RMatrix& u, RMatrix& s, RMatrix& v);

// Of a symmetric matrix: eigenvalues d (n x 1) and orthonormal eigenvectors v.
void EigJacobi(const RMatrix& a, RMatrix& d, RMatrix& v);

// Returns the eigenvectors of a symmetric matrix; its eigenvalues go into values.
RMatrix EigSorted(const RMatrix& a, RMatrix& values);

// A = Q * R with Q rows x rows orthogonal and R of A's size, zero below the diagonal.
void Qr(const RMatrix& a, RMatrix& q, RMatrix& r);

// Type 2: length of a vector or largest singular value; 3: Frobenius norm; others 0.
double Norm(const RMatrix& a, int type = 2);
// The number of singular values above the tolerance.
int Rank(const RMatrix& a, double tolerance);
// The largest singular value divided by the smallest.
double Cond(const RMatrix& a);
// X = pseudo-inverse of A times B. Only full rank gives finite values. Returns 1.
int PinvSolve(const RMatrix& a, const RMatrix& b, RMatrix& x);
// A basis of the null space as columns.
RMatrix Null(const RMatrix& a);

// A matrix that isn't square comes back unchanged from Inv and has the determinant 1. A singular
// one gives values that are not finite.
RMatrix Inv(const RMatrix& a);
double Det(const RMatrix& a);

// The x with A * x = b for a symmetric, positive definite A; empty for any other.
RMatrix SolvePositiveDefinite(const RMatrix& a, const RMatrix& b);
