/*
 * Feeds the geometry helpers with inputs whose answers can be worked out by hand. A triangle is
 * doubled, turned and moved, and only the turn may come back. Rays are held against one fixed
 * segment on the x axis, and a lens point is chosen so that each radial coefficient adds a round
 * number to the divisor.
 */
#include "workstation/tracking/model/geometry.h"

#include <gtest/gtest.h>

#include "workstation/tracking/testing/model_samples_for_tests.h"

namespace {

TEST(ModelGeometry, FindsTheRotationWhateverTheSizeAndPlace) {
  const CMatrix4 turn = RotationMatrixFromQuaternion(QuaternionFromYawPitchRoll(2, -0.6F, 1));
  const CMatrix4 placed = turn * CMatrix4::Translation({1, 2, 3});
  const Triangle source = {{{1, 0, 0}, {2, 1, 0}, {0, 3, 1}}};
  Triangle target = source;
  for (CVector3& point : target) point = TransformPoint(point * 2, placed);

  const CVector3 probe{0.3F, -0.5F, 0.8F};
  // The expected value uses the turn alone, so the doubling and the shift by (1, 2, 3) have to
  // drop out.
  EXPECT_THAT(TransformPoint(probe, RotationBetweenTriangles(source, target)),
              StandsAt(TransformPoint(probe, turn)));
  EXPECT_THAT(TransformPoint(probe, RotationFromMatrixAxes(CMatrix4::Scaling({2, 3, 4}) * placed)),
              StandsAt(TransformPoint(probe, turn)));
  // Three points on a line leave the turn about that line open; the default matrix is expected
  // then.
  EXPECT_EQ(RotationBetweenTriangles({{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}}, target), CMatrix4{});
}

TEST(ModelGeometry, MeasuresARayAgainstASegment) {
  struct Case {
    CVector3 origin, direction;
    // Measured in plain units although the directions have lengths from 1 to 3. The last ray runs
    // parallel to the segment and expects -1 instead of a distance.
    float distance;
  };
  for (const Case& ray : {Case{{1.5F, 0.25F, -4}, {0, 0, 2}, 0.25F},  // passes above
                          Case{{0.5F, 0.25F, -4}, {0, 0, 2}, 0.5F},   // before the start
                          Case{{3.75F, 0, -4}, {0, 0, 2}, 0.75F},     // behind the end
                          Case{{2, 0, -4}, {0, 0, -1}, 4},            // leads away
                          Case{{0, 1, 0}, {-3, 0, 0}, -1}}) {
    EXPECT_FLOAT_EQ(RaySegmentDistance(ray.origin, ray.direction, {1, 0, 0}, {3, 0, 0}),
                    ray.distance);
  }
}

TEST(ModelGeometry, UndistortsWithTheChosenCoefficients) {
  const RadialLens lens{{-320, 240}, {-400, 400}, 0.4F, 1.6F, 19.2F};
  const ImagePoint point{440, 400};  // half a focal length from the centre
  // The offsets 120 and 160 over 400 give 0.3 and 0.4, so the squared radius is 0.25. The divisor
  // is 1 + 0.4 * 0.25 = 1.1; the second coefficient adds 1.6 * 0.0625 = 0.1 and the third 19.2 *
  // 0.015625 = 0.3. The centre counts as +320 despite its sign in the lens.
  EXPECT_FLOAT_EQ(UndistortPoint(point, lens, false, false).x, 320 + 120 / 1.1F);
  EXPECT_FLOAT_EQ(UndistortPoint(point, lens, true, false).y, 240 + 160 / 1.2F);
  EXPECT_FLOAT_EQ(UndistortPoint(point, lens, true, true).x, 320 + 120 / 1.5F);
  // With a focal length of 0 the point has to come back unchanged instead of being divided by it.
  EXPECT_EQ(UndistortPoint(point, {{320, 240}, {0, 400}, 0.4F}, true, true).x, 440);
}

}  // namespace
