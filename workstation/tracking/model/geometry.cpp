/*
 * Answers questions about directions, lines and lens distortion without keeping any state. The
 * rotation and line functions share one test for parallel directions, which also catches those
 * without length and so guards the divisions that follow it.
 */
#include "workstation/tracking/model/geometry.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace {

// Whether the sine between two directions is lost in rounding; so it is when either has no length.
bool AreParallel(const CVector3& a, const CVector3& b) {
  // The squared cross product is the squared lengths times the squared sine, so the bound is a
  // sine of 1e-6. Equality counts, which makes a zero vector parallel to everything.
  return Cross(a, b).SquaredLength() <= 1e-12F * a.SquaredLength() * b.SquaredLength();
}

// The rotation that takes x along the first direction and y into the plane of both, towards the
// second. Empty for parallel directions.
std::optional<CMatrix4> RotationOntoDirections(const CVector3& first, const CVector3& second) {
  if (AreParallel(first, second)) return {};
  const CVector3 x = Normalized(first);
  const CVector3 z = Normalized(Cross(x, second));
  const CVector3 y = Cross(z, x);
  // The axes are the rows, so {1, 0, 0} is taken to the first direction.
  return CMatrix4{{{x.x, x.y, x.z, 0}, {y.x, y.y, y.z, 0}, {z.x, z.y, z.z, 0}, {0, 0, 0, 1}}};
}

}  // namespace

CMatrix4 RotationBetweenTriangles(const Triangle& source, const Triangle& target) {
  const auto from = RotationOntoDirections(source[1] - source[0], source[2] - source[0]);
  const auto to = RotationOntoDirections(target[1] - target[0], target[2] - target[0]);
  // The transpose undoes the source's rotation, and the target's is applied after it.
  return from && to ? from->Transpose() * *to : CMatrix4{};
}

CMatrix4 RotationFromMatrixAxes(const CMatrix4& matrix) {
  // The matrix's z axis isn't read, so even a mirroring matrix gives a proper rotation.
  return RotationOntoDirections(TransformNormal({1, 0, 0}, matrix),
                                TransformNormal({0, 1, 0}, matrix))
      .value_or(CMatrix4{});
}

bool ClosestPointOnLine(CVector3& closest, const CVector3& point, const CVector3& direction,
                        const CVector3& other_point, const CVector3& other_direction) {
  if (AreParallel(direction, other_direction)) return false;
  const CVector3 normal = Cross(direction, other_direction);
  // For the x axis and a line along y through {2, 0, 5}, the normal is {0, 0, 1} and t is 2 / 1,
  // giving {2, 0, 0}.
  const float t = Dot(Cross(other_point - point, other_direction), normal) / normal.SquaredLength();
  closest = point + direction * t;
  return true;
}

float RaySegmentDistance(const CVector3& ray_origin, const CVector3& ray_direction,
                         const CVector3& start, const CVector3& end) {
  CVector3 closest;
  // A segment without length ends here too, so the length below is never 0.
  if (!ClosestPointOnLine(closest, start, end - start, ray_origin, ray_direction)) return -1;
  const float length = Distance(start, end);
  const float along = Dot(closest - start, end - start) / length;
  if (along < 0) return -along;
  // On a segment 2 long, a nearest point 2.5 along it gives 0.5.
  if (along > length) return along - length;
  const CVector3 ahead = Normalized(ray_direction);
  // The ray doesn't reach behind its origin; for a point back there, the distance is taken from
  // the origin itself.
  return Distance(closest, ray_origin + ahead * std::max(Dot(closest - ray_origin, ahead), 0.0F));
}

ImagePoint UndistortPoint(const ImagePoint& point, const RadialLens& lens, bool use_k2,
                          bool use_k3) {
  if (lens.focal_length.x == 0 || lens.focal_length.y == 0) return point;
  const ImagePoint centre{std::abs(lens.centre.x), std::abs(lens.centre.y)};
  const float dx = point.x - centre.x;
  const float dy = point.y - centre.y;
  const float u = dx / lens.focal_length.x;
  const float v = dy / lens.focal_length.y;
  const float r2 = u * u + v * v;
  // With a focal length of 1000 and k1 of 0.1, a point 500 pixels right of the centre has r2 =
  // 0.25 and a factor of 1.025, and moves in to about 487.8 pixels.
  float factor = 1 + lens.k1 * r2;
  if (use_k2) factor += lens.k2 * r2 * r2;
  if (use_k3) factor += lens.k3 * r2 * r2 * r2;
  return {centre.x + dx / factor, centre.y + dy / factor};
}
