#pragma once

#include <array>
#include <optional>

#include "workstation/base/math3d.h"

// Three markers that lie on the floor in an L.
struct FloorTriangle {
  CVector3 origin;  // its corner
  CVector3 first;   // the end of its long arm
  CVector3 second;  // the end of its short one
};

// Which marker is which. Empty when the sides differ too much or the three are nearly in a line.
std::optional<FloorTriangle> RecogniseFloorTriangle(const std::array<CVector3, 3>& markers);

// Waits until a triangle has lain still for some looks in a row.
class FloorWatch {
 public:
  // The triangle, once it can be relied on.
  std::optional<FloorTriangle> Observe(const FloorTriangle& seen);

 private:
  FloorTriangle candidate_;
  int agreeing_ = 0;
};

enum class FloorAxis : int { kX, kY, kZ };

// From the present world to one whose origin is the corner, and in which the arms lie along these
// two axes, which differ.
CMatrix4 FloorFromWorld(const FloorTriangle& triangle, FloorAxis first = FloorAxis::kZ,
                        FloorAxis second = FloorAxis::kX);
