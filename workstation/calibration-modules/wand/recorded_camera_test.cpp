/*
 * Checks on four image sizes that the size alone finds the right model, with the lens centre at
 * half the width and height and a sensor width above zero.
 */
#include "workstation/calibration-modules/wand/recorded_camera.h"

#include <gtest/gtest.h>

namespace {

TEST(RecordedCameraModel, HasItsLensAboutTheCentreOfItsOwnImage) {
  const int models[][3] = {{11, 832, 832}, {12, 640, 480}, {21, 1280, 1024}, {26, 2048, 2048}};
  for (const auto& [revision, width, height] : models) {
    const auto model = RecordedCameraModel::OfSize(width, height);
    // Ends the test here, because the lines below dereference the model.
    ASSERT_TRUE(model) << revision;
    EXPECT_EQ(model->revision, revision);
    EXPECT_EQ(model->lens.cx, width / 2) << revision;
    EXPECT_EQ(model->lens.cy, height / 2) << revision;
    EXPECT_GT(model->imager_width, 0) << revision;
  }
}

}  // namespace
