#pragma once

#include <optional>
#include <span>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/reconstruction/camera_param.h"
#include "workstation/reconstruction/camera_rays.h"
#include "workstation/reconstruction/point_cloud_settings.h"
#include "workstation/reconstruction/ray_crossings.h"

class CS2DPointSet;

// Finds the markers of one frame from what calibrated cameras saw of them. Every centroid belongs
// to at most one marker.
//
// Markers that are expected somewhere are looked for there. For the rest, rays of two cameras that
// nearly meet vote for the place, and the places with most votes are tried first. It keeps its
// memory from frame to frame but no knowledge, and shares nothing with other solvers.
class MarkerSolver {
 public:
  struct Marker {
    CVector3 position;
    int first_claim = 0;  // among all claims of the frame
    int claim_count = 0;
  };

  void SetCameras(std::span<const CCameraParam> cameras);

  // One set for each camera; null when it saw nothing or its set doesn't count.
  void Solve(std::span<const CS2DPointSet* const> sets, const PointCloudSettings& settings,
             std::span<const CVector3> expected);

  // Those that were expected come first. All answers are valid until the next frame.
  std::span<const Marker> GetMarkers() const { return markers_; }
  // The rays that the marker was found from, of different cameras.
  std::span<const RayIndex> GetRaysOf(const Marker& marker) const {
    return std::span(claims_).subspan(marker.first_claim, marker.claim_count);
  }
  std::span<const CameraRays> GetCameras() const { return cameras_; }

 private:
  // A ray that may belong to the marker at hand.
  struct Candidate {
    RayIndex index;
    CVector3 origin;
    CVector3 direction;
  };

  void ChoosePartners();
  void ClaimCrossings(std::span<const CameraPair> pairs);
  bool IsUsed(const RayIndex& index) const {
    return cameras_[index.camera].GetRays()[index.ray].is_used;
  }

  // Looks for a marker near the point; what it finds joins the markers.
  void ClaimMarkerNear(CVector3 point);
  bool HasEnoughRays() const {
    return static_cast<int>(candidates_.size()) >= settings_.minimum_ray_count;
  }
  // The unused ray of each camera that passes nearest to the point, within the radius.
  void CollectCandidates(const CVector3& point, float radius);
  CVector3 IntersectCandidates(const CVector3& near) const;
  // How near the rays of this marker pass by it, when some of them pass by too far away to be its
  // own; else nothing.
  std::optional<float> LimitWithoutOutliers(const CVector3& point);
  bool HasWideAngle() const;
  bool IsFree(const CVector3& point) const;

  std::vector<CameraRays> cameras_;
  std::vector<CameraPair> best_pairs_;
  std::vector<CameraPair> all_pairs_;
  PointCloudSettings settings_;

  RayCrossings crossings_;
  std::vector<Candidate> candidates_;
  std::vector<float> distances_;
  std::vector<Marker> markers_;
  std::vector<RayIndex> claims_;
};
