/*
 * Feeds the labelling modules with frames made from lists of points and checks the labels they
 * leave. One frame object is cleared and refilled for every call, so what connects successive
 * frames is the module's own memory.
 */
#include "camera-library/core/client-modules/labellers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "camera-library/core/frames/frame.h"

namespace Vistrel {
namespace {

class Labellers : public testing::Test {
 protected:
  // The labels after the module has seen a frame with blobs at these points.
  std::vector<int> Label(cCameraModule& module, int frame_id,
                         const std::vector<std::pair<float, float>>& points) {
    frame_->Clear();
    frame_->SetFrameID(frame_id);
    for (const auto& [x, y] : points) {
      frame_->Object(frame_->ObjectCount())->Clear();
      frame_->Object(frame_->ObjectCount())->SetObject(x, y, 30, 255);
      frame_->SetObjectCount(frame_->ObjectCount() + 1);
    }
    module.PrePostFrame(nullptr, frame_.get());
    std::vector<int> labels;
    // The count is read after the module has run, since it may have added or removed blobs.
    for (int i = 0; i < frame_->ObjectCount(); ++i) labels.push_back(frame_->Object(i)->Label());
    return labels;
  }

  std::unique_ptr<Frame> frame_ = std::make_unique<Frame>();
};

TEST_F(Labellers, ThePoorOneCountsAlsoWhenDisabled) {
  cModulePoorLabel module;
  module.SetEnabled(false);
  EXPECT_THAT(Label(module, 0, {{5, 5}, {9, 9}, {1, 1}}), testing::ElementsAre(0, 1, 2));
}

TEST_F(Labellers, APrelabelStaysWithItsBlobUnlessThatJumps) {
  cModulePrelabel module;
  const std::vector<int> first = Label(module, 0, {{10, 10}, {50, 50}, {90, 90}});
  EXPECT_THAT(first, testing::UnorderedElementsAre(1024, 1025, 1026));
  // The blobs come in reverse order, so their index can't explain the labels. The first has jumped
  // 2 pixels and gets the next free label; the others moved 0.3 and 0.2 and keep theirs.
  EXPECT_THAT(Label(module, 1, {{92, 90}, {50.3f, 50}, {10, 10.2f}}),
              testing::ElementsAre(1027, first[1], first[0]));
}

TEST_F(Labellers, ABlinkingMarkerKeepsItsCodeAndItsPlaceAndASteadyOneGoes) {
  cModuleActiveLabel module;
  for (int id = 0; id < 32; ++id) {
    const float x = 100 + static_cast<float>(id);
    std::vector<std::pair<float, float>> points{{300, 300}};
    // The marker is dark in frames 5, 13, 21 and 29, which clears bit 5 of its code. The blob at
    // 300, 300 is always lit.
    if (id % 8 != 5) points.emplace_back(x, 40);
    const std::vector<int> labels = Label(module, id, points);
    // The first frames only teach the tracker the rhythm.
    if (id < 9) continue;
    // A single label also proves that the steady blob is gone and that the dark frames got a blob.
    ASSERT_THAT(labels, testing::ElementsAre(0b11011111)) << id;
    EXPECT_NEAR(frame_->Object(0)->X(), x, 0.06) << id;
    EXPECT_NEAR(frame_->Object(0)->Y(), 40, 0.06) << id;
  }
}

TEST_F(Labellers, AFullFrameGetsNoBlobForADarkMarker) {
  cModuleActiveLabel module;
  // This marker is dark in the next frame, whose grid of blobs, 25 to a row and 20 pixels apart,
  // leaves no object for it.
  Label(module, 0, {{900, 900}});
  std::vector<std::pair<float, float>> points;
  for (int i = 0; i < Frame::kMaxObjects; ++i) points.emplace_back(i % 25 * 20, i / 25 * 20);
  EXPECT_THAT(Label(module, 1, points), testing::SizeIs(Frame::kMaxObjects));
}

}  // namespace
}  // namespace Vistrel
