#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/reconstruction/camera_param.h"

class CS2DPointSet;

// The lines of sight through what one camera saw in one frame, and a grid over its image to find
// those that pass near a point in space.
class CameraRays {
 public:
  static constexpr size_t kMostRays = 512;

  struct Ray {
    CVector3 direction;    // of length 1, in the world
    int32_t point_id;      // of the centroid in the image
    int32_t next = -1;     // in the same cell of the grid
    bool is_used = false;  // a marker has claimed it
  };

  explicit CameraRays(const CCameraParam& camera);

  // Replaces all rays. Points on the border of the image are left out, and so are those for which
  // there is no room.
  void SetPoints(const CS2DPointSet& points, int edge_width);
  void Clear();

  // The unused ray that passes nearest to the point, none when all are farther away.
  std::optional<int> FindNearest(const CVector3& point, float radius) const;

  const CVector3& GetOrigin() const { return origin_; }
  const CVector3& GetViewDirection() const { return forward_; }
  const std::vector<Ray>& GetRays() const { return rays_; }
  void SetUsed(int ray) { rays_[ray].is_used = true; }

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

  CameraSight sight_;
  float image_width_;
  float image_height_;
  bool sees_;  // false without a usable calibration
  CVector3 origin_;
  CVector3 right_;
  CVector3 up_;
  CVector3 forward_;

  GridAxis columns_;
  GridAxis rows_;
  std::vector<int32_t> cells_;  // the first ray of each cell, row by row; -1 for none
  std::vector<Ray> rays_;
};
