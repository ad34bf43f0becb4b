#include "workstation/calibration-engine/matrices/dense_matrix.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cstdio>

#include "workstation/calibration-engine/run/engine_output.h"

namespace {

void CountError(const char* message) {
  ++MATRIX_ERROR;
  LogLine("%s", message);
}

double Add(double a, double b) { return a + b; }
double Subtract(double a, double b) { return a - b; }
double Multiply(double a, double b) { return a * b; }
double Divide(double a, double b) { return b == 0 ? MATRIX_NAN : a / b; }

// The operation as the element-wise operators apply it: a missing operand gives a missing result.
template <class Operation>
auto CarryingMissing(Operation operation) {
  return [operation](double a, double b) {
    return a == MATRIX_NAN || b == MATRIX_NAN ? MATRIX_NAN : operation(a, b);
  };
}

template <class Operation>
RMatrix& CombineWithScalar(RMatrix& a, double x, Operation operation) {
  const auto carrying = CarryingMissing(operation);
  a.Values() = a.Values().unaryExpr([&](double element) { return carrying(element, x); }).eval();
  return a;
}

bool HoldsMissing(const RMatrix& a) { return (a.Values().array() == MATRIX_NAN).any(); }

}  // namespace

RMatrix::RMatrix(int rows, int cols) {
  if (rows > 0 && cols > 0) values_ = Eigen::MatrixXd::Zero(rows, cols);
}

RMatrix& RMatrix::operator=(double x) {
  values_ = Eigen::MatrixXd::Constant(1, 1, x);
  return *this;
}

double& RMatrix::GrowToHold(int r, int c) {
  CountError("ERROR 1\n");
  r = std::max(r, 0);
  c = std::max(c, 0);
  const int rows = std::max(Rows(), r + 1);
  const int cols = std::max(Cols(), c + 1);
  values_.conservativeResizeLike(Eigen::MatrixXd::Zero(rows, cols));
  return values_(r, c);
}

double& RMatrix::GrowToHold(int i) {
  CountError("ERROR 0\n");
  i = std::max(i, 0);
  if (Rows() > 1 && Cols() > 1) return spill_;
  if (Rows() > 1) {
    values_.conservativeResizeLike(Eigen::MatrixXd::Zero(i + 1, 1));
  } else {
    values_.conservativeResizeLike(Eigen::MatrixXd::Zero(1, i + 1));
  }
  return values_.data()[i];
}

double RMatrix::MissedRead(const char* message) {
  CountError(message);
  return 0;
}

void RMatrix::Resize(int rows, int cols) {
  Eigen::MatrixXd resized = RMatrix(rows, cols).values_;
  std::copy_n(values_.data(), std::min(values_.size(), resized.size()), resized.data());
  values_ = std::move(resized);
}

void RMatrix::AppendCols(const RMatrix& b) {
  if (IsEmpty()) {
    *this = b;
    return;
  }
  const int first_new = Count();
  const Eigen::MatrixXd appended = b.values_;
  Resize(Rows(), Cols() + b.Cols());
  std::copy_n(appended.data(), std::min<Eigen::Index>(appended.size(), Count() - first_new),
              values_.data() + first_new);
}

void RMatrix::AppendRows(const RMatrix& b) {
  if (!IsEmpty() && Cols() != b.Cols()) LogLine("ERROR 3\n");
  if (IsEmpty() || Cols() != b.Cols()) {
    *this = b;
    return;
  }
  Eigen::MatrixXd joined(Rows() + b.Rows(), Cols());
  joined << values_, b.values_;
  values_ = std::move(joined);
}

void RMatrix::AppendValue(double x) {
  if (!IsEmpty() && Cols() != 1) return;
  Resize(Rows() + 1, 1);
  values_(Rows() - 1, 0) = x;
}

template <class Operation>
RMatrix& RMatrix::Combine(const RMatrix& b, const char* message, Operation operation) {
  if (IsEmpty() || Rows() != b.Rows() || Cols() != b.Cols()) {
    CountError(message);
    return *this;
  }
  values_ = values_.binaryExpr(b.values_, CarryingMissing(operation)).eval();
  return *this;
}

RMatrix& RMatrix::operator+=(const RMatrix& b) { return Combine(b, "ERROR +=\n", Add); }
RMatrix& RMatrix::operator-=(const RMatrix& b) { return Combine(b, "ERROR -=\n", Subtract); }
RMatrix& RMatrix::operator*=(const RMatrix& b) { return Combine(b, "ERROR *=\n", Multiply); }
RMatrix& RMatrix::operator/=(const RMatrix& b) { return Combine(b, "ERROR /=\n", Divide); }
RMatrix& RMatrix::operator+=(double x) { return CombineWithScalar(*this, x, Add); }
RMatrix& RMatrix::operator-=(double x) { return CombineWithScalar(*this, x, Subtract); }
RMatrix& RMatrix::operator*=(double x) { return CombineWithScalar(*this, x, Multiply); }
RMatrix& RMatrix::operator/=(double x) { return CombineWithScalar(*this, x, Divide); }

