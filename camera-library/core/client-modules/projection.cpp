/*
 * Places each marker along its pixel's ray, at the depth where a disc of the known diameter would
 * cover the measured area.
 */
#include "camera-library/core/client-modules/projection.h"

#include <cmath>
#include <numbers>

namespace Vistrel {

void cModuleProjection::PushMarkerData(float x, float y, float size, int /*width*/,
                                       int /*height*/) {
  const double focal_pixels =
      settings_.imageHeight * settings_.focalLength / settings_.sensorHeight;
  // The diameter of a circle with that area: 314 pixels give about 20.
  const double diameter_pixels = 2 * std::sqrt(size / std::numbers::pi);
  AddResult(settings_.Ray(x, y) * (settings_.markerDiameter * focal_pixels / diameter_pixels));
}

}  // namespace Vistrel
