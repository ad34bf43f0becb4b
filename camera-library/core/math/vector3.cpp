/*
 * Does the out-of-line arithmetic of the 3-vector. The compound operators change the vector in
 * place, and the header's two-operand and scalar operators are built on them, so a change here
 * reaches all those forms.
 */
#include "camera-library/core/math/vector3.h"

#include <algorithm>
#include <cmath>

namespace Core {

static_assert(sizeof(Vector3) == 3 * sizeof(double), "ptr() promises three doubles in a row");

Vector3& Vector3::operator+=(const Vector3& other) {
  x += other.x;
  y += other.y;
  z += other.z;
  return *this;
}

Vector3& Vector3::operator-=(const Vector3& other) {
  x -= other.x;
  y -= other.y;
  z -= other.z;
  return *this;
}

Vector3& Vector3::operator*=(const Vector3& other) {
  x *= other.x;
  y *= other.y;
  z *= other.z;
  return *this;
}

Vector3& Vector3::operator/=(const Vector3& other) {
  x /= other.x;
  y /= other.y;
  z /= other.z;
  return *this;
}

double Vector3::length() const { return std::sqrt(squaredLength()); }

double Vector3::absDotProduct(const Vector3& other) const {
  return std::abs(x * other.x) + std::abs(y * other.y) + std::abs(z * other.z);
}

Vector3 Vector3::crossProduct(const Vector3& other) const {
  return {y * other.z - z * other.y, z * other.x - x * other.z, x * other.y - y * other.x};
}

void Vector3::makeFloor(const Vector3& other) {
  x = std::min(x, other.x);
  y = std::min(y, other.y);
  z = std::min(z, other.z);
}

void Vector3::makeCeil(const Vector3& other) {
  x = std::max(x, other.x);
  y = std::max(y, other.y);
  z = std::max(z, other.z);
}

double Vector3::normalise() {
  const double old_length = length();
  // The division goes through the header's scalar operator, which multiplies by the reciprocal, so
  // the new length is 1 only up to rounding.
  if (old_length > 1e-8) *this /= old_length;
  return old_length;
}

double Vector3::angleBetween(const Vector3& other) const {
  // The lower bound keeps a zero vector from dividing 0 by 0: its angle becomes acos(0), a quarter
  // turn. The clamp stops a quotient rounded just past 1 from turning acos into not-a-number.
  const double lengths = std::max(length() * other.length(), 1e-6);
  return std::acos(std::clamp(dotProduct(other) / lengths, -1.0, 1.0));
}

}  // namespace Core
