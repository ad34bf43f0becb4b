#pragma once

namespace Core {

class Matrix;

// The 3-vector that Matrix and the point and line functions take. Vector3 has the full set of
// operators.
class Vector {
 public:
  Vector() = default;
  Vector(double x, double y, double z) : x_(x), y_(y), z_(z) {}

  double X() const { return x_; }
  double Y() const { return y_; }
  double Z() const { return z_; }
  void Set(double x, double y, double z);

  Vector& operator+=(const Vector& other);
  Vector& operator-=(const Vector& other);
  Vector& operator*=(double factor);
  Vector& operator/=(double divisor);
  // matrix * this, with the matrix's first nine elements as the rotation whatever its shape.
  Vector& operator*=(const Matrix& matrix);

  double Dot(const Vector& other) const;
  // Becomes a x b.
  void Cross(const Vector& a, const Vector& b);
  double Length() const;
  double Distance(const Vector& other) const;
  // A vector without length becomes not-a-number.
  void Normalize();

 private:
  double x_ = 0;
  double y_ = 0;
  double z_ = 0;
};

}  // namespace Core
