/*
 * Finds the points where unused rays of two cameras nearly meet and puts those in crowded places
 * first. ListUnusedRays must run before Find and CountRaysNear, with the same cameras, because
 * both read the flat line lists that it fills. Find lets PairUp sift a pair's rays with a cheap
 * test on lines and confirm the rest with CrossingRules, then SortByNeighbours merges what the
 * parts have collected.
 */
#include "workstation/reconstruction/ray_crossings.h"

#include <algorithm>
#include <cmath>
#include <optional>

// What two rays must be like to belong to one marker.
class CrossingRules {
 public:
  // Two rays that each pass a marker within the residual are at most two residuals apart there,
  // hence the factor 4 on the square: 0.01 m gives 0.0004. A smaller angle has a greater cosine,
  // so the minimum angle becomes a maximum cosine.
  explicit CrossingRules(const PointCloudSettings& settings)
      : widest_gap_(4 * settings.residual * settings.residual),
        highest_cosine_(std::cos(settings.minimum_angle)),
        minimum_length_(settings.minimum_ray_length),
        maximum_length_(settings.maximum_ray_length) {}

  // The offset goes from the second origin to the first.
  std::optional<CVector3> Cross(const CVector3& origin, const CVector3& direction,
                                const CVector3& other_origin, const CVector3& other_direction,
                                const CVector3& offset) const {
    // The lengths below are divided by the squared sine. With a minimum angle of 0 the cosine test
    // alone lets parallel rays through, and it never stops opposite ones. Directions must have
    // unit length for this sine to be right.
    constexpr float kParallel = 1e-6F;  // squared sine
    const float cosine = Dot(direction, other_direction);
    const float squared_sine = 1 - cosine * cosine;
    if (cosine > highest_cosine_ || squared_sine < kParallel) return {};
    const float along = Dot(direction, offset), along_other = Dot(other_direction, offset);
    // These lengths lead to the closest points of the two lines. For a ray from (0, 0, 0) along x
    // and another from (2, -3, 0) along y, the offset is (-2, 3, 0), the cosine 0, and the lengths
    // are 2 and 3: both end at (2, 0, 0).
    const float length = (cosine * along_other - along) / squared_sine;
    const float other_length = (along_other - cosine * along) / squared_sine;
    if (!IsAllowed(length) || !IsAllowed(other_length)) return {};
    const CVector3 point = origin + direction * length;
    const CVector3 other_point = other_origin + other_direction * other_length;
    // Negated rather than written with >, so that a distance that is not a number is turned away
    // too.
    if (!((point - other_point).SquaredLength() <= widest_gap_)) return {};
    return (point + other_point) * 0.5F;
  }

 private:
  // With a minimum of zero or more this also excludes negative lengths, which lie behind the
  // camera.
  bool IsAllowed(float length) const {
    return length >= minimum_length_ && length <= maximum_length_;
  }

  float widest_gap_;  // squared metres
  float highest_cosine_;
  float minimum_length_;
  float maximum_length_;
};

namespace {

// Floor keeps the cells on both sides of zero apart, where truncation would merge them. The detour
// through a signed integer gives negative cells a defined value: -0.5 becomes -1 and then wraps
// round to 4294967295.
uint32_t HashCell(const CVector3& point, float cells_per_metre) {
  const auto cell = [&](float place) {
    return static_cast<uint32_t>(static_cast<int64_t>(std::floor(place * cells_per_metre)));
  };
  return cell(point.x) * 73856093U ^ cell(point.y) * 19349663U ^ cell(point.z) * 83492791U;
}

}  // namespace

size_t RayCrossings::ListUnusedRays(std::span<const CameraRays> cameras) {
  // Moments are taken about the first camera instead of the world's origin, which keeps them small
  // when the cameras are far from it, so single precision loses less. CountRaysNear must shift its
  // point by the same origin.
  if (!cameras.empty()) first_origin_ = cameras[0].GetOrigin();
  lines_.rays.clear();
  lines_.starts.clear();
  for (int part = 0; part < 3; ++part) {
    lines_.direction[part].clear();
    lines_.moment[part].clear();
  }
  for (int camera = 0; camera < static_cast<int>(cameras.size()); ++camera) {
    // Unused rays of 3, 0 and 2 in three cameras give the starts 0, 3, 3, 5. The closing entry
    // after the loop lets the last camera's lines end at starts[camera + 1] like the others'.
    lines_.starts.push_back(static_cast<int>(lines_.rays.size()));
    const CVector3 origin = cameras[camera].GetOrigin() - first_origin_;
    const std::vector<CameraRays::Ray>& rays = cameras[camera].GetRays();
    for (int i = 0; i < static_cast<int>(rays.size()); ++i) {
      if (rays[i].is_used) continue;
      const CVector3& direction = rays[i].direction;
      const CVector3 moment = Cross(origin, direction);
      lines_.rays.push_back({camera, i});
      lines_.direction[0].push_back(direction.x);
      lines_.direction[1].push_back(direction.y);
      lines_.direction[2].push_back(direction.z);
      lines_.moment[0].push_back(moment.x);
      lines_.moment[1].push_back(moment.y);
      lines_.moment[2].push_back(moment.z);
    }
  }
  lines_.starts.push_back(static_cast<int>(lines_.rays.size()));
  return lines_.rays.size();
}

