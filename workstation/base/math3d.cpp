/*
 * Implements the larger operations on vectors, matrices, quaternions and planes. Normalized guards
 * the functions that take an axis or a direction: a zero vector comes back as zero, and they test
 * for that and return the identity. Rotations by matrix and by quaternion follow the same sign and
 * order, so either form can replace the other. Nothing here keeps state between calls.
 */
#include "workstation/base/math3d.h"

#include <algorithm>
#include <utility>

void CVector3::Normalize() {
  const float length = Length();
  if (length > 0) *this = *this / length;
}

void CVector3::SetNormalized(const CVector3& other) { *this = Normalized(other); }

void CVector3::SetTransformed(const CVector3& point, const CMatrix4& matrix) {
  *this = TransformPoint(point, matrix);
}

CVector3 Normalized(const CVector3& vector) {
  CVector3 result = vector;
  result.Normalize();
  return result;
}

CVector3 Hermite(const CVector3& a, const CVector3& tangent_a, const CVector3& b,
                 const CVector3& tangent_b, float fraction) {
  // The weights of a and b add up to 1 at each fraction. At 0.25 they are 0.84375 and 0.15625,
  // with 0.140625 for the first tangent and -0.046875 for the second.
  const float f = fraction;
  const float f2 = f * f;
  const float f3 = f2 * f;
  return a * (2 * f3 - 3 * f2 + 1) + tangent_a * (f3 - 2 * f2 + f) + b * (-2 * f3 + 3 * f2) +
         tangent_b * (f3 - f2);
}

void CMatrix4::Multiply(const CMatrix4& a, const CMatrix4& b) {
  // Built aside, because writing straight into m would change a or b in the middle of the sums
  // when one of them is this matrix.
  CMatrix4 result;
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) {
      result.m[row][column] = a.m[row][0] * b.m[0][column] + a.m[row][1] * b.m[1][column] +
                              a.m[row][2] * b.m[2][column] + a.m[row][3] * b.m[3][column];
    }
  }
  *this = result;
}

CMatrix4 CMatrix4::Transpose() const {
  CMatrix4 result;
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) result.m[column][row] = m[row][column];
  }
  return result;
}

// Gauss-Jordan with pivoting by rows, in double, so that view matrices of distant eyes keep their
// precision.
CMatrix4 CMatrix4::Inverse() const {
  // The left half starts as the matrix and the right half as the identity. The row steps that turn
  // the left half into the identity turn the right half into the inverse.
  double work[4][8] = {};
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) work[row][column] = m[row][column];
    work[row][4 + row] = 1;
  }
  for (int column = 0; column < 4; ++column) {
    // The largest entry left in the column becomes the pivot. This keeps rounding errors small and
    // gets past a zero on the diagonal, such as the last entry of a perspective matrix.
    int pivot = column;
    for (int row = column + 1; row < 4; ++row) {
      if (std::abs(work[row][column]) > std::abs(work[pivot][column])) pivot = row;
    }
    // If even the largest is 0, the column can't be cleared and there is no inverse. Only an exact
    // 0 counts; a tiny pivot is still divided by.
    if (work[pivot][column] == 0) return {};
    std::swap(work[pivot], work[column]);
    const double scale = 1 / work[column][column];
    for (double& value : work[column]) value *= scale;
    for (int row = 0; row < 4; ++row) {
      const double factor = work[row][column];
      if (row == column || factor == 0) continue;
      for (int i = 0; i < 8; ++i) work[row][i] -= factor * work[column][i];
    }
  }
  CMatrix4 result;
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) {
      result.m[row][column] = static_cast<float>(work[row][4 + column]);
    }
  }
  return result;
}

void CMatrix4::SetTranslation(const CVector3& translation) {
  m[3][0] = translation.x;
  m[3][1] = translation.y;
  m[3][2] = translation.z;
}

CMatrix4 CMatrix4::Translation(const CVector3& offset) {
  CMatrix4 result;
  result.SetTranslation(offset);
  return result;
}

CMatrix4 CMatrix4::Scaling(const CVector3& factors) {
  CMatrix4 result;
  result.m[0][0] = factors.x;
  result.m[1][1] = factors.y;
  result.m[2][2] = factors.z;
  return result;
}

