/*
 * Checks the vector's comparisons, arithmetic, normalising and angles on small numbers worked out
 * by hand, with exact equality where doubles hold the results exactly and a tolerance where they
 * round.
 */
#include "camera-library/core/math/vector3.h"

#include <gtest/gtest.h>

namespace Core {
namespace {

TEST(Vector3, ComparesAllComponentsAtOnce) {
  const Vector3 a(1, 2, 3);
  EXPECT_TRUE(a < Vector3(2, 3, 4));
  // One equal component, 3 against 3, is enough to make the whole comparison false.
  EXPECT_FALSE(a < Vector3(2, 3, 3));
  EXPECT_FALSE(a > Vector3(0, 1, 3));
  EXPECT_TRUE(a > Vector3(0.0));
  EXPECT_TRUE(a == Vector3({1, 2, 3}));
  EXPECT_TRUE(a != Vector3(1, 2, 4));
}

TEST(Vector3, ArithmeticWorksByComponent) {
  const Vector3 a(2, 4, 8);
  const Vector3 b(1, -2, 4);
  EXPECT_EQ(a + b, Vector3(3, 2, 12));
  EXPECT_EQ(a - b, Vector3(1, 6, 4));
  EXPECT_EQ(a * b, Vector3(2, -8, 32));
  EXPECT_EQ(a / b, Vector3(2, -2, 2));
  EXPECT_EQ(-a * 2 / 4, Vector3(-1, -2, -4));
  EXPECT_EQ(a.crossProduct(b), Vector3(32, 0, -8));
  EXPECT_EQ(a.dotProduct(b), 26);
  EXPECT_EQ(a.absDotProduct(b), 42);
  EXPECT_EQ(a.midPoint(b), Vector3(1.5, 1, 6));
  EXPECT_EQ(a.squaredDistance(b), 53);
  Vector3 c = a;
  // This gives (1, 3, 7), so the floor below keeps x and takes y and z from its argument.
  c -= 1;
  c.makeFloor({5, 2, 5});
  EXPECT_EQ(c, Vector3(1, 2, 5));
  c.makeCeil({0, 3, 5});
  EXPECT_EQ(c, Vector3(1, 3, 5));
  EXPECT_EQ(c.ptr()[2], c[2]);
}

TEST(Vector3, NormaliseLeavesVectorsWithoutDirectionAlone) {
  Vector3 v(0, 3, -4);
  EXPECT_EQ(v.normalise(), 5);
  EXPECT_NEAR(v.distance({0, 0.6, -0.8}), 0, 1e-15);
  // Shorter than the 1e-8 from which normalise() starts to divide.
  Vector3 tiny(0, 1e-9, 0);
  EXPECT_EQ(tiny.normalise(), 1e-9);
  EXPECT_EQ(tiny, Vector3(0, 1e-9, 0));
}

TEST(Vector3, AngleBetweenSurvivesRoundingAndZeroLength) {
  const Vector3 v(0.1, 0.2, 0.3);
  // Near a cosine of 1, acos turns an error of 1e-16 into an angle of about 1e-8, hence the wide
  // tolerance.
  EXPECT_NEAR(v.angleBetween(v * 3), 0, 1e-7);
  EXPECT_NEAR(v.angleBetween(v * -7), 3.14159265358979, 1e-7);
  EXPECT_NEAR(v.angleBetween({0, 0, 0}), 1.5707963267949, 1e-12);
}

}  // namespace
}  // namespace Core
