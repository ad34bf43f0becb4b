#pragma once

#include <array>
#include <cmath>
#include <cstdint>

// A 3D point in single precision.
class Marker {
 public:
  float x = 0;
  float y = 0;
  float z = 0;
  // The client's own words. They travel with copies of the marker; Set leaves them alone.
  std::array<int32_t, 3> user{};

  Marker() = default;
  Marker(float x, float y, float z) : x(x), y(y), z(z) {}

  void Set(float new_x, float new_y, float new_z) {
    x = new_x;
    y = new_y;
    z = new_z;
  }

  float Distance(const Marker* other) const { return std::sqrt(DistanceSquared(other)); }

  float DistanceSquared(const Marker* other) const {
    const double dx = static_cast<double>(x) - other->x;
    const double dy = static_cast<double>(y) - other->y;
    const double dz = static_cast<double>(z) - other->z;
    return static_cast<float>(dx * dx + dy * dy + dz * dz);
  }
};
