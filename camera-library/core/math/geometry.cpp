/*
 * Writes a line as a + t * (b - a) and reduces a point query to finding t, the place of the
 * perpendicular's foot. FootPosition gives t, PointAlong turns it back into a point, and distances
 * are measured to that point. The query for two lines solves for one such factor on each.
 */
#include "camera-library/core/math/geometry.h"

namespace Core {
namespace {

Vector Difference(Vector a, const Vector& b) {
  a -= b;
  return a;
}

// start + t * direction
Vector PointAlong(const Vector& start, Vector direction, double t) {
  direction *= t;
  direction += start;
  return direction;
}

// Where the perpendicular from the point meets the line: 0 at a, 1 at b.
double FootPosition(const Vector& point, const Vector& a, const Vector& b) {
  const Vector direction = Difference(b, a);
  // For a (1, 1, 0), b (5, 1, 0) and the point (3, 4, 4) this is 8 / 16 = 0.5, halfway.
  return Difference(point, a).Dot(direction) / direction.Dot(direction);
}

}  // namespace

bool DistancePointLine(const Vector& point, const Vector& a, const Vector& b, float& distance) {
  Vector foot;
  if (!IntersectionPointLine(point, a, b, foot)) return false;
  distance = static_cast<float>(point.Distance(foot));
  return true;
}

double ClosestDistancePointLine(const Vector& point, const Vector& a, const Vector& b) {
  return point.Distance(IntersectPointLine(point, a, b));
}

float DistancePointLine(const Vector* point, const Vector* a, const Vector* b) {
  return static_cast<float>(ClosestDistancePointLine(*point, *a, *b));
}

Vector IntersectPointLine(const Vector& point, const Vector& a, const Vector& b) {
  return PointAlong(a, Difference(b, a), FootPosition(point, a, b));
}

bool IntersectionPointLine(const Vector& point, const Vector& a, const Vector& b, Vector& foot) {
  const double t = FootPosition(point, a, b);
  // The foot is written even when t falls outside 0 to 1; only the return value tells the cases
  // apart.
  foot = PointAlong(a, Difference(b, a), t);
  return t >= 0 && t <= 1;
}

bool LineLineIntersect(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4,
                       Vector& pa, Vector& pb) {
  const Vector p13 = Difference(p1, p3);
  const Vector p43 = Difference(p4, p3);
  const Vector p21 = Difference(p2, p1);
  const double d1343 = p13.Dot(p43);
  const double d4321 = p43.Dot(p21);
  const double d1321 = p13.Dot(p21);
  const double d4343 = p43.Dot(p43);
  const double d2121 = p21.Dot(p21);
  // The connection between the nearest points is perpendicular to both lines, which gives two
  // linear equations for mua and mub. For (1, 1, 0)-(5, 1, 0) and (7, 0, 2)-(7, 3, 2), mua is 216
  // / 144 = 1.5 and mub 3 / 9.
  const double mua = (d1343 * d4321 - d1321 * d4343) / (d2121 * d4343 - d4321 * d4321);
  const double mub = (d1343 + d4321 * mua) / d4343;
  pa = PointAlong(p1, p21, mua);
  pb = PointAlong(p3, p43, mub);
  return true;
}

}  // namespace Core
