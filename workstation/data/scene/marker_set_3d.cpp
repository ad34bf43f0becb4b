/*
 * Answers geometrical questions about a set of shared markers, sorts and splits them into other
 * sets, and counts and announces new frames in the stream. Methods that work on the set in place
 * hold its lock throughout; those that fill other sets first take a snapshot with GetAll and work
 * on that without the lock. Markers are passed on as shared pointers, so a marker that is changed
 * through one set changes in the others that hold it. A transform only affects the coordinates
 * that are compared, not the stored positions.
 */
#include "workstation/data/scene/marker_set_3d.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <unordered_set>
#include <utility>
#include <vector>

namespace {

using Marker = C3DMarkerSet::Marker;

// Orders distances just as the root would, so comparisons can do without it.
float SquaredDistance(const CVector3& a, const CVector3& b) { return (a - b).SquaredLength(); }

float CoordinateOf(const C3DMarker& marker, Axis axis, const CMatrix4* transform) {
  return Coordinate(
      transform != nullptr ? TransformPoint(marker.position, *transform) : marker.position, axis);
}

// The tolerance is a fraction of the wanted distance.
bool IsAtDistance(float distance, float wanted, float tolerance) {
  // Both edges count: for a wanted distance of 10 and a tolerance of 0.1, everything from 9 to 11
  // passes.
  return distance >= (1 - tolerance) * wanted && distance <= (1 + tolerance) * wanted;
}

// Drops a perpendicular from the point to the line. The direction enters the foot twice, so its
// sign cancels out and a and b may be swapped.
float DistanceToLine(const CVector3& point, const CVector3& a, const CVector3& b) {
  const CVector3 direction = Normalized(a - b);
  const CVector3 foot = a + direction * Dot(point - a, direction);
  return Distance(point, foot);
}

// Puts each marker in front of the first one in the target that has a larger key, and drops what
// the target then has too much. Returns the target's count.
template <typename Key>
int InsertByKey(const std::vector<Marker>& markers, C3DMarkerSet& target, int keep, Key key_of) {
  // A negative keep has to become 0 here, since as a size_t it would turn into a huge limit.
  const size_t limit = std::max(keep, 0);
  std::vector<Marker> ordered = target.GetAll();
  for (const Marker& marker : markers) {
    const float key = key_of(*marker);
    // Only a strictly larger key stops the search, so a marker lands behind those with an equal
    // key and ties stay in source order. What the target already has isn't sorted again.
    ordered.insert(std::find_if(ordered.begin(), ordered.end(),
                                [&](const Marker& present) { return key_of(*present) > key; }),
                   marker);
    // Cutting after each insertion keeps the list short. With keys -1, -3, -2, -3 and a limit of
    // 3, the fourth marker goes in second place and pushes out the one with key -1.
    if (ordered.size() > limit) ordered.resize(limit);
  }
  target.SetAll(std::move(ordered));
  return target.GetCount();
}

}  // namespace

// --- Contents ---

std::shared_ptr<C3DMarkerSet> C3DMarkerSet::CloneRange(int first, int last) const {
  // The markers and the ray list are shared with the clone, not copied.
  auto clone = std::make_shared<C3DMarkerSet>();
  clone->AssignRange(*this, first, last);
  clone->SetTimeStamp(GetTimeStamp());
  clone->SetRayList(GetRayList());
  return clone;
}

std::shared_ptr<CMarkerRaySetList> C3DMarkerSet::GetRayList() const {
  std::lock_guard guard(lock_);
  return ray_list_;
}

void C3DMarkerSet::SetRayList(std::shared_ptr<CMarkerRaySetList> rays) {
  std::lock_guard guard(lock_);
  // Swapping leaves the old list in the parameter, which outlives the guard. If this was its last
  // owner, the rays are destroyed after the lock is released.
  ray_list_.swap(rays);
}

// Takes the first marker within the radius, which needn't be the nearest; one exactly at the
// radius counts. MergeRays can move that marker, so a later merge may measure from a different
// position.
bool C3DMarkerSet::MergeIntoNeighbour(const C3DMarker& marker, float radius) {
  const auto close_one = std::find_if(items_.begin(), items_.end(), [&](const Marker& present) {
    return SquaredDistance(present->position, marker.position) <= radius * radius;
  });
  if (close_one == items_.end()) return false;
  (*close_one)->MergeRays(marker);
  return true;
}

