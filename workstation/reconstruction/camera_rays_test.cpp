#include "workstation/reconstruction/camera_rays.h"

#include <gtest/gtest.h>

#include <cmath>

#include "workstation/data/takes-2d/point_set.h"
#include "workstation/data/testing/cameras_for_tests.h"

namespace {

// Recordings bring calibrations along that nobody has checked.
TEST(CameraRays, ACameraWithoutSightSeesNothing) {
  const CVector3 marker{0.2F, 1, 0.1F};
  const SyntheticCamera truth({3, 2, 1}, {0, 1, 0}, {});
  const auto [x, y] = truth.Project(marker);
  CS2DPointSet points;
  points.points.push_back({.x = static_cast<float>(x), .y = static_cast<float>(y)});
  const auto sees_marker = [&](const StoredCalibResult& result) {
    CCameraParam camera;
    camera.SetFromCalibResult(1, result);
    CameraRays rays(camera);
    rays.SetPoints(points, 0);
    return rays.FindNearest(marker, 0.01F).ray >= 0;
  };
  ASSERT_TRUE(sees_marker(truth.Result()));

  // The focal length, a part of each axis, and a coordinate of the place.
  for (const int slot : {4, 13, 14, 15, 25}) {
    for (const float value : {NAN, INFINITY, -INFINITY, 1e19F}) {
      StoredCalibResult result = truth.Result();
      result.slots[slot] = value;
      EXPECT_FALSE(sees_marker(result)) << "slot " << slot << " is " << value;
    }
  }
}

}  // namespace
