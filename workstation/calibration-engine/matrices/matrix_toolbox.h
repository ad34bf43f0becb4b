#pragma once

#include "workstation/calibration-engine/matrices/dense_matrix.h"

// The matrix vocabulary of the calibration engine: masks, selections, column statistics and sets.
// Masks are matrices of 0 and 1, index vectors matrices of whole numbers. Reductions treat a vector
// as a whole (result 1 x 1) and any other matrix column by column (result 1 x cols).

// Masks.
RMatrix And(const RMatrix& a, const RMatrix& b);
RMatrix Or(const RMatrix& a, const RMatrix& b);
RMatrix Xor(const RMatrix& a, const RMatrix& b);
RMatrix Not(const RMatrix& a);
RMatrix IsNaN(const RMatrix& a);
double IsNaN(double x);
RMatrix operator==(const RMatrix& a, double x);
RMatrix operator!=(const RMatrix& a, double x);
// A missing value is neither less nor greater than anything.
RMatrix operator<(const RMatrix& a, double x);
RMatrix operator>(const RMatrix& a, double x);
RMatrix operator<=(const RMatrix& a, double x);
RMatrix operator>=(const RMatrix& a, double x);
RMatrix All(const RMatrix& a);

// Construction and shape.
RMatrix Zeros(int rows, int cols);
RMatrix Ones(int rows, int cols);
RMatrix Eye(int rows, int cols = 0);  // cols 0: square
RMatrix Range(int first, int last);   // the row first, first + 1, ..., last
RMatrix Transpose(const RMatrix& a);
int Size(const RMatrix& a, int dimension);  // 1: rows, 2: columns
RMatrix ToColumn(const RMatrix& a);
RMatrix Reshape(const RMatrix& a, int rows, int cols);
RMatrix Repmat(const RMatrix& a, int m, int n);
RMatrix Kron(const RMatrix& a, const RMatrix& b);
RMatrix Diag(const RMatrix& a);  // a vector to a diagonal matrix, a matrix to its diagonal

// Selection. Ranges include their last index.
RMatrix SubMatrix(const RMatrix& a, int r0, int r1, int c0, int c1, int row_step = 1,
                  int col_step = 1);
RMatrix Select(const RMatrix& a, const RMatrix& rows, const RMatrix& cols);
// The list may also be a mask of more than two elements.
RMatrix SelectCols(const RMatrix& a, int r0, int r1, const RMatrix& cols);
RMatrix SelectRows(const RMatrix& a, const RMatrix& rows, int c0, int c1);
bool IsMask(const RMatrix& a);
RMatrix Gather(const RMatrix& a, const RMatrix& indices);
RMatrix GatherRange(const RMatrix& a, int first, int last, int step);
RMatrix Find(const RMatrix& a);
// Appends row and column of every non-zero element, column by column; returns the column count.
int FindRowsCols(const RMatrix& a, RMatrix& rows, RMatrix& cols);
void SwapCols(RMatrix& a, int i, int j);
// 3 x n homogeneous points to 2 x n; a zero or missing third coordinate gives missing points.
RMatrix Dehomogenize(const RMatrix& points);

// Reductions and statistics. Only Sum knows missing values.
RMatrix Sum(const RMatrix& a);
RMatrix Prod(const RMatrix& a);
RMatrix Mean(const RMatrix& a);
RMatrix Std(const RMatrix& a, int flag = 0);  // divisor n - 1, or n with flag 1
RMatrix CumSum(const RMatrix& a);
double RowMax(const RMatrix& a, int r);  // never below 0
int RowArgMax(const RMatrix& a, int r);  // 0 when no element exceeds 0
double Min(const RMatrix& a, int& index);
double Trace(const RMatrix& a);

// Sorting and sets: columns for Sort, rows for the others.
int CompareAscending(double a, double b);
RMatrix Sort(const RMatrix& a, RMatrix& index);
RMatrix SetDiff(const RMatrix& a, const RMatrix& b);
RMatrix Intersect(const RMatrix& a, const RMatrix& b);
RMatrix Union(const RMatrix& a, const RMatrix& b);
RMatrix RemoveValue(const RMatrix& a, double v);

// The similarity that moves the centroid of 2-D points to the origin and their mean distance from
// it to sqrt(2).
RMatrix NormalizingTransform(const RMatrix& points);
