/*
 * Checks the 3D math with cases that can be worked out by hand and by comparing independent ways
 * to the same result. Rotations are mostly compared as matrices, because a quaternion and its
 * negative differ in numbers but turn alike. The two ExpectNear helpers allow for float rounding;
 * exact comparisons are kept for results that involve none or that come from the same computation.
 */
#include "workstation/base/math3d.h"

#include <gtest/gtest.h>

#include <numbers>

namespace {

constexpr float kPi = std::numbers::pi_v<float>;
constexpr CVector3 kX{1, 0, 0};
constexpr CVector3 kY{0, 1, 0};
constexpr CVector3 kZ{0, 0, 1};

void ExpectNear(const CVector3& found, const CVector3& expected, float tolerance = 1e-5F) {
  EXPECT_LE(Distance(found, expected), tolerance)
      << found.x << " " << found.y << " " << found.z << " instead of " << expected.x << " "
      << expected.y << " " << expected.z;
}

void ExpectNear(const CMatrix4& found, const CMatrix4& expected, float tolerance = 1e-5F) {
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) {
      EXPECT_NEAR(found.m[row][column], expected.m[row][column], tolerance) << row << column;
    }
  }
}

// Each half turn has w = 0 and a different largest component, so together with the identity they
// reach all four cases of QuaternionFromMatrix.
const CQuaternion kRotations[] = {
    {0, 0, 0, 1},
    QuaternionFromAxis({1, 2, 3}, 0.7F),
    QuaternionFromAxis({-3, 1, 0.5F}, 2.9F),
    {1, 0, 0, 0},  // half turns, where the trace is of no use
    {0, 1, 0, 0},
    {0, 0, 1, 0},
};

TEST(Vector3, NormalizingLeavesZeroAtZero) {
  CVector3 vector{0, 3, 4};
  vector.Normalize();
  ExpectNear(vector, {0, 0.6F, 0.8F});
  // The zero argument must overwrite the old (0, 0.6, 0.8), not leave it standing.
  vector.SetNormalized({});
  EXPECT_EQ(vector, CVector3{});
}

TEST(Vector3, HermiteLeavesAndArrivesWithItsTangents) {
  const CVector3 a{1, 2, 3}, b{4, 0, 1}, leaving{1, 1, 0}, arriving{0, -2, 1};
  const auto at = [&](float f) { return Hermite(a, leaving, b, arriving, f); };
  constexpr float kStep = 0.01F;
  EXPECT_EQ(at(0), a);
  EXPECT_EQ(at(1), b);
  // The curve bends within the step, which puts the measured slope about 0.12 off the tangent at
  // either end; hence the wide tolerance.
  ExpectNear((at(kStep) - at(0)) / kStep, leaving, 0.2F);
  ExpectNear((at(1) - at(1 - kStep)) / kStep, arriving, 0.2F);
  // Without tangents only the weight of b counts: 3 * 0.0625 - 2 * 0.015625 = 0.15625.
  ExpectNear(Hermite(a, {}, b, {}, 0.25F), Lerp(a, b, 0.15625F));
}

TEST(Matrix4, QuarterTurnsGoYToZToXToY) {
  ExpectNear(TransformPoint(kY, CMatrix4::RotationX(kPi / 2)), kZ);
  ExpectNear(TransformPoint(kZ, CMatrix4::RotationY(kPi / 2)), kX);
  ExpectNear(TransformPoint(kX, CMatrix4::RotationZ(kPi / 2)), kY);
  EXPECT_EQ(CMatrix4::RotationAxis({}, 1), CMatrix4{});
}

TEST(Matrix4, AProductDoesItsLeftSideFirst) {
  const CMatrix4 turn = CMatrix4::RotationZ(kPi / 2);
  const CMatrix4 move = CMatrix4::Translation({5, 0, 0});
  // Turning first takes x to y and then adds 5 along x. Moving first gives (6, 0, 0), which the
  // turn takes to (0, 6, 0).
  ExpectNear(TransformPoint(kX, turn * move), {5, 1, 0});
  ExpectNear(TransformPoint(kX, move * turn), {0, 6, 0});
  ExpectNear(TransformNormal(kX, move * turn), kY);

  // The target is once the left and once the right factor, which would spoil the result if it were
  // written while still being read.
  CMatrix4 product = turn;
  product.Multiply(product, move);
  EXPECT_EQ(product, turn * move);
  product = move;
  product.Multiply(turn, product);
  EXPECT_EQ(product, turn * move);

  CVector3 point = kX;
  point.SetTransformed(point, turn * move);
  ExpectNear(point, {5, 1, 0});
}

