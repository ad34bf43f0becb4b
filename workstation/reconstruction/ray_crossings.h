#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/reconstruction/camera_rays.h"
#include "workstation/reconstruction/point_cloud_settings.h"

// A ray by its place: the camera's, and its own among the camera's rays.
struct RayIndex {
  int32_t camera = 0;
  int32_t ray = 0;
};

struct CameraPair {
  int first = 0;
  int second = 0;
};

// A point halfway between two rays that nearly meet, where a marker may be.
struct RayCrossing {
  CVector3 point;
  RayIndex first;
  RayIndex second;
};

// Finds where the unused rays of pairs of cameras nearly meet. It keeps its memory for the next
// frame.
class RayCrossings {
 public:
  // Those with most others around them come first. They are valid until the next call.
  std::span<const RayCrossing> Find(std::span<const CameraRays> cameras,
                                    std::span<const CameraPair> pairs,
                                    const PointCloudSettings& settings);

 private:
  // Two rays can only meet when they lie in the same half plane that ends at the line between their
  // cameras. The angle of that half plane about the line orders a camera's rays.
  struct OrderedRay {
    float angle;
    int32_t ray;
  };

  void ListUnusedRays(std::span<const CameraRays> cameras);
  void PairUp(std::span<const CameraRays> cameras, CameraPair pair,
              const PointCloudSettings& settings);
  void SortByNeighbours(float cell_size);

  std::vector<std::vector<int32_t>> unused_;  // rays by camera
  std::vector<OrderedRay> partners_;
  std::vector<RayCrossing> crossings_;

  std::vector<uint32_t> cells_;    // by crossing
  std::vector<uint32_t> counts_;   // by cell
  std::vector<uint32_t> offsets_;  // by count
  std::vector<RayCrossing> sorted_;
};
