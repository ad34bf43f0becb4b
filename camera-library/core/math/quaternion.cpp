/*
 * Converts between quaternions and 3x3 rotations in either precision and blends quaternions along
 * an arc. One template per direction serves both float and double; the arithmetic runs in double,
 * with chosen intermediates rounded to the matrix type. Dot supplies the squared length for
 * normalising and inverting, and the cosine of the angle for blending.
 */
#include "camera-library/core/math/quaternion.h"

#include <cmath>

namespace Core {
namespace {

double Dot(const Quaternion& a, const Quaternion& b) {
  return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}

Quaternion WeightedSum(const Quaternion& a, double weight_a, const Quaternion& b, double weight_b) {
  return {a.x * weight_a + b.x * weight_b, a.y * weight_a + b.y * weight_b,
          a.z * weight_a + b.z * weight_b, a.w * weight_a + b.w * weight_b};
}

// Divides by the largest component (or by w while it is large enough), for the sake of precision.
// Intermediate results are kept in the precision of the matrix.
template <typename Real>
Quaternion FromRotation(const Real* m) {
  const auto at = [m](int row, int column) { return static_cast<double>(m[row * 3 + column]); };
  const Real trace = static_cast<Real>(at(0, 0) + at(1, 1) + at(2, 2));
  if (trace > 0) {
    // For a unit quaternion the trace is 4w^2 - 1, so the root is 2w, s is 1 / (4w) and 0.25 / s
    // gives w back. The identity has the trace 3, hence s = 0.25 and w = 1.
    const double s = 0.5 / static_cast<Real>(std::sqrt(trace + 1.0));
    return {(at(2, 1) - at(1, 2)) * s, (at(0, 2) - at(2, 0)) * s, (at(1, 0) - at(0, 1)) * s,
            0.25 / s};
  }
  // The largest diagonal element belongs to the largest of x, y and z, so s below stays well away
  // from zero. j and k follow in cyclic order, which keeps the sign of w right.
  const int i = m[0] > m[4] && m[0] > m[8] ? 0 : m[4] > m[8] ? 1 : 2;
  const int j = (i + 1) % 3;
  const int k = (i + 2) % 3;
  // This is four times component i, taken as positive. A half turn about x has the diagonal 1, -1,
  // -1, so s = 2 * sqrt(4) = 4, x = 1 and w = 0.
  const double s = 2.0 * static_cast<Real>(std::sqrt(1.0 + at(i, i) - at(j, j) - at(k, k)));
  double axis[3];
  axis[i] = s / 4;
  axis[j] = (at(i, j) + at(j, i)) / s;
  axis[k] = (at(i, k) + at(k, i)) / s;
  return {axis[0], axis[1], axis[2], (at(k, j) - at(j, k)) / s};
}

template <typename Real>
void ToRotation(const Quaternion& q, Real* m) {
  const auto product = [](double a, double b) -> double { return static_cast<Real>(a * b); };
  const double xx = product(q.x, q.x), yy = product(q.y, q.y), zz = product(q.z, q.z);
  const double ww = product(q.w, q.w);
  const double xy = product(q.x, q.y), xz = product(q.x, q.z), yz = product(q.y, q.z);
  const double wx = product(q.w, q.x), wy = product(q.w, q.y), wz = product(q.w, q.z);
  // Dividing by the squared length makes the result a rotation for quaternions of other lengths
  // too. All zeros give not-a-number.
  const double n = 1 / (ww + xx + yy + zz);
  const double elements[9] = {
      n * (ww + xx - yy - zz), 2 * n * (xy - wz),       2 * n * (xz + wy),  //
      2 * n * (xy + wz),       n * (ww + yy - xx - zz), 2 * n * (yz - wx),  //
      2 * n * (xz - wy),       2 * n * (yz + wx),       n * (ww + zz - xx - yy)};
  for (int i = 0; i < 9; ++i) m[i] = static_cast<Real>(elements[i]);
}

}  // namespace

Quaternion Quaternion::FromOrienationMatrix(const float* m) { return FromRotation(m); }
Quaternion Quaternion::FromOrienationMatrix(const double* m) { return FromRotation(m); }
void Quaternion::ToOrientationMatrix(float* m) const { ToRotation(*this, m); }
void Quaternion::ToOrientationMatrix(double* m) const { ToRotation(*this, m); }

Quaternion Quaternion::Slerp(const Quaternion& q1, const Quaternion& q2, double t) {
  const double cosine = Dot(q1, q2);
  // Also keeps rounding above 1 away from the square root and the arccosine.
  if (std::abs(cosine) >= 1) return q1;
  const double sine = std::sqrt(1 - cosine * cosine);
  // The division by sine would lose its precision here. Nearly equal quaternions give their
  // midpoint whatever t is; nearly opposite ones give q1.
  if (sine < 0.001) return cosine < 0 ? q1 : WeightedSum(q1, 0.5, q2, 0.5);
  const double angle = std::acos(cosine);
  // At t = 0 the weights are 1 and 0, at t = 1 the reverse. The result has unit length only if
  // both inputs do.
  return WeightedSum(q1, std::sin((1 - t) * angle) / sine, q2, std::sin(t * angle) / sine);
}

void Quaternion::Normalize() {
  const double length = std::sqrt(Dot(*this, *this));
  *this = {x / length, y / length, z / length, w / length};
}

void Quaternion::Inverse() {
  // Dividing by the squared length, not the length, makes the product with the original the
  // identity even when it isn't normalised.
  const double squared_length = Dot(*this, *this);
  *this = {-x / squared_length, -y / squared_length, -z / squared_length, w / squared_length};
}

}  // namespace Core
