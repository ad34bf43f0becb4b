#pragma once

#include <Eigen/Core>

// Marks a missing value, for example an image point that a camera did not see. Recognised by exact
// equality; arithmetic carries it along.
inline constexpr double MATRIX_NAN = 9.99e307;

// Invalid accesses and operand mismatches on this thread since it was last reset. A calibration
// that ends with a count has failed. Each thread counts its own, so that calibrations can run side
// by side.
inline thread_local int MATRIX_ERROR = 0;

// A dense matrix of doubles, column by column, indices from 0. A wrong index or size neither throws
// nor crashes: it is logged, counted in MATRIX_ERROR and repaired as far as possible.
//
// operator* and operator/ between two matrices work element by element; Dot is the matrix product.
class RMatrix {
 public:
  RMatrix() = default;
  // Zeros; empty unless both sizes are positive.
  RMatrix(int rows, int cols);
  template <class Derived>
  RMatrix(const Eigen::MatrixBase<Derived>& values) : values_(values) {
    if (values_.size() == 0) values_.resize(0, 0);
  }
  RMatrix& operator=(double x);

  int Rows() const { return static_cast<int>(values_.rows()); }
  int Cols() const { return static_cast<int>(values_.cols()); }
  int Count() const { return static_cast<int>(values_.size()); }
  bool IsEmpty() const { return values_.size() == 0; }
  bool IsVector() const { return Rows() == 1 || Cols() == 1; }

  // The elements without marker rules and index checks.
  const Eigen::MatrixXd& Values() const { return values_; }
  Eigen::MatrixXd& Values() { return values_; }

  // An index outside the matrix makes it grow by zeros to hold it (a constant one reads as 0).
  double& At(int r, int c) { return Holds(r, c) ? values_(r, c) : GrowToHold(r, c); }
  double At(int r, int c) const { return Holds(r, c) ? values_(r, c) : MissedRead("ERROR 1\n"); }
  // By position in storage order.
  double& At(int i) { return Holds(i) ? values_.data()[i] : GrowToHold(i); }
  double At(int i) const { return Holds(i) ? values_.data()[i] : MissedRead("ERROR 0\n"); }

  // Keeps the elements in storage order; new ones are 0.
  void Resize(int rows, int cols);
  void AppendCols(const RMatrix& b);
  // With another column count this becomes a copy of b.
  void AppendRows(const RMatrix& b);
  // Lengthens a column vector or an empty matrix; others stay as they are.
  void AppendValue(double x);

  RMatrix& operator+=(const RMatrix& b);
  RMatrix& operator-=(const RMatrix& b);
  RMatrix& operator*=(const RMatrix& b);
  RMatrix& operator/=(const RMatrix& b);  // a zero divisor gives MATRIX_NAN, here and below
  RMatrix& operator+=(double x);
  RMatrix& operator-=(double x);
  RMatrix& operator*=(double x);
  RMatrix& operator/=(double x);

  void SetElements(const RMatrix& indices, const RMatrix& values);
  void SetRow(int r, const RMatrix& source, int source_row);
  // A row vector with several columns serves as a column when source_col is 0.
  void SetCol(int c, const RMatrix& source, int source_col);
  void SetRows(const RMatrix& indices, const RMatrix& source);
  void SetCols(const RMatrix& indices, const RMatrix& source);
  void SetRowRange(int first, int last, const RMatrix& source);

  // Prints to the error stream, divided by scale, in blocks of columns.
  int DispMat(double scale, int columns_per_block) const;

 private:
  bool Holds(int r, int c) const { return r >= 0 && c >= 0 && r < Rows() && c < Cols(); }
  bool Holds(int i) const { return i >= 0 && i < Count(); }
  double& GrowToHold(int r, int c);
  double& GrowToHold(int i);
  static double MissedRead(const char* message);
  template <class Operation>
  RMatrix& Combine(const RMatrix& b, const char* message, Operation operation);

  Eigen::MatrixXd values_;
  double spill_ = 0;  // takes a value past the end of a matrix whose shape can't grow by one index
};

RMatrix operator-(const RMatrix& a);
RMatrix operator+(RMatrix a, const RMatrix& b);
RMatrix operator-(RMatrix a, const RMatrix& b);
RMatrix operator*(RMatrix a, const RMatrix& b);
RMatrix operator/(RMatrix a, const RMatrix& b);
RMatrix operator+(RMatrix a, double x);
RMatrix operator-(RMatrix a, double x);
RMatrix operator*(RMatrix a, double x);
RMatrix operator/(RMatrix a, double x);
RMatrix operator/(double x, const RMatrix& a);  // a zero element gives an infinite quotient

RMatrix Pow(const RMatrix& a, double exponent);
RMatrix Sqrt(const RMatrix& a);
RMatrix Abs(const RMatrix& a);
RMatrix Ceil(const RMatrix& a);

// The matrix product. A sum over a missing value is missing. Operands that don't fit give zeros.
RMatrix Dot(const RMatrix& a, const RMatrix& b);
RMatrix Cross(const RMatrix& a, const RMatrix& b);
