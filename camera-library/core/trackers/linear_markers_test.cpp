/*
 * Projects wands of known position into an image and checks that the solver recovers them in
 * space. MakeWand places the markers along a direction, ImageX and ImageY project them, and
 * Measure sets the wand length and the camera before Calculate, which uses both.
 */
#include "camera-library/core/trackers/linear_markers.h"

#include <gtest/gtest.h>

#include <cmath>

namespace Core {
namespace {

constexpr double kFx = 700, kFy = 720, kCx = 300, kCy = 250;
constexpr double kLength = 500, kCenterOffset = 150;

struct Wand {
  Vector3 end1, middle, end3;
};

Wand MakeWand(const Vector3& end1, Vector3 direction) {
  direction.normalise();
  return {end1, end1 + direction * kCenterOffset, end1 + direction * kLength};
}

// The reverse of the solver's Ray, so the sign must match: x = 300 at z = 2500 gives 300 - 700 *
// 300 / 2500 = 216, left of kCx.
double ImageX(const Vector3& marker) { return kCx - kFx * marker.x / marker.z; }
double ImageY(const Vector3& marker) { return kCy - kFy * marker.y / marker.z; }

cLinearMarkers Measure(const Wand& wand) {
  cLinearMarkers solver;
  solver.SetWandLength(kCenterOffset, kLength);
  solver.SetCameraProperties(0, 0, kFx, kFy, 0, 0, kCx, kCy);
  solver.Calculate(ImageX(wand.end1), ImageY(wand.end1), ImageX(wand.middle), ImageY(wand.middle),
                   ImageX(wand.end3), ImageY(wand.end3));
  return solver;
}

TEST(LinearMarkers, RecoversTheWandFromItsImage) {
  // The second wand leads away from the camera and the third towards it, which covers both signs
  // of the depth difference.
  const Wand wands[] = {
      MakeWand({0, 0, 2000}, {1, 0, 0}),
      MakeWand({300, -200, 2500}, {-1, 0.5, 0.4}),
      MakeWand({-400, 100, 1500}, {0.3, 1, -0.8}),
  };
  for (const Wand& wand : wands) {
    Vector3 a, b, c;
    Measure(wand).GetSolution(a.x, a.y, a.z, b.x, b.y, b.z, c.x, c.y, c.z);
    EXPECT_NEAR(a.distance(wand.end1), 0, 1e-6);
    EXPECT_NEAR(b.distance(wand.middle), 0, 1e-6);
    EXPECT_NEAR(c.distance(wand.end3), 0, 1e-6);
  }
}

TEST(LinearMarkers, AngleOfIncidenceGrowsNegativeAsTheWandTurnsIntoTheRay) {
  const Vector3 on_the_axis(0, 0, 2000);
  EXPECT_NEAR(Measure(MakeWand(on_the_axis, {0, 1, 0})).AngleOfIncidence(), 0, 1e-6);
  // Depth difference and distance from the ray are equal here, so the arctangent is 45 and 45 - 90
  // = -45.
  EXPECT_NEAR(Measure(MakeWand(on_the_axis, {0, 1, 1})).AngleOfIncidence(), -45, 1e-6);
  EXPECT_NEAR(Measure(MakeWand(on_the_axis, {1, 0, -1})).AngleOfIncidence(), -45, 1e-6);
}

TEST(LinearMarkers, LooksThroughTheImageCentreUntilTold) {
  cLinearMarkers solver;
  // Marker 1 lies on the default principal point, so its ray has no sideways part and x and y can
  // be compared exactly.
  solver.Calculate(320, 240, 360, 240, 440, 240);
  double x, y, z, ignored;
  solver.GetSolution(x, y, z, ignored, ignored, ignored, ignored, ignored, ignored);
  EXPECT_EQ(x, 0);
  EXPECT_EQ(y, 0);
  EXPECT_GT(z, 0);
  double points[6];
  solver.Get2DMarkers(points[0], points[1], points[2], points[3], points[4], points[5]);
  EXPECT_EQ(points[2], 360);
  EXPECT_EQ(points[5], 240);
}

}  // namespace
}  // namespace Core
