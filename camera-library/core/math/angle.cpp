#include "camera-library/core/math/angle.h"

#include <algorithm>
#include <cmath>

namespace Core {

double DistanceBetweenAngles(double a, double b) {
  return std::min({std::abs(a - b), std::abs(a + 360 - b), std::abs(a - 360 - b)});
}

double AngleRollover(double a, double b) {
  const double as_is = std::abs(a - b);
  const double turned_up = std::abs(a + 360 - b);
  const double turned_down = std::abs(a - 360 - b);
  if (as_is < turned_up && as_is < turned_down) return 0;
  return turned_up < turned_down ? 360 : -360;
}

Angle& Angle::operator=(double degrees) {
  degrees_ = degrees;
  return *this;
}

Angle& Angle::operator+=(double degrees) { return SetWrapped(degrees_ + degrees); }
Angle& Angle::operator-=(double degrees) { return SetWrapped(degrees_ - degrees); }
Angle& Angle::operator*=(double factor) { return SetWrapped(degrees_ * factor); }
Angle& Angle::operator/=(double divisor) { return SetWrapped(degrees_ / divisor); }

void Angle::FromXY(double x, double y) { degrees_ = RadiansToDegrees(std::atan2(y, x)); }

Angle& Angle::SetWrapped(double degrees) {
  degrees_ = std::remainder(degrees, 360.0);  // [-180, 180]
  if (degrees_ == -180) degrees_ = 180;
  return *this;
}

}  // namespace Core
