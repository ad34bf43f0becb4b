/*
 * Turns what the cameras saw of a waved wand into lists of points to draw: the marks in each
 * active camera's picture, and the path through the room that the present calibrations make of
 * them. Both traces build a MarkerLocator from the active cameras, feed it one marker at a time
 * and ask it for a position. The three-marker trace goes by the wand module's samples, the other
 * by evenly spaced moments of a take. The lists of marks follow the order of the locator's
 * cameras.
 */
#include "workstation/wizards/calibration/review_lines.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "workstation/calibration-modules/wand/wand_module.h"
#include "workstation/data/takes-2d/point_set_take.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/point_cloud.h"

namespace {

// For three-marker samples the limit works out as 999, since 333 whole samples fit and a further
// one would make 1,002.
constexpr size_t kMostLinePoints = 1000;

// Finds one marker from what the active cameras see of it.
class MarkerLocator {
 public:
  explicit MarkerLocator(float minimum_ray_length) {
    for (int i = 0; const auto camera = DocGetCamera(i); ++i) {
      serials_.push_back(camera->GetId());
      cloud_.AddCamera(CCameraParam(camera->Shown()));
    }
    // Exactly two active cameras can give no more than two rays for a marker, so two are enough
    // then; with any other number three are asked for.
    cloud_.settings = {.residual = 0.01F,
                       .minimum_ray_count = serials_.size() == 2 ? 2 : 3,
                       .minimum_angle = 0,
                       .minimum_ray_length = minimum_ray_length,
                       .maximum_ray_length = 100,
                       .edge_width = 0,
                       .limits = {},
                       .synchronisation = Synchronisation::kLast,
                       .synchronisation_difference = 0.01F};
  }

  const std::vector<int32_t>& GetSerials() const { return serials_; }

  void Add(int32_t serial, const ImagePoint& point) {
    cloud_.BeginCameraInput(serial, 1)->SetPoint(0, 1, point.x, point.y, 0);
    cloud_.EndCameraInput(serial);
  }
  // From what was added since the last time.
  std::optional<CVector3> Locate() {
    cloud_.Reconstruct();
    std::optional<CVector3> found;
    if (!cloud_.GetMarkers().empty()) found = cloud_.GetMarkers().front().position;
    // Clears the input just used, so that the next marker isn't mixed with the rays of this one.
    cloud_.Reset();
    return found;
  }

 private:
  std::vector<int32_t> serials_;
  CPointCloud cloud_;
};

ImagePoint WandMarkerOf(const WandImagePoints& wand, int marker) {
  return {wand[2 * marker], wand[2 * marker + 1]};
}

// Marker by marker: the module knows which is which, so that two cameras find no false ones.
std::vector<CVector3> LocateWand(const cModuleCorvCalibration& wand, int group,
                                 MarkerLocator& locator) {
  // The result has either three positions or none: one marker that can't be located discards the
  // sample, which keeps the path divisible into threes.
  std::vector<CVector3> markers;
  for (int marker = 0; marker < 3; ++marker) {
    for (const int32_t serial : locator.GetSerials()) {
      if (const auto seen = wand.GetSampleOfGroup(serial, group)) {
        locator.Add(serial, WandMarkerOf(*seen, marker));
      }
    }
    const std::optional<CVector3> position = locator.Locate();
    if (!position) return {};
    markers.push_back(*position);
  }
  return markers;
}

// Null when none is within a tenth of a second.
const C2DPointSetArray* FrameNear(const C2DTakeBody& take, float time) {
  // Needs frames in order of time, and at least one, as the step back below has nowhere to go in
  // an empty take. The search finds the first frame at or after the time, and the one before it
  // wins if it is closer. With frames at 1.00 and 1.30 s, a time of 1.08 s finds 1.30, 0.22 away,
  // and steps back to 1.00, 0.08 away.
  auto nearest = std::ranges::lower_bound(take.frames, time, {}, &C2DPointSetArray::GetTimeStamp);
  const auto distance = [time](auto frame) { return std::abs((*frame)->GetTimeStamp() - time); };
  if (nearest == take.frames.end() ||
      (nearest != take.frames.begin() && distance(nearest - 1) < distance(nearest))) {
    --nearest;
  }
  return distance(nearest) <= 0.1F ? nearest->get() : nullptr;
}

}  // namespace

ReviewLines TraceThreeMarkerWand(const cModuleCorvCalibration& wand) {
  MarkerLocator locator(0.1F);
  ReviewLines lines;
  for (const int32_t serial : locator.GetSerials()) {
    std::vector<ImagePoint>& seen = lines.seen.emplace_back();
    for (int n = 0; seen.size() + 3 <= kMostLinePoints; ++n) {
      const std::optional<WandObservation> sample = wand.GetSample(serial, n);
      if (!sample) break;
      for (int marker = 0; marker < 3; ++marker)
        seen.push_back(WandMarkerOf(sample->points, marker));
    }
  }
  for (int n = 0; lines.path.size() + 3 <= kMostLinePoints; ++n) {
    std::optional<WandObservation> sample;
    // The first camera that has an nth sample names the group, and LocateWand then gathers what
    // all cameras have of that group. The loop ends when no camera has an nth sample, while a
    // group that can't be located is merely passed over.
    for (const int32_t serial : locator.GetSerials()) {
      if (!sample) sample = wand.GetSample(serial, n);
    }
    if (!sample) break;
    const std::vector<CVector3> markers = LocateWand(wand, sample->groupIndex, locator);
    lines.path.insert(lines.path.end(), markers.begin(), markers.end());
  }
  return lines;
}

ReviewLines TraceOneMarker(const C2DTakeBody& take) {
  MarkerLocator locator(0.2F);
  const std::vector<int32_t>& serials = locator.GetSerials();
  ReviewLines lines;
  // Done before the check for an empty take, so that there is one list for each active camera in
  // any case.
  lines.seen.resize(serials.size());
  if (take.frames.empty()) return lines;
  // A take of 50 s is looked at each 0.05 s, the last time at 49.95 s. In a short take,
  // neighbouring steps can pick the same frame.
  const float step = (take.frames.back()->GetTimeStamp() - take.start_time) / kMostLinePoints;
  for (size_t n = 0; n < kMostLinePoints; ++n) {
    const C2DPointSetArray* const frame = FrameNear(take, take.start_time + n * step);
    for (int slot = 0; frame != nullptr && slot < std::ssize(take.cameras); ++slot) {
      // The take has its own order of cameras, so a slot is matched to an active camera by serial
      // number. Cameras of the take that aren't active now are skipped.
      const auto camera =
          std::ranges::find(serials, static_cast<int32_t>(take.cameras[slot].serial));
      const CS2DPointSet* const set = frame->GetAt(slot);
      if (camera == serials.end() || set == nullptr || set->points.empty()) continue;
      const ImagePoint point{set->points[0].x, set->points[0].y};
      lines.seen[camera - serials.begin()].push_back(point);
      locator.Add(*camera, point);
    }
    if (const auto position = locator.Locate()) lines.path.push_back(*position);
  }
  return lines;
}
