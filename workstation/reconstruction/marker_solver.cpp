#include "workstation/reconstruction/marker_solver.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "workstation/data/takes-2d/point_set.h"

namespace {

// The angle between two views that tells best where a marker is and still shows the same markers.
constexpr float kBestAngle = 70 * std::numbers::pi_v<float> / 180;
constexpr int kMostPartners = 6;
// In a large room a marker is seen by so many pairs that a few partners of each camera are enough.
constexpr int kPairsOfLargeRoom = 144;
// Rays that pass by a marker so near are hardly another's.
constexpr float kSurelyOwn = 0.0015F;  // metres
// A false marker may live for so many frames.
constexpr int kReviewInterval = 3;

// Whether rays that have nothing to do with each other often pass by some place so near and so
// many, when there are so many loose ones about. The farther away their cameras are, the farther
// apart they are themselves: what is an accident above a face isn't one in a hall.
bool IsAccident(const MarkerFit& fit, size_t loose_rays, std::span<const CameraRays> cameras) {
  constexpr float kSeldom = 0.1F;  // a frame
  // Of the cameras' distance; as measured where 64 cameras look at a small room.
  constexpr float kSpread = 0.9F;
  float way = 0;
  for (const RayIndex& ray : fit.rays) {
    way += Distance(fit.position, cameras[ray.camera].GetOrigin());
  }
  const float room = kSpread * way / static_cast<float>(fit.rays.size());
  const auto count = static_cast<float>(loose_rays);
  const float farthest = *std::ranges::max_element(fit.distances);
  float expected = std::pow(count * farthest / room, 3.0F);
  for (size_t ray = 3; ray < fit.rays.size() && expected > kSeldom; ++ray) {
    expected *= count * std::numbers::pi_v<float> * std::pow(farthest / room, 2.0F);
  }
  return expected > kSeldom;
}

}  // namespace

void MarkerSolver::SetCameras(std::span<const CCameraParam> cameras) {
  cameras_.clear();
  for (const CCameraParam& camera : cameras) cameras_.emplace_back(camera);
  markers_.clear();
  claims_.clear();
  frames_ = 0;
  bids_.assign(cameras_.size() * CameraRays::kMostRays, {});
  ChoosePartners();
}

void MarkerSolver::ChoosePartners() {
  pair_rounds_.assign(3, {});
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
    }
    std::ranges::stable_sort(partners[i], {}, unfitness);
  }
  const auto is_among = [&](int camera, int other, int most) {
    const std::span<const int> best = partners[other];
    return std::ranges::count(best.first(std::min<size_t>(most, best.size())), camera) > 0;
  };
  const int few = std::clamp(kPairsOfLargeRoom / std::max(count, 1), 1, kMostPartners);
  for (int i = 0; i < count; ++i) {
    for (int j = i + 1; j < count; ++j) {
      const auto are_partners = [&](int most) {
        return is_among(i, j, most) || is_among(j, i, most);
      };
      if (are_partners(few)) pair_rounds_[0].push_back({i, j});
      if (few < kMostPartners && are_partners(kMostPartners)) pair_rounds_[1].push_back({i, j});
      pair_rounds_[2].push_back({i, j});
    }
  }
}

void MarkerSolver::Solve(std::span<const CS2DPointSet* const> sets,
                         const PointCloudSettings& settings, std::span<const CVector3> expected) {
  settings_ = settings;
  markers_.clear();
  claims_.clear();
  taken_.Clear();
  size_t point_count = 0;
  for (const CS2DPointSet* set : sets) point_count += set != nullptr ? set->points.size() : 0;
  work_.ForEach(cameras_.size(), point_count, [&](int, size_t i) {
    if (i < sets.size() && sets[i] != nullptr) {
      cameras_[i].SetPoints(*sets[i], settings.edge_width);
    } else {
      cameras_[i].Clear();
    }
  });
  ClaimMarkersNear(expected);
  if (++frames_ % kReviewInterval == 0) ReviewDoubtful();
  for (const std::vector<CameraPair>& pairs : pair_rounds_) ClaimCrossings(pairs);
}

// A false marker that was found while cameras or markers were missing is expected from then on, and
// would keep the rays of true ones for ever. So markers that rest on little must stand their ground
// against what else their rays may be.
void MarkerSolver::ReviewDoubtful() {
  constexpr size_t kMostRays = 512;  // all of which are quickly compared
  doubted_.clear();
  for (int i = 0; i < static_cast<int>(markers_.size()); ++i) {
    if (!IsDoubtful(markers_[i])) continue;
    for (const RayIndex& ray : GetRaysOf(markers_[i])) {
      GetBid(ray).fit = i;
      doubted_.push_back(ray);
    }
  }
  if (doubted_.empty()) return;
  SetUsed(doubted_, false);
  places_.clear();
  has_rival_.assign(markers_.size(), false);
  if (crossings_.ListUnusedRays(cameras_) <= kMostRays) FindRivals();
  for (const RayIndex& ray : doubted_) {
    if (!has_rival_[GetBid(ray).fit]) cameras_[ray.camera].SetUsed(ray.ray, true);
    GetBid(ray) = {};
  }
  if (places_.empty()) return;

  // Among equals, what was there before stays.
  std::vector<CVector3> places;
  std::vector<Marker> sure;
  taken_.Clear();
  for (size_t i = 0; i < markers_.size(); ++i) {
    if (has_rival_[i]) {
      places.push_back(markers_[i].position);
    } else {
      taken_.Add(markers_[i].position);
      sure.push_back(markers_[i]);
    }
  }
  markers_.swap(sure);
  places.insert(places.end(), places_.begin(), places_.end());
  ClaimMarkersNear(places);
}