int C3DMarkerSet::AddMarker(Marker marker, std::optional<float> merge_radius) {
  std::lock_guard guard(lock_);
  // This asks whether a radius was given, not whether it is above zero: a radius of 0 still merges
  // markers at the same position. The marker is dereferenced here, so it mustn't be null when
  // there is a radius.
  if (merge_radius && MergeIntoNeighbour(*marker, *merge_radius)) return Count();
  items_.push_back(std::move(marker));
  return Count();
}

int C3DMarkerSet::InsertMarker(int index, Marker marker, std::optional<float> merge_radius) {
  std::lock_guard guard(lock_);
  // An index equal to the count is allowed and appends. The check comes before the merge, so a bad
  // index is refused even when the marker would have merged.
  CheckIndex(index, Count() + 1);
  if (merge_radius && MergeIntoNeighbour(*marker, *merge_radius)) return Count();
  items_.insert(items_.begin() + index, std::move(marker));
  return Count();
}

int C3DMarkerSet::AddMarkers(const C3DMarkerSet& source, std::optional<float> merge_radius) {
  // The loop runs over a copy of the source's list, and AddMarker takes the lock anew for each
  // marker. Markers of the source can also merge with each other, since earlier ones are already
  // in this set.
  for (Marker& marker : source.GetAll()) AddMarker(std::move(marker), merge_radius);
  return GetCount();
}

int C3DMarkerSet::AddClones(const C3DMarkerSet& source, std::optional<float> merge_radius) {
  for (const Marker& marker : source.GetAll()) AddMarker(marker->Clone(), merge_radius);
  return GetCount();
}

void C3DMarkerSet::CropToBox(float x_min, float x_max, float y_min, float y_max, float z_min,
                             float z_max) {
  std::lock_guard guard(lock_);
  std::erase_if(items_, [&](const Marker& marker) {
    const CVector3& p = marker->position;
    // Written as the negation of being inside, so that a marker with a NaN coordinate, for which
    // every comparison fails, is removed too.
    return !(p.x >= x_min && p.x <= x_max && p.y >= y_min && p.y <= y_max && p.z >= z_min &&
             p.z <= z_max);
  });
}

// --- Nearest, farthest, at a distance ---

C3DMarkerSet::Marker C3DMarkerSet::FindNearest(const CVector3& point, float radius) const {
  std::lock_guard guard(lock_);
  Marker nearest;
  float least = radius * radius;
  for (const Marker& marker : items_) {
    const float distance = SquaredDistance(marker->position, point);
    // The equality counts only until something is found: a marker exactly at the radius is
    // accepted, but a later one at the same distance doesn't replace it. With radius 2 and markers
    // at x = 5, -2 and 2 around the origin, the one at -2 is returned.
    if (distance < least || (nearest == nullptr && distance == least)) {
      nearest = marker;
      least = distance;
    }
  }
  return nearest;
}

C3DMarkerSet::Marker C3DMarkerSet::FindNearestAny(const CVector3& point) const {
  return FindNearest(point, 1000);
}

float C3DMarkerSet::DistanceToNearest(const CVector3& point) const {
  constexpr float kAnywhere = std::numeric_limits<float>::infinity();
  // The square of infinity is still infinity, so the radius excludes no marker at a finite
  // distance.
  const Marker nearest = FindNearest(point, kAnywhere);
  return nearest != nullptr ? Distance(nearest->position, point) : kAnywhere;
}

CVector3 C3DMarkerSet::GetCentroid() const {
  std::lock_guard guard(lock_);
  if (items_.empty()) return {};
  CVector3 sum;
  for (const Marker& marker : items_) sum += marker->position;
  return sum / static_cast<float>(Count());
}

C3DMarkerSet::Marker C3DMarkerSet::FindFarthestFromCentroid() const {
  // GetCentroid takes the lock itself, so it is called before the lock is taken here.
  const CVector3 centroid = GetCentroid();
  std::lock_guard guard(lock_);
  const auto farthest =
      std::max_element(items_.begin(), items_.end(), [&](const Marker& a, const Marker& b) {
        return SquaredDistance(a->position, centroid) < SquaredDistance(b->position, centroid);
      });
  return farthest != items_.end() ? *farthest : nullptr;
}

C3DMarkerSet::Marker C3DMarkerSet::FindAtDistance(const CVector3& point, float squared_distance,
                                                  float tolerance) const {
  // The tolerance is a fraction of the plain distance, so the root is needed. For a squared
  // distance of 100 and markers at 9.5, 10.2 and 10.6, the differences are 0.5, 0.2 and 0.6, and
  // the second marker wins.
  const float wanted = std::sqrt(squared_distance);
  std::lock_guard guard(lock_);
  Marker best;
  float least_difference = std::numeric_limits<float>::infinity();
  for (const Marker& marker : items_) {
    const float distance = Distance(marker->position, point);
    const float difference = std::abs(distance - wanted);
    if (!IsAtDistance(distance, wanted, tolerance) || difference >= least_difference) continue;
    best = marker;
    least_difference = difference;
  }
  return best;
}

