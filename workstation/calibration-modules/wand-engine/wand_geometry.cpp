/*
 * Maps between observed image points, ideal image points and the world. An observed point goes
 * through CorrectLens to an ideal one, and RayPointOfIdeal turns that into a point on its line of
 * sight; Project leads from the world back to the ideal point, not to the observed one.
 * CorrectLens, RayPointOfIdeal and Project divide by focal lengths or depth without a check, so a
 * model should pass IsUsable first.
 */
#include "workstation/calibration-modules/wand-engine/wand_geometry.h"

#include <algorithm>
#include <cmath>

namespace {

// Also in single precision, as the workstation's cameras keep their numbers.
bool FitsFloat(double value) { return std::abs(value) < 1e30; }

}  // namespace

bool IsFinite(const Core::Vector& point) {
  // One infinite or NaN coordinate is enough to make the sum infinite or NaN, so a single test
  // covers all three.
  return std::isfinite(point.X() + point.Y() + point.Z());
}

Marker MarkerAt(const Core::Vector& point) {
  return {static_cast<float>(point.X()), static_cast<float>(point.Y()),
          static_cast<float>(point.Z())};
}

// Rounding can leave the difference slightly below 0, which the maximum keeps from the root. For
// 1, 2 and 3 the sum is 6 and the squares 14: (14 - 12) / 2 gives 1.
double SampleDeviation(double count, double sum, double squares) {
  return count > 1 ? std::sqrt(std::max(0.0, squares - sum * sum / count) / (count - 1)) : 0;
}

WandPixel WandCameraModel::CorrectLens(const WandPixel& observed) const {
  const double x = (observed.x - lens.cx) / lens.fx, y = (observed.y - lens.cy) / lens.fy;
  const double r2 = x * x + y * y;
  // With cx 500, fx 1000, k1 0.1 and the other coefficients 0, a point at x = 1000 on the centre
  // row has r2 = 0.25 and growth 0.025, and moves by 12.5 to 1012.5.
  const double growth = r2 * (lens.k1 + r2 * (lens.k2 + r2 * lens.k3));
  return {observed.x + x * growth * lens.fx, observed.y + y * growth * lens.fy};
}

Core::Vector WandCameraModel::CameraToWorld(const Core::Vector& point) const {
  const auto& r = pose.rotation;
  const double x = point.X(), y = point.Y(), z = point.Z();
  return {r[0] * x + r[1] * y + r[2] * z + pose.position.X(),
          r[3] * x + r[4] * y + r[5] * z + pose.position.Y(),
          r[6] * x + r[7] * y + r[8] * z + pose.position.Z()};
}

Core::Vector WandCameraModel::RayPoint(const WandPixel& observed) const {
  return RayPointOfIdeal(CorrectLens(observed));
}

Core::Vector WandCameraModel::RayPointOfIdeal(const WandPixel& ideal) const {
  // The camera's axes point left, up and backward while pixels count right and down, hence the
  // reversed differences and the depth of -1.
  return CameraToWorld({(lens.cx - ideal.x) / lens.fx, (lens.cy - ideal.y) / lens.fy, -1});
}

// Subtracts the position and multiplies by the transposed rotation, the inverse of CameraToWorld.
// The depth is negative in front of the camera, so dividing by it also reverses the signs from
// RayPointOfIdeal. A depth of 0 has no finite image point.
WandPixel WandCameraModel::Project(const Core::Vector& point) const {
  const auto& r = pose.rotation;
  const double x = point.X() - pose.position.X(), y = point.Y() - pose.position.Y(),
               z = point.Z() - pose.position.Z();
  const double scale = 1 / (r[2] * x + r[5] * y + r[8] * z);
  return {(r[0] * x + r[3] * y + r[6] * z) * lens.fx * scale + lens.cx,
          (r[1] * x + r[4] * y + r[7] * z) * lens.fy * scale + lens.cy};
}

// NaN fails FitsFloat too, as its comparison is false. Focal lengths below one pixel are refused,
// as other methods divide by them.
bool WandCameraModel::IsUsable() const {
  const double numbers[] = {lens.cx,           lens.cy,          lens.fx, lens.fy,
                            lens.k1,           lens.k2,          lens.k3, pose.position.X(),
                            pose.position.Y(), pose.position.Z()};
  return std::ranges::all_of(numbers, FitsFloat) && std::ranges::all_of(pose.rotation, FitsFloat) &&
         lens.fx >= 1 && lens.fy >= 1;
}
