/*
 * Finds the line of sight that belongs to a pixel. The constructor copies pose, lens and ideal
 * intrinsics from the camera; PlanePointOf then takes the distortion out, in the way that suits
 * the calibration's origin, and DirectionThrough turns the plane point into a world direction.
 */
#include "workstation/data/scene/camera_sight.h"

#include <cmath>

#include "workstation/data/scene/camera_base.h"

namespace {

// The lens model that belongs to a calibration result: its own intrinsics by rows, then k1, k2, p1
// and p2. A result without a lens has zeros there.
Core::DistortionModel LensOfResult(const StoredCalibResult& result) {
  const float* const intrinsics = &result.slots[28];
  const float* const distortion = &result.slots[37];
  // RemoveDistortion divides by both focal lengths, so a zero in either must switch the lens off.
  return {.enabled = intrinsics[0] != 0 && intrinsics[4] != 0,
          .cx = intrinsics[2],
          .cy = intrinsics[5],
          .fx = intrinsics[0],
          .fy = intrinsics[4],
          .k1 = distortion[0],
          .k2 = distortion[1],
          .p1 = distortion[2],
          .p2 = distortion[3]};
}

Core::DistortionModel LensOfParts(const CCameraBase& camera) {
  const auto& lens = camera.lens.m;
  return {.enabled = true,
          .cx = lens[0][2],
          .cy = lens[1][2],
          .fx = lens[0][0],
          .fy = lens[1][1],
          .k1 = lens[3][0],
          .k2 = lens[3][1],
          .k3 = lens[3][2],
          .p1 = camera.tangential[0],
          .p2 = camera.tangential[1]};
}

}  // namespace

CameraSight::CameraSight(const CCameraBase& camera)
    : pose_(camera.pose),
      lens_(camera.calibrated_from_parts ? LensOfParts(camera) : LensOfResult(camera.calib_result)),
      lens_takes_observed_(camera.calibrated_from_parts),
      focal_x_(camera.lens.m[0][0]),
      focal_y_(camera.lens.m[1][1]),
      centre_x_(camera.lens.m[0][2]),
      centre_y_(camera.lens.m[1][2]),
      lean_(camera.projection.m[1][0]) {}

// The calibration engine's fixed-point iteration, but it ends once nothing moves any more.
void CameraSight::RemoveDistortion(double& x, double& y) const {
  constexpr int kMostRounds = 20;
  constexpr double kSettled = 1e-7;  // focal lengths
  const double observed_x = (x - lens_.cx) / lens_.fx;
  const double observed_y = (y - lens_.cy) / lens_.fy;
  double u = observed_x, v = observed_y;
  for (int round = 0; round < kMostRounds; ++round) {
    // Each round takes the distortion at the latest estimate and removes it from the observed
    // point. With k1 = -0.1 alone, 0.5 on the x axis becomes 0.5128, then 0.5135. Without
    // settling, the twentieth estimate counts.
    const double r2 = u * u + v * v;
    const double scale = 1 / (1 + r2 * (lens_.k1 + r2 * lens_.k2));
    const double du = 2 * lens_.p1 * u * v + lens_.p2 * (r2 + 2 * u * u);
    const double dv = lens_.p1 * (r2 + 2 * v * v) + 2 * lens_.p2 * u * v;
    const double next_u = (observed_x - du) * scale;
    const double next_v = (observed_y - dv) * scale;
    const double moved = std::abs(next_u - u) + std::abs(next_v - v);
    u = next_u;
    v = next_v;
    if (moved < kSettled) break;
  }
  x = u * lens_.fx + lens_.cx;
  y = v * lens_.fy + lens_.cy;
}

CameraSight::PlanePoint CameraSight::PlanePointOf(float pixel_x, float pixel_y) const {
  double x = pixel_x, y = pixel_y;
  if (lens_takes_observed_) {
    Core::Undistort2DPoint(lens_, pixel_x, pixel_y);
    x = pixel_x;
    y = pixel_y;
  } else if (lens_.enabled) {
    RemoveDistortion(x, y);
  }
  // Rows run downwards, so the sign flips: with centre 416 and focal length 700, row 346 is 0.1
  // up. The lean then shifts the point sideways in proportion to that height.
  const double up = (centre_y_ - y) / focal_y_;
  return {static_cast<float>((x - centre_x_) / focal_x_ + lean_ * up), static_cast<float>(up)};
}

CVector3 CameraSight::DirectionThrough(PlanePoint point) const {
  return Normalized(TransformNormal({point.right, point.up, 1}, pose_));
}
