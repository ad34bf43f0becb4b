/*
 * Picks a point's coordinate by axis, to read it or, through a reference, to change it.
 */
#pragma once

#include "workstation/base/math3d.h"

enum class Axis { kX, kY, kZ };

inline float Coordinate(const CVector3& point, Axis axis) {
  return axis == Axis::kX ? point.x : axis == Axis::kY ? point.y : point.z;
}
inline float& Coordinate(CVector3& point, Axis axis) {
  return axis == Axis::kX ? point.x : axis == Axis::kY ? point.y : point.z;
}
