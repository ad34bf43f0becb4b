#include "workstation/wizards/calibration/floor_triangle.h"

#include <algorithm>
#include <utility>

#include "workstation/tracking/model/geometry.h"

namespace {

// Of the squared sides. The usual L of 400 and 200 mm has 5, and noise must not refuse it.
constexpr float kMostFloorSideRatio = 6;
constexpr float kLeastFloorSine = 0.2F;   // of the angle between the arms
constexpr float kMostFloorDrift = 0.05F;  // metres
constexpr int kSteadyFloorLooks = 5;

}  // namespace

std::optional<FloorTriangle> RecogniseFloorTriangle(const std::array<CVector3, 3>& markers) {
  std::array<float, 3> facing;  // the squared side opposite each marker
  for (int i = 0; i < 3; ++i) {
    const CVector3 side = markers[(i + 1) % 3] - markers[(i + 2) % 3];
    facing[i] = Dot(side, side);
  }
  std::array order{0, 1, 2};
  std::ranges::stable_sort(order, {}, [&](int i) { return facing[i]; });
  if (facing[order[2]] > kMostFloorSideRatio * facing[order[0]]) return {};

  // The end of the long arm faces the short one.
  const FloorTriangle triangle{markers[order[2]], markers[order[0]], markers[order[1]]};
  const CVector3 normal = Cross(Normalized(triangle.first - triangle.origin),
                                Normalized(triangle.second - triangle.origin));
  return normal.Length() >= kLeastFloorSine ? std::optional(triangle) : std::nullopt;
}

std::optional<FloorTriangle> FloorWatch::Observe(const FloorTriangle& seen) {
  if (agreeing_ == 0) candidate_ = seen;
  const float drift =
      std::max({Distance(seen.origin, candidate_.origin), Distance(seen.first, candidate_.first),
                Distance(seen.second, candidate_.second)});
  if (drift <= kMostFloorDrift && agreeing_ >= kSteadyFloorLooks) return seen;
  agreeing_ += drift <= kMostFloorDrift ? 1 : -1;
  return {};
}

CMatrix4 FloorFromWorld(const FloorTriangle& triangle, FloorAxis first, FloorAxis second) {
  using enum FloorAxis;
  const CVector3 u = Normalized(triangle.first - triangle.origin);
  const CVector3 n = Normalized(Cross(u, triangle.second - triangle.origin));
  const CVector3 across = Cross(n, u);  // in the triangle's plane, towards the second marker
  const auto [z, y] = first == kZ   ? std::pair(u, second == kX ? n : across)
                      : first == kX ? (second == kY ? std::pair(n, across) : std::pair(across, -n))
                                    : std::pair(second == kX ? -n : across, u);
  return CMatrix4::Translation(-triangle.origin) *
         RotationBetweenTriangles({CVector3{}, z, y},
                                  {CVector3{}, CVector3{0, 0, 1}, CVector3{0, 1, 0}});
}
