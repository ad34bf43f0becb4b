/*
 * Checks the point and line queries against each other on one segment parallel to x, then the
 * nearest points of two skew lines.
 */
#include "camera-library/core/math/geometry.h"

#include <gtest/gtest.h>

namespace Core {
namespace {

const Vector kA(1, 1, 0);
const Vector kB(5, 1, 0);

TEST(PointLine, SegmentKnowsWhatLiesAbreastOfIt) {
  // Each point is 3 away from the line in y and 4 in z, so the distance is 5 whatever its x. The
  // second case sits level with kB and shows that the end counts as abreast.
  const struct {
    Vector point;
    bool is_abreast;
    double foot_x;
  } cases[] = {
      {{3, 4, 4}, true, 3}, {{5, 4, 4}, true, 5}, {{0.5, 4, 4}, false, 0.5}, {{6, 4, 4}, false, 6}};
  for (const auto& c : cases) {
    // The -1 must survive when the point isn't abreast.
    float distance = -1;
    EXPECT_EQ(DistancePointLine(c.point, kA, kB, distance), c.is_abreast);
    EXPECT_EQ(distance, c.is_abreast ? 5 : -1);
    EXPECT_EQ(ClosestDistancePointLine(c.point, kA, kB), 5);
    EXPECT_EQ(DistancePointLine(&c.point, &kA, &kB), 5);

    Vector foot;
    EXPECT_EQ(IntersectionPointLine(c.point, kA, kB, foot), c.is_abreast);
    EXPECT_EQ(foot.Distance({c.foot_x, 1, 0}), 0);
    EXPECT_EQ(IntersectPointLine(c.point, kA, kB).Distance(foot), 0);
  }
}

TEST(LineLineIntersect, FindsTheNearestPoints) {
  Vector pa, pb;
  // The second line passes at x = 7, beyond kB, so pa lies outside p1-p2.
  EXPECT_TRUE(LineLineIntersect(kA, kB, {7, 0, 2}, {7, 3, 2}, pa, pb));
  EXPECT_NEAR(pa.Distance({7, 1, 0}), 0, 1e-12);
  EXPECT_NEAR(pb.Distance({7, 1, 2}), 0, 1e-12);
}

}  // namespace
}  // namespace Core
