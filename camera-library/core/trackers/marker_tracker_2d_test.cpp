/*
 * Drives the 2D tracker with a selector that merely remembers the address of the frame it is
 * given, which stays readable because the ring still holds that frame.
 */
#include "camera-library/core/trackers/marker_tracker_2d.h"

#include <gtest/gtest.h>

#include "camera-library/core/trackers/linear_wand_selector.h"

namespace Core {
namespace {

class FrameKeeper : public cMarkerSelector {
 public:
  void Process(const cTracker2DFrame& frame) override { last_frame = &frame; }
  const cTracker2DFrame* last_frame = nullptr;
};

TEST(MarkerTracker2D, SelectorSeesTheMatchedFrame) {
  cMarkerTracker2D tracker;
  auto owned = std::make_unique<FrameKeeper>();
  FrameKeeper& keeper = *owned;
  tracker.SetSelector(std::move(owned));
  // 25 frames go round the ring of ten more than twice, so reused places are covered too.
  for (int frame = 0; frame < 25; ++frame) {
    tracker.BeginFrame();
    // Neighbours are 200 pixels apart and move by 10 per frame, so with a gate of 60 each marker
    // can only continue itself.
    for (int i = 0; i < 300; ++i) tracker.AddPoint(i * 200 + frame * 10, 50, 20, 5, 5);
    tracker.Process();
    ASSERT_EQ(keeper.last_frame->Count(), 256);
    EXPECT_EQ((*keeper.last_frame)[0].id, 2);
    EXPECT_EQ((*keeper.last_frame)[255].id, 257);
  }
  // Identities 2 to 257 went to the 256 points that were kept; the 44 left out used up none.
  EXPECT_EQ(tracker.GetAvailableID(), 258);
}

TEST(MarkerTracker2D, HandsBackTheSelectorThatItHad) {
  cMarkerTracker2D tracker;
  EXPECT_EQ(tracker.SetSelector(std::make_unique<FrameKeeper>()), nullptr);
  cMarkerSelector* first = tracker.GetSelector();
  EXPECT_EQ(tracker.SetSelector(nullptr).get(), first);
  // A frame has to work without a selector, too.
  tracker.BeginFrame();
  tracker.Process();
}

TEST(MarkerTracker2D, FindsAWandInItsFirstFrame) {
  cMarkerTracker2D tracker;
  tracker.SetSelector(std::make_unique<cLinearWandSelector>());
  tracker.BeginFrame();
  for (const float x : {100, 205, 300}) tracker.AddPoint(x, 50, 20, 5, 5);
  tracker.Process();
  ASSERT_EQ(tracker.GetSelector()->GetSelectionCount(), 3);
  EXPECT_EQ(tracker.GetSelector()->GetSelection(1)->x, 205);
}

}  // namespace
}  // namespace Core
