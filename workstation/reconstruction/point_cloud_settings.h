#pragma once

#include <optional>

#include "workstation/base/math3d.h"

// How the cameras' frames of one instant are told from others.
enum class Synchronisation : int {
  kTime = 0,     // taken at the same time
  kFrameId = 1,  // the same number
  kLast = 2,     // whatever each camera saw last
};

struct VolumeBox {
  CVector3 lower;  // metres
  CVector3 upper;  // metres

  bool Contains(const CVector3& point) const {
    return point.x >= lower.x && point.x <= upper.x && point.y >= lower.y && point.y <= upper.y &&
           point.z >= lower.z && point.z <= upper.z;
  }
};

// What the rays of a marker must be like.
struct PointCloudSettings {
  float residual = 0.01F;  // the farthest that they pass by it, metres
  int minimum_ray_count = 3;
  float minimum_angle = 0.08726646F;  // between at least two of them, radians
  float minimum_ray_length = 0.2F;    // metres
  float maximum_ray_length = 10;      // metres
  int edge_width = 15;                // of the image border where points don't count, pixels
  std::optional<VolumeBox> limits;    // markers beyond don't count

  Synchronisation synchronisation = Synchronisation::kFrameId;
  float synchronisation_difference = 0.016F;  // seconds, when synchronised by time
};