void RMatrix::SetElements(const RMatrix& indices, const RMatrix& values) {
  for (int i = 0; i < indices.Count(); ++i) At(static_cast<int>(indices.At(i))) = values.At(i);
}

void RMatrix::SetRow(int r, const RMatrix& source, int source_row) {
  for (int c = 0; c < Cols(); ++c) At(r, c) = source.At(source_row, c);
}

void RMatrix::SetCol(int c, const RMatrix& source, int source_col) {
  const bool row_as_column = source.Rows() == 1 && source.Cols() > 1 && source_col == 0;
  for (int r = 0; r < Rows(); ++r)
    At(r, c) = row_as_column ? source.At(r) : source.At(r, source_col);
}

void RMatrix::SetRows(const RMatrix& indices, const RMatrix& source) {
  for (int i = 0; i < indices.Count(); ++i) SetRow(static_cast<int>(indices.At(i)), source, i);
}

void RMatrix::SetCols(const RMatrix& indices, const RMatrix& source) {
  for (int i = 0; i < indices.Count(); ++i) SetCol(static_cast<int>(indices.At(i)), source, i);
}

void RMatrix::SetRowRange(int first, int last, const RMatrix& source) {
  for (int k = 0; k <= last - first; ++k) SetRow(first + k, source, k);
}

int RMatrix::DispMat(double scale, int columns_per_block) const {
  constexpr int kUnblockedColumns = 20;
  const auto print_rows = [&](int first_col, int end_col) {
    for (int r = 0; r < Rows(); ++r) {
      for (int c = first_col; c < end_col; ++c) {
        if (values_(r, c) == MATRIX_NAN) {
          std::fprintf(stderr, "         NaN ");
        } else {
          std::fprintf(stderr, "%12f ", values_(r, c) / scale);
        }
      }
      std::fprintf(stderr, "\n  ");
    }
  };
  if (columns_per_block == 0 && Cols() > 10) columns_per_block = 15;
  std::fprintf(stderr, "\nDispMat - Height = %d x Width = %d\n  ", Rows(), Cols());
  if (scale != 1) std::fprintf(stderr, "\n%e *\n  ", scale);
  if (columns_per_block < 1) {
    print_rows(0, std::min(Cols(), kUnblockedColumns));
  } else {
    for (int first = 0; first < Cols(); first += columns_per_block) {
      const int end = std::min(first + columns_per_block, Cols());
      std::fprintf(stderr, "Column %d to %d (%d to %d)\n  ", first, end - 1, first + 1, end);
      print_rows(first, end);
      std::fprintf(stderr, "\n");
    }
  }
  std::fprintf(stderr, "\n");
  return 0;
}

RMatrix operator-(const RMatrix& a) {
  return a.Values().unaryExpr([](double x) { return x == MATRIX_NAN ? x : -x; });
}
RMatrix operator+(RMatrix a, const RMatrix& b) { return a += b; }
RMatrix operator-(RMatrix a, const RMatrix& b) { return a -= b; }
RMatrix operator*(RMatrix a, const RMatrix& b) { return a *= b; }
RMatrix operator/(RMatrix a, const RMatrix& b) { return a /= b; }
RMatrix operator+(RMatrix a, double x) { return a += x; }
RMatrix operator-(RMatrix a, double x) { return a -= x; }
RMatrix operator*(RMatrix a, double x) { return a *= x; }
RMatrix operator/(RMatrix a, double x) { return a /= x; }
RMatrix operator/(double x, const RMatrix& a) {
  return a.Values().unaryExpr([x](double y) { return y == MATRIX_NAN ? y : x / y; });
}

RMatrix Pow(const RMatrix& a, double exponent) {
  return a.Values().unaryExpr(
      [exponent](double x) { return x == MATRIX_NAN ? x : std::pow(x, exponent); });
}
RMatrix Sqrt(const RMatrix& a) { return a.Values().cwiseSqrt(); }
RMatrix Abs(const RMatrix& a) { return a.Values().cwiseAbs(); }
RMatrix Ceil(const RMatrix& a) { return a.Values().array().ceil().matrix(); }

RMatrix Dot(const RMatrix& a, const RMatrix& b) {
  if (a.Cols() != b.Rows()) {
    CountError("ERROR .(dot) 2\n");
    return RMatrix(a.Rows(), b.Cols());
  }
  if (!HoldsMissing(a) && !HoldsMissing(b)) return a.Values() * b.Values();
  RMatrix product(a.Rows(), b.Cols());
  for (int j = 0; j < b.Cols(); ++j) {
    for (int i = 0; i < a.Rows(); ++i) {
      double sum = 0;
      for (int k = 0; k < a.Cols(); ++k) {
        const double x = a.Values()(i, k);
        const double y = b.Values()(k, j);
        sum = x == MATRIX_NAN || y == MATRIX_NAN ? MATRIX_NAN : sum + x * y;
      }
      product.Values()(i, j) = sum;
    }
  }
  return product;
}

RMatrix Cross(const RMatrix& a, const RMatrix& b) {
  const Eigen::Vector3d x(a.At(0), a.At(1), a.At(2));
  const Eigen::Vector3d y(b.At(0), b.At(1), b.At(2));
  return x.cross(y).transpose();
}