// Where rays of doubted markers meet other ones.
void MarkerSolver::FindRivals() {
  PointCloudSettings settings = settings_;
  settings.residual = std::min(kSurelyOwn, settings_.residual);
  for (const RayCrossing& crossing :
       crossings_.Find(cameras_, pair_rounds_.back(), settings, work_)) {
    const int owner = GetBid(crossing.first).fit, other_owner = GetBid(crossing.second).fit;
    // What only loose rays say is asked afterwards.
    if (owner == other_owner || crossings_.CountRaysNear(crossing.point, kSurelyOwn) <
                                    std::max(settings_.minimum_ray_count, 3)) {
      continue;
    }
    places_.push_back(crossing.point);
    if (owner >= 0) has_rival_[owner] = true;
    if (other_owner >= 0) has_rival_[other_owner] = true;
  }
}

bool MarkerSolver::IsDoubtful(const Marker& marker) const {
  if (marker.claim_count > std::max(settings_.minimum_ray_count, 3) + 1) return false;
  return std::ranges::any_of(GetRaysOf(marker), [&](const RayIndex& ray) {
    const CameraRays& camera = cameras_[ray.camera];
    const CVector3 offset = marker.position - camera.GetOrigin();
    return Cross(offset, camera.GetRays()[ray.ray].direction).SquaredLength() >
           kSurelyOwn * kSurelyOwn;
  });
}

void MarkerSolver::ClaimCrossings(std::span<const CameraPair> pairs) {
  constexpr size_t kMostPlaces = 128;  // at once
  constexpr size_t kFewRays = 8;       // of each camera, all pairs of which are quickly compared
  const size_t count_before = markers_.size();
  const size_t loose_rays = crossings_.ListUnusedRays(cameras_);
  const bool are_few = loose_rays < kFewRays * cameras_.size();
  const bool is_last_round = pairs.size() == pair_rounds_.back().size();
  if (loose_rays == 0 || (are_few && !is_last_round)) return;
  const std::span<const RayCrossing> found = crossings_.Find(cameras_, pairs, settings_, work_);
  waiting_.assign(found.begin(), found.end());
  if (are_few) {
    std::erase_if(waiting_, [&](const RayCrossing& crossing) {
      const int count = crossings_.CountRaysNear(crossing.point, 2 * settings_.residual);
      return count < settings_.minimum_ray_count;
    });
  }
  while (!waiting_.empty()) {
    // One of each cell, as most others there are the same marker.
    places_.clear();
    is_tried_.assign(RayCrossings::kCells, false);
    std::erase_if(waiting_, [&](const RayCrossing& crossing) {
      if (IsUsed(crossing.first) || IsUsed(crossing.second)) return true;
      if (places_.size() == kMostPlaces || is_tried_[crossing.cell]) return false;
      is_tried_[crossing.cell] = true;
      places_.push_back(crossing.point);
      return true;
    });
    ClaimMarkersNear(places_, loose_rays);
  }
  const size_t new_count = markers_.size() - count_before;
  if (new_count * 8 > markers_.size()) ClaimAllAnew();
}

// When many markers are new, the first ones were found while the rays of all others were still
// about, and have some of them or are none.
void MarkerSolver::ClaimAllAnew() {
  places_.clear();
  for (const Marker& marker : markers_) places_.push_back(marker.position);
  markers_.clear();
  claims_.clear();
  taken_.Clear();
  for (CameraRays& camera : cameras_) camera.SetAllUnused();
  ClaimMarkersNear(places_);
}

void MarkerSolver::ClaimMarkersNear(std::span<const CVector3> places, size_t loose_rays) {
  FitAll(places);
  order_.clear();
  for (int i = 0; i < static_cast<int>(places.size()); ++i) {
    if (fits_[i].IsMarker() && !IsAccident(fits_[i], loose_rays, cameras_)) order_.push_back(i);
  }
  DropTwins();
  DropExplained();
  ShareRays();
  FitLosers(loose_rays);
  AddMarkers();
}

