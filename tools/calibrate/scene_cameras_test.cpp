/*
 * Checks that an exported lens leads each image point back to the direction from which the
 * calibration's own projection brought it, for k1 from 0.1 down to -0.5.
 */
#include "tools/calibrate/scene_cameras.h"

#include <gtest/gtest.h>

#include "workstation/data/testing/cameras_for_tests.h"

namespace {

// From -0.21 on, no line of sight leads to the image's corners.
TEST(CamerasAsScene, LensesLookWhereTheCalibrationDoes) {
  for (const double k1 : {0.1, 0.0, -0.1, -0.25, -0.35, -0.5}) {
    const SyntheticCamera truth({0, 0, 0}, {0, 0, 1}, {.k1 = k1});
    const std::shared_ptr<CCameraBase> cameras[] = {truth.MakeCamera(1)};
    const auto lens = CamerasAsScene(cameras)["cameras"][0];
    const auto number = [&](const char* name) { return lens[name].get<double>(); };
    for (const float right : {0.1F, 0.2F, 0.3F, 0.4F, 0.5F}) {
      // The point lies straight to the right of the axis, so x alone gives its distance from the
      // centre, in focal lengths.
      const double r = (truth.Project({right, 0, 1}).x - number("cx")) / number("fx");
      const double r2 = r * r;
      // With k1 = -0.1 and the others 0, an r of 0.5 would give 0.5 * (1 - 0.025) = 0.4875.
      const double found = r * (1 + r2 * (number("k1") + r2 * (number("k2") + r2 * number("k3"))));
      EXPECT_NEAR(found, right, 0.5 / number("fx")) << "k1 " << k1;  // half a pixel
    }
  }
}

}  // namespace
