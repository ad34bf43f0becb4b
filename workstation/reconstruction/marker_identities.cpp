#include "workstation/reconstruction/marker_identities.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kLongestGap = 0.1F;  // seconds

}  // namespace

void MarkerIdentities::Forget() {
  known_.clear();
  trajectorizer_.BeginFrame();  // an empty one
}

std::span<const CVector3> MarkerIdentities::Expect(double time) {
  since_ = static_cast<float>(time - time_);
  time_ = time;
  if (!(since_ >= 0 && since_ <= kLongestGap)) Forget();
  expected_.clear();
  for (const KnownMarker& marker : known_) {
    expected_.push_back(marker.position + marker.velocity * since_);
  }
  return expected_;
}

std::span<const int32_t> MarkerIdentities::Identify(std::span<const MarkerSolver::Marker> markers) {
  trajectorizer_.BeginFrame();
  for (const MarkerSolver::Marker& marker : markers) {
    const auto& [x, y, z] = marker.position;
    trajectorizer_.AddPoint(x, y, z, 0, 0);
  }
  trajectorizer_.Process();
  Follow(markers);
  return ids_;
}

void MarkerIdentities::Follow(std::span<const MarkerSolver::Marker> markers) {
  // The trajectorizer looks at x and y only, as if z were the uncertain distance from a camera.
  constexpr float kFarthest = 0.05F;  // metres from where the marker was expected
  ids_.clear();
  next_.clear();
  for (int i = 0; i < static_cast<int>(markers.size()); ++i) {
    // More markers than it can follow always look new.
    const bool is_followed = i < trajectorizer_.GetMarkerCount();
    int32_t id = is_followed ? trajectorizer_.GetMarker(i).id : trajectorizer_.GetAvailableID();
    const CVector3& position = markers[i].position;
    const KnownMarker* before = FindKnown(id);
    if (before != nullptr &&
        std::abs(position.z - before->position.z - before->velocity.z * since_) > kFarthest) {
      trajectorizer_.AssignNewID(i);
      id = trajectorizer_.GetMarker(i).id;
      before = nullptr;
    }
    const bool has_moved = before != nullptr && since_ > 0;
    const CVector3 velocity = has_moved ? (position - before->position) / since_ : CVector3{};
    ids_.push_back(id);
    next_.push_back({id, position, velocity});
  }
  known_.swap(next_);
  std::sort(known_.begin(), known_.end(),
            [](const KnownMarker& a, const KnownMarker& b) { return a.id < b.id; });
}

const MarkerIdentities::KnownMarker* MarkerIdentities::FindKnown(int32_t id) const {
  const auto found = std::lower_bound(
      known_.begin(), known_.end(), id,
      [](const KnownMarker& marker, int32_t wanted) { return marker.id < wanted; });
  return found != known_.end() && found->id == id ? &*found : nullptr;
}
