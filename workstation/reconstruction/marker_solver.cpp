#include "workstation/reconstruction/marker_solver.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "workstation/data/takes-2d/point_set.h"

namespace {

// The angle between two views that tells best where a marker is and still shows the same markers.
constexpr float kBestAngle = 70 * std::numbers::pi_v<float> / 180;
constexpr int kPartners = 6;

// Solves a * x = b for a symmetric matrix, given by its upper triangle row by row. The zero vector
// when there is no single solution.
CVector3 SolveSymmetric(const double (&a)[6], const double (&b)[3]) {
  const double c00 = a[3] * a[5] - a[4] * a[4];
  const double c01 = a[2] * a[4] - a[1] * a[5];
  const double c02 = a[1] * a[4] - a[2] * a[3];
  const double c11 = a[0] * a[5] - a[2] * a[2];
  const double c12 = a[1] * a[2] - a[0] * a[4];
  const double c22 = a[0] * a[3] - a[1] * a[1];
  const double determinant = a[0] * c00 + a[1] * c01 + a[2] * c02;
  const double size = a[0] + a[3] + a[5];
  if (!(determinant > 1e-9 * size * size * size)) return {};
  return {static_cast<float>((c00 * b[0] + c01 * b[1] + c02 * b[2]) / determinant),
          static_cast<float>((c01 * b[0] + c11 * b[1] + c12 * b[2]) / determinant),
          static_cast<float>((c02 * b[0] + c12 * b[1] + c22 * b[2]) / determinant)};
}

}  // namespace

void MarkerSolver::SetCameras(std::span<const CCameraParam> cameras) {
  cameras_.clear();
  for (const CCameraParam& camera : cameras) cameras_.emplace_back(camera);
  markers_.clear();
  claims_.clear();
  ChoosePartners();
}

void MarkerSolver::ChoosePartners() {
  best_pairs_.clear();
  all_pairs_.clear();
  const int count = static_cast<int>(cameras_.size());
  // From each camera to the others, the best partner first.
  std::vector<std::vector<int>> partners(count);
  for (int i = 0; i < count; ++i) {
    const auto unfitness = [&](int j) {
      const float cosine = Dot(cameras_[i].GetViewDirection(), cameras_[j].GetViewDirection());
      return std::abs(std::acos(std::clamp(cosine, -1.0F, 1.0F)) - kBestAngle);
    };
    for (int j = 0; j < count; ++j) {
      if (j != i) partners[i].push_back(j);
      if (j > i) all_pairs_.push_back({i, j});
    }
    std::stable_sort(partners[i].begin(), partners[i].end(),
                     [&](int a, int b) { return unfitness(a) < unfitness(b); });
    partners[i].resize(std::min<size_t>(partners[i].size(), kPartners));
  }
  std::copy_if(all_pairs_.begin(), all_pairs_.end(), std::back_inserter(best_pairs_),
               [&](const CameraPair& pair) {
                 return std::ranges::count(partners[pair.first], pair.second) > 0 ||
                        std::ranges::count(partners[pair.second], pair.first) > 0;
               });
}

void MarkerSolver::Solve(std::span<const CS2DPointSet* const> sets,
                         const PointCloudSettings& settings, std::span<const CVector3> expected) {
  settings_ = settings;
  markers_.clear();
  claims_.clear();
  for (size_t i = 0; i < cameras_.size(); ++i) {
    if (i < sets.size() && sets[i] != nullptr) {
      cameras_[i].SetPoints(*sets[i], settings.edge_width);
    } else {
      cameras_[i].Clear();
    }
  }
  for (const CVector3& point : expected) ClaimMarkerNear(point);
  ClaimCrossings(best_pairs_);
  ClaimCrossings(all_pairs_);
}

void MarkerSolver::ClaimCrossings(std::span<const CameraPair> pairs) {
  for (const RayCrossing& crossing : crossings_.Find(cameras_, pairs, settings_)) {
    if (!IsUsed(crossing.first) && !IsUsed(crossing.second)) ClaimMarkerNear(crossing.point);
  }
}

