#pragma once

#include "camera-library/core/math/vector.h"

// Points and lines in space. A line goes through the points a and b; when they coincide the results
// aren't finite.
namespace Core {

// The distance from the segment a-b. False, with distance left alone, when the point doesn't lie
// abreast of the segment.
bool DistancePointLine(const Vector& point, const Vector& a, const Vector& b, float& distance);

// The distance from the endless line.
double ClosestDistancePointLine(const Vector& point, const Vector& a, const Vector& b);
float DistancePointLine(const Vector* point, const Vector* a, const Vector* b);

// The point of the endless line nearest to the given one.
Vector IntersectPointLine(const Vector& point, const Vector& a, const Vector& b);
// The same point as foot, and whether it lies between a and b.
bool IntersectionPointLine(const Vector& point, const Vector& a, const Vector& b, Vector& foot);

// The points of the lines p1-p2 and p3-p4 that are nearest to each other. Always true; parallel
// lines give points that aren't finite.
bool LineLineIntersect(const Vector& p1, const Vector& p2, const Vector& p3, const Vector& p4,
                       Vector& pa, Vector& pb);

}  // namespace Core
