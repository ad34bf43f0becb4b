#pragma once

#include <cstdint>
#include <memory>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/data_set.h"
#include "workstation/data/scene/scene_item.h"

// A camera's line of sight through one 2D centroid, in the world.
class CMarkerRay : public CData {
 public:
  CMarkerRay() : CData(-1) {}
  CMarkerRay(const CVector3& ray_origin, const CVector3& ray_direction)
      : CData(-1), origin(ray_origin), direction(ray_direction) {}

  bool IsSameRay(const CMarkerRay& other) const {
    return GetId() == other.GetId() && camera == other.camera;
  }
  // Also true when one of them has no direction.
  bool IsParallelTo(const CMarkerRay& other) const;

  // The point of this ray's line that is nearest to the other ray's line; the zero point when the
  // two are parallel.
  CVector3 ClosestPointToRay(const CMarkerRay& other) const;
  // The point of this ray's line that is nearest to the point. It may lie behind the origin.
  CVector3 ClosestPointTo(const CVector3& point) const;

  int32_t camera = 0;  // position among the active cameras, from 1; 0 for none
  CVector3 origin;     // metres
  CVector3 direction;  // of any length
  CVector3 end;        // metres; how far the ray is drawn
};

class CMarkerRaySet : public CDataSet<CMarkerRay> {
 public:
  // The ray of that camera, or null.
  std::shared_ptr<CMarkerRay> FindRay(int32_t camera) const;
  void AddCopiesOf(const CMarkerRaySet& other);

  int32_t id = -1;
};

// The rays of one frame, a set for each camera.
using CMarkerRaySetList = CDataSet<CMarkerRaySet>;