TEST(Matrix4, TheInverseUndoesEverything) {
  const CMatrix4 matrix = CMatrix4::Scaling({0.001F, 2, 3}) * CMatrix4::RotationAxis({1, 2, 3}, 2) *
                          CMatrix4::Translation({100, -50, 7});
  // Undoing the scale of 0.001 brings factors of 1000 into the inverse, and these enlarge the
  // rounding errors.
  ExpectNear(matrix * matrix.Inverse(), {}, 1e-4F);
  const CMatrix4 rotation = CMatrix4::RotationAxis({1, 2, 3}, 2);
  ExpectNear(rotation.Inverse(), rotation.Transpose());
  const CMatrix4 projection = CMatrix4::Perspective(1, 1.5F, 0.1F, 100);  // zeros on its diagonal
  ExpectNear(projection * projection.Inverse(), {});
  // A scale of 0 flattens y, which nothing can undo.
  EXPECT_EQ(CMatrix4::Scaling({1, 0, 1}).Inverse(), CMatrix4{});
}

TEST(Matrix4, TheEyeLooksAlongZ) {
  const CMatrix4 view = CMatrix4::LookAt({1, 2, 3}, {1, 2, 8}, kY);
  ExpectNear(TransformPoint({1, 2, 3}, view), {});
  ExpectNear(TransformPoint({2, 4, 8}, view), {1, 2, 5});
  const CMatrix4 side_view = CMatrix4::LookAt({5, 0, 0}, {}, kY);
  ExpectNear(TransformPoint({}, side_view), {0, 0, 5});
  // Seen from +x towards the origin with y up, the world's +z lies to the right and so becomes x.
  ExpectNear(TransformPoint({0, 0, 1}, side_view), {1, 0, 5});
}

TEST(Matrix4, ProjectionsFillTheirView) {
  const CMatrix4 off_center = CMatrix4::PerspectiveOffCenter(-1, 3, -2, 1, 0.5F, 10);
  ExpectNear(ProjectPoint({-1, -2, 0.5F}, off_center), {-1, -1, 0});
  // The far plane is 20 times as far away as the near one, so the edges 3 and 1 have grown to 60
  // and 20 there.
  ExpectNear(ProjectPoint({3 * 20, 1 * 20, 10}, off_center), {1, 1, 1});
  const CMatrix4 perspective = CMatrix4::Perspective(kPi / 2, 2, 1, 10);
  // At z = 2 the view reaches 2 up and, with an aspect of 2, 4 to the right, so this point lies in
  // its corner.
  ExpectNear(ProjectPoint({4, 2, 2}, perspective), {1, 1, 5.0F / 9});
  const CMatrix4 orthographic = CMatrix4::Orthographic(4, 2, -100, 100);
  ExpectNear(ProjectPoint({2, -1, 0}, orthographic), {1, -1, 0.5F});
}

TEST(Quaternion, TurnsAsItsMatrixDoes) {
  for (const CQuaternion& a : kRotations) {
    const CMatrix4 matrix = RotationMatrixFromQuaternion(a);
    ExpectNear(RotationMatrixFromQuaternion(QuaternionFromMatrix(matrix)), matrix);
    for (const CQuaternion& b : kRotations) {
      ExpectNear(RotationMatrixFromQuaternion(QuaternionProduct(a, b)),
                 matrix * RotationMatrixFromQuaternion(b));
    }
    ExpectNear(RotationMatrixFromQuaternion(QuaternionProduct(a, a.Conjugate())), {});
  }
  ExpectNear(RotationMatrixFromQuaternion(QuaternionFromAxis({1, 2, 3}, 2)),
             CMatrix4::RotationAxis({1, 2, 3}, 2));
  ExpectNear(RotationMatrixFromQuaternion(QuaternionFromYawPitchRoll(1, 2, 3)),
             CMatrix4::RotationZ(3) * CMatrix4::RotationX(2) * CMatrix4::RotationY(1));
}

