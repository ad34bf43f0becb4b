#pragma once

#include <array>
#include <limits>

#include "camera-library/core/math/vector3.h"
#include "camera-library/core/modules/camera_module.h"
#include "camera-library/core/toolkit/bounded_list.h"

namespace Vistrel {

// A module that no camera calls: its client drives it, on one thread.
class cDrivenModule : public cCameraModule {
 public:
  cDrivenModule() = default;
  cDrivenModule(const cDrivenModule&) = delete;
  cDrivenModule& operator=(const cDrivenModule&) = delete;
};

// One whose results are up to 512 points in the camera's frame: x to the image's left, y up and z
// forward.
class cPointModule : public cDrivenModule {
 public:
  static constexpr int kMaxResults = 512;

  int MarkerCount() const { return results_.Count(); }
  // 0, 0, 0 for a result that isn't there.
  void GetResult(int i, float& x, float& y, float& z) const {
    const Result result = i >= 0 && i < results_.Count() ? results_[i] : Result{};
    x = result[0], y = result[1], z = result[2];
  }

 protected:
  // It is finite, also in the results' single precision.
  static bool FitsResult(const Core::Vector3& point) {
    return point.length() <= std::numeric_limits<float>::max();
  }
  void ClearResults() { results_.Clear(); }
  // Those beyond the last possible one are dropped.
  void AddResult(const Core::Vector3& point) {
    results_.Add(
        {static_cast<float>(point.x), static_cast<float>(point.y), static_cast<float>(point.z)});
  }

 private:
  using Result = std::array<float, 3>;
  Core::BoundedList<Result, kMaxResults> results_;
};

// A camera without distortion.
struct cPinholeSettings {
  double sensorWidth = 0;  // in the unit of the focal length
  double sensorHeight = 0;
  double focalLength = 0;
  double cx = 0;  // principal point, pixels
  double cy = 0;
  int imageWidth = 0;  // pixels
  int imageHeight = 0;

  // The direction of an image point in the camera's frame, of unit length. Not finite while the
  // sizes are 0.
  Core::Vector3 Ray(double x, double y) const {
    const Core::Vector3 ray(-(x - cx) / imageWidth * sensorWidth,
                            -(y - cy) / imageHeight * sensorHeight, focalLength);
    return ray / ray.length();
  }
};

}  // namespace Vistrel
