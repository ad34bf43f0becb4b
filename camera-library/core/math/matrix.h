#pragma once

#include <array>

#include "camera-library/core/math/vector.h"

namespace Core {

// A small dense matrix of doubles, row by row, with at most 16 elements.
//
// Rotations are 3x3 and act on column vectors. Yaw turns about y, pitch about z and roll about x:
// R = Ry(yaw) * Rz(pitch) * Rx(roll). Euler angles go in as degrees and come out as radians.
//
// Throws Vistrel::Error for shapes that don't fit together or exceed the capacity.
class Matrix {
 public:
  static constexpr int kCapacity = 16;

  // A view of one row or column; valid while the matrix lives and keeps its shape.
  struct VectorPtr {
    int count = 0;
    const double* first = nullptr;
    int stride = 0;  // elements
  };

  // The 3x3 identity.
  Matrix();
  // Zeros without values, else rows * columns of them.
  Matrix(int rows, int columns, const double* values);
  // A 3x1 column.
  explicit Matrix(const Vector& v);

  int Rows() const { return rows_; }
  int Columns() const { return columns_; }
  int Count() const { return rows_ * columns_; }
  // The elements in a row, whatever the shape.
  double& operator[](int i) { return elements_[i]; }
  double operator[](int i) const { return elements_[i]; }
  int offset(int row, int column) const { return column + row * columns_; }

  void Row(VectorPtr& view, int row) const;
  void Column(VectorPtr& view, int column) const;
  void set_Column(const Matrix& column, int index);
  static double Dot(const VectorPtr& a, const VectorPtr& b);

  // The root of the summed squares of all elements.
  double Norm() const;
  void Normalize();
  // Ones on the diagonal, zeros elsewhere; keeps the shape.
  void Identity();
  // Does nothing to a matrix that isn't square.
  void Transpose();

  Matrix& operator+=(const Matrix& other);
  Matrix& operator-=(const Matrix& other);
  Matrix& operator*=(double factor);
  Matrix& operator/=(double divisor);
  // Becomes a * b and takes its shape.
  Matrix& Multiply(const Matrix& a, const Matrix& b);
  // Becomes a x b. All three must hold three elements.
  void Cross(const Matrix& a, const Matrix& b);

  // Become the 3x3 rotation of angles in degrees.
  void CreateFromYPR(double yaw, double pitch, double roll);
  void CreateFromYRP(double yaw, double roll, double pitch);

  // The angles of the first nine elements as a rotation, in radians. get_YPR undoes CreateFromYPR,
  // and get_RPY gives the same angles negated. get_YRP takes the rotation apart in another order:
  // Rz(pitch) * Rx(roll) * Ry(yaw).
  void get_YPR(double& yaw, double& pitch, double& roll) const;
  void get_YRP(double& yaw, double& roll, double& pitch) const;
  void get_RPY(double& a, double& b, double& c) const;
  // The arcsine of b; a has no influence.
  static double getangle(double a, double b);

  // Becomes the 3x3 frame of three points as columns: x from a towards b, z normal to their plane.
  // Points in one line give not-a-number.
  void CalculateOrthogonalMatrix(const Vector& a, const Vector& b, const Vector& c);
  void CalculateOrthogonalMatrix(const Matrix& a, const Matrix& b, const Matrix& c);
  // Becomes the rotation that carries the frame of the first three points onto that of the others.
  void CombineOrthogonalMatricies(const Vector& a1, const Vector& b1, const Vector& c1,
                                  const Vector& a2, const Vector& b2, const Vector& c2);

  // The quaternion of the first nine elements as a rotation, with w not negative.
  void GetQuat(float& x, float& y, float& z, float& w) const;

 private:
  void SetRotation(const std::array<double, 9>& elements);

  int rows_;
  int columns_;
  std::array<double, kCapacity> elements_{};
};

}  // namespace Core
