#include "camera-library/core/trackers/linear_markers.h"

#include <cmath>

namespace Core {
namespace {

// With more digits of pi than the library's other angles are converted with.
constexpr double kIncidenceDegreesPerRadian = 57.29577951308;

double AngleOfIncidenceOf(double depth_difference, double distance) {
  if (depth_difference == 0) return 0;
  return std::atan(distance / std::abs(depth_difference)) * kIncidenceDegreesPerRadian - 90;
}

// The distance to the other end of a line, given its length and its extent along one axis.
double OtherSide(double length, double side) { return std::sqrt(length * length - side * side); }

}  // namespace

void cLinearMarkers::SetWandLength(double center_offset, double length) {
  length_ = length;
  ratio_ = center_offset / length;
}

void cLinearMarkers::SetCameraProperties(double /*sensor_width*/, double /*sensor_height*/,
                                         double fx, double fy, double /*image_width*/,
                                         double /*image_height*/, double cx, double cy) {
  fx_ = fx;
  fy_ = fy;
  cx_ = cx;
  cy_ = cy;
}

void cLinearMarkers::Calculate(double x1, double y1, double x2, double y2, double x3, double y3) {
  image_points_ = {x1, y1, x2, y2, x3, y3};
  const Vector3 ray1 = Ray(x1, y1);
  const Vector3 ray2 = Ray(x2, y2);
  const Vector3 ray3 = Ray(x3, y3);

  // All is solved in the plane that holds the wand and the camera. There a marker has a depth along
  // ray 1 and a distance from it; marker 1 lies on the ray.
  const double tangent2 = std::tan(std::acos(ray1.dotProduct(ray2)));
  const double tangent3 = std::tan(std::acos(ray1.dotProduct(ray3)));
  const double depth1_to_depth3 = (tangent3 * ratio_ / tangent2 - ratio_) / (1 - ratio_);
  const double depth3 = length_ / std::hypot(depth1_to_depth3 - 1, tangent3);
  const double depth1 = depth1_to_depth3 * depth3;
  const double depth2 = depth1 + ratio_ * (depth3 - depth1);
  const double distance2 = OtherSide(ratio_ * length_, depth1 - depth2);
  const double distance3 = OtherSide(length_, depth1 - depth3);

  markers_ = {ray1 * depth1, ray2 * std::hypot(depth2, distance2),
              ray3 * std::hypot(depth3, distance3)};
  angle_of_incidence_ = AngleOfIncidenceOf(depth1 - depth3, distance3);
}

void cLinearMarkers::GetSolution(double& x1, double& y1, double& z1, double& x2, double& y2,
                                 double& z2, double& x3, double& y3, double& z3) const {
  x1 = markers_[0].x, y1 = markers_[0].y, z1 = markers_[0].z;
  x2 = markers_[1].x, y2 = markers_[1].y, z2 = markers_[1].z;
  x3 = markers_[2].x, y3 = markers_[2].y, z3 = markers_[2].z;
}

void cLinearMarkers::Get2DMarkers(double& x1, double& y1, double& x2, double& y2, double& x3,
                                  double& y3) const {
  x1 = image_points_[0], y1 = image_points_[1];
  x2 = image_points_[2], y2 = image_points_[3];
  x3 = image_points_[4], y3 = image_points_[5];
}

Vector3 cLinearMarkers::Ray(double x, double y) const {
  Vector3 ray(-(x - cx_) / fx_, -(y - cy_) / fy_, 1);
  ray.normalise();
  return ray;
}

}  // namespace Core
