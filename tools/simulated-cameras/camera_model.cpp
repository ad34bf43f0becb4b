#include "tools/simulated-cameras/camera_model.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace simulated_cameras {
namespace {

// Hosts leave the outermost pixels out of their centroids.
constexpr double kBorder = 4;  // pixels

// Nothing is drawn for markers that all but touch the lens.
constexpr double kNearestDistance = 0.25;  // metres

double Polynomial(const Lens& lens, double r) {
  const double r2 = r * r;
  return 1 + r2 * (lens.k1 + r2 * (lens.k2 + r2 * lens.k3));
}

// Of r * Polynomial(r).
double Slope(const Lens& lens, double r) {
  const double r2 = r * r;
  return 1 + r2 * (3 * lens.k1 + r2 * (5 * lens.k2 + r2 * 7 * lens.k3));
}

// A little more than the distance of the farthest image corner from the lens's axis.
double CornerRadius(const Lens& lens) {
  const double x = std::max(lens.cx, lens.width - lens.cx) / lens.fx;
  const double y = std::max(lens.cy, lens.height - lens.cy) / lens.fy;
  return 1.01 * std::hypot(x, y);
}

// Newton's steps, kept between bounds that always enclose the solution.
std::optional<double> ObservedRadius(const Lens& lens, double pinhole_radius) {
  double low = 0;
  double high = CornerRadius(lens);
  if (high * Polynomial(lens, high) < pinhole_radius) return std::nullopt;
  double r = std::min(pinhole_radius, high);
  for (int i = 0; i < 60; ++i) {
    const double excess = r * Polynomial(lens, r) - pinhole_radius;
    if (std::abs(excess) < 1e-13) break;
    (excess > 0 ? high : low) = r;
    r -= excess / Slope(lens, r);
    if (!(r > low && r < high)) r = (low + high) / 2;
  }
  return r;
}

// The cone around a sphere cuts the plane in an ellipse; this is its area.
double ProjectedSphereArea(double distance, double depth, double radius) {
  const double r2 = radius * radius;
  return std::numbers::pi * r2 * std::sqrt(distance * distance - r2) /
         std::pow(depth * depth - r2, 1.5);
}

}  // namespace

PlanePoint Lens::PinholeFromObserved(ImagePoint observed) const {
  const double x = (observed.x - cx) / fx;
  const double y = (observed.y - cy) / fy;
  const double factor = Polynomial(*this, std::hypot(x, y));
  return {x * factor, y * factor};
}

std::optional<ImagePoint> Lens::ObservedFromPinhole(PlanePoint pinhole) const {
  const double pinhole_radius = std::hypot(pinhole.x, pinhole.y);
  if (pinhole_radius == 0) return ImagePoint{cx, cy};
  const std::optional<double> radius = ObservedRadius(*this, pinhole_radius);
  if (!radius) return std::nullopt;
  const double factor = *radius / pinhole_radius;
  return ImagePoint{cx + fx * pinhole.x * factor, cy + fy * pinhole.y * factor};
}

double Lens::AreaScale(ImagePoint observed) const {
  const double r = std::hypot((observed.x - cx) / fx, (observed.y - cy) / fy);
  return fx * fy / (Polynomial(*this, r) * Slope(*this, r));
}

std::optional<Sighting> CameraModel::Observe(Vector3 marker, double radius) const {
  const Vector3 ray = marker - position;
  const double depth = Dot(ray, forward);
  if (depth < kNearestDistance + radius) return std::nullopt;
  const PlanePoint pinhole{Dot(ray, right) / depth, -Dot(ray, up) / depth};
  const std::optional<ImagePoint> centre = lens.ObservedFromPinhole(pinhole);
  if (!centre) return std::nullopt;

  const double area =
      ProjectedSphereArea(std::sqrt(Dot(ray, ray)), depth, radius) * lens.AreaScale(*centre);
  const double margin = std::sqrt(area / std::numbers::pi) + kBorder;
  const bool inside = centre->x >= margin && centre->x <= lens.width - 1 - margin &&
                      centre->y >= margin && centre->y <= lens.height - 1 - margin;
  if (!inside) return std::nullopt;
  return Sighting{*centre, area};
}

}  // namespace simulated_cameras
