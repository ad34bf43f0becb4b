/*
 * Finds a marker's place from the lines of sight of several cameras. Fit() collects the rays near
 * a point, moves the point to where they meet best and repeats this until it settles. Then it
 * drops rays that lie too far off and checks the angle and the limits. The steps share members:
 * sights_ holds the ray found for each camera, way_ the path the point has covered, and distances_
 * runs parallel to candidates_. So one fitter does one fit at a time.
 */
#include "workstation/reconstruction/marker_fit.h"

#include <algorithm>
#include <cmath>

namespace {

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
  // Both sides grow with the cube of the weights, so the test does not depend on their scale.
  // Parallel rays give a determinant near 0 and fail, as does a value that is no number. Two rays
  // at right angles with weight 1 give 2 against a size of 4, and pass.
  if (!(determinant > 1e-9 * size * size * size)) return {};
  return {static_cast<float>((c00 * b[0] + c01 * b[1] + c02 * b[2]) / determinant),
          static_cast<float>((c01 * b[0] + c11 * b[1] + c12 * b[2]) / determinant),
          static_cast<float>((c02 * b[0] + c12 * b[1] + c22 * b[2]) / determinant)};
}

}  // namespace

void MarkerFitter::Fit(std::span<const CameraRays> cameras, const PointCloudSettings& settings,
                       const CVector3& place, MarkerFit& fit) {
  nearest_.clear();
  for (const CameraRays& camera : cameras) {
    nearest_.push_back(camera.FindNearest(place, settings.residual));
  }
  Fit(cameras, settings, place, {nearest_.data()}, fit);
}

// The nearest rays must have been searched from this very place with the same residual, because
// their play is counted from a way of 0. After an early return fit.rays is empty, while position
// and distances keep their old values.
void MarkerFitter::Fit(std::span<const CameraRays> cameras, const PointCloudSettings& settings,
                       CVector3 place, const NearestRays& nearest, MarkerFit& fit) {
  constexpr int kMostRounds = 3;
  constexpr float kSettled = 1e-4F;  // metres
  cameras_ = cameras;
  settings_ = &settings;
  way_ = 0;
  sights_.clear();
  for (size_t camera = 0; camera < cameras.size(); ++camera) {
    sights_.push_back({nearest.Of(camera).ray, nearest.Of(camera).play});
  }
  fit.rays.clear();
  fit.outliers.clear();

  for (int round = 0; round < kMostRounds; ++round) {
    CollectCandidates(place, settings.residual);
    if (!HasEnoughRays()) return;
    if (MoveToCandidates(place) < kSettled) break;
  }
  MeasureDistances(place);
  if (const std::optional<float> limit = LimitWithoutOutliers()) {
    // Cameras whose ray was another marker's may have the right one, too.
    CollectCandidates(place, *limit);
    // When too few are left, nobody can say which ray is wrong, and the residual alone decides.
    if (!HasEnoughRays()) CollectCandidates(place, settings.residual);
    if (!HasEnoughRays()) return;
    MoveToCandidates(place);
    // Point and candidates have both changed, and fit.distances has to match fit.rays entry by
    // entry.
    MeasureDistances(place);
  }
  if (!HasWideAngle()) return;
  if (settings.limits && !settings.limits->Contains(place)) return;

  fit.position = place;
  fit.distances = distances_;
  for (const Candidate& candidate : candidates_) fit.rays.push_back(candidate.index);
  ListOutliers(fit);
}

