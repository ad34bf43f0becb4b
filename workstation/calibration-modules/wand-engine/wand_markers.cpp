/*
 * Turns the rays of several cameras into positions of the wand's two ends, and compares the
 * distance between the ends with the known wand length. For each pair of cameras the closest
 * points of their two rays are found, and the mean of all these points is the position.
 * WandMarkers does this for the selected samples and keeps markers, rejections and error
 * statistics; the two free functions at the end measure all samples directly. A camera's rays must
 * be brought up to date whenever its calibration changes, before markers are placed again.
 */
#include "workstation/calibration-modules/wand-engine/wand_markers.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "camera-library/core/math/geometry.h"

namespace {

// One end of the wand in one of all frame groups.
class EndOfGroup {
 public:
  // False when no two cameras have found it.
  bool Triangulate(const WandCameras& cameras, size_t group, int end, bool all_cameras = true) {
    // The buffers are reused from call to call, so closest and position hold only until the next
    // call. After a false return, position still has its old value.
    rays_.clear();
    for (const auto& camera : cameras) {
      const CWandSample& sample = camera->samples[group];
      if (sample.found && (all_cameras || camera->isCalibrated))
        rays_.push_back({camera->pose.position, camera->RayPoint(sample.ends[end])});
    }
    closest.clear();
    ClosestPoints all;
    std::array<Core::Vector, 2> points;
    for (size_t i = 0; i < rays_.size(); ++i) {
      for (size_t j = i + 1; j < rays_.size(); ++j) {
        if (all.Add(rays_[i][0], rays_[i][1], rays_[j][0], rays_[j][1], points)) {
          closest.push_back(points);
        }
      }
    }
    if (!all.IsEmpty()) position = all.GetMean();
    return !all.IsEmpty();
  }

  // Needs a successful Triangulate first, as with no pairs it would divide by zero.
  double GetMeanRayDistance() const {
    double sum = 0;
    for (const auto& [first, second] : closest) sum += first.Distance(second);
    return sum / static_cast<double>(closest.size());
  }

  Core::Vector position;
  std::vector<std::array<Core::Vector, 2>> closest;  // of each pair of cameras

 private:
  std::vector<std::array<Core::Vector, 2>> rays_;
};

size_t CountAllGroups(const WandCameras& cameras) {
  return cameras.empty() ? 0 : cameras[0]->samples.size();
}

}  // namespace

bool ClosestPoints::Add(const Core::Vector& a1, const Core::Vector& a2, const Core::Vector& b1,
                        const Core::Vector& b2, std::array<Core::Vector, 2>& points) {
  Core::LineLineIntersect(a1, a2, b1, b2, points[0], points[1]);
  const double x = points[0].X() + points[1].X(), y = points[0].Y() + points[1].Y(),
               z = points[0].Z() + points[1].Z();
  // Parallel rays have no unique closest points and give values that are not finite. One such
  // coordinate spoils the sum, so a single test covers all six, and the pair is left out of the
  // mean.
  if (!std::isfinite(x + y + z)) return false;
  x_ += x;
  y_ += y;
  z_ += z;
  // Each pair of rays contributes two points, one on either ray.
  count_ += 2;
  return true;
}

void WandMarkers::UpdateRays() {
  for (const auto& camera : cameras_) camera->UpdateRays();
}

// Adds to whatever ends already holds, which lets EvaluateIsolated continue from a stored sum; for
// a fresh result the caller passes empty ends. It reads the stored ray points, so UpdateRays has
// to come before.
void WandMarkers::Intersect(int group, const std::vector<CWandRayPair>& pairs, Ends& ends) const {
  std::array<Core::Vector, 2> points;
  for (const CWandRayPair& pair : pairs) {
    const CWandCameraRecord &first = *cameras_[pair.first], &second = *cameras_[pair.second];
    for (const int end : {kEndA, kEndB}) {
      ends[end].Add(first.pose.position, first.selected[group].rayPoints[end], second.pose.position,
                    second.selected[group].rayPoints[end], points);
    }
  }
}

// An end for which only parallel rays are left stays where it was.
void WandMarkers::Place(CWandMarker& marker, const Ends& ends) {
  for (const int end : {kEndA, kEndB}) {
    if (!ends[end].IsEmpty()) marker.positions[end] = ends[end].GetMean();
  }
  marker.lengthError =
      std::abs(marker.positions[kEndA].Distance(marker.positions[kEndB]) - settings_.wandLength);
  for (const auto& camera : cameras_) {
    SelectedWandSample& sample = camera->selected[marker.group];
    if (!sample.IsMeasured()) continue;
    sample.markers = marker.positions;
    sample.projections = {camera->Project(marker.positions[kEndA]),
                          camera->Project(marker.positions[kEndB])};
  }
}

