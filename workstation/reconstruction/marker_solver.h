#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/reconstruction/camera_param.h"
#include "workstation/reconstruction/camera_rays.h"
#include "workstation/reconstruction/frame_work.h"
#include "workstation/reconstruction/marker_fit.h"
#include "workstation/reconstruction/point_cloud_settings.h"
#include "workstation/reconstruction/ray_crossings.h"

class CS2DPointSet;

// Finds the markers of one frame from what calibrated cameras saw of them. Every centroid belongs
// to at most one marker.
//
// Markers that are expected somewhere are looked for there. For the rest, rays of two cameras that
// nearly meet vote for the place, and the places with most votes are tried first. From frame to
// frame it keeps its memory but no knowledge, apart from counting, and shares nothing with other
// solvers.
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
  // Where markers are, coordinate by coordinate, so that many are compared at once.
  class Places {
   public:
    void Clear() { Shrink(0); }
    void Shrink(size_t count);
    void Add(const CVector3& place);
    size_t GetCount() const { return x_.size(); }
    bool HasOneWithin(float radius, const CVector3& point) const;

   private:
    std::vector<float> x_, y_, z_;  // metres
  };
  // The fit that a ray belongs to, as it passes nearest to that one.
  struct Bid {
    int fit = -1;
    float distance = 0;  // metres
    int bidders = 0;     // fits that have the ray
  };

  void ChoosePartners();
  void ReviewDoubtful();
  void FindRivals();
  bool IsDoubtful(const Marker& marker) const;
  void ClaimCrossings(std::span<const CameraPair> pairs);
  void ClaimAllAnew();

  // Looks for markers near these places; what it finds joins the markers, in the places' order.
  // With so many loose rays about, they must be more than an accident.
  void ClaimMarkersNear(std::span<const CVector3> places, size_t loose_rays = 0);
  void FitAll(std::span<const CVector3> places);
  // Of fits that are the same marker, only the one with most rays stays.
  void DropTwins();
  // Nor do those stay that have no ray of their own.
  void DropExplained();
  // Leaves each ray to one fit. Those that have lost some go to the losers.
  void ShareRays();
  // Fits them again to what is left. Some are no markers any more.
  void FitLosers(size_t loose_rays);
  void AddMarkers();

  Bid& GetBid(const RayIndex& ray) { return bids_[ray.camera * CameraRays::kMostRays + ray.ray]; }
  bool IsUsed(const RayIndex& ray) const { return cameras_[ray.camera].GetRays()[ray.ray].is_used; }
  void SetUsed(std::span<const RayIndex> rays, bool is_used);
  bool IsFree(const CVector3& point) const;

  std::vector<CameraRays> cameras_;
  // The pairs that are likely to see the same markers from different sides, more of them, and all.
  std::vector<std::vector<CameraPair>> pair_rounds_;
  PointCloudSettings settings_;
  FrameWork work_;
  uint32_t frames_ = 0;  // since the cameras were set

  RayCrossings crossings_;
  std::vector<RayCrossing> waiting_;
  std::vector<RayIndex> doubted_;   // of markers under review
  std::vector<uint8_t> has_rival_;  // by marker
  std::vector<uint8_t> is_tried_;   // by the crossings' cell

  std::vector<CVector3> places_;
  std::vector<CameraRays::Nearest> nearest_;  // by camera and place
  std::vector<MarkerFitter> fitters_;         // by part of the work
  std::vector<MarkerFit> fits_;               // by place
  std::vector<int> order_;                    // of the fits that are markers
  std::vector<int> losers_;
  std::vector<Bid> bids_;  // by camera and ray
  Places taken_;

  std::vector<Marker> markers_;
  std::vector<RayIndex> claims_;
};