int C3DMarkerSet::FindPairsAtDistance(C3DMarkerSet& pairs, float squared_distance,
                                      float tolerance) const {
  const float wanted = std::sqrt(squared_distance);
  const std::vector<Marker> markers = GetAll();
  std::vector<Marker> found;
  for (size_t i = 0; i < markers.size(); ++i) {
    for (size_t j = i + 1; j < markers.size(); ++j) {
      const float distance = Distance(markers[i]->position, markers[j]->position);
      if (IsAtDistance(distance, wanted, tolerance)) {
        // Pairs are stored one after the other, so a marker that belongs to several pairs appears
        // once for each.
        found.insert(found.end(), {markers[i], markers[j]});
      }
    }
  }
  const size_t pair_count = found.size() / 2;
  pairs.SetAll(std::move(found));
  return static_cast<int>(pair_count);
}

float C3DMarkerSet::GetMaxPairDistance(int* first, int* second) const {
  std::lock_guard guard(lock_);
  // Below any squared distance, so that two markers at the same position still count as a pair
  // with distance 0. Without a pair the indices are left untouched.
  float largest = -1;
  for (int i = 0; i < Count(); ++i) {
    for (int j = i + 1; j < Count(); ++j) {
      const float distance = SquaredDistance(items_[i]->position, items_[j]->position);
      if (distance <= largest) continue;
      largest = distance;
      if (first != nullptr) *first = i;
      if (second != nullptr) *second = j;
    }
  }
  return largest;
}

// --- Into other sets ---

int C3DMarkerSet::SortByAxisDescending(C3DMarkerSet& target, Axis axis, int keep,
                                       const CMatrix4* transform) const {
  return InsertByKey(GetAll(), target, keep, [&](const C3DMarker& marker) {
    // InsertByKey puts small keys first; the negated coordinate turns that into highest first
    // while ties keep their order.
    return -CoordinateOf(marker, axis, transform);
  });
}

int C3DMarkerSet::SortByAxisAscending(C3DMarkerSet& target, Axis axis, int keep,
                                      const CMatrix4* transform) const {
  return InsertByKey(GetAll(), target, keep, [&](const C3DMarker& marker) {
    return CoordinateOf(marker, axis, transform);
  });
}

int C3DMarkerSet::SortByLineDistance(C3DMarkerSet& target, int keep, const CVector3& a,
                                     const CVector3& b) const {
  return InsertByKey(GetAll(), target, keep, [&](const C3DMarker& marker) {
    return -DistanceToLine(marker.position, a, b);
  });
}

void C3DMarkerSet::SplitByPlane(C3DMarkerSet& above, C3DMarkerSet& below, const CPlane& plane,
                                const CMatrix4* transform) const {
  for (Marker& marker : GetAll()) {
    const CVector3 p =
        transform != nullptr ? TransformPoint(marker->position, *transform) : marker->position;
    // Only the sign matters, so the normal needn't have unit length. The plane (0, 1, 0, -2) has
    // everything with y above 2 in front of it.
    const bool is_above = plane.a * p.x + plane.b * p.y + plane.c * p.z + plane.d > 0;
    (is_above ? above : below).Add(std::move(marker));
  }
}

void C3DMarkerSet::SplitByMembership(const C3DMarkerSet& source, const C3DMarkerSet& members,
                                     C3DMarkerSet& others) {
  const std::vector<Marker> member_list = members.GetAll();
  // Membership goes by the marker object, not by its id: a clone of a member isn't one. Members
  // that the source doesn't have end up in neither set.
  const std::unordered_set<Marker> is_member(member_list.begin(), member_list.end());
  std::vector<Marker> ours;
  std::vector<Marker> rest;
  for (Marker& marker : source.GetAll()) {
    (is_member.contains(marker) ? ours : rest).push_back(std::move(marker));
  }
  // Both lists are complete before either set is replaced, so the source or the members may be
  // this set itself.
  SetAll(std::move(ours));
  others.SetAll(std::move(rest));
}

int SortMarkersByDistance(C3DMarkerSet& target, const C3DMarkerSet& source, const CVector3& point,
                          int keep) {
  target.AssignRange(source);
  target.QuickSortByDistance(point);
  // Cuts the sorted target down to its front part. The lower limit of 0 keeps a negative keep from
  // being taken for the default end of -1.
  return target.AssignRange(target, 0, std::max(keep, 0));
}