void MarkerSolver::ClaimMarkerNear(CVector3 point) {
  constexpr int kMostRounds = 3;
  constexpr float kSettled = 1e-4F;  // metres
  for (int round = 0; round < kMostRounds; ++round) {
    CollectCandidates(point, settings_.residual);
    if (!HasEnoughRays()) return;
    const CVector3 before = point;
    point = IntersectCandidates(before);
    if (Distance(point, before) < kSettled) break;
  }
  if (const std::optional<float> limit = LimitWithoutOutliers(point)) {
    // Cameras whose ray was another marker's may have the right one, too.
    CollectCandidates(point, *limit);
    if (!HasEnoughRays()) return;
    point = IntersectCandidates(point);
  }
  if (!HasWideAngle() || !IsFree(point)) return;
  if (settings_.limits && !settings_.limits->Contains(point)) return;

  markers_.push_back(
      {point, static_cast<int>(claims_.size()), static_cast<int>(candidates_.size())});
  for (const Candidate& candidate : candidates_) {
    cameras_[candidate.index.camera].SetUsed(candidate.index.ray);
    claims_.push_back(candidate.index);
  }
}

void MarkerSolver::CollectCandidates(const CVector3& point, float radius) {
  const float shortest = settings_.minimum_ray_length * settings_.minimum_ray_length;
  const float longest = settings_.maximum_ray_length * settings_.maximum_ray_length;
  candidates_.clear();
  for (size_t i = 0; i < cameras_.size(); ++i) {
    const CameraRays& camera = cameras_[i];
    const float length = (point - camera.GetOrigin()).SquaredLength();
    if (!(length >= shortest && length <= longest)) continue;
    const std::optional<int> ray = camera.FindNearest(point, radius);
    if (!ray) continue;
    candidates_.push_back({.index = {static_cast<int32_t>(i), *ray},
                           .origin = camera.GetOrigin(),
                           .direction = camera.GetRays()[*ray].direction});
  }
}

// The point with the least sum of squared distances to the rays as their cameras see them, that is,
// each divided by the distance from its camera. Everything is measured from a point near by, which
// keeps single precision accurate.
CVector3 MarkerSolver::IntersectCandidates(const CVector3& near) const {
  double a[6] = {}, b[3] = {};
  for (const Candidate& candidate : candidates_) {
    const CVector3& d = candidate.direction;
    const CVector3 to_origin = candidate.origin - near;
    const float weight = 1 / to_origin.SquaredLength();
    const CVector3 to_ray = to_origin - d * Dot(to_origin, d);
    a[0] += weight * (1 - d.x * d.x);
    a[1] -= weight * d.x * d.y;
    a[2] -= weight * d.x * d.z;
    a[3] += weight * (1 - d.y * d.y);
    a[4] -= weight * d.y * d.z;
    a[5] += weight * (1 - d.z * d.z);
    b[0] += weight * to_ray.x;
    b[1] += weight * to_ray.y;
    b[2] += weight * to_ray.z;
  }
  return near + SolveSymmetric(a, b);
}

std::optional<float> MarkerSolver::LimitWithoutOutliers(const CVector3& point) {
  constexpr float kAlwaysFine = 0.0015F;  // metres
  distances_.clear();
  for (const Candidate& candidate : candidates_) {
    distances_.push_back(Cross(point - candidate.origin, candidate.direction).Length());
  }
  const float farthest = *std::max_element(distances_.begin(), distances_.end());
  if (farthest <= kAlwaysFine) return {};
  const auto median = distances_.begin() + distances_.size() / 2;
  std::nth_element(distances_.begin(), median, distances_.end());
  const float limit = std::min(std::max(kAlwaysFine, 3 * *median), settings_.residual);
  return farthest > limit ? std::optional(limit) : std::nullopt;
}

bool MarkerSolver::HasWideAngle() const {
  const float highest_cosine = std::cos(settings_.minimum_angle);
  for (size_t i = 1; i < candidates_.size(); ++i) {
    for (size_t j = 0; j < i; ++j) {
      if (Dot(candidates_[i].direction, candidates_[j].direction) <= highest_cosine) return true;
    }
  }
  return false;
}

// Two markers within the residual are one that was found twice.
bool MarkerSolver::IsFree(const CVector3& point) const {
  const float reach = settings_.residual * settings_.residual;
  return std::none_of(markers_.begin(), markers_.end(), [&](const Marker& marker) {
    return (marker.position - point).SquaredLength() <= reach;
  });
}
