/*
 * Checks the matrix on small integer cases worked out by hand, and its rotations through their
 * effect on the axes or by composing and taking them apart again. Exact comparisons are used where
 * the arithmetic is exact or both sides run the same steps; elsewhere a tolerance absorbs
 * rounding.
 */
#include "camera-library/core/math/matrix.h"

#include <gtest/gtest.h>

#include <cmath>

#include "camera-library/core/math/angle.h"
#include "camera-library/core/math/quaternion.h"
#include "camera-library/core/toolkit/error.h"

namespace Core {
namespace {

void ExpectNear(const Vector& a, const Vector& b, double tolerance = 1e-12) {
  EXPECT_LE(a.Distance(b), tolerance) << a.X() << " " << a.Y() << " " << a.Z();
}

// The vector comes in by value, so the caller's own isn't turned.
Vector Rotated(const Matrix& rotation, Vector v) { return v *= rotation; }

TEST(Matrix, MultipliesMatricesThatFit) {
  const double left[] = {1, 2, 3, 4, 5, 6};
  const double right[] = {7, 8, 9, 10, 11, 12};
  // The first element is 1 * 7 + 2 * 9 + 3 * 11 = 58, the last 4 * 8 + 5 * 10 + 6 * 12 = 154.
  const double expected[] = {58, 64, 139, 154};
  Matrix product;
  product.Multiply(Matrix(2, 3, left), Matrix(3, 2, right));
  ASSERT_EQ(product.Rows(), 2);
  ASSERT_EQ(product.Columns(), 2);
  for (int i = 0; i < 4; ++i) EXPECT_EQ(product[i], expected[i]);
  // Target and both operands are the same object, so writing elements in place would spoil the
  // ones still to be read.
  product.Multiply(product, product);
  EXPECT_EQ(product[0], 58 * 58 + 64 * 139);
}

TEST(Matrix, ThrowsForShapesThatDoNotFit) {
  Matrix column(4, 1, nullptr);
  Matrix square;
  EXPECT_THROW(square.Multiply(column, square), Vistrel::Error);
  EXPECT_THROW(square.Cross(square, square), Vistrel::Error);
  // Twenty elements are just too many. The next case has 2^32 of them, a count that doesn't fit in
  // a 32-bit int, and the one after has fitting operands but a product of 25.
  EXPECT_THROW(Matrix(5, 4, nullptr), Vistrel::Error);
  EXPECT_THROW(Matrix(1 << 16, 1 << 16, nullptr), Vistrel::Error);
  EXPECT_THROW(Matrix().Multiply(Matrix(5, 1, nullptr), Matrix(1, 5, nullptr)), Vistrel::Error);
  Matrix::VectorPtr three, four;
  // A row of the 3x3 matrix has three elements, the column of the 4x1 four.
  square.Row(three, 0);
  column.Column(four, 0);
  EXPECT_THROW(Matrix::Dot(three, four), Vistrel::Error);
  EXPECT_THROW(square.Row(three, 3), Vistrel::Error);
}

TEST(Matrix, TransposesOnlySquares) {
  const double values[] = {1, 2, 3, 4};
  Matrix square(2, 2, values);
  square.Transpose();
  EXPECT_EQ(square[1], 3);
  EXPECT_EQ(square[2], 2);
  // Only the first three of the four values are copied.
  Matrix column(3, 1, values);
  column.Transpose();
  EXPECT_EQ(column.Rows(), 3);
  EXPECT_EQ(column[1], 2);
}

TEST(Matrix, ColumnsCanBeReadAndReplaced) {
  Matrix m;
  // The matrix is now 1 1 0, 0 2 0, 0 2 1 by rows. Its squares add up to 1 + 1 + 4 + 4 + 1 = 11,
  // the norm expected below.
  m.set_Column(Matrix(Vector(1, 2, 2)), 1);
  Matrix::VectorPtr column, row;
  m.Column(column, 1);
  m.Row(row, 2);
  EXPECT_EQ(Matrix::Dot(column, column), 9);
  EXPECT_EQ(Matrix::Dot(row, column), 0 * 1 + 2 * 2 + 1 * 2);
  EXPECT_EQ(m.Norm(), std::sqrt(11.0));
}

TEST(Matrix, YawPitchAndRollTurnAboutTheirAxes) {
  Matrix yaw, pitch, roll;
  yaw.CreateFromYPR(90, 0, 0);
  pitch.CreateFromYPR(0, 90, 0);
  roll.CreateFromYPR(0, 0, 90);
  // Yaw takes x to -z, pitch takes x to y and roll takes y to z. These signs fix the direction of
  // each turn.
  ExpectNear(Rotated(yaw, {1, 0, 0}), {0, 0, -1}, 1e-9);
  ExpectNear(Rotated(pitch, {1, 0, 0}), {0, 1, 0}, 1e-9);
  ExpectNear(Rotated(roll, {0, 1, 0}), {0, 0, 1}, 1e-9);

  Matrix combined, expected;
  combined.CreateFromYPR(30, 20, 10);
  yaw.CreateFromYPR(30, 0, 0);
  pitch.CreateFromYPR(0, 20, 0);
  // The middle argument is the roll here, so this also checks the order of CreateFromYRP.
  roll.CreateFromYRP(0, 10, 0);
  // The second call gets expected by reference and reads yaw * pitch from it, then replaces it
  // with the full product.
  expected.Multiply(yaw, pitch).Multiply(expected, roll);
  for (int i = 0; i < 9; ++i) EXPECT_NEAR(combined[i], expected[i], 1e-15) << i;
}

TEST(Matrix, DecompositionsReturnTheAnglesInRadians) {
  Matrix m;
  double a, b, c;
  m.CreateFromYPR(30, 20, 10);
  m.get_YPR(a, b, c);
  EXPECT_NEAR(a, DegreesToRadians(30), 1e-12);
  EXPECT_NEAR(b, DegreesToRadians(20), 1e-12);
  EXPECT_NEAR(c, DegreesToRadians(10), 1e-12);

  Matrix yaw, roll, pitch;
  yaw.CreateFromYPR(30, 0, 0);
  roll.CreateFromYPR(0, 0, 10);
  pitch.CreateFromYPR(0, 20, 0);
  // Composed in the order get_YRP takes apart, which isn't the one CreateFromYPR uses.
  m.Multiply(pitch, roll).Multiply(m, yaw);
  m.get_YRP(a, b, c);
  EXPECT_NEAR(a, DegreesToRadians(30), 1e-12);
  EXPECT_NEAR(b, DegreesToRadians(10), 1e-12);
  EXPECT_NEAR(c, DegreesToRadians(20), 1e-12);

  m.Identity();
  // Without the clamp in getangle the arcsine of this would be not-a-number.
  m[3] = 1 + 1e-15;  // as products of rotations can have it
  m.get_YPR(a, b, c);
  EXPECT_NEAR(b, DegreesToRadians(90), 1e-9);
}

TEST(Matrix, FrameOfThreePoints) {
  // From a, b lies 4 along y and c lies at (0, 1, 8). The cross product is (32, 0, 0), so the
  // frame's x, y and z point along the world's y, z and x.
  const Vector a(1, 1, 1), b(1, 5, 1), c(1, 2, 9);
  Matrix frame, from_columns;
  frame.CalculateOrthogonalMatrix(a, b, c);
  ExpectNear(Rotated(frame, {1, 0, 0}), {0, 1, 0});
  ExpectNear(Rotated(frame, {0, 1, 0}), {0, 0, 1});
  ExpectNear(Rotated(frame, {0, 0, 1}), {1, 0, 0});
  from_columns.CalculateOrthogonalMatrix(Matrix(a), Matrix(b), Matrix(c));
  for (int i = 0; i < 9; ++i) EXPECT_EQ(from_columns[i], frame[i]);
}

TEST(Matrix, CombinedFramesGiveTheRotationBetweenThem) {
  Matrix rotation, found;
  rotation.CreateFromYPR(-70, 40, 110);
  const Vector a(1, 2, 3), b(4, 0, 2), c(-1, 5, 5);
  // The points turn about the origin, but the frames use only differences between points, which
  // turn by the same rotation.
  found.CombineOrthogonalMatricies(a, b, c, Rotated(rotation, a), Rotated(rotation, b),
                                   Rotated(rotation, c));
  for (int i = 0; i < 9; ++i) EXPECT_NEAR(found[i], rotation[i], 1e-12) << i;
}

TEST(Matrix, QuaternionStandsForTheSameRotationEvenNearHalfTurns) {
  // A yaw of 180 alone has the trace -1 and w = 0, and 179.9999 leaves w at about 9e-7. Both take
  // the quaternion branch that divides by another component.
  for (const double yaw : {0.0, 60.0, 179.9999, 180.0}) {
    for (const double pitch : {-80.0, 0.0, 20.0}) {
      for (const double roll : {-150.0, 0.0, 30.0, 180.0}) {
        Matrix m;
        m.CreateFromYPR(yaw, pitch, roll);
        float x, y, z, w;
        m.GetQuat(x, y, z, w);
        double back[9];
        // Comparing matrices avoids the question of sign, since q and -q give the same one.
        Quaternion{x, y, z, w}.ToOrientationMatrix(back);
        // GetQuat lets a w down to -1e-7 keep its sign, hence the margin.
        EXPECT_GE(w, -1e-6);
        for (int i = 0; i < 9; ++i) {
          EXPECT_NEAR(back[i], m[i], 1e-6) << yaw << " " << pitch << " " << roll << ": " << i;
        }
      }
    }
  }
}

}  // namespace
}  // namespace Core
