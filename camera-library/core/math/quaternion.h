#pragma once

namespace Core {

// A rotation as a quaternion; w is the scalar part. All zeros, that is no rotation, until set.
struct Quaternion {
  double x = 0;
  double y = 0;
  double z = 0;
  double w = 0;

  // From and to a 3x3 rotation, row by row. The quaternion needn't be normalised.
  static Quaternion FromOrienationMatrix(const float* m);
  static Quaternion FromOrienationMatrix(const double* m);
  void ToOrientationMatrix(float* m) const;
  void ToOrientationMatrix(double* m) const;

  // From q1 at t = 0 to q2 at t = 1 along the arc between them, even where -q2 would be nearer.
  // Opposite quaternions have no arc: they give q1.
  static Quaternion Slerp(const Quaternion& q1, const Quaternion& q2, double t);

  void Normalize();
  // Becomes the quaternion that undoes this one.
  void Inverse();
};

}  // namespace Core
