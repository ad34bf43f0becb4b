#pragma once

#include <array>

#include "workstation/base/math3d.h"

// Small questions of geometry that models, and the tools that edit them, ask.

inline constexpr float kDegreesInRadian = 57.295776F;

// An origin, a point on a first direction and a point on a second one.
using Triangle = std::array<CVector3, 3>;

// The rotation that takes the source's first direction to the target's, and its plane to the
// target's plane. The identity when the points of either lie on one line.
CMatrix4 RotationBetweenTriangles(const Triangle& source, const Triangle& target);

// The rotation that takes the world's axes to those of a matrix that may also scale and translate.
CMatrix4 RotationFromMatrixAxes(const CMatrix4& matrix);

// How far a ray passes from a segment, for picking; -1 when they are parallel. When the nearest
// point of the segment's line lies before its start or behind its end, how far it does.
float RaySegmentDistance(const CVector3& ray_origin, const CVector3& ray_direction,
                         const CVector3& start, const CVector3& end);

// The point of the first line that is nearest to the second. False, and the point as it was, for
// parallel lines.
bool ClosestPointOnLine(CVector3& closest, const CVector3& point, const CVector3& direction,
                        const CVector3& other_point, const CVector3& other_direction);

struct ImagePoint {
  float x = 0;  // pixels
  float y = 0;
};

struct RadialLens {
  ImagePoint centre;        // the signs of these two don't count
  ImagePoint focal_length;  // pixels
  float k1 = 0;
  float k2 = 0;
  float k3 = 0;
};

// Takes the lens's radial distortion out in one step, well enough for drawing. Without a focal
// length the point stays as it is.
ImagePoint UndistortPoint(const ImagePoint& point, const RadialLens& lens, bool use_k2,
                          bool use_k3);
