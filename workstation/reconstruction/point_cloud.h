#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "workstation/data/takes-2d/point_set.h"
#include "workstation/reconstruction/marker_solver.h"

using C2DPointSet = CS2DPointSet;

// Reconstructs points that somebody has at hand, each frame by itself and with settings of its own.
//
//   CPointCloud cloud;
//   cloud.settings = {...};
//   cloud.AddCamera(...);
//   if (C2DPointSet* points = cloud.BeginCameraInput(camera, 1)) points->SetPoint(0, 1, x, y, 0);
//   cloud.EndCameraInput(camera);
//   cloud.Reconstruct();  // then GetMarkers
//
// Engines share nothing; one thread at a time may use one.
class CPointCloud {
 public:
  PointCloudSettings settings;

  // The new number of cameras; -1 when there is one with this id already.
  int AddCamera(const CCameraParam& camera);
  // Null for an unknown camera, as below.
  const CCameraParam* GetCameraParam(int32_t camera) const;
  // False when no camera has this id.
  bool UpdateCameraParam(const CCameraParam& camera);

  // Drops what cameras have seen and what was made of it. The cameras stay.
  void Reset();
  // The points of this camera in the next frame, so many of them, for the caller to set together
  // with their time and frame ID.
  C2DPointSet* BeginCameraInput(int32_t camera, int point_count);
  // From now on the camera's points count. Returns the number of frames until now.
  int EndCameraInput(int32_t camera);
  // Makes markers of what the cameras have seen since the last frame.
  void Reconstruct();

  std::span<const MarkerSolver::Marker> GetMarkers() const { return solver_.GetMarkers(); }

 private:
  struct Camera {
    CCameraParam param;
    C2DPointSet points;
    bool has_input = false;
  };

  const Camera* Find(int32_t id) const;
  Camera* Find(int32_t id) { return const_cast<Camera*>(std::as_const(*this).Find(id)); }

  std::vector<Camera> cameras_;
  bool cameras_changed_ = false;
  MarkerSolver solver_;
  int frame_count_ = 0;
};
