#include "camera-library/core/math/distortion_model.h"

#include <gtest/gtest.h>

namespace Core {
namespace {

constexpr DistortionModel kLens{
    .enabled = true, .cx = 320, .cy = 240, .fx = 740, .fy = 740, .k1 = 0.14, .k2 = -0.16};

TEST(DistortionModel, DistortAndUndistortUndoEachOther) {
  for (float x = 0; x <= 640; x += 80) {
    for (float y = 0; y <= 480; y += 80) {
      float moved_x = x, moved_y = y;
      Distort2DPoint(kLens, moved_x, moved_y);
      Undistort2DPoint(kLens, moved_x, moved_y);
      EXPECT_NEAR(moved_x, x, 0.001);
      EXPECT_NEAR(moved_y, y, 0.001);
    }
  }
}

TEST(DistortionModel, LeavesPointsAloneWithoutDistortion) {
  DistortionModel disabled = kLens;
  disabled.enabled = false;
  DistortionModel pinhole = kLens;
  pinhole.k1 = pinhole.k2 = 0;
  for (const DistortionModel& model : {disabled, pinhole}) {
    for (const auto move : {Undistort2DPoint, Distort2DPoint}) {
      float x = 17, y = 400;
      move(model, x, y);
      EXPECT_NEAR(x, 17, 1e-4);
      EXPECT_NEAR(y, 400, 1e-4);
    }
  }
}

}  // namespace
}  // namespace Core