// The offset crossed with a direction, less the line's moment, is a vector as long as the distance
// from point to line, given unit directions. The lines have no ends here, so one that passes the
// point behind its camera counts as well.
int RayCrossings::CountRaysNear(const CVector3& point, float radius) const {
  const CVector3 offset = point - first_origin_;
  const auto& [x, y, z] = lines_.direction;
  const auto& [moment_x, moment_y, moment_z] = lines_.moment;
  int count = 0;
  for (size_t i = 0; i < x.size(); ++i) {
    const float a = offset.y * z[i] - offset.z * y[i] - moment_x[i];
    const float b = offset.z * x[i] - offset.x * z[i] - moment_y[i];
    const float c = offset.x * y[i] - offset.y * x[i] - moment_z[i];
    count += a * a + b * b + c * c <= radius * radius;
  }
  return count;
}

std::span<const RayCrossing> RayCrossings::Find(std::span<const CameraRays> cameras,
                                                std::span<const CameraPair> pairs,
                                                const PointCloudSettings& settings,
                                                FrameWork& work) {
  const CrossingRules rules(settings);
  parts_.resize(FrameWork::kParts);
  for (Part& part : parts_) {
    part.crossings.clear();
    // PairUp indexes this by line number across the cameras, so it needs room for the whole list.
    // Each part has its own, and the callback writes to no other part.
    part.excess.resize(lines_.rays.size());
  }
  constexpr size_t kComparedAtOnce = 50;  // in a unit of effort
  // There must be at least one camera. Eight cameras with 80 unused rays have 10 on average, and
  // their 28 pairs make 28 * 10 * 10 / 50 = 56 units of effort.
  const size_t rays_of_camera = lines_.rays.size() / cameras.size();
  const size_t effort = pairs.size() * rays_of_camera * rays_of_camera / kComparedAtOnce;
  work.ForEach(pairs.size(), effort, [&](int part, size_t pair) {
    PairUp(cameras, pairs[pair], settings.residual, rules, parts_[part]);
  });
  SortByNeighbours(2 * settings.residual);
  return sorted_;
}

void RayCrossings::PairUp(std::span<const CameraRays> cameras, CameraPair pair, float residual,
                          const CrossingRules& rules, Part& part) const {
  constexpr float kMargin = 1.01F;  // the rules are exact, and slower
  // Slightly wider than the exact limit, so that rounding in the quick test doesn't drop a pair
  // that the rules would accept.
  const float widest_gap = kMargin * 4 * residual * residual;
  const CVector3& origin = cameras[pair.first].GetOrigin();
  const CVector3& other_origin = cameras[pair.second].GetOrigin();
  const CVector3 offset = origin - other_origin;
  const int from = lines_.starts[pair.second], to = lines_.starts[pair.second + 1];
  const auto& [x, y, z] = lines_.direction;
  const auto& [moment_x, moment_y, moment_z] = lines_.moment;
  float* const excess = part.excess.data();
  for (int i = lines_.starts[pair.first]; i < lines_.starts[pair.first + 1]; ++i) {
    const CVector3 direction{x[i], y[i], z[i]};
    const CVector3 moment{moment_x[i], moment_y[i], moment_z[i]};
    // The first loop has no branches and only fills the excess; the second goes to the slow rules
    // just for the few that remain.
    for (int j = from; j < to; ++j) {
      // The distance between the lines times the sine of their angle.
      const float product = direction.x * moment_x[j] + direction.y * moment_y[j] +
                            direction.z * moment_z[j] + moment.x * x[j] + moment.y * y[j] +
                            moment.z * z[j];
      const float cosine = direction.x * x[j] + direction.y * y[j] + direction.z * z[j];
      excess[j] = product * product - widest_gap * (1 - cosine * cosine);
    }
    for (int j = from; j < to; ++j) {
      if (excess[j] > 0) continue;
      const auto point = rules.Cross(origin, direction, other_origin, {x[j], y[j], z[j]}, offset);
      if (!point) continue;
      part.crossings.push_back(
          {.point = *point, .first = lines_.rays[i], .second = lines_.rays[j]});
    }
  }
}

// Cells that share a number by chance only look a little fuller than they are.
void RayCrossings::SortByNeighbours(float cell_size) {
  constexpr uint32_t kHighestCount = 255;  // fuller cells count as this full
  // A counting sort: the cells must be counted completely before the first rank is taken, since a
  // rank depends on the final count.
  counts_.assign(kCells, 0);
  size_t count = 0;
  for (Part& part : parts_) {
    count += part.crossings.size();
    for (RayCrossing& crossing : part.crossings) {
      crossing.cell = HashCell(crossing.point, 1 / cell_size) % kCells;
      ++counts_[crossing.cell];
    }
  }

  // The fullest cells get rank 0, and a crossing alone in its cell gets 254.
  const auto rank = [&](const RayCrossing& crossing) {
    return kHighestCount - std::min(counts_[crossing.cell], kHighestCount);
  };
  offsets_.assign(kHighestCount + 2, 0);
  for (const Part& part : parts_) {
    for (const RayCrossing& crossing : part.crossings) ++offsets_[rank(crossing) + 1];
  }
  // Turns the counts into the first place of each rank. Two crossings that share a cell and one
  // alone have the ranks 253, 253, 254; the sums make rank 253 start at 0 and rank 254 at 2.
  for (size_t i = 1; i < offsets_.size(); ++i) offsets_[i] += offsets_[i - 1];
  sorted_.resize(count);
  // Taking a place moves the rank's offset on, so crossings of equal rank stay in the order of the
  // parts.
  for (const Part& part : parts_) {
    for (const RayCrossing& crossing : part.crossings)
      sorted_[offsets_[rank(crossing)]++] = crossing;
  }
}
