/*
 * Runs the selectors on small handmade frames and compares the identities they select, in order.
 * MakeMarker and MakeFrame build the input and SelectedIds reads the result back. Some tests pass
 * several frames through one selector, so there the order of the Process calls matters.
 */
#include "camera-library/core/trackers/marker_selector.h"

#include <gtest/gtest.h>

#include <vector>

#include "camera-library/core/trackers/linear_wand_plus_one_selector.h"
#include "camera-library/core/trackers/linear_wand_selector.h"
#include "camera-library/core/trackers/vector_selector.h"

namespace Core {
namespace {

// The size is ten times the identity, so an average size shows which markers went into it. The
// default speed of 1 is above the limit of 0.3 that FindFastestMarker applies in crowded frames.
cTracker2DMarker MakeMarker(int id, float x, float y, float svx = 1, float svy = 0) {
  return {.x = x, .y = y, .size = 10.0f * id, .svx = svx, .svy = svy, .id = id};
}

cTracker2DFrame MakeFrame(const std::vector<cTracker2DMarker>& markers) {
  cTracker2DFrame frame;
  for (const cTracker2DMarker& marker : markers) frame.Add(marker);
  return frame;
}

std::vector<int> SelectedIds(const cMarkerSelector& selector) {
  std::vector<int> ids;
  for (int i = 0; i < selector.GetSelectionCount(); ++i) {
    ids.push_back(selector.GetSelection(i)->id);
  }
  // One past the last marker must give null, also when nothing is selected.
  EXPECT_EQ(selector.GetSelection(selector.GetSelectionCount()), nullptr);
  return ids;
}

const std::vector<int> kNothing;

TEST(LinearWandSelector, FindsTheWandInAnyOrder) {
  cLinearWandSelector selector;
  selector.SetWandLength(100);
  selector.SetWandCenterOffset(40);
  selector.SetMinimumFeatureSize(50);
  // The ends are 60 apart in x and 80 in y, so 100 in all, and the middle marker is 60 from the
  // far end. That is the expected ratio, (100 - 40) / 100 = 0.6.
  const auto far_end = MakeMarker(2, 10, 10), middle = MakeMarker(3, 46, 58),
             near_end = MakeMarker(4, 70, 90);
  for (const auto& frame :
       {MakeFrame({far_end, middle, near_end}), MakeFrame({near_end, far_end, middle}),
        MakeFrame({middle, near_end, far_end})}) {
    selector.Process(frame);
    EXPECT_EQ(SelectedIds(selector), (std::vector{2, 3, 4}));
  }
  selector.Process(MakeFrame({far_end, middle, near_end, MakeMarker(5, 300, 300)}));
  EXPECT_EQ(SelectedIds(selector), kNothing);
  selector.Process(MakeFrame({far_end, middle}));
  EXPECT_EQ(SelectedIds(selector), kNothing);
}

TEST(LinearWandSelector, RefusesWhatIsNoWand) {
  // Each refusal breaks one condition. A length of 100 isn't greater than a minimum of 100; a
  // middle at 66 is off by 0.06 where less than 0.05 is allowed; and a middle raised by 5 or 6
  // bends the line by about 4.8 or 5.7 degrees, on either side of the limit of 5.
  const struct {
    const char* why;
    float middle_x, middle_y, minimum_size;
    int selected;
  } cases[] = {{"a wand", 60, 0, 50, 3},
               {"too small", 60, 0, 100, 0},
               {"middle marker at the wrong place", 66, 0, 50, 0},
               {"slightly bent", 60, 5, 50, 3},
               {"bent", 60, 6, 50, 0}};
  for (const auto& c : cases) {
    cLinearWandSelector selector;
    selector.SetWandLength(100);
    selector.SetWandCenterOffset(40);
    selector.SetMinimumFeatureSize(c.minimum_size);
    selector.Process(MakeFrame(
        {MakeMarker(2, 0, 0), MakeMarker(3, c.middle_x, c.middle_y), MakeMarker(4, 100, 0)}));
    EXPECT_EQ(selector.GetSelectionCount(), c.selected) << c.why;
  }
}

TEST(VectorSelector, ArrangesTheMarkers) {
  const auto high = MakeMarker(2, 50, 10), left = MakeMarker(3, 20, 80),
             right = MakeMarker(4, 90, 60);
  const struct {
    int arrangement;
    std::vector<cTracker2DMarker> markers;
    std::vector<int> expected;
  } cases[] = {
      {cVectorSelector::kTopThenLeftToRight, {right, left, high}, {2, 3, 4}},
      {cVectorSelector::kTopToBottom, {left, high, right}, {2, 4, 3}},
      {cVectorSelector::kStraightWand,
       {MakeMarker(5, 0, 0), MakeMarker(6, 100, 100), MakeMarker(7, 60, 60)},
       {6, 7, 5}},
      {cVectorSelector::kStraightWand,  // level, so that no marker is the middle one in y
       {MakeMarker(5, 0, 0), MakeMarker(6, 100, 0), MakeMarker(7, 60, 0)},
       {}},
  };
  for (const auto& c : cases) {
    cVectorSelector selector;
    selector.SetMarkerArrangement(c.arrangement);
    selector.Process(MakeFrame(c.markers));
    EXPECT_EQ(SelectedIds(selector), c.expected) << c.arrangement;
  }
}

TEST(VectorSelector, PrefersFastMarkersAndHoldsOnToThem) {
  cVectorSelector selector;
  const auto slow = MakeMarker(2, 10, 10, 0.2f);
  const auto diagonal = MakeMarker(3, 20, 20, 2, -2);  // the components must not cancel out
  auto b = MakeMarker(4, 30, 30), c = MakeMarker(5, 40, 40);
  selector.Process(MakeFrame({slow, b, c}));
  EXPECT_EQ(SelectedIds(selector), (std::vector{2, 4, 5})) << "three markers needn't be fast";
  EXPECT_FLOAT_EQ(selector.GetAverageMarkerSize(), (20 + 40 + 50) / 3.0f);

  // The diagonal marker is the fastest now, but must not push out a marker that is already held.
  // It gets a place only in the next frame, where the slow one is gone.
  selector.Process(MakeFrame({slow, diagonal, b, c}));
  EXPECT_EQ(SelectedIds(selector), (std::vector{2, 4, 5}));
  selector.Process(MakeFrame({diagonal, b, c}));
  EXPECT_EQ(SelectedIds(selector), (std::vector{3, 4, 5}));

  b.svx = 0;
  // The last value at which a still marker keeps its place although another could replace it. At
  // -201 it gives way, but only once the frame offers a fourth marker.
  b.motion = -200;
  selector.Process(MakeFrame({diagonal, b, c, MakeMarker(6, 50, 50)}));
  EXPECT_EQ(SelectedIds(selector), (std::vector{3, 4, 5}));
  b.motion = -201;
  selector.Process(MakeFrame({diagonal, b, c}));
  EXPECT_EQ(SelectedIds(selector), (std::vector{3, 4, 5})) << "nothing to replace it";
  selector.Process(MakeFrame({diagonal, b, c, MakeMarker(6, 50, 50)}));
  EXPECT_EQ(SelectedIds(selector), (std::vector{3, 5, 6}));

  // Two markers are too few for a selection, yet the average size still covers them: (30 + 50) / 2
  // = 40.
  selector.Process(MakeFrame({diagonal, c}));
  EXPECT_EQ(SelectedIds(selector), kNothing);
  EXPECT_EQ(selector.GetAverageMarkerSize(), 40);
}

TEST(LinearWandPlusOneSelector, TellsTheWandFromTheExtraMarker) {
  cLinearWandPlusOneSelector selector;
  // The line from left to right passes 0.2 pixels from the middle marker, while the extra one is
  // far off. The middle marker's velocity components would cancel out if added with their signs,
  // and it would then count as still.
  const auto right = MakeMarker(2, 100, 52), left = MakeMarker(3, 0, 50),
             middle = MakeMarker(4, 40, 51, 2, -2), extra = MakeMarker(5, 60, 90),
             still = MakeMarker(6, 70, 51, 0.1f);
  // With five markers the limit of 0.3 applies and drops the still one at 0.1. The right end comes
  // before the left one in the frame, so the expected order also checks the sorting by x.
  selector.Process(MakeFrame({still, right, extra, middle, left}));
  EXPECT_EQ(SelectedIds(selector), (std::vector{3, 4, 2, 5}));
  // With only four markers the limit falls to 0, so a speed of 0.1 is enough.
  selector.Process(MakeFrame({still, right, middle, left}));
  EXPECT_EQ(SelectedIds(selector).size(), 4) << "four markers needn't be fast";
  selector.Process(MakeFrame({right, middle, left}));
  EXPECT_EQ(SelectedIds(selector), kNothing) << "the last selection must not stay";
}

}  // namespace
}  // namespace Core
