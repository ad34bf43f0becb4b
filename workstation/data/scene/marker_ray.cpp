#include "workstation/data/scene/marker_ray.h"

#include <algorithm>

namespace {

// The sine of an angle that two directions in single precision just about show.
constexpr float kSmallestSine = 1e-5F;

// Perpendicular to both rays, as long as the sine of the angle between them.
CVector3 CommonNormal(const CMarkerRay& a, const CMarkerRay& b) {
  return Cross(Normalized(a.direction), Normalized(b.direction));
}

}  // namespace

bool CMarkerRay::IsParallelTo(const CMarkerRay& other) const {
  return CommonNormal(*this, other).Length() < kSmallestSine;
}

CVector3 CMarkerRay::ClosestPointToRay(const CMarkerRay& other) const {
  if (IsParallelTo(other)) return {};
  const CVector3 normal = CommonNormal(*this, other);
  const CVector3 to_other = Cross(other.origin - origin, Normalized(other.direction));
  return origin + Normalized(direction) * (Dot(to_other, normal) / normal.SquaredLength());
}

CVector3 CMarkerRay::ClosestPointTo(const CVector3& point) const {
  const CVector3 unit = Normalized(direction);
  return origin + unit * Dot(point - origin, unit);
}

std::shared_ptr<CMarkerRay> CMarkerRaySet::FindRay(int32_t camera) const {
  std::lock_guard guard(lock_);
  const auto found = std::find_if(items_.begin(), items_.end(),
                                  [&](const Item& ray) { return ray->camera == camera; });
  return found != items_.end() ? *found : nullptr;
}

void CMarkerRaySet::AddCopiesOf(const CMarkerRaySet& other) {
  for (const Item& ray : other.GetAll()) Add(std::make_shared<CMarkerRay>(*ray));
}
