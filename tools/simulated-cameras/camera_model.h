#pragma once

#include <optional>

#include "tools/simulated-cameras/geometry.h"

namespace simulated_cameras {

// A point of the plane one unit in front of the lens, x to the right and y downwards.
struct PlanePoint {
  double x = 0;
  double y = 0;
};

// Pixels; a whole number is the middle of a pixel.
struct ImagePoint {
  double x = 0;
  double y = 0;
};

// The polynomial takes an observed point to its pinhole point:
// ((x - cx)/fx, (y - cy)/fy) * (1 + k1 r^2 + k2 r^4 + k3 r^6).
struct Lens {
  int width = 832;
  int height = 832;
  double fx = 776;
  double fy = 776;
  double cx = 416;
  double cy = 416;
  double k1 = 0.12066932022571564;
  double k2 = -0.15053783357143402;
  double k3 = 0.004965700209140778;

  PlanePoint PinholeFromObserved(ImagePoint observed) const;

  // Empty for a point that the lens shows nowhere near the image.
  std::optional<ImagePoint> ObservedFromPinhole(PlanePoint pinhole) const;

  // Square pixels that a small area of the pinhole plane covers where it is observed.
  double AreaScale(ImagePoint observed) const;
};

// A marker as one camera sees it: a round blob.
struct Sighting {
  ImagePoint centre;
  double area = 0;  // square pixels
};

struct CameraModel {
  Lens lens;
  Vector3 position;
  // Unit vectors: image x grows along right, image y against up.
  Vector3 right{1, 0, 0};
  Vector3 up{0, 1, 0};
  Vector3 forward{0, 0, 1};
  double light = 0;  // of the room that its greyscale pictures show, from 0 to 1

  // Empty unless the marker's whole blob lies well within the image: a blob cut by the border
  // would have another centroid than its marker.
  std::optional<Sighting> Observe(Vector3 marker, double radius) const;
};

}  // namespace simulated_cameras
