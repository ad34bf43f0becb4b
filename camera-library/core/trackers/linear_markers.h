#pragma once

#include <array>

#include "camera-library/core/math/vector3.h"

namespace Core {

// Measures a straight wand of three markers from one camera's view of it: where the markers are in
// the camera's frame (x to the image's left, y up, z forward; in the unit of the wand's length),
// and how the wand is turned. Views that allow no solution give results that aren't finite.
class cLinearMarkers {
 public:
  // The distance from marker 1 to the middle marker, and from marker 1 to marker 3.
  void SetWandLength(double center_offset, double length);
  // Focal lengths and principal point in pixels. The sizes have no influence.
  void SetCameraProperties(double sensor_width, double sensor_height, double fx, double fy,
                           double image_width, double image_height, double cx, double cy);

  // Takes the markers' image points in the order end, middle, end.
  void Calculate(double x1, double y1, double x2, double y2, double x3, double y3);

  void GetSolution(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2,
                   double& x3, double& y3, double& z3) const;
  // The image points of the last Calculate.
  void Get2DMarkers(double& x1, double& y1, double& x2, double& y2, double& x3, double& y3) const;
  // Degrees: 0 for a wand at a right angle to the ray through marker 1, towards -90 as it turns
  // into the ray.
  double AngleOfIncidence() const { return angle_of_incidence_; }

 private:
  Vector3 Ray(double x, double y) const;

  double length_ = 290.82;
  double ratio_ = 0.3275;  // where the middle marker sits: 0 at marker 1, 1 at marker 3
  double fx_ = 740;        // pixels
  double fy_ = 740;
  double cx_ = 320;  // pixels
  double cy_ = 240;
  std::array<double, 6> image_points_{};
  std::array<Vector3, 3> markers_;
  double angle_of_incidence_ = 0;
};

}  // namespace Core
