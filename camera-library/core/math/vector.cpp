/*
 * Does the arithmetic of a 3D vector in place: the compound operators change the vector and return
 * it for chaining. Length, Distance and Normalize rest on Dot and these operators.
 */
#include "camera-library/core/math/vector.h"

#include <cmath>

#include "camera-library/core/math/matrix.h"

namespace Core {

void Vector::Set(double x, double y, double z) { *this = Vector(x, y, z); }

Vector& Vector::operator+=(const Vector& other) {
  x_ += other.x_;
  y_ += other.y_;
  z_ += other.z_;
  return *this;
}

Vector& Vector::operator-=(const Vector& other) {
  x_ -= other.x_;
  y_ -= other.y_;
  z_ -= other.z_;
  return *this;
}

Vector& Vector::operator*=(double factor) {
  x_ *= factor;
  y_ *= factor;
  z_ *= factor;
  return *this;
}

Vector& Vector::operator/=(double divisor) {
  x_ /= divisor;
  y_ /= divisor;
  z_ /= divisor;
  return *this;
}

// Treats the first nine elements as a 3x3 matrix by rows and doesn't look at the shape. The new
// vector is complete before it is assigned, since every row needs the old x, y and z.
Vector& Vector::operator*=(const Matrix& m) {
  *this = Vector(m[0] * x_ + m[1] * y_ + m[2] * z_,  //
                 m[3] * x_ + m[4] * y_ + m[5] * z_,  //
                 m[6] * x_ + m[7] * y_ + m[8] * z_);
  return *this;
}

double Vector::Dot(const Vector& other) const {
  return x_ * other.x_ + y_ * other.y_ + z_ * other.z_;
}

// Likewise built aside, so a or b may be this vector.
void Vector::Cross(const Vector& a, const Vector& b) {
  *this = Vector(a.y_ * b.z_ - a.z_ * b.y_,  //
                 a.z_ * b.x_ - a.x_ * b.z_,  //
                 a.x_ * b.y_ - a.y_ * b.x_);
}

double Vector::Length() const { return std::sqrt(Dot(*this)); }

double Vector::Distance(const Vector& other) const {
  Vector difference = *this;
  difference -= other;
  return difference.Length();
}

// The length is taken once, before the first component changes. A zero vector becomes
// not-a-number.
void Vector::Normalize() { *this /= Length(); }

}  // namespace Core
