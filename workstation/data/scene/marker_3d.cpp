/*
 * Derives a marker's position from the rays that cameras send through it, and settles which of two
 * markers keeps a ray that both have. Adding, merging and removing rays all end in UpdatePosition,
 * while the constructor and Clone take the position as given. The camera mask doesn't follow by
 * itself: UpdateCameraMask has to be called after the rays have changed.
 */
#include "workstation/data/scene/marker_3d.h"

#include <algorithm>
#include <utility>

#include "workstation/data/scene/marker_set_3d.h"

namespace {

// Up to this distance in metres a marker passes for one of a reference set.
constexpr float kSameMarkerDistance = 0.02F;

// The last position of this ray in the set, -1 when it isn't there.
int FindSameRay(const CMarkerRaySet& rays, const CMarkerRay& wanted) {
  int index = rays.GetCount() - 1;
  while (index >= 0 && !rays.GetAt(index)->IsSameRay(wanted)) --index;
  return index;
}

// Whether the first marker has the weaker claim to a ray that both of them have.
bool HasWeakerClaim(const C3DMarker& marker, const C3DMarker& other, const CMarkerRay& ray,
                    const C3DMarkerSet* reference) {
  // The reference decides only if at least one marker is within 2 cm of it: at 1 cm against 5 cm
  // the first keeps the ray. A distance of 0 can't be beaten, so the second search is spared.
  if (reference != nullptr) {
    const float distance = reference->DistanceToNearest(marker.position);
    const float other_distance = distance == 0 ? 1 : reference->DistanceToNearest(other.position);
    if (std::min(distance, other_distance) <= kSameMarkerDistance) return other_distance < distance;
  }
  // Fewer rays are the weaker claim; with equally many, the marker farther from the ray's origin
  // loses. A full tie leaves the ray with the first.
  const int count = marker.rays.GetCount();
  const int other_count = other.rays.GetCount();
  if (count != other_count) return count < other_count;
  return Distance(ray.origin, other.position) < Distance(ray.origin, marker.position);
}

}  // namespace

C3DMarker::C3DMarker(int32_t id, const CVector3& marker_position, std::shared_ptr<CMarkerRay> ray,
                     std::shared_ptr<CMarkerRay> second_ray)
    : CData(id), position(marker_position) {
  if (ray != nullptr) rays.Add(std::move(ray));
  if (second_ray != nullptr) rays.Add(std::move(second_ray));
}

std::shared_ptr<C3DMarker> C3DMarker::Clone() const {
  auto clone = std::make_shared<C3DMarker>(GetId(), position, camera_mask);
  clone->user_value = user_value;
  clone->rays.AddCopiesOf(rays);
  return clone;
}

bool C3DMarker::AddRay(std::shared_ptr<CMarkerRay> ray) {
  // A marker has at most one ray per camera here; the ray must not be null.
  if (rays.FindRay(ray->camera) != nullptr) return false;
  rays.Add(std::move(ray));
  UpdatePosition();
  return true;
}

void C3DMarker::MergeRays(const C3DMarker& other) {
  for (const auto& ray : other.rays.GetAll()) {
    // The marker's own ray wins over the other's from the same camera. Those taken over are
    // shared, not copied.
    if (rays.FindRay(ray->camera) == nullptr) rays.Add(ray);
  }
  UpdatePosition();
}

void C3DMarker::RemoveRay(int index) {
  rays.RemoveAt(index);
  UpdatePosition();
}

// Averages, over all pairs of rays, the midpoint between their closest points: three rays that
// aren't parallel give three midpoints. With no usable pair the old position stays.
void C3DMarker::UpdatePosition() {
  const auto all = rays.GetAll();
  CVector3 sum;
  int pairs = 0;
  for (size_t i = 0; i < all.size(); ++i) {
    for (size_t j = i + 1; j < all.size(); ++j) {
      if (all[i]->IsParallelTo(*all[j])) continue;
      sum += (all[i]->ClosestPointToRay(*all[j]) + all[j]->ClosestPointToRay(*all[i])) / 2;
      ++pairs;
    }
  }
  if (pairs > 0) position = sum / static_cast<float>(pairs);
}

void C3DMarker::UpdateCameraMask() {
  camera_mask = 0;
  for (const auto& ray : rays.GetAll()) {
    // Camera 1 sets bit 0 and camera 32 bit 31; camera 33 shares bit 0 again. Numbers below 1 set
    // nothing.
    if (ray->camera > 0) camera_mask |= 1U << ((ray->camera - 1) & 31);
  }
}

void C3DMarker::ResolveSharedRays(C3DMarker& other, const C3DMarkerSet* reference) {
  // Runs backward because removing a ray moves up those behind it. Each removal also changes a ray
  // count and perhaps a position, so the next shared ray is judged by the new state.
  for (int i = rays.GetCount() - 1; i >= 0; --i) {
    const auto ray = rays.GetAt(i);
    const int other_index = FindSameRay(other.rays, *ray);
    if (other_index < 0) continue;
    if (HasWeakerClaim(*this, other, *ray, reference)) {
      RemoveRay(i);
    } else {
      other.RemoveRay(other_index);
    }
  }
}