CMatrix4 CMatrix4::RotationX(float angle) { return RotationAxis({1, 0, 0}, angle); }
CMatrix4 CMatrix4::RotationY(float angle) { return RotationAxis({0, 1, 0}, angle); }
CMatrix4 CMatrix4::RotationZ(float angle) { return RotationAxis({0, 0, 1}, angle); }

CMatrix4 CMatrix4::RotationAxis(const CVector3& axis, float angle) {
  const auto [x, y, z] = Normalized(axis);
  if (x == 0 && y == 0 && z == 0) return {};
  const float c = std::cos(angle);
  const float s = std::sin(angle);
  const float t = 1 - c;
  // For a quarter turn about z, c is 0 and s and t are 1, so the first row becomes (0, 1, 0): x
  // goes to y.
  return {{{c + x * x * t, x * y * t + z * s, x * z * t - y * s, 0},
           {x * y * t - z * s, c + y * y * t, y * z * t + x * s, 0},
           {x * z * t + y * s, y * z * t - x * s, c + z * z * t, 0},
           {0, 0, 0, 1}}};
}

CMatrix4 CMatrix4::LookAt(const CVector3& eye, const CVector3& target, const CVector3& up) {
  const CVector3 ahead = Normalized(target - eye);
  // The up vector must not be parallel to the line of sight, or right and above become zero and
  // the view collapses. For an eye at (5, 0, 0) that looks at the origin with y up, ahead is -x
  // and right is +z.
  const CVector3 right = Normalized(Cross(up, ahead));
  const CVector3 above = Cross(ahead, right);
  // The axes stand in the columns, which is the transpose and so the inverse of the eye's own
  // rotation. The last row moves the eye itself to the origin.
  return {{{right.x, above.x, ahead.x, 0},
           {right.y, above.y, ahead.y, 0},
           {right.z, above.z, ahead.z, 0},
           {-Dot(right, eye), -Dot(above, eye), -Dot(ahead, eye), 1}}};
}

CMatrix4 CMatrix4::Perspective(float field_of_view, float aspect, float near_plane,
                               float far_plane) {
  // Half the height of the view on the near plane: a field of view of a quarter turn and a near
  // plane at 1 give 1.
  const float top = near_plane * std::tan(field_of_view / 2);
  return PerspectiveOffCenter(-top * aspect, top * aspect, -top, top, near_plane, far_plane);
}

CMatrix4 CMatrix4::PerspectiveOffCenter(float left, float right, float bottom, float top,
                                        float near_plane, float far_plane) {
  const float width = right - left;
  const float height = top - bottom;
  // Chosen so that z * depth - near_plane * depth, divided by w = z, is 0 at the near plane and 1
  // at the far one. With planes at 1 and 10 it is 10/9, and a point at z = 2 gets (20/9 - 10/9) /
  // 2 = 5/9.
  const float depth = far_plane / (far_plane - near_plane);
  return {{{2 * near_plane / width, 0, 0, 0},
           {0, 2 * near_plane / height, 0, 0},
           {-(left + right) / width, -(top + bottom) / height, depth, 1},
           {0, 0, -near_plane * depth, 0}}};
}

CMatrix4 CMatrix4::Orthographic(float width, float height, float near_plane, float far_plane) {
  // Depth grows evenly here, as w stays 1: with planes at -100 and 100, z = 0 gives 100/200 = 0.5.
  const float depth = 1 / (far_plane - near_plane);
  return {{{2 / width, 0, 0, 0},
           {0, 2 / height, 0, 0},
           {0, 0, depth, 0},
           {0, 0, -near_plane * depth, 1}}};
}

CMatrix4 operator*(const CMatrix4& a, const CMatrix4& b) {
  CMatrix4 result;
  result.Multiply(a, b);
  return result;
}

CVector3 TransformNormal(const CVector3& direction, const CMatrix4& matrix) {
  return TransformPoint(direction, matrix) - matrix.GetTranslation();
}

CVector3 ProjectPoint(const CVector3& point, const CMatrix4& matrix) {
  const auto& m = matrix.m;
  const float w = point.x * m[0][3] + point.y * m[1][3] + point.z * m[2][3] + m[3][3];
  const CVector3 result = TransformPoint(point, matrix);
  return w == 0 ? result : result / w;
}

