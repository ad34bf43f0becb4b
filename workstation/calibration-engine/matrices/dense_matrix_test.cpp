#include "workstation/calibration-engine/matrices/dense_matrix.h"

#include <gtest/gtest.h>

#include <vector>

#include "workstation/calibration-engine/matrices/matrix_toolbox.h"

namespace {

RMatrix Matrix(int rows, int cols, std::vector<double> by_columns) {
  return Eigen::Map<const Eigen::MatrixXd>(by_columns.data(), rows, cols);
}

void ExpectEqual(const RMatrix& actual, const RMatrix& expected) {
  ASSERT_EQ(actual.Rows(), expected.Rows());
  ASSERT_EQ(actual.Cols(), expected.Cols());
  EXPECT_EQ(actual.Values(), expected.Values());
}

class DenseMatrix : public testing::Test {
 protected:
  DenseMatrix() { MATRIX_ERROR = 0; }
};

TEST_F(DenseMatrix, AWriteOutsideGrowsTheMatrixAndIsCounted) {
  RMatrix a = Matrix(2, 2, {1, 2, 3, 4});
  a.At(3, 1) = 5;
  ExpectEqual(a, Matrix(4, 2, {1, 2, 0, 0, 3, 4, 0, 5}));
  EXPECT_EQ(MATRIX_ERROR, 1);

  struct Case {
    int rows, cols, grown_rows, grown_cols;
  };
  for (const Case& c : {Case{1, 2, 1, 6}, Case{3, 1, 6, 1}, Case{2, 2, 2, 2}, Case{0, 0, 1, 6}}) {
    RMatrix b(c.rows, c.cols);
    b.At(5) = 1;
    EXPECT_EQ(b.Rows(), c.grown_rows);
    EXPECT_EQ(b.Cols(), c.grown_cols);
  }
  EXPECT_EQ(MATRIX_ERROR, 5);
}

TEST_F(DenseMatrix, AReadOutsideIsZeroAndIsCounted) {
  const RMatrix a = Matrix(1, 2, {1, 2});
  EXPECT_EQ(a.At(0, 2), 0);
  EXPECT_EQ(a.At(7), 0);
  EXPECT_EQ(MATRIX_ERROR, 2);
}

TEST_F(DenseMatrix, ResizingKeepsTheStorageOrder) {
  RMatrix a = Matrix(3, 2, {1, 2, 3, 4, 5, 6});
  a.Resize(2, 3);
  ExpectEqual(a, Matrix(2, 3, {1, 2, 3, 4, 5, 6}));
  a.Resize(2, 4);
  ExpectEqual(a, Matrix(2, 4, {1, 2, 3, 4, 5, 6, 0, 0}));
  EXPECT_TRUE(RMatrix(0, 5).IsEmpty());
  EXPECT_EQ(RMatrix(0, 5).Cols(), 0);
}

TEST_F(DenseMatrix, ArithmeticCarriesMissingValues) {
  const RMatrix a = Matrix(1, 3, {1, MATRIX_NAN, 4});
  ExpectEqual(a + 1, Matrix(1, 3, {2, MATRIX_NAN, 5}));
  ExpectEqual(-a, Matrix(1, 3, {-1, MATRIX_NAN, -4}));
  ExpectEqual(a / Matrix(1, 3, {0, 1, 2}), Matrix(1, 3, {MATRIX_NAN, MATRIX_NAN, 2}));
  ExpectEqual(a * 0 / 0, Matrix(1, 3, {MATRIX_NAN, MATRIX_NAN, MATRIX_NAN}));
  ExpectEqual(Pow(a, 0.5), Matrix(1, 3, {1, MATRIX_NAN, 2}));
  EXPECT_EQ(Dot(a, Matrix(3, 1, {1, 1, 1})).At(0), MATRIX_NAN + 4);
  EXPECT_EQ(Dot(Matrix(1, 2, {1, MATRIX_NAN}), Matrix(2, 1, {1, 1})).At(0), MATRIX_NAN);
  EXPECT_EQ(MATRIX_ERROR, 0);
}

TEST_F(DenseMatrix, OperandsThatDoNotFitAreCountedAndIgnored) {
  RMatrix a = Matrix(2, 1, {1, 2});
  a += Matrix(1, 2, {1, 2});
  ExpectEqual(a, Matrix(2, 1, {1, 2}));
  RMatrix empty;
  empty += RMatrix();
  ExpectEqual(Dot(RMatrix(2, 3), RMatrix(2, 3)), RMatrix(2, 3));
  EXPECT_EQ(MATRIX_ERROR, 3);
}

TEST_F(DenseMatrix, AppendsBelowAndBeside) {
  RMatrix a;
  a.AppendRows(Matrix(1, 2, {1, 2}));
  a.AppendRows(Matrix(1, 2, {3, 4}));
  a.AppendCols(Matrix(2, 1, {5, 6}));
  ExpectEqual(a, Matrix(2, 3, {1, 3, 2, 4, 5, 6}));
  a.AppendRows(Matrix(1, 1, {7}));  // another width replaces the matrix
  ExpectEqual(a, Matrix(1, 1, {7}));
  a.AppendValue(8);
  ExpectEqual(a, Matrix(2, 1, {7, 8}));
}

TEST_F(DenseMatrix, SetsRowsAndColumns) {
  RMatrix a(2, 3);
  a.SetRows(Matrix(1, 2, {1, 0}), Matrix(2, 3, {1, 4, 2, 5, 3, 6}));
  ExpectEqual(a, Matrix(2, 3, {4, 1, 5, 2, 6, 3}));
  a.SetCol(1, Matrix(1, 2, {8, 9}), 0);  // a row serves as a column
  ExpectEqual(a, Matrix(2, 3, {4, 1, 8, 9, 6, 3}));
  a.SetElements(Matrix(1, 2, {0, 5}), Matrix(1, 2, {-1, -2}));
  ExpectEqual(a, Matrix(2, 3, {-1, 1, 8, 9, 6, -2}));
}

TEST_F(DenseMatrix, ComparisonsLeaveMissingValuesOut) {
  const RMatrix a = Matrix(1, 3, {1, MATRIX_NAN, 3});
  ExpectEqual(a < 2, Matrix(1, 3, {1, 0, 0}));
  ExpectEqual(a > 2, Matrix(1, 3, {0, 0, 1}));
  ExpectEqual(a == MATRIX_NAN, Matrix(1, 3, {0, 1, 0}));
  ExpectEqual(Xor(a > 2, a != 3), Matrix(1, 3, {1, 1, 1}));
}

TEST_F(DenseMatrix, SelectsByIndexAndByMask) {
  const RMatrix a = Matrix(2, 3, {1, 2, 3, 4, 5, 6});
  ExpectEqual(SelectCols(a, 0, 1, Matrix(1, 2, {0, 1})), Matrix(2, 2, {1, 2, 3, 4}));
  ExpectEqual(SelectCols(a, 0, 1, Matrix(1, 3, {0, 1, 1})), Matrix(2, 2, {3, 4, 5, 6}));
  ExpectEqual(SubMatrix(a, 0, 1, 0, 2, 1, 2), Matrix(2, 2, {1, 2, 5, 6}));
  ExpectEqual(Find(a > 3), Matrix(1, 3, {3, 4, 5}));
  RMatrix rows, cols;
  EXPECT_EQ(FindRowsCols(a > 4, rows, cols), 3);
  ExpectEqual(rows, Matrix(2, 1, {0, 1}));
  ExpectEqual(cols, Matrix(2, 1, {2, 2}));
  ExpectEqual(Dehomogenize(Matrix(3, 2, {2, 4, 2, 1, 1, 0})),
              Matrix(2, 2, {1, 2, MATRIX_NAN, MATRIX_NAN}));
}

TEST_F(DenseMatrix, ReducesVectorsWholeAndMatricesByColumn) {
  const RMatrix a = Matrix(2, 3, {1, 3, 2, 2, 0, 8});
  ExpectEqual(Sum(a), Matrix(1, 3, {4, 4, 8}));
  ExpectEqual(Mean(a), Matrix(1, 3, {2, 2, 4}));
  ExpectEqual(Prod(Matrix(3, 1, {2, 3, 4})), Matrix(1, 1, {24}));
  ExpectEqual(Sum(Matrix(1, 3, {1, MATRIX_NAN, 2})), Matrix(1, 1, {MATRIX_NAN}));
  EXPECT_DOUBLE_EQ(Std(Matrix(1, 2, {1, 3})).At(0), std::sqrt(2.0));
  EXPECT_DOUBLE_EQ(Std(Matrix(1, 2, {1, 3}), 1).At(0), 1);
  EXPECT_EQ(Std(Matrix(1, 1, {5})).At(0), 0);
  EXPECT_EQ(RowMax(-a - 1, 0), 0);
  EXPECT_EQ(RowArgMax(a, 1), 2);
}

TEST_F(DenseMatrix, SortsAndCombinesSets) {
  RMatrix index;
  ExpectEqual(Sort(Matrix(3, 1, {3, 1, 3}), index), Matrix(3, 1, {1, 3, 3}));
  ExpectEqual(index, Matrix(3, 1, {1, 2, 2}));
  ExpectEqual(Union(Matrix(1, 3, {3, 1, 3}), Matrix(1, 2, {2, 1})), Matrix(1, 3, {1, 2, 3}));
  ExpectEqual(Intersect(Matrix(1, 2, {1, 2}), Matrix(1, 2, {2, 2})), Matrix(1, 2, {2, 2}));
  ExpectEqual(SetDiff(Matrix(1, 3, {1, 1, 2}), Matrix(1, 1, {2})), Matrix(1, 2, {1, 1}));
}

TEST_F(DenseMatrix, BuildsBlocks) {
  ExpectEqual(Kron(Matrix(1, 2, {1, 2}), Matrix(2, 1, {1, 3})), Matrix(2, 2, {1, 3, 2, 6}));
  ExpectEqual(Repmat(Matrix(1, 2, {1, 2}), 2, 1), Matrix(2, 2, {1, 1, 2, 2}));
  ExpectEqual(Diag(Matrix(1, 2, {1, 2})), Matrix(2, 2, {1, 0, 0, 2}));
  ExpectEqual(Diag(Matrix(2, 2, {1, 0, 0, 2})), Matrix(2, 1, {1, 2}));
  ExpectEqual(Range(2, 4), Matrix(1, 3, {2, 3, 4}));
}

TEST_F(DenseMatrix, NormalisesPointsToTheOriginAndAMeanDistance) {
  const RMatrix moved =
      Dot(NormalizingTransform(Matrix(2, 2, {0, 0, 2, 0})), Matrix(3, 2, {0, 0, 1, 2, 0, 1}));
  EXPECT_NEAR(moved.At(0, 0), -std::sqrt(2.0), 1e-12);
  EXPECT_NEAR(moved.At(0, 1), std::sqrt(2.0), 1e-12);
}

}  // namespace
