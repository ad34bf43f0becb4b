#include "camera-library/core/math/angle.h"

#include <gtest/gtest.h>

namespace Core {
namespace {

TEST(Angle, ArithmeticWrapsIntoHalfOpenRange) {
  const struct {
    double start, added, expected;
  } cases[] = {{170, 20, -170}, {-170, -20, 170}, {-180, 0, 180}, {180, 0, 180},
               {540, 0, 180},   {-540, 0, 180},   {0, 725, 5},    {90, -90, 0}};
  for (const auto& c : cases) {
    Angle angle;
    angle = c.start;
    EXPECT_EQ(angle, c.start) << "assignment takes the value as it is";
    angle += c.added;
    EXPECT_EQ(angle, c.expected) << c.start << " + " << c.added;
  }
  Angle scaled;
  scaled = 50;
  scaled *= 4;
  EXPECT_EQ(scaled, -160);
  scaled /= -2;
  EXPECT_EQ(scaled, 80);
  scaled -= 270;
  EXPECT_EQ(scaled, 170);
}

TEST(Angle, FromXYIsTheDirectionOfThePoint) {
  Angle angle;
  angle.FromXY(-2, 2);
  EXPECT_NEAR(angle, 135, 1e-6);
}

TEST(AngleRollover, BringsOneAngleNearestToTheOther) {
  const struct {
    double a, b, offset, distance;
  } cases[] = {{350, 10, -360, 20}, {10, 350, 360, 20}, {-170, 170, 360, 20}, {40, 10, 0, 30}};
  for (const auto& c : cases) {
    EXPECT_EQ(AngleRollover(c.a, c.b), c.offset) << c.a << ", " << c.b;
    EXPECT_EQ(DistanceBetweenAngles(c.a, c.b), c.distance) << c.a << ", " << c.b;
  }
}

}  // namespace
}  // namespace Core