void CQuaternion::Normalize() {
  const float length = std::sqrt(x * x + y * y + z * z + w * w);
  if (length > 0) *this = {x / length, y / length, z / length, w / length};
}

CQuaternion QuaternionProduct(const CQuaternion& a, const CQuaternion& b) {
  // In the usual notation this is b times a. The swapped order is what makes a act first, as in
  // the product of row-vector matrices.
  return {
      b.w * a.x + b.x * a.w + b.y * a.z - b.z * a.y, b.w * a.y - b.x * a.z + b.y * a.w + b.z * a.x,
      b.w * a.z + b.x * a.y - b.y * a.x + b.z * a.w, b.w * a.w - b.x * a.x - b.y * a.y - b.z * a.z};
}

CQuaternion QuaternionSlerp(const CQuaternion& a, const CQuaternion& b, float fraction) {
  // Closer than this the sine below is too small to divide by, and a straight line is as good.
  constexpr float kNearlyEqual = 0.9999F;
  const float dot = a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
  // A quaternion and its negative are the same rotation. A negative dot product means that the
  // given b lies the long way round, so the angle is measured to -b and the sign of its weight is
  // turned below.
  const float cosine = std::abs(dot);
  float weight_a = 1 - fraction;
  float weight_b = fraction;
  if (cosine <= kNearlyEqual) {
    const float angle = std::acos(cosine);
    weight_a = std::sin(weight_a * angle) / std::sin(angle);
    weight_b = std::sin(weight_b * angle) / std::sin(angle);
  }
  if (dot < 0) weight_b = -weight_b;
  CQuaternion result{weight_a * a.x + weight_b * b.x, weight_a * a.y + weight_b * b.y,
                     weight_a * a.z + weight_b * b.z, weight_a * a.w + weight_b * b.w};
  // The straight line between two unit quaternions runs inside the unit sphere, so its points are
  // slightly too short.
  result.Normalize();
  return result;
}

CQuaternion QuaternionFromAxis(const CVector3& axis, float angle) {
  const CVector3 unit = Normalized(axis);
  if (unit == CVector3{}) return {};
  const CVector3 part = unit * std::sin(angle / 2);
  return {part.x, part.y, part.z, std::cos(angle / 2)};
}

CQuaternion QuaternionFromYawPitchRoll(float yaw, float pitch, float roll) {
  const CQuaternion rolled = QuaternionFromAxis({0, 0, 1}, roll);
  const CQuaternion pitched = QuaternionProduct(rolled, QuaternionFromAxis({1, 0, 0}, pitch));
  return QuaternionProduct(pitched, QuaternionFromAxis({0, 1, 0}, yaw));
}

CQuaternion QuaternionFromMatrix(const CMatrix4& matrix) {
  const auto& m = matrix.m;
  // Four times the square of each component; the largest gives the most precise root.
  const float squares[4] = {1 + m[0][0] - m[1][1] - m[2][2], 1 - m[0][0] + m[1][1] - m[2][2],
                            1 - m[0][0] - m[1][1] + m[2][2], 1 + m[0][0] + m[1][1] + m[2][2]};
  // The four values always add up to 4, so the largest is at least 1 and the division by the root
  // is sound. For a half turn about x they are 4, 0, 0 and 0, which gives x = 1 and w = 0.
  const auto largest = std::max_element(squares, squares + 4) - squares;
  const float root = std::sqrt(squares[largest]);
  // The root is twice the chosen component, so f is 1 over four times that component. The sums and
  // differences below are four times its product with another one, such as 4xy in m[0][1] +
  // m[1][0].
  const float f = 0.5F / root;
  switch (largest) {
    case 0:
      return {root / 2, (m[0][1] + m[1][0]) * f, (m[0][2] + m[2][0]) * f, (m[1][2] - m[2][1]) * f};
    case 1:
      return {(m[0][1] + m[1][0]) * f, root / 2, (m[1][2] + m[2][1]) * f, (m[2][0] - m[0][2]) * f};
    case 2:
      return {(m[0][2] + m[2][0]) * f, (m[1][2] + m[2][1]) * f, root / 2, (m[0][1] - m[1][0]) * f};
    default:
      return {(m[1][2] - m[2][1]) * f, (m[2][0] - m[0][2]) * f, (m[0][1] - m[1][0]) * f, root / 2};
  }
}

