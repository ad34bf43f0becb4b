#pragma once

namespace Core {

// Pi rounded to ten digits. Results that clients keep were made with these very factors.
inline constexpr double kRadiansPerDegree = 0.017453292522222223;
inline constexpr double kDegreesPerRadian = 57.29577950560105;

constexpr double DegreesToRadians(double degrees) { return degrees * kRadiansPerDegree; }
constexpr double RadiansToDegrees(double radians) { return radians * kDegreesPerRadian; }

// How far two directions lie apart, in degrees. Both must lie within one turn of each other.
double DistanceBetweenAngles(double a, double b);

// What to add to a, in degrees, to bring it nearest to b: 0, 360 or -360.
double AngleRollover(double a, double b);

// An angle in degrees that arithmetic keeps in (-180, 180].
class Angle {
 public:
  Angle() = default;
  // Takes the value as it is, without wrapping it.
  Angle& operator=(double degrees);

  Angle& operator+=(double degrees);
  Angle& operator-=(double degrees);
  Angle& operator*=(double factor);
  Angle& operator/=(double divisor);

  // The direction of the point (x, y), counted from the x axis towards the y axis.
  void FromXY(double x, double y);

  operator double() const { return degrees_; }

 private:
  Angle& SetWrapped(double degrees);

  double degrees_ = 0;
};

}  // namespace Core
