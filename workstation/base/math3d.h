#pragma once

#include <cmath>

// The 3D math of the workstation. The world is left-handed with y up, in metres and radians. Points
// are row vectors: p' = p * M, translations stand in the fourth row, and A * B does A first.

struct CMatrix4;

struct CVector3 {
  float x = 0;
  float y = 0;
  float z = 0;

  CVector3& operator+=(const CVector3& other) {
    x += other.x;
    y += other.y;
    z += other.z;
    return *this;
  }
  CVector3& operator-=(const CVector3& other) {
    x -= other.x;
    y -= other.y;
    z -= other.z;
    return *this;
  }
  CVector3& operator*=(float factor) {
    x *= factor;
    y *= factor;
    z *= factor;
    return *this;
  }
  bool operator==(const CVector3&) const = default;

  float Length() const { return std::sqrt(SquaredLength()); }
  float SquaredLength() const { return x * x + y * y + z * z; }

  // To length 1; a vector without length stays as it is.
  void Normalize();
  // This becomes the other vector at length 1.
  void SetNormalized(const CVector3& other);
  // This becomes the point times the matrix, translation included. It may be the point itself.
  void SetTransformed(const CVector3& point, const CMatrix4& matrix);
};

inline CVector3 operator+(const CVector3& a, const CVector3& b) {
  return {a.x + b.x, a.y + b.y, a.z + b.z};
}
inline CVector3 operator-(const CVector3& a, const CVector3& b) {
  return {a.x - b.x, a.y - b.y, a.z - b.z};
}
inline CVector3 operator-(const CVector3& vector) { return {-vector.x, -vector.y, -vector.z}; }
inline CVector3 operator*(const CVector3& vector, float factor) {
  return {vector.x * factor, vector.y * factor, vector.z * factor};
}
inline CVector3 operator*(float factor, const CVector3& vector) { return vector * factor; }
inline CVector3 operator/(const CVector3& vector, float divisor) {
  return {vector.x / divisor, vector.y / divisor, vector.z / divisor};
}