// Camera by camera, as one camera's rays fit into a processor's fastest memory, and then place by
// place.
void MarkerSolver::FitAll(std::span<const CVector3> places) {
  const size_t count = places.size();
  const size_t effort = count * cameras_.size();
  nearest_.resize(effort);
  fitters_.resize(FrameWork::kParts);
  if (fits_.size() < count) fits_.resize(count);
  work_.ForEach(cameras_.size(), effort, [&](int, size_t camera) {
    for (size_t i = 0; i < count; ++i) {
      nearest_[camera * count + i] = cameras_[camera].FindNearest(places[i], settings_.residual);
    }
  });
  work_.ForEach(count, effort, [&](int part, size_t i) {
    fitters_[part].Fit(cameras_, settings_, places[i], {&nearest_[i], count}, fits_[i]);
  });
}

void MarkerSolver::DropTwins() {
  std::ranges::stable_sort(order_, std::ranges::greater(),
                           [&](int i) { return fits_[i].rays.size(); });
  const size_t taken_before = taken_.GetCount();
  std::erase_if(order_, [&](int i) {
    const bool is_free = IsFree(fits_[i].position);
    if (is_free) taken_.Add(fits_[i].position);
    return !is_free;
  });
  taken_.Shrink(taken_before);
}

// The rays of many markers cross by chance, and then each of them is another one's as well. Whoever
// has fewest is looked at first.
void MarkerSolver::DropExplained() {
  for (const int i : order_) {
    for (const RayIndex& ray : fits_[i].rays) ++GetBid(ray).bidders;
  }
  const auto is_explained = [&](int i) {
    const std::vector<RayIndex>& rays = fits_[i].rays;
    if (std::ranges::any_of(rays, [&](const RayIndex& ray) { return GetBid(ray).bidders == 1; })) {
      return false;
    }
    for (const RayIndex& ray : rays) --GetBid(ray).bidders;
    return true;
  };
  std::ranges::reverse(order_);
  std::erase_if(order_, is_explained);
  std::ranges::reverse(order_);
}

void MarkerSolver::ShareRays() {
  for (const int i : order_) {
    const MarkerFit& fit = fits_[i];
    for (size_t ray = 0; ray < fit.rays.size(); ++ray) {
      Bid& bid = GetBid(fit.rays[ray]);
      if (bid.fit >= 0 && fit.distances[ray] >= bid.distance) continue;
      bid.fit = i;
      bid.distance = fit.distances[ray];
    }
  }
  losers_.clear();
  for (const int i : order_) {
    MarkerFit& fit = fits_[i];
    const auto lost =
        std::erase_if(fit.rays, [&](const RayIndex& ray) { return GetBid(ray).fit != i; });
    SetUsed(fit.rays, true);
    if (lost == 0) {
      taken_.Add(fit.position);
    } else {
      losers_.push_back(i);
    }
  }
  for (const int i : order_) {
    for (const RayIndex& ray : fits_[i].rays) GetBid(ray) = {};
  }
}

void MarkerSolver::FitLosers(size_t loose_rays) {
  for (const int i : losers_) {
    MarkerFit& fit = fits_[i];
    SetUsed(fit.rays, false);
    fitters_[0].Fit(cameras_, settings_, fit.position, fit);
    if (!fit.IsMarker() || IsAccident(fit, loose_rays, cameras_) || !IsFree(fit.position)) {
      fit.rays.clear();
      continue;
    }
    SetUsed(fit.rays, true);
    taken_.Add(fit.position);
  }
}

void MarkerSolver::AddMarkers() {
  std::ranges::sort(order_);
  for (const int i : order_) {
    const MarkerFit& fit = fits_[i];
    if (!fit.IsMarker()) continue;
    markers_.push_back(
        {fit.position, static_cast<int>(claims_.size()), static_cast<int>(fit.rays.size())});
    claims_.insert(claims_.end(), fit.rays.begin(), fit.rays.end());
    SetUsed(fit.outliers, true);
  }
}

void MarkerSolver::SetUsed(std::span<const RayIndex> rays, bool is_used) {
  for (const RayIndex& ray : rays) cameras_[ray.camera].SetUsed(ray.ray, is_used);
}

// Two markers within the residual are one that was found twice.
bool MarkerSolver::IsFree(const CVector3& point) const {
  return !taken_.HasOneWithin(settings_.residual, point);
}

void MarkerSolver::Places::Shrink(size_t count) {
  for (std::vector<float>* const axis : {&x_, &y_, &z_}) axis->resize(count);
}

void MarkerSolver::Places::Add(const CVector3& place) {
  x_.push_back(place.x);
  y_.push_back(place.y);
  z_.push_back(place.z);
}

bool MarkerSolver::Places::HasOneWithin(float radius, const CVector3& point) const {
  int count = 0;
  for (size_t i = 0; i < x_.size(); ++i) {
    const CVector3 offset{x_[i] - point.x, y_[i] - point.y, z_[i] - point.z};
    count += offset.SquaredLength() <= radius * radius;
  }
  return count > 0;
}
