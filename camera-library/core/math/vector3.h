#pragma once

namespace Core {

// A 3-vector with the full set of operators. Operators between two vectors work component by
// component.
class Vector3 {
 public:
  double x = 0;
  double y = 0;
  double z = 0;

  Vector3() = default;
  Vector3(double x, double y, double z) : x(x), y(y), z(z) {}
  explicit Vector3(double all) : Vector3(all, all, all) {}
  explicit Vector3(const int (&v)[3]) : Vector3(v[0], v[1], v[2]) {}
  explicit Vector3(const double (&v)[3]) : Vector3(v[0], v[1], v[2]) {}
  Vector3& operator=(double all) { return *this = Vector3(all); }

  double& operator[](int i) { return i == 0 ? x : i == 1 ? y : z; }
  double operator[](int i) const { return i == 0 ? x : i == 1 ? y : z; }
  // The three components in a row.
  double* ptr() { return &x; }
  const double* ptr() const { return &x; }

  bool operator==(const Vector3&) const = default;
  // Both are true only when they hold for every component, so !(a < b) doesn't mean a >= b.
  bool operator<(const Vector3& other) const { return x < other.x && y < other.y && z < other.z; }
  bool operator>(const Vector3& other) const { return other < *this; }

  Vector3& operator+=(const Vector3& other);
  Vector3& operator-=(const Vector3& other);
  Vector3& operator*=(const Vector3& other);
  Vector3& operator/=(const Vector3& other);
  Vector3& operator+=(double value) { return *this += Vector3(value); }
  Vector3& operator-=(double value) { return *this -= Vector3(value); }
  Vector3& operator*=(double factor) { return *this *= Vector3(factor); }
  Vector3& operator/=(double divisor) { return *this *= 1 / divisor; }

  friend Vector3 operator+(Vector3 a, const Vector3& b) { return a += b; }
  friend Vector3 operator-(Vector3 a, const Vector3& b) { return a -= b; }
  friend Vector3 operator*(Vector3 a, const Vector3& b) { return a *= b; }
  friend Vector3 operator/(Vector3 a, const Vector3& b) { return a /= b; }
  friend Vector3 operator*(Vector3 a, double factor) { return a *= factor; }
  friend Vector3 operator/(Vector3 a, double divisor) { return a /= divisor; }
  Vector3 operator-() const { return {-x, -y, -z}; }
  const Vector3& operator+() const { return *this; }

  double squaredLength() const { return dotProduct(*this); }
  double length() const;
  double squaredDistance(const Vector3& other) const { return (*this - other).squaredLength(); }
  double distance(const Vector3& other) const { return (*this - other).length(); }

  double dotProduct(const Vector3& other) const { return x * other.x + y * other.y + z * other.z; }
  // The sum of the absolute products.
  double absDotProduct(const Vector3& other) const;
  Vector3 crossProduct(const Vector3& other) const;
  Vector3 midPoint(const Vector3& other) const { return (*this + other) * 0.5; }

  // Take the smaller or larger of each component.
  void makeFloor(const Vector3& other);
  void makeCeil(const Vector3& other);

  // Returns the length it had. A vector of next to no length stays as it is.
  double normalise();

  // Radians, 0 to pi.
  double angleBetween(const Vector3& other) const;
};

}  // namespace Core
