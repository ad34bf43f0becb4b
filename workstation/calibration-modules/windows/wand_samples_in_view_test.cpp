/*
 * Checks on the window's pixels that the ten newest wand samples are drawn, and none once the
 * overlay is off.
 */
#include <gtest/gtest.h>

#include "workstation/calibration-modules/testing/rig_document.h"
#include "workstation/cameras/windows/camera_window.h"

namespace {

using WandSamplesInView = RigDocumentTest;

TEST_F(WandSamplesInView, ACameraWindowDrawsTheTenNewestWhileTheWandIsShown) {
  const auto camera = cameras_.GetAt(1);
  // Image and window get the same size, so a sample's coordinates can serve as window pixels.
  camera->image_width = camera->image_height = RigCamera::kPixels;
  CCameraWnd window(camera, 1, 1, nullptr);
  window.setFixedSize(RigCamera::kPixels, RigCamera::kPixels);
  window.show();
  module_.StartWanding();
  Deliver(30);
  // Index 0 is the newest, so the eleventh, index 10, is the first left out.
  const auto samples = module_.GetRecentSamples(camera->GetId(), 11);
  ASSERT_EQ(samples.size(), 11U);
  const auto is_drawn = [&](int age) {
    window.Refresh();
    const QPointF end(samples[age].points[0], samples[age].points[1]);
    return window.grab().toImage().pixelColor(end.toPoint()) != Qt::black;
  };
  EXPECT_TRUE(is_drawn(0));
  EXPECT_TRUE(is_drawn(9));
  EXPECT_FALSE(is_drawn(10));
  WandOverlayMode = WandOverlay::kOff;
  EXPECT_FALSE(is_drawn(0));
}

}  // namespace