inline float Dot(const CVector3& a, const CVector3& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
// Points along z for a along x and b along y.
inline CVector3 Cross(const CVector3& a, const CVector3& b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline float Distance(const CVector3& a, const CVector3& b) { return (a - b).Length(); }
// Also false for one so long that its square overflows.
inline bool IsFinite(const CVector3& vector) { return std::isfinite(vector.SquaredLength()); }
// As CVector3::Normalize.
CVector3 Normalized(const CVector3& vector);
// From a at 0 to b at 1.
inline CVector3 Lerp(const CVector3& a, const CVector3& b, float fraction) {
  return a + (b - a) * fraction;
}
// The cubic that leaves a with one tangent and arrives at b with the other.
CVector3 Hermite(const CVector3& a, const CVector3& tangent_a, const CVector3& b,
                 const CVector3& tangent_b, float fraction);

// Made as the identity.
struct CMatrix4 {
  float m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};  // rows, columns

  bool operator==(const CMatrix4&) const = default;

  // This becomes a * b; either may be this matrix.
  void Multiply(const CMatrix4& a, const CMatrix4& b);

  CMatrix4 Transpose() const;
  // The identity when the matrix has no inverse.
  CMatrix4 Inverse() const;

  CVector3 GetTranslation() const { return {m[3][0], m[3][1], m[3][2]}; }
  void SetTranslation(const CVector3& translation);

  static CMatrix4 Translation(const CVector3& offset);
  static CMatrix4 Scaling(const CVector3& factors);
  // Positive angles turn y to z, z to x and x to y: clockwise when seen from the tip of the axis
  // towards the origin, as it is in a left-handed world.
  static CMatrix4 RotationX(float angle);
  static CMatrix4 RotationY(float angle);
  static CMatrix4 RotationZ(float angle);
  // The identity for an axis without length.
  static CMatrix4 RotationAxis(const CVector3& axis, float angle);

  // From the world into the space of an eye that looks along +z.
  static CMatrix4 LookAt(const CVector3& eye, const CVector3& target, const CVector3& up);
  // These map the space of the eye to x and y from -1 to 1 and a depth of 0 (near) to 1 (far), once
  // divided by w. The field of view is that between top and bottom; aspect is width / height.
  static CMatrix4 Perspective(float field_of_view, float aspect, float near_plane, float far_plane);
  // The edges are those of the view on the near plane.
  static CMatrix4 PerspectiveOffCenter(float left, float right, float bottom, float top,
                                       float near_plane, float far_plane);
  static CMatrix4 Orthographic(float width, float height, float near_plane, float far_plane);
};

CMatrix4 operator*(const CMatrix4& a, const CMatrix4& b);

inline CVector3 TransformPoint(const CVector3& point, const CMatrix4& matrix) {
  const auto& m = matrix.m;
  return {point.x * m[0][0] + point.y * m[1][0] + point.z * m[2][0] + m[3][0],
          point.x * m[0][1] + point.y * m[1][1] + point.z * m[2][1] + m[3][1],
          point.x * m[0][2] + point.y * m[1][2] + point.z * m[2][2] + m[3][2]};
}
// Rotates and scales only, for directions and offsets.
CVector3 TransformNormal(const CVector3& direction, const CMatrix4& matrix);
// Divides by w, as projections ask for. A point in the plane of the eye, where w is 0, isn't
// divided.
CVector3 ProjectPoint(const CVector3& point, const CMatrix4& matrix);

// A rotation when its length is 1. Made as no rotation.
struct CQuaternion {
  float x = 0;
  float y = 0;
  float z = 0;
  float w = 1;

  bool operator==(const CQuaternion&) const = default;

  // To length 1; a quaternion without length stays as it is.
  void Normalize();
  // The opposite rotation, for a quaternion of length 1.
  CQuaternion Conjugate() const { return {-x, -y, -z, w}; }
};

// First the rotation a, then b: the order of matrices too, so the matrix of the product is the
// matrix of a times the matrix of b.
CQuaternion QuaternionProduct(const CQuaternion& a, const CQuaternion& b);
// From a at 0 to b at 1 along the shorter way, of length 1.
CQuaternion QuaternionSlerp(const CQuaternion& a, const CQuaternion& b, float fraction);

// Positive angles as with CMatrix4::RotationAxis. No rotation for an axis without length.
CQuaternion QuaternionFromAxis(const CVector3& axis, float angle);
// Rolls about z, then pitches about x, then yaws about y.
CQuaternion QuaternionFromYawPitchRoll(float yaw, float pitch, float roll);
// Of the rotation in the upper left 3 x 3, which must not scale.
CQuaternion QuaternionFromMatrix(const CMatrix4& matrix);
// The shortest turn that takes one direction to the other, of any length. Opposite directions have
// no shortest one: then it is half a turn about the fallback axis, or about any that is
// perpendicular when there is none.
CQuaternion QuaternionFromVectors(const CVector3& from, const CVector3& to,
                                  const CVector3* fallback_axis = nullptr);
// The quaternion isn't normalised first; one of another length gives a matrix that scales.
CMatrix4 RotationMatrixFromQuaternion(const CQuaternion& rotation);
// Angles about x, y and z, in the form in which the workstation shows and exports rotations. With x
// at a quarter turn either way, z is 0.
CVector3 QuaternionToEuler(const CQuaternion& rotation);

// All points with a x + b y + c z + d = 0; (a, b, c) is the normal, of length 1.
struct CPlane {
  float a = 0;
  float b = 0;
  float c = 0;
  float d = 0;
};

// The normal is that of Cross(p2 - p1, p3 - p1). Points on one line give a normal of 0.
CPlane PlaneFromThreePoints(const CVector3& p1, const CVector3& p2, const CVector3& p3);
// Where the endless line through p and q meets the plane; p when it never does.
CVector3 IntersectLinePlane(const CPlane& plane, const CVector3& p, const CVector3& q);