CQuaternion QuaternionFromVectors(const CVector3& from, const CVector3& to,
                                  const CVector3* fallback_axis) {
  constexpr float kOpposite = 0.00001F;  // squared length of the sum of two unit vectors
  const CVector3 start = Normalized(from);
  const CVector3 end = Normalized(to);
  if (start == CVector3{} || end == CVector3{}) return {};
  const CVector3 sum = start + end;
  // From x to y the half-way direction is 45 degrees from both; the cross product then has length
  // sin 45° and the dot product is cos 45°, a quarter turn about z.
  if (sum.SquaredLength() >= kOpposite) {
    // Twice the angle to the half-way direction, which the quaternion's half angles make just that.
    const CVector3 half_way = Normalized(sum);
    const CVector3 axis = Cross(start, half_way);
    return {axis.x, axis.y, axis.z, Dot(start, half_way)};
  }
  CVector3 axis = fallback_axis ? Normalized(*fallback_axis) : CVector3{};
  if (axis == CVector3{}) {
    // Takes a base axis well away from the start direction, so that the cross product can't come
    // near zero: its length is at least 0.5 in either case.
    const CVector3 other = std::abs(start.x) < 0.5F ? CVector3{1, 0, 0} : CVector3{0, 1, 0};
    axis = Normalized(Cross(start, other));
  }
  return {axis.x, axis.y, axis.z, 0};
}

CMatrix4 RotationMatrixFromQuaternion(const CQuaternion& rotation) {
  const auto [x, y, z, w] = rotation;
  return {{{1 - 2 * y * y - 2 * z * z, 2 * x * y + 2 * w * z, 2 * x * z - 2 * w * y, 0},
           {2 * x * y - 2 * w * z, 1 - 2 * x * x - 2 * z * z, 2 * y * z + 2 * w * x, 0},
           {2 * x * z + 2 * w * y, 2 * y * z - 2 * w * x, 1 - 2 * x * x - 2 * y * y, 0},
           {0, 0, 0, 1}}};
}

CVector3 QuaternionToEuler(const CQuaternion& rotation) {
  constexpr float kPole = 0.9999F;  // beyond it, the two other angles turn about the same axis
  constexpr float kQuarterTurn = 1.5707964F;
  const auto [x, y, z, w] = rotation;
  const float sine = -2 * (w * x + z * y);
  // Also keeps values that rounding has pushed past 1 away from asin, which would return NaN for
  // them.
  if (std::abs(sine) > kPole) {
    return {sine * kQuarterTurn, std::atan2(-x * z - w * y, 0.5F - y * y - z * z), 0};
  }
  // The angles have the opposite sign to those of QuaternionFromAxis: 0.5 about x gives a sine of
  // -sin 0.5 and so the angle -0.5.
  return {std::asin(sine), std::atan2(x * z - w * y, 0.5F - x * x - y * y),
          std::atan2(x * y - w * z, 0.5F - x * x - z * z)};
}

CPlane PlaneFromThreePoints(const CVector3& p1, const CVector3& p2, const CVector3& p3) {
  const CVector3 normal = Normalized(Cross(p2 - p1, p3 - p1));
  // The distance is the mean over the three points, which spreads the rounding error among them.
  return {normal.x, normal.y, normal.z, -Dot(normal, p1 + p2 + p3) / 3};
}

CVector3 IntersectLinePlane(const CPlane& plane, const CVector3& p, const CVector3& q) {
  const CVector3 normal{plane.a, plane.b, plane.c};
  const float slope = Dot(normal, q - p);
  // The fraction may lie outside 0 to 1, as the line doesn't end at p or q. For the plane y = 1
  // with p at height 3 and q at height 2 it is (1 - 3) / -1 = 2, a point beyond q.
  return slope == 0 ? p : Lerp(p, q, (-plane.d - Dot(normal, p)) / slope);
}
