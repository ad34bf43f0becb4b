#include "workstation/calibration-modules/wand_samples.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <tuple>

#include "workstation/data/takes-2d/frame_id_search.h"
#include "workstation/data/takes-2d/point_set_take.h"

namespace {

// Where a camera last saw its one spot.
class LastSpot {
 public:
  // False, and nothing changes, when it is less than a pixel away.
  bool MoveTo(float x, float y) {
    if (std::hypot(x - x_, y - y_) < 1) return false;
    x_ = x;
    y_ = y;
    return true;
  }

 private:
  float x_ = -1;
  float y_ = -1;
};

// Finds the marker in the images that the cameras took at the same instant.
class MarkerFinder {
 public:
  MarkerFinder(const C2DTakeBody& take, bool match_frame_ids)
      : take_(take), match_frame_ids_(match_frame_ids) {}

  // Shows the marker to `accept`, camera by camera, as each sees it at the instant of this frame;
  // cameras that don't see exactly one marker are left out. Returns how often it was accepted. The
  // first camera for which it is decides the frame ID that counts for those behind it.
  template <typename Accept>
  int Find(int frame, Accept accept) const {
    std::optional<int> frame_id;
    int accepted = 0;
    for (int camera = 0; camera < static_cast<int>(take_.cameras.size()); ++camera) {
      const CS2DPointSet* const set = GetSet(frame, camera, frame_id);
      if (set == nullptr || set->GetCount() != 1 || !accept(camera, set->points[0])) continue;
      if (match_frame_ids_ && !frame_id) frame_id = set->frame_id;
      ++accepted;
    }
    return accepted;
  }

 private:
  const CS2DPointSet* GetSet(int frame, int camera, std::optional<int> frame_id) const {
    if (!frame_id) return take_.frames[frame]->GetAt(camera);
    constexpr float kNear = 0.5F;  // seconds; what is farther away is another round of the IDs
    const int found = FindFrameByFrameId(take_.frames, frame, camera, *frame_id, 0);
    if (found < 0 || std::abs(TimeOf(found) - TimeOf(frame)) > kNear) return nullptr;
    return take_.frames[found]->GetAt(camera);
  }

  float TimeOf(int frame) const { return take_.frames[frame]->GetTimeStamp(); }

  const C2DTakeBody& take_;
  const bool match_frame_ids_;
};

// The frames, at most one every 20 ms, at which enough cameras see that the marker has moved.
std::vector<int> FindInstants(const C2DTakeBody& take, const MarkerFinder& finder,
                              int minimum_cameras) {
  constexpr double kInterval = 0.02;  // seconds
  std::vector<LastSpot> last(take.cameras.size());
  const auto has_moved = [&](int camera, const s2DPoint& marker) {
    return last[camera].MoveTo(marker.x, marker.y);
  };

  std::vector<int> instants;
  double last_interval = -1;
  for (int frame = 0; frame < take.GetFrameCount(); ++frame) {
    const double interval = std::round(take.frames[frame]->GetTimeStamp() / kInterval);
    if (interval == last_interval) continue;
    last_interval = interval;
    if (finder.Find(frame, has_moved) >= std::max(minimum_cameras, 1)) instants.push_back(frame);
  }
  return instants;
}

// Some of the last instants, in which every camera has seen the marker often, if it has.
std::vector<int> ChooseLast(const std::vector<int>& instants, const MarkerFinder& finder,
                            size_t camera_count) {
  constexpr size_t kStep = 5;  // a tenth of a second, while the marker moves
  constexpr size_t kMost = 100;
  constexpr int kOften = 16;
  std::vector<int> last, seen(camera_count);
  for (size_t back = 1; back <= instants.size() && last.size() < kMost; back += kStep) {
    last.insert(last.begin(), instants[instants.size() - back]);
    finder.Find(last.front(), [&](int camera, const s2DPoint&) { return ++seen[camera] > 0; });
    if (std::ranges::min(seen) >= kOften) break;
  }
  return last;
}

// Whether there are three spots in a line.
bool LooksLikeWand(const CS2DPointSet& set) {
  if (set.GetCount() != 3) return false;
  constexpr float kMostBend = 0.05F;  // of its length; lenses bend it a little
  const auto& [a, b, c] = std::tie(set.points[0], set.points[1], set.points[2]);
  const float length = std::max({std::hypot(b.x - a.x, b.y - a.y), std::hypot(c.x - b.x, c.y - b.y),
                                 std::hypot(a.x - c.x, a.y - c.y)});
  const float area = std::abs((b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y));
  return area < kMostBend * length * length;
}

WandSightings CountSightings(const C2DTakeBody& take, int camera) {
  WandSightings seen;
  LastSpot last;
  for (const auto& frame : take.frames) {
    const CS2DPointSet* const set = frame->GetAt(camera);
    if (set == nullptr || set->GetCount() == 0) {
      ++seen.none;
    } else if (set->GetCount() > 1) {
      ++seen.several;
      seen.wands += LooksLikeWand(*set);
    } else {
      ++(last.MoveTo(set->points[0].x, set->points[0].y) ? seen.moving : seen.resting);
    }
  }
  return seen;
}

}  // namespace

int WandCamera::CountUsableSamples() const {
  int usable = 0;
  LastSpot last;
  for (int j = 0; j < GetSampleCount(); ++j) {
    usable += points[2 * j] != -1 && last.MoveTo(points[2 * j], points[2 * j + 1]);
  }
  return usable;
}

std::vector<WandCamera> ChooseWandSamples(const C2DTakeBody& take,
                                          const WandSampleOptions& options) {
  const MarkerFinder finder(take, options.match_frame_ids);
  const std::vector<int> instants = FindInstants(take, finder, options.minimum_cameras);
  const size_t count = std::min(instants.size(), static_cast<size_t>(options.samples));
  std::vector<int> chosen;
  for (size_t j = 0; j < count; ++j) chosen.push_back(instants[j * instants.size() / count]);

  std::vector<WandCamera> cameras;
  for (const C2DCamera& camera : take.cameras) {
    const int position = static_cast<int>(cameras.size());
    cameras.push_back({camera.width,
                       camera.height,
                       {},
                       camera.number,
                       camera.serial,
                       CountSightings(take, position)});
  }
  const auto store = [&](const std::vector<int>& frames, std::vector<float> WandCamera::*points) {
    for (WandCamera& camera : cameras) (camera.*points).assign(2 * frames.size(), -1);
    for (size_t j = 0; j < frames.size(); ++j) {
      finder.Find(frames[j], [&](int camera, const s2DPoint& marker) {
        (cameras[camera].*points)[2 * j] = marker.x;
        (cameras[camera].*points)[2 * j + 1] = marker.y;
        return true;
      });
    }
  };
  store(chosen, &WandCamera::points);
  store(ChooseLast(instants, finder, cameras.size()), &WandCamera::last_points);
  return cameras;
}
