#pragma once

namespace Core {

// A camera's pinhole intrinsics and lens distortion.
struct DistortionModel {
  bool enabled = false;
  double cx = 0;  // principal point, pixels
  double cy = 0;
  double fx = 0;  // focal lengths, pixels
  double fy = 0;
  double k1 = 0;  // radial coefficients of r^2, r^4 and r^6
  double k2 = 0;
  double k3 = 0;
  double p1 = 0;  // tangential coefficients
  double p2 = 0;
};

// Both move a point in pixels in place, and leave it alone while the model isn't enabled.

// Applies the distortion polynomial.
void Undistort2DPoint(const DistortionModel& model, float& x, float& y);
// Finds the point that Undistort2DPoint maps onto this one, to well within a pixel for the lenses
// that cameras have. Far outside their range the search may not converge.
void Distort2DPoint(const DistortionModel& model, float& x, float& y);

}  // namespace Core
