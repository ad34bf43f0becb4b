#pragma once

#include <cmath>
#include <numbers>

namespace simulated_cameras {

// Metres in the left-handed world, y up.
struct Vector3 {
  double x = 0;
  double y = 0;
  double z = 0;

  friend Vector3 operator+(Vector3 a, Vector3 b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
  friend Vector3 operator-(Vector3 a, Vector3 b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
  friend Vector3 operator*(double s, Vector3 a) { return {s * a.x, s * a.y, s * a.z}; }
};

inline double Dot(Vector3 a, Vector3 b) { return a.x * b.x + a.y * b.y + a.z * b.z; }

// The angle in radians turns y towards z, z towards x and x towards y.
inline Vector3 RotateAboutX(Vector3 p, double angle) {
  const double c = std::cos(angle), s = std::sin(angle);
  return {p.x, c * p.y - s * p.z, s * p.y + c * p.z};
}
inline Vector3 RotateAboutY(Vector3 p, double angle) {
  const double c = std::cos(angle), s = std::sin(angle);
  return {c * p.x + s * p.z, p.y, c * p.z - s * p.x};
}
inline Vector3 RotateAboutZ(Vector3 p, double angle) {
  const double c = std::cos(angle), s = std::sin(angle);
  return {c * p.x - s * p.y, s * p.x + c * p.y, p.z};
}
// About z, then about x, then about y.
inline Vector3 RotateAboutZXY(Vector3 p, Vector3 angles) {
  return RotateAboutY(RotateAboutX(RotateAboutZ(p, angles.z), angles.x), angles.y);
}

struct Quaternion {
  double x = 0;
  double y = 0;
  double z = 0;
  double w = 1;
};

// The rotation of RotateAboutZXY.
inline Quaternion QuaternionOfZXY(Vector3 angles) {
  const double cx = std::cos(angles.x / 2), sx = std::sin(angles.x / 2);
  const double cy = std::cos(angles.y / 2), sy = std::sin(angles.y / 2);
  const double cz = std::cos(angles.z / 2), sz = std::sin(angles.z / 2);
  return {cy * sx * cz + sy * cx * sz, sy * cx * cz - cy * sx * sz, cy * cx * sz - sy * sx * cz,
          cy * cx * cz + sy * sx * sz};
}

inline double FullTurns(double turns) { return 2 * std::numbers::pi * turns; }

}  // namespace simulated_cameras
