#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "workstation/reconstruction/marker_identities.h"
#include "workstation/reconstruction/marker_solver.h"

class C2DPointSetArray;
class C3DMarkerSet;

// Turns the cameras' 2D frames, one after the other, into 3D frames whose markers keep their ids.
// The live reconstruction has one; whoever works through a take has another one. One thread at a
// time.
class PointCloudEngine {
 public:
  static constexpr int kMaxCameras = 256;

  // The position of a camera here is its slot in 2D frames that don't know their cameras. Those
  // beyond the 256th are left out.
  void SetCameras(std::vector<CCameraParam> cameras);
  // Null when there is none.
  const CCameraParam* FindCamera(int32_t id) const;
  bool HasCalibratedCameras() const;
  std::span<const CCameraParam> GetCameras() const { return cameras_; }

  // With the process-wide settings as they are now. The frame has the 2D frame's time, its markers,
  // and the rays that no marker used.
  std::shared_ptr<C3DMarkerSet> Reconstruct(const C2DPointSetArray& frame);

 private:
  std::shared_ptr<C3DMarkerSet> MakeFrame(std::span<const int32_t> ids,
                                          const PointCloudSettings& settings) const;

  std::vector<CCameraParam> cameras_;
  MarkerSolver solver_;
  MarkerIdentities identities_;
  std::vector<const CS2DPointSet*> sets_;  // of the frame at hand
};

// The document's active cameras as they are now, for an engine's SetCameras. For the thread that
// changes cameras.
std::vector<CCameraParam> GetActiveCameraParams();

// Which engine does the reconstruction: 2, the PointCloudEngine.
constexpr int GetPointCloudVersion() { return 2; }