// Builds the markers from scratch, with every pair of cameras that found the wand in a group. This
// replaces the list that Isolate has indexed, so Isolate must run again before EvaluateIsolated.
void WandMarkers::Triangulate() {
  UpdateRays();
  markers_.clear();
  const int count = static_cast<int>(cameras_.size());
  const int groups = count > 0 ? static_cast<int>(cameras_[0]->selected.size()) : 0;
  // Only the newest groups become markers. With 80 groups and a limit of 100, first_kept is 30 and
  // groups 30 to 79 stay; a negative value keeps them all.
  const int first_kept = groups - settings_.maxMarkers / 2;  // each group has two ends
  for (int group = 0; group < groups; ++group) {
    CWandMarker marker;
    marker.group = group;
    for (uint16_t i = 0; i < count; ++i) {
      if (!cameras_[i]->selected[group].found) continue;
      for (uint16_t j = i + 1; j < count; ++j) {
        if (cameras_[j]->selected[group].found) marker.pairs.push_back({i, j});
      }
    }
    Ends ends;
    Intersect(group, marker.pairs, ends);
    const bool exists = group >= first_kept && !ends[kEndA].IsEmpty() && !ends[kEndB].IsEmpty();
    // Set for all cameras even when the group yields no marker, so that no flag from an earlier
    // run remains.
    for (const auto& camera : cameras_) {
      camera->selected[group].reprojected = exists && camera->selected[group].found;
    }
    if (!exists) continue;
    Place(marker, ends);
    markers_.push_back(std::move(marker));
  }
  UpdateStatistics(GetLengthErrors());
}

// Clearing found is lasting as far as this class goes: later calls of Triangulate leave these
// views out too.
void WandMarkers::Reject(const std::vector<SelectedWandSample*>& views) {
  for (SelectedWandSample* const view : views) view->found = false;
  Triangulate();
}

void WandMarkers::RejectOutliers() {
  std::vector<SelectedWandSample*> outliers;
  // The outliers of all cameras are gathered before any is removed, so that each is judged by the
  // same solution.
  for (const auto& camera : cameras_) camera->FindOutliers(outliers);
  Reject(outliers);
}

std::vector<WandMarkerDisplay> WandMarkers::TriangulateAll() {
  std::vector<WandMarkerDisplay> wands;
  LengthErrors errors;
  EndOfGroup a, b;
  // A spacing of zero would never advance the loop.
  const size_t spacing = std::max(settings_.sampleSpacing, 1);
  for (size_t group = 0; group < CountAllGroups(cameras_); group += spacing) {
    if (!a.Triangulate(cameras_, group, kEndA) || !b.Triangulate(cameras_, group, kEndB)) continue;
    const double error = std::abs(a.position.Distance(b.position) - settings_.wandLength);
    errors.Add(error);
    // The display list is full, but the length errors of the remaining groups still go into the
    // statistics.
    if (wands.size() == CWandDisplayStore::kMaxMarkers) continue;
    wands.push_back(
        {{MarkerAt(a.position), MarkerAt(b.position)},
         static_cast<float>(error),
         {static_cast<float>(a.GetMeanRayDistance()), static_cast<float>(b.GetMeanRayDistance())}});
  }
  UpdateRays();
  UpdateStatistics(errors);
  return wands;
}

// Places the existing markers again after cameras have changed. Groups and pairs stay as
// Triangulate chose them, which makes results comparable from one call to the next.
void WandMarkers::Evaluate() {
  UpdateRays();
  for (CWandMarker& marker : markers_) {
    Ends ends;
    Intersect(marker.group, marker.pairs, ends);
    Place(marker, ends);
  }
  UpdateStatistics(GetLengthErrors());
}

// Prepares for changing one camera many times while the others stand still. The pairs without it
// are summed once per marker. If four cameras see a group, three of its six pairs involve the
// camera, and only those are left for EvaluateIsolated. If another camera changes, the sums are
// out of date.
void WandMarkers::Isolate(int camera) {
  UpdateRays();
  isolated_camera_ = camera;
  isolated_.assign(markers_.size(), {});
  std::vector<CWandRayPair> others;
  for (size_t i = 0; i < markers_.size(); ++i) {
    others.clear();
    for (const CWandRayPair& pair : markers_[i].pairs) {
      (pair.first == camera || pair.second == camera ? isolated_[i].pairs : others).push_back(pair);
    }
    Intersect(markers_[i].group, others, isolated_[i].of_others);
    // No ray of the isolated camera takes part in this marker, so it is placed here once and
    // EvaluateIsolated passes over it.
    if (isolated_[i].pairs.empty()) Place(markers_[i], isolated_[i].of_others);
  }
}

void WandMarkers::EvaluateIsolated() {
  cameras_[isolated_camera_]->UpdateRays();
  for (size_t i = 0; i < markers_.size(); ++i) {
    if (isolated_[i].pairs.empty()) continue;
    // A copy, so that the stored sum stays free of the isolated camera's rays for the next call.
    Ends ends = isolated_[i].of_others;
    Intersect(markers_[i].group, isolated_[i].pairs, ends);
    Place(markers_[i], ends);
  }
  UpdateStatistics(GetLengthErrors());
}