// --- Order within the set ---

void C3DMarkerSet::SortCopyOf(const C3DMarkerSet& source, Axis axis, const CMatrix4* transform) {
  AssignRange(source);
  InsertionSortByAxis(axis, false, transform);
}

void C3DMarkerSet::InsertionSortByAxis(Axis axis, bool descending, const CMatrix4* transform) {
  std::lock_guard guard(lock_);
  // The sort must be stable for equal coordinates to keep their order. Descending uses its own
  // strict comparison, since reversing an ascending result would also reverse the ties.
  std::stable_sort(items_.begin(), items_.end(), [&](const Marker& a, const Marker& b) {
    const float coordinate_a = CoordinateOf(*a, axis, transform);
    const float coordinate_b = CoordinateOf(*b, axis, transform);
    return descending ? coordinate_a > coordinate_b : coordinate_a < coordinate_b;
  });
}

void C3DMarkerSet::QuickSortByDistance(const CVector3& point, int first, int last) {
  std::lock_guard guard(lock_);
  if (last < 0) last = Count() - 1;
  // Comes before the index checks, so that an empty set, where last is now -1, returns quietly
  // instead of failing them.
  if (first >= last) return;
  CheckIndex(first, Count());
  CheckIndex(last, Count());
  // The end iterator is exclusive while last is included, hence the + 1. Markers at equal
  // distances may change places, as std::sort isn't stable.
  std::sort(items_.begin() + first, items_.begin() + last + 1,
            [&](const Marker& a, const Marker& b) {
              return SquaredDistance(a->position, point) < SquaredDistance(b->position, point);
            });
}

// --- Neighbours ---

int C3DMarkerSet::GetMaxNeighbourGap(Axis axis) const {
  const int count = GetCount();
  if (count < 3) return 0;
  int widest = 0;
  // A gap is named by its front marker, so the last one is count - 2. The strict comparison keeps
  // the first of equally wide gaps.
  for (int i = 1; i < count - 1; ++i) {
    if (GetNeighbourGap(axis, i) > GetNeighbourGap(axis, widest)) widest = i;
  }
  return widest;
}

float C3DMarkerSet::GetNeighbourGap(Axis axis, int i) const {
  std::lock_guard guard(lock_);
  if (i < 0 || i >= Count() - 1) return 0;
  return std::abs(Coordinate(items_[i + 1]->position, axis) -
                  Coordinate(items_[i]->position, axis));
}

int C3DMarkerSet::FindAxisPosition(Axis axis, float value) const {
  std::lock_guard guard(lock_);
  const auto beyond = std::find_if(items_.begin(), items_.end(), [&](const Marker& marker) {
    return Coordinate(marker->position, axis) > value;
  });
  // With coordinates 1, 3, 4, 2 and the value 3, the first marker beyond is at index 2, which
  // gives 1. If none is beyond, the end iterator gives the last index, or -1 for an empty set.
  return static_cast<int>(beyond - items_.begin()) - 1;
}

float C3DMarkerSet::GetAxisValue(int index, Axis axis, const CMatrix4* transform) const {
  std::lock_guard guard(lock_);
  CheckIndex(index, Count());
  return CoordinateOf(*items_[index], axis, transform);
}

// --- The document's stream ---

int C3DMarkerSetStream::AddFrameAndSignal(Frame frame) {
  // The frame is in the stream and in the queue before the total rises and the event is set, so a
  // thread that wakes up finds it there. A null frame isn't queued, but is counted and signalled.
  AddFrame(frame);
  if (frame != nullptr) new_frames_.Add(std::move(frame));
  {
    std::lock_guard guard(total_lock_);
    ++total_;
  }
  // Notified after the lock is released, so that the woken threads don't run straight into it. All
  // are woken, since each may wait for a different total.
  total_changed_.notify_all();
  new_frame_event_.Set();
  return GetCurrentIndex();
}

uint64_t C3DMarkerSetStream::GetTotal() const {
  std::lock_guard guard(total_lock_);
  return total_;
}

uint64_t C3DMarkerSetStream::WaitForNewer(uint64_t total, std::chrono::milliseconds timeout) const {
  std::unique_lock guard(total_lock_);
  // The predicate returns at once when the total is already higher, and ignores wake-ups without a
  // new frame. After a timeout the total is not above the given one, which is how the caller can
  // tell.
  total_changed_.wait_for(guard, timeout, [&] { return total_ > total; });
  return total_;
}
