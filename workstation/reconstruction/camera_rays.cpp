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
    : origin_(camera.sight.GetPosition()),
      right_(PoseAxis(camera.sight.GetPose(), 0)),
      up_(PoseAxis(camera.sight.GetPose(), 1)),
      forward_(PoseAxis(camera.sight.GetPose(), 2)),
      sight_(camera.sight),
      image_width_(static_cast<float>(camera.image_width)),
      image_height_(static_cast<float>(camera.image_height)) {
  // Files may hold any numbers.
  sees_ =
      camera.calibrated && origin_.Length() < kFarthestCamera && IsFinite(right_ + up_ + forward_);

  const CameraSight::PlanePoint left = sight_.PlanePointOf(0, image_height_ / 2);
  const CameraSight::PlanePoint right = sight_.PlanePointOf(image_width_, image_height_ / 2);
  const CameraSight::PlanePoint bottom = sight_.PlanePointOf(image_width_ / 2, image_height_);
  const CameraSight::PlanePoint top = sight_.PlanePointOf(image_width_ / 2, 0);
  columns_ = MakeAxis(left.right, right.right, camera.image_width);
  rows_ = MakeAxis(bottom.up, top.up, camera.image_height);
  starts_.assign(columns_.cells * rows_.cells + 1, 0);
}

CameraRays::GridAxis CameraRays::MakeAxis(float start, float end, int pixels) {
  if (!(start >= -kWidestView && end <= kWidestView && end > start)) return {};
  const int cells = std::clamp(pixels / kCellSize, 1, kMostCells);
  return {start, static_cast<float>(cells) / (end - start), cells};
}

int CameraRays::GridAxis::CellOf(float place) const {
  const float cell = (place - start) * cells_per_metre;
  // Max first: it also makes 0 of what is no number, as an endless place in a grid of one cell
  // gives.
  return static_cast<int>(std::min(std::max(0.0F, cell), static_cast<float>(cells - 1)));
}

void CameraRays::Clear() {
  if (rays_.empty()) return;
  rays_.clear();
  std::fill(starts_.begin(), starts_.end(), uint16_t{0});
}

void CameraRays::SetPoints(const CS2DPointSet& points, int edge_width) {
  Clear();
  if (!sees_) return;
  unsorted_.clear();
  cells_.clear();
  const auto edge = static_cast<float>(edge_width);
  for (const s2DPoint& point : points.points) {
    if (unsorted_.size() == kMostRays) break;
    const bool is_inside = point.x >= edge && point.x <= image_width_ - edge && point.y >= edge &&
                           point.y <= image_height_ - edge;
    if (is_inside) Add(sight_.PlanePointOf(point.x, point.y), point.id);
  }
  SortByCell();
}

void CameraRays::Add(CameraSight::PlanePoint place, int32_t point_id) {
  const CVector3 direction = sight_.DirectionThrough(place);
  if (!IsFinite(direction)) return;
  const int cell = rows_.CellOf(place.up) * columns_.cells + columns_.CellOf(place.right);
  unsorted_.push_back({.direction = direction, .point_id = point_id});
  cells_.push_back(static_cast<uint16_t>(cell));
}

void CameraRays::SortByCell() {
  for (const uint16_t cell : cells_) ++starts_[cell];
  uint16_t end = 0;
  for (uint16_t& start : starts_) start = end = static_cast<uint16_t>(end + start);
  // Each place is the end of its cell until the cell's rays have come, from the last to the first.
  rays_.resize(unsorted_.size());
  for (size_t i = unsorted_.size(); i-- > 0;) rays_[--starts_[cells_[i]]] = unsorted_[i];
}

CameraRays::Nearest CameraRays::FindNearest(const CVector3& point, float radius) const {
  constexpr float kNearest = 0.001F;  // metres in front of the camera
  // Away from the middle of the image a sphere covers a little more of the plane than here.
  constexpr float kMargin = 1.1F;
  // Metres beyond the radius in which others are looked for, so that small moves need no new
  // search.
  constexpr float kPlay = 0.002F;
  if (!sees_) return {};
  const CVector3 offset = point - origin_;
  const float depth = Dot(offset, forward_);
  if (!(depth > kNearest)) return {.play = 0};
  const float x = Dot(offset, right_) / depth;
  const float y = Dot(offset, up_) / depth;
  const float farthest = radius + kPlay;
  const float reach = kMargin * farthest / depth * std::sqrt(1 + x * x + y * y);

  const int first_column = columns_.CellOf(x - reach), last_column = columns_.CellOf(x + reach);
  const int first_row = rows_.CellOf(y - reach), last_row = rows_.CellOf(y + reach);
  int nearest = -1;
  float least = farthest * farthest, second = least;
  for (int row = first_row; row <= last_row; ++row) {
    const uint16_t* const starts = &starts_[row * columns_.cells];
    for (int i = starts[first_column]; i < starts[last_column + 1]; ++i) {
      // Without branches, which nobody could predict.
      const Ray& ray = rays_[i];
      const float distance =
          ray.is_used ? farthest * farthest : Cross(offset, ray.direction).SquaredLength();
      const bool is_nearest = distance < least;
      second = std::min(second, is_nearest ? least : distance);
      nearest = is_nearest ? i : nearest;
      least = is_nearest ? distance : least;
    }
  }
  const float distance = std::sqrt(least);
  if (nearest < 0 || distance > radius) return {.play = distance - radius};
  return {nearest, std::min((std::sqrt(second) - distance) / 2, radius - distance)};
}
