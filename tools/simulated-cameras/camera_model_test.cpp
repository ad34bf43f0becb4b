#include "tools/simulated-cameras/camera_model.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace simulated_cameras {
namespace {

TEST(Lens, ObservedPointsReturnFromTheirPinholePointsAllOverTheImage) {
  const Lens lenses[] = {{},
                         {.fx = 500, .fy = 510, .cx = 400, .cy = 430, .k1 = 0.3, .k2 = 0, .k3 = 0}};
  for (const Lens& lens : lenses) {
    for (double y = 0; y <= 831; y += 27.7) {
      for (double x = 0; x <= 831; x += 27.7) {
        const auto back = lens.ObservedFromPinhole(lens.PinholeFromObserved({x, y}));
        ASSERT_TRUE(back) << x << ' ' << y;
        ASSERT_NEAR(back->x, x, 1e-6);
        ASSERT_NEAR(back->y, y, 1e-6);
      }
    }
  }
}

TEST(Lens, ShowsNothingFromFarOutsideTheImage) { EXPECT_FALSE(Lens().ObservedFromPinhole({5, 0})); }

TEST(CameraModel, SeesMarkersWhereTheyAre) {
  CameraModel camera;
  camera.position = {1, 2, -3};
  // Up and to the right of the axis: to the right and above the middle of the image.
  const auto seen = camera.Observe({1.5, 2.5, 1}, 0.01);
  ASSERT_TRUE(seen);
  const PlanePoint pinhole = camera.lens.PinholeFromObserved(seen->centre);
  EXPECT_NEAR(pinhole.x, 0.5 / 4, 1e-9);
  EXPECT_NEAR(pinhole.y, -0.5 / 4, 1e-9);
  // The lens stretches areas by a few per cent only.
  const double radius = 776 * 0.01 / 4;
  EXPECT_NEAR(seen->area, std::numbers::pi * radius * radius, 0.06 * seen->area);

  EXPECT_FALSE(camera.Observe({1, 2, -7}, 0.01)) << "behind the camera";
  EXPECT_FALSE(camera.Observe({4, 2, 1}, 0.01)) << "beside the image";
}

}  // namespace
}  // namespace simulated_cameras
