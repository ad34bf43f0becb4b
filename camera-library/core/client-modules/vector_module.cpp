#include "camera-library/core/client-modules/vector_module.h"

#include <algorithm>
#include <cmath>

#include "camera-library/core/trackers/vector_selector.h"

namespace Vistrel {
namespace {

using Core::Vector3;

// The x with a . x, b . x and c . x equal to the three values. Not finite when there is none.
Vector3 SolveRows(const std::array<Vector3, 3>& rows, const Vector3& values) {
  const auto& [a, b, c] = rows;
  return (b.crossProduct(c) * values.x + c.crossProduct(a) * values.y +
          a.crossProduct(b) * values.z) /
         a.dotProduct(b.crossProduct(c));
}

// How far along their rays the markers lie: Newton's method on the law of cosines for each side of
// the clip. Of the several roots it finds the one that is near the clip's usual pose.
Vector3 SolveClipDepths(const std::array<Vector3, 3>& rays, const cVectorSettings& settings) {
  constexpr int kMostSteps = 21;
  const Vector3 sides(settings.distance01, settings.distance12, settings.distance02);
  const Vector3 squared_sides = sides * sides;  // side i joins marker i and the next
  const double tolerance = 1e-15 * squared_sides.length();
  Vector3 depths = settings.arrangement == Core::cVectorSelector::kTopToBottom
                       ? Vector3(780, 830, 780)
                       : Vector3(700, 500, 500);
  for (int step = 0; step < kMostSteps; ++step) {
    Vector3 residuals;
    std::array<Vector3, 3> jacobian;
    for (int i = 0; i < 3; ++i) {
      const int next = (i + 1) % 3;
      const double a = depths[i], b = depths[next], cosine = rays[i].dotProduct(rays[next]);
      residuals[i] = a * a + b * b - 2 * a * b * cosine - squared_sides[i];
      jacobian[i][i] = 2 * (a - b * cosine);
      jacobian[i][next] = 2 * (b - a * cosine);
    }
    const double worst =
        std::max({std::abs(residuals.x), std::abs(residuals.y), std::abs(residuals.z)});
    if (step > 0 && worst <= tolerance) break;
    depths -= SolveRows(jacobian, residuals);
  }
  return depths;
}

}  // namespace

cModuleVector::cModuleVector() { tracker_.SetSelector(std::make_unique<Core::cVectorSelector>()); }

void cModuleVector::BeginFrame() {
  tracker_.BeginFrame();
  ClearResults();
}

void cModuleVector::Calculate() {
  Core::cMarkerSelector& selector = *tracker_.GetSelector();
  selector.SetMarkerArrangement(settings_.arrangement);
  tracker_.Process();
  if (selector.GetSelectionCount() != 3) return;

  std::array<Vector3, 3> rays;
  for (int i = 0; i < 3; ++i) {
    clip_[i] = *selector.GetSelection(i);
    rays[i] = settings_.Ray(clip_[i].x, clip_[i].y);
  }
  const Vector3 depths = SolveClipDepths(rays, settings_);
  if (!FitsResult(depths) || MarkerCount() + 3 > kMaxResults) return;
  for (int i = 0; i < 3; ++i) AddResult(rays[i] * depths[i]);
}

void cModuleVector::Project(float x, float y, double distance) {
  const Vector3 point = settings_.Ray(x, y) * distance;
  if (FitsResult(point)) AddResult(point);
}

void cModuleVector::Get2DMarker(int i, float& x, float& y) const {
  const bool known = i >= 0 && i < 3;
  x = known ? clip_[i].x : 0;
  y = known ? clip_[i].y : 0;
}

}  // namespace Vistrel
