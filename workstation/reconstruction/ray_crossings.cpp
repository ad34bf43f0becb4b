#include "workstation/reconstruction/ray_crossings.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace {

// Nearer to the line between two cameras their rays are hardly ordered by angle.
constexpr float kNearestToBaseline = 0.5F;  // metres

// Grows with the angle of (x, y), from -2 to 2 for a full turn and never faster than the angle.
float PseudoAngle(float x, float y) {
  constexpr float kNotZero = 1e-30F;
  const float slope = x / (std::abs(x) + std::abs(y) + kNotZero);
  return y < 0 ? slope - 1 : 1 - slope;
}

// Measures the half planes that end at the line between two cameras.
class Baseline {
 public:
  explicit Baseline(const CVector3& between)
      : axis_(Normalized(between)),
        x_(Normalized(
            Cross(axis_, std::abs(axis_.y) < 0.7F ? CVector3{0, 1, 0} : CVector3{1, 0, 0}))),
        y_(Cross(axis_, x_)) {}

  struct RayPlace {
    float angle;  // a PseudoAngle
    float sine;   // of the ray's angle to the line
  };
  RayPlace PlaceOf(const CVector3& direction) const {
    const float x = Dot(direction, x_), y = Dot(direction, y_);
    return {PseudoAngle(x, y), std::sqrt(x * x + y * y)};
  }

 private:
  CVector3 axis_;
  CVector3 x_;
  CVector3 y_;
};

// What two rays must be like to belong to one marker.
class CrossingRules {
 public:
  explicit CrossingRules(const PointCloudSettings& settings)
      : widest_gap_(4 * settings.residual * settings.residual),
        highest_cosine_(std::cos(settings.minimum_angle)),
        minimum_length_(settings.minimum_ray_length),
        maximum_length_(settings.maximum_ray_length) {}

  // The offset goes from the second origin to the first.
  std::optional<CVector3> Cross(const CVector3& origin, const CVector3& direction,
                                const CVector3& other_origin, const CVector3& other_direction,
                                const CVector3& offset) const {
    constexpr float kParallel = 1e-6F;  // squared sine
    const float cosine = Dot(direction, other_direction);
    const float squared_sine = 1 - cosine * cosine;
    if (cosine > highest_cosine_ || squared_sine < kParallel) return {};
    const float along = Dot(direction, offset), along_other = Dot(other_direction, offset);
    const float length = (cosine * along_other - along) / squared_sine;
    const float other_length = (along_other - cosine * along) / squared_sine;
    if (!IsAllowed(length) || !IsAllowed(other_length)) return {};
    const CVector3 point = origin + direction * length;
    const CVector3 other_point = other_origin + other_direction * other_length;
    if (!((point - other_point).SquaredLength() <= widest_gap_)) return {};
    return (point + other_point) * 0.5F;
  }

 private:
  bool IsAllowed(float length) const {
    return length >= minimum_length_ && length <= maximum_length_;
  }

  float widest_gap_;  // squared metres
  float highest_cosine_;
  float minimum_length_;
  float maximum_length_;
};

uint32_t HashCell(const CVector3& point, float cells_per_metre) {
  const auto cell = [&](float place) {
    return static_cast<uint32_t>(static_cast<int64_t>(std::floor(place * cells_per_metre)));
  };
  return cell(point.x) * 73856093U ^ cell(point.y) * 19349663U ^ cell(point.z) * 83492791U;
}

}  // namespace

std::span<const RayCrossing> RayCrossings::Find(std::span<const CameraRays> cameras,
                                                std::span<const CameraPair> pairs,
                                                const PointCloudSettings& settings) {
  crossings_.clear();
  ListUnusedRays(cameras);
  for (const CameraPair& pair : pairs) PairUp(cameras, pair, settings);
  SortByNeighbours(2 * settings.residual);
  return sorted_;
}

void RayCrossings::ListUnusedRays(std::span<const CameraRays> cameras) {
  unused_.resize(cameras.size());
  for (size_t camera = 0; camera < cameras.size(); ++camera) {
    unused_[camera].clear();
    const auto& rays = cameras[camera].GetRays();
    for (size_t i = 0; i < rays.size(); ++i) {
      if (!rays[i].is_used) unused_[camera].push_back(static_cast<int32_t>(i));
    }
  }
}

void RayCrossings::PairUp(std::span<const CameraRays> cameras, CameraPair pair,
                          const PointCloudSettings& settings) {
  const CameraRays& first = cameras[pair.first];
  const CameraRays& second = cameras[pair.second];
  if (unused_[pair.first].empty() || unused_[pair.second].empty()) return;
  const CVector3 offset = first.GetOrigin() - second.GetOrigin();
  const Baseline baseline(offset);
  const CrossingRules rules(settings);

  partners_.clear();
  for (const int32_t ray : unused_[pair.second]) {
    partners_.push_back({baseline.PlaceOf(second.GetRays()[ray].direction).angle, ray});
  }
  std::sort(partners_.begin(), partners_.end(),
            [](const OrderedRay& a, const OrderedRay& b) { return a.angle < b.angle; });

  for (const int32_t ray : unused_[pair.first]) {
    const CVector3& direction = first.GetRays()[ray].direction;
    const auto [angle, sine] = baseline.PlaceOf(direction);
    const float reach = std::min(2 * settings.residual / (kNearestToBaseline * sine), 2.0F);
    const auto pair_up_between = [&](float lowest, float highest) {
      auto partner = std::lower_bound(
          partners_.begin(), partners_.end(), lowest,
          [](const OrderedRay& candidate, float wanted) { return candidate.angle < wanted; });
      for (; partner != partners_.end() && partner->angle <= highest; ++partner) {
        const auto point = rules.Cross(first.GetOrigin(), direction, second.GetOrigin(),
                                       second.GetRays()[partner->ray].direction, offset);
        if (point) {
          crossings_.push_back({*point, {pair.first, ray}, {pair.second, partner->ray}});
        }
      }
    };
    pair_up_between(angle - reach, angle + reach);
    // The angles of a full turn go from -2 to 2.
    if (angle - reach < -2) pair_up_between(angle - reach + 4, 2);
    if (angle + reach > 2) pair_up_between(-2, angle + reach - 4);
  }
}

// Cells that share a number by chance only look a little fuller than they are.
void RayCrossings::SortByNeighbours(float cell_size) {
  constexpr uint32_t kCells = 1 << 15;
  constexpr uint32_t kHighestCount = 255;  // fuller cells count as this full
  counts_.assign(kCells, 0);
  cells_.clear();
  for (const RayCrossing& crossing : crossings_) {
    cells_.push_back(HashCell(crossing.point, 1 / cell_size) % kCells);
    ++counts_[cells_.back()];
  }

  const auto rank = [&](size_t crossing) {
    return kHighestCount - std::min(counts_[cells_[crossing]], kHighestCount);
  };
  offsets_.assign(kHighestCount + 2, 0);
  for (size_t i = 0; i < crossings_.size(); ++i) ++offsets_[rank(i) + 1];
  for (size_t i = 1; i < offsets_.size(); ++i) offsets_[i] += offsets_[i - 1];
  sorted_.resize(crossings_.size());
  for (size_t i = 0; i < crossings_.size(); ++i) sorted_[offsets_[rank(i)]++] = crossings_[i];
}
