#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/reconstruction/camera_rays.h"
#include "workstation/reconstruction/frame_work.h"
#include "workstation/reconstruction/point_cloud_settings.h"

class CrossingRules;

struct CameraPair {
  int first = 0;
  int second = 0;
};

// A point halfway between two rays that nearly meet, where a marker may be.
struct RayCrossing {
  CVector3 point;
  RayIndex first;
  RayIndex second;
  uint32_t cell = 0;  // those with the same one lie within two residuals or, by chance, elsewhere
};

// Finds where the unused rays of pairs of cameras nearly meet. It keeps its memory for the next
// frame.
class RayCrossings {
 public:
  static constexpr uint32_t kCells = 1 << 15;

  // Returns how many there are now, for Find.
  size_t ListUnusedRays(std::span<const CameraRays> cameras);
  // Those with most others around them come first. They are valid until the next call.
  std::span<const RayCrossing> Find(std::span<const CameraRays> cameras,
                                    std::span<const CameraPair> pairs,
                                    const PointCloudSettings& settings, FrameWork& work);
  // Of the listed rays, those that pass by the point within the radius. Only quick when they are
  // few.
  int CountRaysNear(const CVector3& point, float radius) const;

 private:
  // The unused rays of all cameras, one camera's after the other's. Each part of their Plücker
  // coordinates has a list of its own, so that several rays are compared at once.
  struct Lines {
    std::vector<RayIndex> rays;
    std::vector<float> direction[3];
    std::vector<float> moment[3];  // of the direction about the first camera
    std::vector<int> starts;       // the first line of each camera, and their number
  };

  // What the pairs of one part have found.
  struct Part {
    std::vector<RayCrossing> crossings;
    std::vector<float> excess;  // by line, for the ray at hand
  };

  void PairUp(std::span<const CameraRays> cameras, CameraPair pair, float residual,
              const CrossingRules& rules, Part& part) const;
  void SortByNeighbours(float cell_size);

  Lines lines_;
  CVector3 first_origin_;  // of the first camera
  std::vector<Part> parts_;

  std::vector<uint32_t> counts_;   // by cell
  std::vector<uint32_t> offsets_;  // by count
  std::vector<RayCrossing> sorted_;
};
