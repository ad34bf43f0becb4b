/*
 * Checks the conversions by going to a matrix and back, the sense of rotation on a known matrix,
 * and inversion and blending against values in closed form. Quaternions are compared component by
 * component, so q and -q count as different although they turn alike.
 */
#include "camera-library/core/math/quaternion.h"

#include <gtest/gtest.h>

#include <cmath>

namespace Core {
namespace {

void ExpectNear(const Quaternion& a, const Quaternion& b, double tolerance = 1e-12) {
  EXPECT_NEAR(a.x, b.x, tolerance);
  EXPECT_NEAR(a.y, b.y, tolerance);
  EXPECT_NEAR(a.z, b.z, tolerance);
  EXPECT_NEAR(a.w, b.w, tolerance);
}

TEST(Quaternion, SurvivesTheWayThroughAMatrix) {
  // One for each largest component.
  const Quaternion cases[] = {
      {0.1, -0.3, 0.2, 0.9}, {0.9, 0.3, -0.2, 0.1}, {-0.3, 0.9, 0.2, -0.1}, {0.2, 0.1, 0.9, 0}};
  // In each case the largest component is positive, and the conversion back returns it as
  // positive; the negated quaternions would fail.
  for (Quaternion q : cases) {
    double matrix[9];
    float float_matrix[9];
    q.ToOrientationMatrix(matrix);
    q.ToOrientationMatrix(float_matrix);
    // Comes after the matrices, which are thus made from a quaternion that isn't normalised, while
    // the way back gives unit length.
    q.Normalize();
    ExpectNear(Quaternion::FromOrienationMatrix(matrix), q);
    ExpectNear(Quaternion::FromOrienationMatrix(float_matrix), q, 1e-6);
  }
}

TEST(Quaternion, MatrixActsOnColumnVectors) {
  // Its first column is (0, 1, 0): x goes to y. The trace is 1, so z and w are both sqrt(0.5).
  const double quarter_turn_about_z[] = {0, -1, 0, 1, 0, 0, 0, 0, 1};
  ExpectNear(Quaternion::FromOrienationMatrix(quarter_turn_about_z),
             {0, 0, std::sqrt(0.5), std::sqrt(0.5)});
}

TEST(Quaternion, InverseUndoesTheRotationWhateverTheLength) {
  Quaternion q{0.2, -0.4, 0.6, 1.8};
  const Quaternion original = q;
  q.Inverse();
  // The sum is 3.8. Inverting twice restores the length as well as the direction.
  const double squared_length = 0.04 + 0.16 + 0.36 + 3.24;
  ExpectNear(q, {-0.2 / squared_length, 0.4 / squared_length, -0.6 / squared_length,
                 1.8 / squared_length});
  q.Inverse();
  ExpectNear(q, original);
}

TEST(Quaternion, SlerpTurnsEvenly) {
  const Quaternion start{0, 0, 0, 1};
  // Components hold half the angle, so this is a turn of 1.2 about x; a quarter of the way there
  // has the half angle 0.15.
  const Quaternion end{std::sin(0.6), 0, 0, std::cos(0.6)};
  ExpectNear(Quaternion::Slerp(start, end, 0), start);
  ExpectNear(Quaternion::Slerp(start, end, 0.25), {std::sin(0.15), 0, 0, std::cos(0.15)});
  ExpectNear(Quaternion::Slerp(start, end, 1), end);
}

TEST(Quaternion, SlerpWithoutAnArc) {
  const Quaternion start{0, 0, 0, 1};
  // The sine between this and start is about 0.0005, below the limit of 0.001, so the midpoint is
  // expected even at t = 0.9.
  const Quaternion close{std::sin(0.0005), 0, 0, std::cos(0.0005)};
  const Quaternion nearly_opposite{std::sin(0.0005), 0, 0, -std::cos(0.0005)};
  ExpectNear(Quaternion::Slerp(start, start, 0.7), start, 0);
  ExpectNear(Quaternion::Slerp(start, close, 0.9), {close.x / 2, 0, 0, (1 + close.w) / 2});
  ExpectNear(Quaternion::Slerp(start, nearly_opposite, 0.5), start, 0);
}

}  // namespace
}  // namespace Core