WandMarkers::LengthErrors WandMarkers::GetLengthErrors() const {
  LengthErrors errors;
  for (const CWandMarker& marker : markers_) errors.Add(marker.lengthError);
  return errors;
}

void WandMarkers::UpdateStatistics(const LengthErrors& errors) {
  if (cameras_.empty()) return;
  double means = 0, squared_squares = 0, variances = 0;
  for (const auto& camera : cameras_) {
    camera->UpdateReprojectionErrors();
    means += camera->meanReprojectionError;
    squared_squares += camera->meanSquareReprojectionError * camera->meanSquareReprojectionError;
    variances += camera->reprojectionDeviation * camera->reprojectionDeviation;
  }
  const auto count = static_cast<double>(cameras_.size());
  statistics_.meanError = means / count;
  statistics_.meanSquareError = squared_squares / count;
  // The cameras' variances are added and the root divided by their number, which is the standard
  // error of a mean of independent values. A single camera has no spread.
  statistics_.errorSpread = count > 1 ? std::sqrt(variances) / count : 0;

  statistics_.meanWandErrorMm = statistics_.wandErrorDeviation = 0;
  if (errors.count == 0) return;
  // Lengths are in metres, hence the factor 1000 for millimetres and 1e6 for their squares.
  statistics_.meanWandErrorMm = errors.sum / errors.count * 1000;
  statistics_.meanSquareWandErrorMm2 = errors.squares / errors.count * 1e6;
  if (markers_.size() < 2) return;
  double deviations = 0;
  for (const CWandMarker& marker : markers_) {
    const double deviation = statistics_.meanWandErrorMm - 1000 * marker.lengthError;
    deviations += deviation * deviation;
  }
  // Not a standard deviation, but the figure that operators know and the global cost uses.
  statistics_.wandErrorDeviation = std::sqrt(deviations) / static_cast<double>(markers_.size() - 1);
}

WandingQuality MeasureWandingQuality(const WandCameras& cameras) {
  WandingQuality quality;
  std::array<double, 2> counts{}, sums{};  // of the closest points' distances from their end
  double squares = 0;
  EndOfGroup triangulated;
  for (size_t group = 0; group < CountAllGroups(cameras); ++group) {
    for (const int end : {kEndA, kEndB}) {
      if (!triangulated.Triangulate(cameras, group, end)) continue;
      for (const auto& pair : triangulated.closest) {
        for (const Core::Vector& point : pair) {
          const double distance = point.Distance(triangulated.position);
          ++counts[end];
          sums[end] += distance;
          squares += distance * distance;
          quality.largest = std::max(quality.largest, distance);
        }
      }
    }
  }
  if (counts[kEndA] > 0 && counts[kEndB] > 0) {
    // Both ends weigh the same, even if one was seen by more pairs of cameras.
    quality.mean = (sums[kEndA] / counts[kEndA] + sums[kEndB] / counts[kEndB]) / 2;
  }
  const double count = counts[kEndA] + counts[kEndB], sum = sums[kEndA] + sums[kEndB];
  // The sum of (d - mean) squared, multiplied out so that the distances need not be kept for a
  // second pass. Rounding can push it just below zero, which the maximum catches before the root.
  const double about_mean = squares - 2 * quality.mean * sum + count * quality.mean * quality.mean;
  if (count > 1) quality.deviation = std::sqrt(std::max(0.0, about_mean) / (count - 1));
  // With a mean of 0.001 and a deviation of 0.00002 this is 0.002 + 0.001 + 0.005 = 0.008; larger
  // sums stop at 0.01.
  quality.suggestedResidual = std::min(0.01, 100 * quality.deviation + quality.mean + 0.005);
  return quality;
}

// Takes the median length over calibrated cameras, which a few false detections hardly move.
// Returns 0 when no group has both ends seen by two such cameras.
double MeasureWandLength(const WandCameras& cameras) {
  constexpr size_t kMostGroups = 500;
  std::vector<double> lengths;
  EndOfGroup a, b;
  const size_t count = CountAllGroups(cameras);
  // The step keeps the work within 500 groups: 1200 groups give a step of 3 and 400 lengths at
  // most.
  for (size_t group = 0; group < count; group += 1 + count / kMostGroups) {
    if (a.Triangulate(cameras, group, kEndA, /*all_cameras=*/false) &&
        b.Triangulate(cameras, group, kEndB, /*all_cameras=*/false)) {
      lengths.push_back(a.position.Distance(b.position));
    }
  }
  if (lengths.empty()) return 0;
  const auto middle = lengths.begin() + std::ssize(lengths) / 2;
  // Puts just the middle element in its place, which is cheaper than sorting. For an even count it
  // is the upper of the two middle lengths.
  std::ranges::nth_element(lengths, middle);
  return *middle;
}
