/*
 * Tests the line of sight from an eye to a point against the capsules, by its smallest distance
 * from each one's axis.
 */
#include "tools/simulated-cameras/solids.h"

#include <algorithm>

namespace simulated_cameras {
namespace {

// Between the two lines, each from its start along its way.
double SquaredDistance(Vector3 start, Vector3 way, Vector3 other_start, Vector3 other_way) {
  const Vector3 between = start - other_start;
  const double a = Dot(way, way), b = Dot(way, other_way), c = Dot(other_way, other_way);
  const double d = Dot(way, between), e = Dot(other_way, between);
  const double slant = a * c - b * b;
  // Parallel lines have no single nearest pair, so s is 0 and t follows from it.
  double s = slant > 1e-12 ? std::clamp((b * e - c * d) / slant, 0.0, 1.0) : 0;
  double t = c > 0 ? (b * s + e) / c : 0;
  // Past an end the nearest spot is the end itself, and s has to be found again for it.
  if (t < 0 || t > 1) {
    t = std::clamp(t, 0.0, 1.0);
    s = std::clamp((b * t - d) / a, 0.0, 1.0);
  }
  const Vector3 gap = between + s * way - t * other_way;
  return Dot(gap, gap);
}

}  // namespace

bool IsBlocked(const Solids& solids, Vector3 eye, Vector3 point) {
  return std::ranges::any_of(solids, [&](const Capsule& solid) {
    return SquaredDistance(eye, point - eye, solid.from, solid.to - solid.from) <
           solid.radius * solid.radius;
  });
}

}  // namespace simulated_cameras