void MarkerFitter::CollectCandidates(const CVector3& point, float radius) {
  const float shortest = settings_->minimum_ray_length * settings_->minimum_ray_length;
  const float longest = settings_->maximum_ray_length * settings_->maximum_ray_length;
  candidates_.clear();
  for (size_t i = 0; i < cameras_.size(); ++i) {
    const CameraRays& camera = cameras_[i];
    Sight& sight = sights_[i];
    // The point is never farther from where a ray was looked up than the way covered since. A
    // search at way 0.003 with a play of 0.002 thus holds up to 0.005. The negated test also
    // searches again when the way is no number.
    if (!(way_ <= sight.valid_until)) {
      const CameraRays::Nearest nearest = camera.FindNearest(point, settings_->residual);
      sight = {nearest.ray, way_ + nearest.play};
    }
    if (sight.ray < 0) continue;
    const CVector3 offset = point - camera.GetOrigin();
    const float length = offset.SquaredLength();
    if (!(length >= shortest && length <= longest)) continue;
    const CVector3& direction = camera.GetRays()[sight.ray].direction;
    // At the full residual the search has already made sure of this.
    if (radius < settings_->residual &&
        Cross(offset, direction).SquaredLength() > radius * radius) {
      continue;
    }
    candidates_.push_back({.index = {static_cast<int32_t>(i), sight.ray},
                           .origin = camera.GetOrigin(),
                           .direction = direction});
  }
}

void MarkerFitter::ListOutliers(MarkerFit& fit) const {
  constexpr float kFarthest = 0.0045F;  // metres
  auto own = fit.rays.begin();
  // Walks cameras and fit.rays side by side, which works because candidates are collected in
  // ascending order of camera.
  for (int i = 0; i < static_cast<int>(cameras_.size()); ++i) {
    if (own != fit.rays.end() && own->camera == i) {
      ++own;
      continue;
    }
    const int ray = sights_[i].ray;
    if (ray < 0) continue;
    const CVector3 offset = fit.position - cameras_[i].GetOrigin();
    if (Cross(offset, cameras_[i].GetRays()[ray].direction).SquaredLength() <=
        kFarthest * kFarthest)
      fit.outliers.push_back({i, ray});
  }
}

float MarkerFitter::MoveToCandidates(CVector3& point) {
  const CVector3 before = point;
  point = IntersectCandidates(before);
  const float distance = Distance(point, before);
  // Ages the remembered sights, so every move of the point has to be counted here.
  way_ += distance;
  return distance;
}

// The point with the least sum of squared distances to the rays as their cameras see them, that is,
// each divided by the distance from its camera. Everything is measured from a point near by, which
// keeps single precision accurate.
CVector3 MarkerFitter::IntersectCandidates(const CVector3& near) const {
  double a[6] = {}, b[3] = {};
  for (const Candidate& candidate : candidates_) {
    const CVector3& d = candidate.direction;
    const CVector3 to_origin = candidate.origin - near;
    // A ray from 2 m away counts a quarter of one from 1 m.
    const float weight = 1 / to_origin.SquaredLength();
    const CVector3 to_ray = to_origin - d * Dot(to_origin, d);
    // Sums up the projections across each ray: a shift along a ray costs nothing.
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

void MarkerFitter::MeasureDistances(const CVector3& point) {
  distances_.clear();
  for (const Candidate& candidate : candidates_) {
    distances_.push_back(Cross(point - candidate.origin, candidate.direction).Length());
  }
}

std::optional<float> MarkerFitter::LimitWithoutOutliers() {
  constexpr float kAlwaysFine = 0.0015F;  // metres
  const float farthest = *std::ranges::max_element(distances_);
  if (farthest <= kAlwaysFine) return {};
  // Sorted in a copy, as distances_ must stay in the order of the candidates.
  sorted_distances_ = distances_;
  const auto median = sorted_distances_.begin() + sorted_distances_.size() / 2;
  std::nth_element(sorted_distances_.begin(), median, sorted_distances_.end());
  // For 0.5, 0.6, 0.7 and 4 mm the median taken is 0.7, so the limit is 2.1 mm unless the residual
  // is smaller, and the ray at 4 mm is too far.
  const float limit = std::min(std::max(kAlwaysFine, 3 * *median), settings_->residual);
  return farthest > limit ? std::optional(limit) : std::nullopt;
}

// A single pair far enough apart is sufficient. The cosine falls as the angle grows, hence the
// comparison with <=.
bool MarkerFitter::HasWideAngle() const {
  const float highest_cosine = std::cos(settings_->minimum_angle);
  for (size_t i = 1; i < candidates_.size(); ++i) {
    for (size_t j = 0; j < i; ++j) {
      if (Dot(candidates_[i].direction, candidates_[j].direction) <= highest_cosine) return true;
    }
  }
  return false;
}
