#include "camera-library/core/math/distortion_model.h"

#include <cmath>

namespace Core {
namespace {

// A point in the image plane at distance 1 from the camera.
struct NormalisedPoint {
  float u;
  float v;
};

// The polynomial's parts at one point: it maps (u, v) to (u * radial + du, v * radial + dv).
struct Polynomial {
  float radial;
  float du;
  float dv;
};

NormalisedPoint FromPixels(const DistortionModel& model, float x, float y) {
  return {static_cast<float>((x - model.cx) / model.fx),
          static_cast<float>((y - model.cy) / model.fy)};
}

void ToPixels(const DistortionModel& model, NormalisedPoint point, float& x, float& y) {
  x = static_cast<float>(point.u * model.fx + model.cx);
  y = static_cast<float>(point.v * model.fy + model.cy);
}

Polynomial Evaluate(const DistortionModel& model, NormalisedPoint point) {
  const double u = point.u;
  const double v = point.v;
  const double r2 = u * u + v * v;
  return {static_cast<float>(1 + r2 * (model.k1 + r2 * (model.k2 + r2 * model.k3))),
          static_cast<float>(2 * model.p1 * u * v + model.p2 * (r2 + 2 * u * u)),
          static_cast<float>(model.p1 * (r2 + 2 * v * v) + 2 * model.p2 * u * v)};
}

// The polynomial's inverse by fixed-point iteration: moves the estimate towards the point that the
// polynomial maps onto the target.
void Refine(const DistortionModel& model, NormalisedPoint target, NormalisedPoint& estimate) {
  constexpr int kSteps = 20;
  for (int step = 0; step < kSteps; ++step) {
    const Polynomial at = Evaluate(model, estimate);
    estimate = {(target.u - at.du) / at.radial, (target.v - at.dv) / at.radial};
  }
}

}  // namespace

void Undistort2DPoint(const DistortionModel& model, float& x, float& y) {
  if (!model.enabled) return;
  const NormalisedPoint point = FromPixels(model, x, y);
  const Polynomial at = Evaluate(model, point);
  ToPixels(model, {point.u * at.radial + at.du, point.v * at.radial + at.dv}, x, y);
}

void Distort2DPoint(const DistortionModel& model, float& x, float& y) {
  if (!model.enabled) return;
  constexpr int kMaximumRounds = 10;
  constexpr float kTolerance = 1;  // pixels
  const float target_x = x;
  const float target_y = y;
  const NormalisedPoint target = FromPixels(model, x, y);
  NormalisedPoint estimate = target;
  for (int round = 0; round < kMaximumRounds; ++round) {
    Refine(model, target, estimate);
    float check_x, check_y;
    ToPixels(model, estimate, check_x, check_y);
    Undistort2DPoint(model, check_x, check_y);
    if (std::abs(check_x - target_x) < kTolerance && std::abs(check_y - target_y) < kTolerance) {
      break;
    }
  }
  ToPixels(model, estimate, x, y);
}

}  // namespace Core
