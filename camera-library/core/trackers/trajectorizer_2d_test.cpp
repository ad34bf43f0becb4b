/*
 * Checks the filter, the matching and the motion count of the 2D trajectorizer through its public
 * calls. RunFrame stands for one whole frame and returns the identities in the order of the
 * points, so an expected list can be read against the points beside it. Identities start at 2
 * unless a minimum is set.
 */
#include "camera-library/core/trackers/trajectorizer_2d.h"

#include <gtest/gtest.h>

#include <set>
#include <vector>

namespace Core {
namespace {

struct Point {
  float x;
  float y;
};

// Runs one frame of round markers and returns their identities in the same order.
std::vector<int> RunFrame(cTrajectorizer2D& trajectorizer, const std::vector<Point>& points) {
  trajectorizer.BeginFrame();
  // The box of 1 x 1 means unknown and becomes 4 x 4 for this size.
  for (const Point& point : points) trajectorizer.AddPoint(point.x, point.y, 20, 1, 1, 0);
  trajectorizer.Process();
  std::vector<int> ids;
  for (int i = 0; i < trajectorizer.GetMarkerCount(); ++i) {
    ids.push_back(trajectorizer.GetMarker(i).id);
  }
  return ids;
}

TEST(Trajectorizer2D, FiltersWhatCannotBeAMarker) {
  const struct {
    float size;
    int width, height;
    bool passes;
  } cases[] = {
      {5, 3, 3, false},  {6, 3, 3, true},   {2000, 50, 50, true}, {2001, 50, 50, false},
      {30, 2, 9, false}, {30, 3, 12, true}, {12, 3, 12, true},    {10, 5, 12, false},
      {60, 3, 3, false}, {20, 0, 0, false}, {20, 5, 0, false},    {6, 1, 1, true},
  };
  // Some of the limits in numbers: 2 x 9 has an aspect of 0.22, below 0.25; 10 in 5 x 12 fills
  // only 0.21 of the ellipse; 60 in 3 x 3 is 8.5 times the ellipse.
  for (const auto& c : cases) {
    cTrajectorizer2D trajectorizer;
    // The filter works in AddPoint, so the count is right without BeginFrame and Process.
    trajectorizer.AddPoint(0, 0, c.size, c.width, c.height, 0);
    EXPECT_EQ(trajectorizer.GetMarkerCount(), c.passes)
        << c.size << " in " << c.width << " x " << c.height;
  }
  cTrajectorizer2D trajectorizer;
  // Just above the area of a circle with radius 3, so that rounding down still gives 3.
  trajectorizer.AddPoint(0, 0, 28.3f, 1, 1, 77);
  EXPECT_EQ(trajectorizer.GetMarker(0).width, 6);
  EXPECT_EQ(trajectorizer.GetMarker(0).height, 6);
  EXPECT_EQ(trajectorizer.GetMarker(0).user_value, 77);
}

TEST(Trajectorizer2D, IdentitiesFollowTheMarkersNotTheirOrder) {
  cTrajectorizer2D trajectorizer;
  EXPECT_EQ(RunFrame(trajectorizer, {{100, 100}, {130, 100}}), (std::vector{2, 3}));
  // Identity 3 now moves by -10 and 2 by +10, so they are expected at 110 and 120 next. Without
  // the velocity they would swap, as each then lands on the other's old place.
  EXPECT_EQ(RunFrame(trajectorizer, {{120, 100}, {110, 100}}), (std::vector{3, 2}));
  // They pass each other.
  EXPECT_EQ(RunFrame(trajectorizer, {{110, 100}, {120, 100}}), (std::vector{3, 2}));
  // One empty frame ends both identities, since only the frame before is matched.
  EXPECT_EQ(RunFrame(trajectorizer, {}), std::vector<int>());
  EXPECT_EQ(RunFrame(trajectorizer, {{140, 100}}), std::vector{4});
}

TEST(Trajectorizer2D, MarkersBeyondTheGateAreNew) {
  for (const float distance : {59.0f, 60.0f}) {
    cTrajectorizer2D trajectorizer;
    RunFrame(trajectorizer, {{100, 100}});
    // At exactly 60 the marker is out of reach and gets the next identity, 3.
    EXPECT_EQ(RunFrame(trajectorizer, {{100 + distance, 100}}), std::vector{distance < 60 ? 2 : 3});
  }
}

TEST(Trajectorizer2D, NearerMarkerTakesTheIdentityAndTheOtherLooksElsewhere) {
  cTrajectorizer2D trajectorizer;
  RunFrame(trajectorizer, {{100, 100}, {130, 100}});
  // 112 is nearer to 100 than to 130, but 101 is nearer still and takes identity 2. That leaves 3
  // for 112, 18 pixels away.
  EXPECT_EQ(RunFrame(trajectorizer, {{112, 100}, {101, 100}}), (std::vector{3, 2}));
}

TEST(Trajectorizer2D, NoIdentityAppearsTwice) {
  cTrajectorizer2D trajectorizer;
  // In squared distances, the first marker takes 100 with 64, and the second takes 110 with 16
  // until the third comes with 1. The second's 36 to 100 no longer helps, so it gets the new
  // identity 4.
  RunFrame(trajectorizer, {{100, 100}, {110, 100}});
  // The second marker loses 110 to the third. It is nearer to 100 than the first, but by then the
  // first has taken that over.
  EXPECT_EQ(RunFrame(trajectorizer, {{92, 100}, {106, 100}, {109, 100}}), (std::vector{2, 4, 3}));

  std::vector<Point> crowd;
  // 600 different places within 101 x 97 pixels, so that many markers compete for the same
  // identities.
  for (int i = 0; i < 600; ++i) {
    crowd.push_back({static_cast<float>(i * 37 % 101), static_cast<float>(i * 53 % 97)});
  }
  for (int frame = 0; frame < 4; ++frame) {
    for (Point& point : crowd) point = {point.y, point.x + 3};
    const std::vector<int> ids = RunFrame(trajectorizer, crowd);
    // The list has room for 512 of the 600 points.
    EXPECT_EQ(ids.size(), 512);
    EXPECT_EQ(std::set(ids.begin(), ids.end()).size(), 512);
  }
}

TEST(Trajectorizer2D, CountsFramesOfMotionAndRest) {
  const struct {
    Point step;
    std::vector<int> motion;
  } cases[] = {
      {{1, 0}, {-1, 1, 2, 3}},
      {{1, -1}, {1, 2, 3, 4}},  // the components must not cancel out
      {{0, 0}, {-1, -2, -3, -4}},
  };
  // After one step of 1 pixel the smoothed speed still counts as rest; from the second on it
  // counts as motion, and the count starts again at 1. The diagonal step adds up both components
  // and counts as motion at once.
  for (const auto& c : cases) {
    cTrajectorizer2D trajectorizer;
    Point point{100, 100};
    RunFrame(trajectorizer, {point});
    for (const int motion : c.motion) {
      point = {point.x + c.step.x, point.y + c.step.y};
      RunFrame(trajectorizer, {point});
      EXPECT_EQ(trajectorizer.GetMarker(0).motion, motion) << c.step.x << ", " << c.step.y;
    }
    // The plain velocity is the last step itself, without smoothing.
    EXPECT_EQ(trajectorizer.GetMarker(0).vx, c.step.x);
    EXPECT_EQ(trajectorizer.GetMarker(0).vy, c.step.y);
  }
}

TEST(Trajectorizer2D, MinimumIdentityHoldsFromThenOn) {
  cTrajectorizer2D trajectorizer;
  trajectorizer.SetMinID(100);
  EXPECT_EQ(trajectorizer.GetAvailableID(), 100);
  // A lower minimum doesn't take the counter back: 100 is used up, so 101 follows.
  trajectorizer.SetMinID(50);
  EXPECT_EQ(RunFrame(trajectorizer, {{1, 1}}), std::vector{101});
}

}  // namespace
}  // namespace Core
