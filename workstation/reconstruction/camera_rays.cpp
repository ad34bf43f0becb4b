#include "workstation/reconstruction/camera_rays.h"

#include <algorithm>
#include <cmath>

#include "workstation/data/takes-2d/point_set.h"

namespace {

constexpr int kCellSize = 16;            // pixels
constexpr int kMostCells = 128;          // along an axis
constexpr float kWidestView = 4;         // metres to each side in the plane in front of the camera
constexpr float kFarthestCamera = 1e6F;  // metres from the origin

CVector3 PoseAxis(const CMatrix4& pose, int row) {
  return {pose.m[row][0], pose.m[row][1], pose.m[row][2]};
}

}  // namespace

CameraRays::CameraRays(const CCameraParam& camera)
    : sight_(camera.sight),
      image_width_(static_cast<float>(camera.image_width)),
      image_height_(static_cast<float>(camera.image_height)),
      origin_(sight_.GetPosition()),
      right_(PoseAxis(sight_.GetPose(), 0)),
      up_(PoseAxis(sight_.GetPose(), 1)),
      forward_(PoseAxis(sight_.GetPose(), 2)) {
  // Files may hold any numbers.
  sees_ =
      camera.calibrated && origin_.Length() < kFarthestCamera && IsFinite(right_ + up_ + forward_);

  const CameraSight::PlanePoint left = sight_.PlanePointOf(0, image_height_ / 2);
  const CameraSight::PlanePoint right = sight_.PlanePointOf(image_width_, image_height_ / 2);
  const CameraSight::PlanePoint bottom = sight_.PlanePointOf(image_width_ / 2, image_height_);
  const CameraSight::PlanePoint top = sight_.PlanePointOf(image_width_ / 2, 0);
  columns_ = MakeAxis(left.right, right.right, camera.image_width);
  rows_ = MakeAxis(bottom.up, top.up, camera.image_height);
  cells_.assign(columns_.cells * rows_.cells, -1);
}

CameraRays::GridAxis CameraRays::MakeAxis(float start, float end, int pixels) {
  if (!(start >= -kWidestView && end <= kWidestView && end > start)) return {};
  const int cells = std::clamp(pixels / kCellSize, 1, kMostCells);
  return {start, static_cast<float>(cells) / (end - start), cells};
}

int CameraRays::GridAxis::CellOf(float place) const {
  const float cell = (place - start) * cells_per_metre;
  // Also for what is no number, as an endless place in a grid of one cell gives.
  if (!(cell > 0)) return 0;
  return static_cast<int>(std::min(cell, static_cast<float>(cells - 1)));
}

void CameraRays::Clear() {
  if (rays_.empty()) return;
  rays_.clear();
  std::fill(cells_.begin(), cells_.end(), -1);
}

void CameraRays::SetPoints(const CS2DPointSet& points, int edge_width) {
  Clear();
  if (!sees_) return;
  const auto edge = static_cast<float>(edge_width);
  for (const s2DPoint& point : points.points) {
    if (rays_.size() == kMostRays) break;
    const bool is_inside = point.x >= edge && point.x <= image_width_ - edge && point.y >= edge &&
                           point.y <= image_height_ - edge;
    if (is_inside) Add(sight_.PlanePointOf(point.x, point.y), point.id);
  }
}

void CameraRays::Add(CameraSight::PlanePoint place, int32_t point_id) {
  const CVector3 direction = sight_.DirectionThrough(place);
  if (!IsFinite(direction)) return;
  int32_t& first = cells_[rows_.CellOf(place.up) * columns_.cells + columns_.CellOf(place.right)];
  rays_.push_back({.direction = direction, .point_id = point_id, .next = first});
  first = static_cast<int32_t>(rays_.size()) - 1;
}

std::optional<int> CameraRays::FindNearest(const CVector3& point, float radius) const {
  constexpr float kNearest = 0.001F;  // metres in front of the camera
  // Away from the middle of the image a sphere covers a little more of the plane than here.
  constexpr float kMargin = 1.1F;
  if (!sees_) return {};
  const CVector3 offset = point - origin_;
  const float depth = Dot(offset, forward_);
  if (!(depth > kNearest)) return {};
  const float x = Dot(offset, right_) / depth;
  const float y = Dot(offset, up_) / depth;
  const float reach = kMargin * radius / depth * std::sqrt(1 + x * x + y * y);

  const int first_column = columns_.CellOf(x - reach), last_column = columns_.CellOf(x + reach);
  const int first_row = rows_.CellOf(y - reach), last_row = rows_.CellOf(y + reach);
  std::optional<int> nearest;
  float least = radius * radius;
  for (int row = first_row; row <= last_row; ++row) {
    for (int column = first_column; column <= last_column; ++column) {
      for (int i = cells_[row * columns_.cells + column]; i >= 0; i = rays_[i].next) {
        if (rays_[i].is_used) continue;
        const float distance = Cross(offset, rays_[i].direction).SquaredLength();
        if (distance > least) continue;
        least = distance;
        nearest = i;
      }
    }
  }
  return nearest;
}
