#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/reconstruction/camera_param.h"

class CS2DPointSet;

// A ray by its place: the camera's, and its own among the camera's rays.
struct RayIndex {
  int32_t camera = 0;
  int32_t ray = 0;
};

// The lines of sight through what one camera saw in one frame, and a grid over its image to find
// those that pass near a point in space.
class CameraRays {
 public:
  static constexpr size_t kMostRays = 512;

  struct Ray {
    CVector3 direction;    // of length 1, in the world
    int32_t point_id;      // of the centroid in the image
    bool is_used = false;  // a marker has claimed it
  };

  // What passes by a point.
  struct Nearest {
    int ray = -1;  // -1 when all are farther away than the radius
    // Metres by which the point may move before another ray may be the answer.
    float play = std::numeric_limits<float>::infinity();
  };

  explicit CameraRays(const CCameraParam& camera);

  // Replaces all rays. Points on the border of the image are left out, and so are those for which
  // there is no room.
  void SetPoints(const CS2DPointSet& points, int edge_width);
  void Clear();

  // The unused ray that passes nearest to the point, within the radius.
  Nearest FindNearest(const CVector3& point, float radius) const;

  const CVector3& GetOrigin() const { return origin_; }
  const CVector3& GetViewDirection() const { return forward_; }
  const std::vector<Ray>& GetRays() const { return rays_; }
  void SetUsed(int ray, bool is_used) { rays_[ray].is_used = is_used; }
  void SetAllUnused() {
    for (Ray& ray : rays_) ray.is_used = false;
  }

 private:
  struct GridAxis {
    float start = 0;            // in the plane in front of the camera
    float cells_per_metre = 0;  // of that plane
    int cells = 1;

    // Points beyond the grid belong to its outermost cells.
    int CellOf(float place) const;
  };

  static GridAxis MakeAxis(float start, float end, int pixels);
  void Add(CameraSight::PlanePoint place, int32_t point_id);
  void SortByCell();

  CVector3 origin_;
  CVector3 right_;
  CVector3 up_;
  CVector3 forward_;
  GridAxis columns_;
  GridAxis rows_;
  bool sees_;  // false without a usable calibration

  std::vector<Ray> rays_;         // cell by cell, row by row
  std::vector<uint16_t> starts_;  // the first ray of each cell, and their number

  std::vector<Ray> unsorted_;
  std::vector<uint16_t> cells_;  // of those
  CameraSight sight_;
  float image_width_;
  float image_height_;
};