TEST(Quaternion, SlerpTakesTheShorterWayAtAnEvenPace) {
  const auto turn = [](float angle) { return QuaternionFromAxis(kY, angle); };
  const auto expect_turn = [&](const CQuaternion& found, float angle) {
    ExpectNear(RotationMatrixFromQuaternion(found), CMatrix4::RotationY(angle));
  };
  // A quarter of the way from 0.2 to 1.4 is 0.2 + 0.25 * 1.2 = 0.5.
  expect_turn(QuaternionSlerp(turn(0.2F), turn(1.4F), 0.25F), 0.5F);
  // These two are so close that the straight line replaces the sines.
  expect_turn(QuaternionSlerp(turn(0.2F), turn(0.201F), 0.5F), 0.2005F);
  const CQuaternion b = turn(1.4F);
  // The negated b is the same rotation, so the path and the result must not change.
  expect_turn(QuaternionSlerp(turn(0.2F), {-b.x, -b.y, -b.z, -b.w}, 0.25F), 0.5F);
  // From -3 to 3 the short way leads through half a turn, about 0.28 in all, and not back through
  // 0.
  expect_turn(QuaternionSlerp(turn(-3), turn(3), 0.5F), kPi);
}

TEST(Quaternion, TakesOneDirectionToTheOther) {
  const CVector3 directions[] = {kX, kY, kZ, -kX, -kY, -kZ, {1, 2, 3}, {-1, -2, -3}, {0, 0.1F, -9}};
  // The pairs include equal and opposite directions, so both the half-way method and the half turn
  // about a chosen axis are used.
  for (const CVector3& from : directions) {
    for (const CVector3& to : directions) {
      const CMatrix4 turn = RotationMatrixFromQuaternion(QuaternionFromVectors(from, to));
      ExpectNear(TransformPoint(Normalized(from), turn), Normalized(to));
    }
  }
  const CQuaternion about_y = QuaternionFromVectors(kX, -kX, &kY);
  // A half turn about the given axis leaves that axis in place; one about another perpendicular
  // axis would also take x to -x but move y.
  ExpectNear(TransformPoint(kY, RotationMatrixFromQuaternion(about_y)), kY);
  EXPECT_EQ(QuaternionFromVectors({}, kX), CQuaternion{});
}

TEST(Quaternion, EulerAnglesOfPlainTurns) {
  ExpectNear(QuaternionToEuler(QuaternionFromAxis(kX, 0.5F)), {-0.5F, 0, 0});
  ExpectNear(QuaternionToEuler(QuaternionFromAxis(kY, 2.5F)), {0, -2.5F, 0});
  ExpectNear(QuaternionToEuler(QuaternionFromAxis(kZ, -2.5F)), {0, 0, 2.5F});
  // A quarter turn lies at the pole, where the result comes from the separate branch with z at 0.
  ExpectNear(QuaternionToEuler(QuaternionFromAxis(kX, kPi / 2)), {-kPi / 2, 0, 0});
}

TEST(Plane, GoesThroughItsPointsAndCutsLines) {
  const CVector3 points[] = {{1, 0, 2}, {0, 3, 1}, {2, 2, -1}};
  const CPlane plane = PlaneFromThreePoints(points[0], points[1], points[2]);
  const CVector3 normal{plane.a, plane.b, plane.c};
  EXPECT_NEAR(normal.Length(), 1, 1e-6F);
  for (const CVector3& point : points) EXPECT_NEAR(Dot(normal, point) + plane.d, 0, 1e-5F);
  ExpectNear(normal, Normalized(Cross(points[1] - points[0], points[2] - points[0])));

  // In this order the cross product is that of z and x, which points up along y.
  const CPlane floor = PlaneFromThreePoints({0, 1, 0}, {0, 1, 1}, {1, 1, 0});
  ExpectNear({floor.a, floor.b, floor.c}, kY);
  // The line falls by 1 for each step along x, so from height 3 it reaches height 1 at x = 2. The
  // next line stays at height 3 and gives back its first point.
  ExpectNear(IntersectLinePlane(floor, {0, 3, 0}, {1, 2, 0}), {2, 1, 0});
  ExpectNear(IntersectLinePlane(floor, {0, 3, 0}, {1, 3, 0}), {0, 3, 0});
}

}  // namespace
