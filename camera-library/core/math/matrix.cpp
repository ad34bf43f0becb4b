/*
 * Keeps a matrix in one fixed array, row by row, and builds products, rotations and frames on it.
 * Row and Column hand out strided views into that array, which Multiply feeds to Dot. Results that
 * depend on the operands as a whole are computed aside and assigned at the end, so a matrix may be
 * its own operand. Rotations come either from angles or from three points, and both ways end in
 * SetRotation, which also resets the shape to 3x3.
 */
#include "camera-library/core/math/matrix.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "camera-library/core/math/angle.h"
#include "camera-library/core/math/quaternion.h"
#include "camera-library/core/toolkit/error.h"

namespace Core {
namespace {

void Require(bool condition, const char* otherwise) {
  if (!condition) throw Vistrel::Error(otherwise);
}

// Takes the first three elements, whatever the shape; callers see to it that these are the ones
// they mean.
Vector ToVector(const Matrix& column) { return {column[0], column[1], column[2]}; }

}  // namespace

Matrix::Matrix() : Matrix(3, 3, nullptr) { Identity(); }

Matrix::Matrix(int rows, int columns, const double* values) : rows_(rows), columns_(columns) {
  // Dividing the capacity avoids the overflow that rows * columns could have: for 65536 by 65536,
  // 16 / 65536 is 0 and the check fails. For 5 by 4, 16 / 5 is 3, which is less than 4. The test
  // for zero rows keeps the division valid.
  Require(rows >= 0 && columns >= 0 && (rows == 0 || columns <= kCapacity / rows),
          "a matrix holds at most 16 elements");
  if (values) std::copy_n(values, Count(), elements_.begin());
}

Matrix::Matrix(const Vector& v) : rows_(3), columns_(1), elements_{v.X(), v.Y(), v.Z()} {}

void Matrix::Row(VectorPtr& view, int row) const {
  Require(row >= 0 && row < rows_, "the matrix has no such row");
  view = {columns_, &elements_[offset(row, 0)], 1};
}

void Matrix::Column(VectorPtr& view, int column) const {
  Require(column >= 0 && column < columns_, "the matrix has no such column");
  // Neighbours in a column are one whole row apart, hence the stride of columns_.
  view = {rows_, &elements_[offset(0, column)], columns_};
}

void Matrix::set_Column(const Matrix& column, int index) {
  Require(index >= 0 && index < columns_, "the matrix has no such column");
  // Reads the source by flat index, so a row of the right length serves as well as a column.
  for (int row = 0; row < rows_; ++row) elements_[offset(row, index)] = column[row];
}

double Matrix::Dot(const VectorPtr& a, const VectorPtr& b) {
  Require(a.count == b.count, "a dot product needs vectors of the same length");
  double sum = 0;
  for (int i = 0; i < a.count; ++i) sum += a.first[i * a.stride] * b.first[i * b.stride];
  return sum;
}

double Matrix::Norm() const {
  double sum = 0;
  for (int i = 0; i < Count(); ++i) sum += elements_[i] * elements_[i];
  return std::sqrt(sum);
}

// A matrix of zeros has the norm 0 and turns into not-a-number.
void Matrix::Normalize() { *this /= Norm(); }

void Matrix::Identity() {
  for (int row = 0; row < rows_; ++row) {
    for (int column = 0; column < columns_; ++column) {
      elements_[offset(row, column)] = row == column ? 1 : 0;
    }
  }
}

void Matrix::Transpose() {
  if (rows_ != columns_) return;
  for (int row = 1; row < rows_; ++row) {
    // Stays below the diagonal so that each pair is swapped once; a second swap would put it back.
    for (int column = 0; column < row; ++column) {
      std::swap(elements_[offset(row, column)], elements_[offset(column, row)]);
    }
  }
}

Matrix& Matrix::operator+=(const Matrix& other) {
  // Pairs elements by flat position over this matrix's own count. The shapes aren't compared, so
  // equal shapes are up to the caller.
  for (int i = 0; i < Count(); ++i) elements_[i] += other[i];
  return *this;
}

Matrix& Matrix::operator-=(const Matrix& other) {
  for (int i = 0; i < Count(); ++i) elements_[i] -= other[i];
  return *this;
}

Matrix& Matrix::operator*=(double factor) {
  for (int i = 0; i < Count(); ++i) elements_[i] *= factor;
  return *this;
}

Matrix& Matrix::operator/=(double divisor) {
  for (int i = 0; i < Count(); ++i) elements_[i] /= divisor;
  return *this;
}

Matrix& Matrix::Multiply(const Matrix& a, const Matrix& b) {
  Require(a.columns_ == b.rows_, "the matrices can't be multiplied");
  // A separate product lets a or b be this very matrix. Its constructor also checks the capacity,
  // so a 5x1 times a 1x5 throws before anything has changed.
  Matrix product(a.rows_, b.columns_, nullptr);
  for (int row = 0; row < a.rows_; ++row) {
    for (int column = 0; column < b.columns_; ++column) {
      VectorPtr left, right;
      a.Row(left, row);
      b.Column(right, column);
      product[product.offset(row, column)] = Dot(left, right);
    }
  }
  return *this = product;
}

void Matrix::Cross(const Matrix& a, const Matrix& b) {
  Require(Count() == 3 && a.Count() == 3 && b.Count() == 3,
          "a cross product needs vectors of three elements");
  Vector product;
  product.Cross(ToVector(a), ToVector(b));
  // The shape stays as it was, 3x1 or 1x3; the assignment zeroes the unused rest of the array.
  elements_ = {product.X(), product.Y(), product.Z()};
}

void Matrix::CreateFromYPR(double yaw, double pitch, double roll) {
  const double sy = std::sin(DegreesToRadians(yaw)), cy = std::cos(DegreesToRadians(yaw));
  const double sp = std::sin(DegreesToRadians(pitch)), cp = std::cos(DegreesToRadians(pitch));
  const double sr = std::sin(DegreesToRadians(roll)), cr = std::cos(DegreesToRadians(roll));
  SetRotation({cy * cp, sy * sr - cy * sp * cr, cy * sp * sr + sy * cr,  //
               sp, cp * cr, -cp * sr,                                    //
               -cp * sy, sp * sy * cr + cy * sr, cy * cr - sp * sy * sr});
}

void Matrix::CreateFromYRP(double yaw, double roll, double pitch) {
  // The same rotation as CreateFromYPR; only the order of the arguments differs.
  CreateFromYPR(yaw, pitch, roll);
}

void Matrix::get_YPR(double& yaw, double& pitch, double& roll) const {
  // Elements 6 and 0 are -cos(pitch) * sin(yaw) and cos(pitch) * cos(yaw), so the common factor
  // drops out while it is positive, that is for a pitch within 90 degrees either way. At exactly
  // 90 it vanishes, and yaw and roll can no longer be told apart.
  yaw = std::atan2(-elements_[6], elements_[0]);
  pitch = getangle(elements_[0], elements_[3]);
  roll = std::atan2(-elements_[5], elements_[4]);
}

void Matrix::get_YRP(double& yaw, double& roll, double& pitch) const {
  // In Rz * Rx * Ry the last row is untouched by pitch: -cos(roll) * sin(yaw), sin(roll),
  // cos(roll) * cos(yaw).
  yaw = std::atan2(-elements_[6], elements_[8]);
  roll = getangle(elements_[8], elements_[7]);
  pitch = std::atan2(-elements_[1], elements_[4]);
}

void Matrix::get_RPY(double& a, double& b, double& c) const {
  a = std::atan2(elements_[6], elements_[0]);
  b = getangle(elements_[0], -elements_[3]);
  c = std::atan2(elements_[5], elements_[4]);
}

double Matrix::getangle(double /*a*/, double b) {
  // Products of rotations can exceed 1 by a rounding error.
  return std::asin(std::clamp(b, -1.0, 1.0));
}

void Matrix::CalculateOrthogonalMatrix(const Vector& a, const Vector& b, const Vector& c) {
  Vector x = b;
  x -= a;
  Vector in_plane = c;
  in_plane -= a;
  Vector z;
  z.Cross(x, in_plane);
  Vector y;
  // Crossing z with x gives a y that is perpendicular to both and points to the side of c, even
  // when c - a isn't at a right angle to x. Lengths don't matter until the three are normalised
  // below.
  y.Cross(z, x);
  x.Normalize();
  y.Normalize();
  z.Normalize();
  SetRotation({x.X(), y.X(), z.X(),  //
               x.Y(), y.Y(), z.Y(),  //
               x.Z(), y.Z(), z.Z()});
}

void Matrix::CalculateOrthogonalMatrix(const Matrix& a, const Matrix& b, const Matrix& c) {
  CalculateOrthogonalMatrix(ToVector(a), ToVector(b), ToVector(c));
}

void Matrix::CombineOrthogonalMatricies(const Vector& a1, const Vector& b1, const Vector& c1,
                                        const Vector& a2, const Vector& b2, const Vector& c2) {
  Matrix first, second;
  first.CalculateOrthogonalMatrix(a1, b1, c1);
  second.CalculateOrthogonalMatrix(a2, b2, c2);
  // The transpose of a rotation is its inverse: the product first takes the first frame to the
  // axes, then the axes to the second frame.
  first.Transpose();
  Multiply(second, first);
}

void Matrix::GetQuat(float& x, float& y, float& z, float& w) const {
  const Quaternion q = Quaternion::FromOrienationMatrix(elements_.data());
  // Close to a half turn the sign of w is only a rounding error, and both signs are right.
  const double sign = q.w < -1e-7 ? -1 : 1;
  // Negating all four components leaves the rotation the same. A w of -0.5 becomes 0.5, but one of
  // -1e-9 stays slightly negative.
  x = static_cast<float>(sign * q.x);
  y = static_cast<float>(sign * q.y);
  z = static_cast<float>(sign * q.z);
  w = static_cast<float>(sign * q.w);
}

void Matrix::SetRotation(const std::array<double, 9>& elements) {
  *this = Matrix(3, 3, elements.data());
}

}  // namespace Core
