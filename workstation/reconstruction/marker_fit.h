#pragma once

#include <algorithm>
#include <optional>
#include <span>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/reconstruction/camera_rays.h"
#include "workstation/reconstruction/point_cloud_settings.h"

// What the unused rays around a place say: the marker there, if there is one.
struct MarkerFit {
  CVector3 position;
  std::vector<RayIndex> rays;    // of different cameras; none when there is no marker
  std::vector<float> distances;  // at which they pass by it, metres
  // Rays of further cameras that pass by too far away to say where it is, but are hardly another's.
  std::vector<RayIndex> outliers;

  bool IsMarker() const { return !rays.empty(); }
};

// The unused rays that pass nearest to a place, within the residual, camera by camera.
struct NearestRays {
  const CameraRays::Nearest* first = nullptr;
  size_t step = 1;  // to the next camera's

  const CameraRays::Nearest& Of(size_t camera) const { return first[camera * step]; }
};

// Makes such fits. It claims nothing, so others may work on the same rays at the same time. It
// keeps its memory.
class MarkerFitter {
 public:
  // The fit's old rays go.
  void Fit(std::span<const CameraRays> cameras, const PointCloudSettings& settings,
           const CVector3& place, MarkerFit& fit);
  // The same with what a search near the place has found already.
  void Fit(std::span<const CameraRays> cameras, const PointCloudSettings& settings, CVector3 place,
           const NearestRays& nearest, MarkerFit& fit);

 private:
  // What a camera saw nearest to the place, and how far the search may go until it has to look
  // again.
  struct Sight {
    int ray;
    float valid_until;  // metres
  };
  // A ray that may belong to the marker.
  struct Candidate {
    RayIndex index;
    CVector3 origin;
    CVector3 direction;
  };

  // The ray of each camera that passes nearest to the point, within the radius.
  void CollectCandidates(const CVector3& point, float radius);
  // Moves the point to where the candidates meet. Returns by how much, in metres.
  float MoveToCandidates(CVector3& point);
  CVector3 IntersectCandidates(const CVector3& near) const;
  bool HasEnoughRays() const {
    return static_cast<int>(candidates_.size()) >= std::max(settings_->minimum_ray_count, 2);
  }
  void MeasureDistances(const CVector3& point);
  // How near the rays of this marker pass by it, when some of them pass by too far away to be its
  // own; else nothing.
  std::optional<float> LimitWithoutOutliers();
  bool HasWideAngle() const;
  void ListOutliers(MarkerFit& fit) const;

  std::span<const CameraRays> cameras_;  // during Fit, as the settings
  const PointCloudSettings* settings_ = nullptr;
  float way_ = 0;                             // that the point has moved, metres
  std::vector<Sight> sights_;                 // by camera
  std::vector<CameraRays::Nearest> nearest_;  // by camera
  std::vector<Candidate> candidates_;
  std::vector<float> distances_;  // of the candidates
  std::vector<float> sorted_distances_;
};
