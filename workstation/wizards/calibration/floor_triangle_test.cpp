/*
 * Checks the three steps from markers to a floor: finding the L, waiting until it lies still, and
 * changing to its world. They use one L of 0.4 and 0.2 metres in a turned and shifted room, so a
 * result that just kept the world's own axes would fail.
 */
#include "workstation/wizards/calibration/floor_triangle.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace {

const CMatrix4 kTiltedRoom =
    CMatrix4::RotationAxis({1, 2, 3}, 2.1F) * CMatrix4::Translation({1, -2, 0.5F});
const FloorTriangle kTiltedL{TransformPoint({0, 0, 0}, kTiltedRoom),
                             TransformPoint({0, 0, 0.4F}, kTiltedRoom),
                             TransformPoint({0.2F, 0, 0}, kTiltedRoom)};

TEST(RecogniseFloorTriangle, KnowsTheUsualLInAnyOrderDespiteNoise) {
  std::mt19937 random(1);
  std::normal_distribution<float> noise(0, 0.0005F);
  std::array markers{kTiltedL.origin, kTiltedL.first, kTiltedL.second};
  for (int look = 0; look < 200; ++look) {
    std::ranges::shuffle(markers, random);
    // A copy, so that the noise of one look doesn't pile up in the next.
    auto seen = markers;
    for (CVector3& point : seen)
      point = point + CVector3{noise(random), noise(random), noise(random)};
    const auto triangle = RecogniseFloorTriangle(seen);
    ASSERT_TRUE(triangle);
    ASSERT_LT(Distance(triangle->origin, kTiltedL.origin), 0.01F);
    ASSERT_LT(Distance(triangle->first, kTiltedL.first), 0.01F);
  }
}

TEST(RecogniseFloorTriangle, RefusesWhatIsNoL) {
  // The first has squared sides of 0.09, 0.01 and 0.10, a ratio of 10 where 6 is the most. The
  // second passes that with about 4, but its arms have a sine of 0.1, below 0.2.
  const std::pair<CVector3, CVector3> kArms[] = {
      {{0, 0, 0.3F}, {0.1F, 0, 0}},       // too unlike
      {{0, 0, 0.2F}, {0.02F, 0, -0.2F}},  // nearly in a line
      {{}, {}},
  };
  for (const auto& [a, b] : kArms) EXPECT_FALSE(RecogniseFloorTriangle({CVector3{}, a, b})) << b.x;
}

TEST(FloorWatch, AcceptsTheSixthLookThatAgreesAndNoneThatJitters) {
  FloorWatch steady, jittering;
  FloorTriangle moved = kTiltedL;
  // Just over the 0.05 that the watch lets pass, so its count goes 1, 0, 1, 0 and never reaches
  // five.
  moved.second.x += 0.06F;
  for (int look = 1; look <= 20; ++look) {
    EXPECT_EQ(steady.Observe(kTiltedL).has_value(), look >= 6);
    EXPECT_FALSE(jittering.Observe(look % 2 == 0 ? moved : kTiltedL));
  }
}

TEST(FloorFromWorld, PutsTheArmsOnTheChosenAxes) {
  const CVector3 kAxes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  for (int first = 0; first < 3; ++first) {
    for (const int second : {(first + 1) % 3, (first + 2) % 3}) {
      const CMatrix4 floor = FloorFromWorld(kTiltedL, FloorAxis{first}, FloorAxis{second});
      SCOPED_TRACE(10 * first + second);
      EXPECT_LT(TransformPoint(kTiltedL.origin, floor).Length(), 1e-5F);
      EXPECT_LT(Distance(TransformPoint(kTiltedL.first, floor), kAxes[first] * 0.4F), 1e-5F);
      EXPECT_LT(Distance(TransformPoint(kTiltedL.second, floor), kAxes[second] * 0.2F), 1e-5F);
    }
  }
}

}  // namespace
