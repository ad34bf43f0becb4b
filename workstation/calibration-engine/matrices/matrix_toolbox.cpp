/*
 * Implements elementwise masks, construction, selection, statistics and set operations on RMatrix,
 * mostly as small functions that return a new matrix. Comparisons and logical operators go through
 * the two Mask templates, and the column statistics through Reduce, which decides between one
 * result and one per column. Selections by list turn a mask into indices first and then share
 * Select. Set operations read the first row into a std::vector, work there and return a sorted
 * row. Missing entries are marked by the value MATRIX_NAN, which the ordering comparisons and Sum
 * treat specially.
 */
#include "workstation/calibration-engine/matrices/matrix_toolbox.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

template <class Condition>
RMatrix Mask(const RMatrix& a, Condition condition) {
  return a.Values().unaryExpr([&](double x) { return condition(x) ? 1.0 : 0.0; });
}

// Elements are reduced to zero or non-zero before the condition sees them. That is why Xor can use
// not_equal_to: 2 and 5 both count as true and give 0. The loops follow the size of a, so b must
// be at least as large.
template <class Condition>
RMatrix Mask(const RMatrix& a, const RMatrix& b, Condition condition) {
  RMatrix mask(a.Rows(), a.Cols());
  for (int c = 0; c < a.Cols(); ++c) {
    for (int r = 0; r < a.Rows(); ++r) {
      mask.At(r, c) = condition(a.At(r, c) != 0, b.At(r, c) != 0) ? 1 : 0;
    }
  }
  return mask;
}

// One value for a vector, one per column for any other matrix.
template <class Reduction>
RMatrix Reduce(const RMatrix& a, Reduction reduction) {
  // Without elements the result is a single 0 whatever the reduction, so All and Prod of an empty
  // matrix give 0, not 1.
  if (a.IsEmpty()) return RMatrix(1, 1);
  if (a.IsVector()) {
    RMatrix result(1, 1);
    // reshaped() turns a row or a column into an expression that is a column vector at compile
    // time, which Eigen requires for the range loop in Sum.
    result.At(0) = reduction(a.Values().reshaped());
    return result;
  }
  RMatrix result(1, a.Cols());
  for (int c = 0; c < a.Cols(); ++c) result.At(c) = reduction(a.Values().col(c));
  return result;
}

RMatrix RowOf(const std::vector<double>& values) {
  return Eigen::Map<const Eigen::RowVectorXd>(values.data(), static_cast<int>(values.size()));
}

// Only row 0 is read, so the set functions ignore further rows, and a column vector contributes
// just its first element.
std::vector<double> FirstRow(const RMatrix& a) {
  std::vector<double> row(a.Cols());
  for (int c = 0; c < a.Cols(); ++c) row[c] = a.At(0, c);
  return row;
}

RMatrix AsIndices(const RMatrix& list) { return IsMask(list) ? Find(list) : list; }

}  // namespace

RMatrix And(const RMatrix& a, const RMatrix& b) { return Mask(a, b, std::logical_and<>()); }
RMatrix Or(const RMatrix& a, const RMatrix& b) { return Mask(a, b, std::logical_or<>()); }
RMatrix Xor(const RMatrix& a, const RMatrix& b) { return Mask(a, b, std::not_equal_to<>()); }
RMatrix Not(const RMatrix& a) { return a == 0; }
// Missing values are found by equality, so the marker has to be a number that equals itself; an
// IEEE NaN would never match.
RMatrix IsNaN(const RMatrix& a) { return a == MATRIX_NAN; }
double IsNaN(double x) { return x == MATRIX_NAN ? 1 : 0; }

RMatrix operator==(const RMatrix& a, double x) {
  return Mask(a, [x](double y) { return y == x; });
}
RMatrix operator!=(const RMatrix& a, double x) {
  return Mask(a, [x](double y) { return y != x; });
}
// The marker is an ordinary number to the processor, so each ordering comparison must exclude it
// explicitly or it would be ranked like a measured value.
RMatrix operator<(const RMatrix& a, double x) {
  return Mask(a, [x](double y) { return y != MATRIX_NAN && y < x; });
}
RMatrix operator>(const RMatrix& a, double x) {
  return Mask(a, [x](double y) { return y != MATRIX_NAN && y > x; });
}
RMatrix operator<=(const RMatrix& a, double x) {
  return Mask(a, [x](double y) { return y != MATRIX_NAN && y <= x; });
}
RMatrix operator>=(const RMatrix& a, double x) {
  return Mask(a, [x](double y) { return y != MATRIX_NAN && y >= x; });
}

RMatrix All(const RMatrix& a) {
  return Reduce(a, [](const auto& values) { return (values.array() != 0).all() ? 1.0 : 0.0; });
}

RMatrix Zeros(int rows, int cols) { return RMatrix(rows, cols); }

RMatrix Ones(int rows, int cols) {
  RMatrix ones(rows, cols);
  ones.Values().setOnes();
  return ones;
}

RMatrix Eye(int rows, int cols) {
  RMatrix identity(rows, cols == 0 ? rows : cols);
  identity.Values().diagonal().setOnes();
  return identity;
}

// Both ends are included: Range(3, 4) has the two elements 3 and 4, and a last one below first
// gives a row without columns.
RMatrix Range(int first, int last) {
  RMatrix range(1, last - first + 1);
  for (int i = 0; i < range.Count(); ++i) range.At(i) = first + i;
  return range;
}

RMatrix Transpose(const RMatrix& a) { return a.Values().transpose(); }

int Size(const RMatrix& a, int dimension) {
  return dimension == 1 ? a.Rows() : dimension == 2 ? a.Cols() : 0;
}

// Stacks the columns on top of each other, the first column on top.
RMatrix ToColumn(const RMatrix& a) { return a.Values().reshaped(); }

RMatrix Reshape(const RMatrix& a, int rows, int cols) {
  RMatrix reshaped = a;
  reshaped.Resize(rows, cols);
  return reshaped;
}

RMatrix Repmat(const RMatrix& a, int m, int n) { return a.Values().replicate(m, n); }

RMatrix Kron(const RMatrix& a, const RMatrix& b) {
  RMatrix product(a.Rows() * b.Rows(), a.Cols() * b.Cols());
  for (int j = 0; j < a.Cols(); ++j) {
    for (int i = 0; i < a.Rows(); ++i) {
      // Each element of a scales a whole copy of b. With a 2 x 2 and b 3 x 3, element (1, 0) fills
      // rows 3 to 5 and columns 0 to 2 of the 6 x 6 product.
      product.Values().block(i * b.Rows(), j * b.Cols(), b.Rows(), b.Cols()) =
          a.At(i, j) * b.Values();
    }
  }
  return product;
}

RMatrix Diag(const RMatrix& a) {
  if (a.IsVector()) return Eigen::MatrixXd(a.Values().reshaped().asDiagonal());
  return a.Values().diagonal();
}

// The last indices are included only if the step reaches them: rows 0 to 5 with step 2 give 5 / 2
// + 1 = 3 rows, namely 0, 2 and 4. Reversed bounds give an empty matrix, and the steps must not be
// 0.
RMatrix SubMatrix(const RMatrix& a, int r0, int r1, int c0, int c1, int row_step, int col_step) {
  if (r1 < r0 || c1 < c0) return RMatrix();
  RMatrix part((r1 - r0) / row_step + 1, (c1 - c0) / col_step + 1);
  for (int c = 0; c < part.Cols(); ++c) {
    for (int r = 0; r < part.Rows(); ++r) {
      part.At(r, c) = a.At(r0 + r * row_step, c0 + c * col_step);
    }
  }
  return part;
}

// Takes the indices in the order given, so rows {2, 0, 0} reorder and repeat. Fractions are cut
// off by the cast.
RMatrix Select(const RMatrix& a, const RMatrix& rows, const RMatrix& cols) {
  RMatrix selected(rows.Count(), cols.Count());
  for (int j = 0; j < cols.Count(); ++j) {
    for (int i = 0; i < rows.Count(); ++i) {
      selected.At(i, j) = a.At(static_cast<int>(rows.At(i)), static_cast<int>(cols.At(j)));
    }
  }
  return selected;
}

RMatrix SelectCols(const RMatrix& a, int r0, int r1, const RMatrix& cols) {
  return Select(a, Range(r0, r1), AsIndices(cols));
}

RMatrix SelectRows(const RMatrix& a, const RMatrix& rows, int c0, int c1) {
  return Select(a, AsIndices(rows), Range(c0, c1));
}

bool IsMask(const RMatrix& a) {
  // Short lists of zeros and ones are ambiguous, so up to two elements always count as indices:
  // {0, 1} selects places 0 and 1. The mask {1, 0, 1} becomes the indices {0, 2} in AsIndices.
  return a.Count() > 2 && (a.Values().array() == 0 || a.Values().array() == 1).all();
}

RMatrix Gather(const RMatrix& a, const RMatrix& indices) {
  RMatrix gathered(1, indices.Count());
  for (int i = 0; i < indices.Count(); ++i) {
    gathered.At(i) = a.At(static_cast<int>(indices.At(i)));
  }
  return gathered;
}

// The count is a quotient of differences, so a negative step walks backwards: from 5 to 1 by -2
// gives (1 - 5) / -2 + 1 = 3 elements at 5, 3 and 1.
RMatrix GatherRange(const RMatrix& a, int first, int last, int step) {
  RMatrix gathered(1, (last - first) / step + 1);
  for (int i = 0; i < gathered.Count(); ++i) gathered.At(i) = a.At(first + i * step);
  return gathered;
}

RMatrix Find(const RMatrix& a) {
  std::vector<double> found;
  for (int i = 0; i < a.Count(); ++i) {
    if (a.At(i) != 0) found.push_back(i);
  }
  return RowOf(found);
}

int FindRowsCols(const RMatrix& a, RMatrix& rows, RMatrix& cols) {
  if (a.IsVector()) return a.Cols();
  for (int c = 0; c < a.Cols(); ++c) {
    for (int r = 0; r < a.Rows(); ++r) {
      if (a.At(r, c) == 0) continue;
      // Both lists grow together, so entry k of rows and entry k of cols describe the same
      // element.
      rows.AppendValue(r);
      cols.AppendValue(c);
    }
  }
  return a.Cols();
}

void SwapCols(RMatrix& a, int i, int j) {
  // An index outside the matrix leaves it unchanged.
  if (std::min(i, j) < 0 || std::max(i, j) >= a.Cols()) return;
  a.Values().col(i).swap(a.Values().col(j));
}

RMatrix Dehomogenize(const RMatrix& points) {
  const RMatrix third = SubMatrix(points, 2, 2, 0, points.Cols() - 1);
  // The third row is repeated twice so that x and y are each divided by the third coordinate of
  // their own point.
  return SubMatrix(points, 0, 1, 0, points.Cols() - 1) / Repmat(third, 2, 1);
}

RMatrix Sum(const RMatrix& a) {
  return Reduce(a, [](const auto& values) {
    double sum = 0;
    for (double x : values) {
      // One missing value makes the whole sum missing, since adding the marker as a number would
      // give a meaningless total. Both returns must be double for the lambda's type to be deduced.
      if (x == MATRIX_NAN) return MATRIX_NAN;
      sum += x;
    }
    return sum;
  });
}

RMatrix Prod(const RMatrix& a) {
  return Reduce(a, [](const auto& values) { return values.prod(); });
}

RMatrix Mean(const RMatrix& a) {
  return Reduce(a, [](const auto& values) { return values.mean(); });
}

RMatrix Std(const RMatrix& a, int flag) {
  return Reduce(a, [flag](const auto& values) {
    // For {1, 3} the squared deviations add up to 2: flag 1 divides by 2 and gives 1, any other
    // flag divides by 1 and gives about 1.414. A single value without flag 1 would divide by 0 and
    // gives 0 instead.
    const double divisor = static_cast<double>(values.size()) - (flag == 1 ? 0 : 1);
    if (divisor == 0) return 0.0;
    return std::sqrt((values.array() - values.mean()).square().sum() / divisor);
  });
}

// Runs through the linear index over the whole matrix, so unlike Sum it doesn't start again at
// each column.
RMatrix CumSum(const RMatrix& a) {
  RMatrix sums = a;
  for (int i = 1; i < sums.Count(); ++i) sums.At(i) += sums.At(i - 1);
  return sums;
}

double RowMax(const RMatrix& a, int r) {
  double largest = 0;
  for (int c = 0; c < a.Cols(); ++c) largest = std::max(largest, a.At(r, c));
  return largest;
}

int RowArgMax(const RMatrix& a, int r) {
  int best = 0;
  double largest = 0;
  for (int c = 0; c < a.Cols(); ++c) {
    // Skipping equal values keeps the first of several equal maxima.
    if (a.At(r, c) <= largest) continue;
    largest = a.At(r, c);
    best = c;
  }
  return best;
}

double Min(const RMatrix& a, int& index) {
  index = 0;
  // Anything but a vector isn't searched: the result is its first element, with index 0.
  if (!a.IsVector()) return a.At(0, 0);
  for (int i = 1; i < a.Count(); ++i) {
    // The strict comparison keeps the first of equal minima.
    if (a.At(i) < a.At(index)) index = i;
  }
  return a.At(index);
}

double Trace(const RMatrix& a) { return a.Values().trace(); }

int CompareAscending(double a, double b) { return a > b ? 1 : a < b ? -1 : 0; }

// Sorts all elements as one list and then looks up each sorted value in the untouched a, which
// takes quadratic time. For {5, 2, 5} the values become {2, 5, 5} and the index {1, 2, 2}, so the
// index is not a permutation when values repeat.
RMatrix Sort(const RMatrix& a, RMatrix& index) {
  RMatrix sorted = a;
  std::sort(sorted.Values().reshaped().begin(), sorted.Values().reshaped().end());
  index = RMatrix(a.Count(), 1);
  for (int i = 0; i < sorted.Count(); ++i) {
    // Equal values all report the last place that holds them.
    for (int source = 0; source < a.Count(); ++source) {
      if (a.At(source) == sorted.At(i)) index.At(i) = source;
    }
  }
  return sorted;
}

RMatrix SetDiff(const RMatrix& a, const RMatrix& b) {
  const std::vector<double> excluded = FirstRow(b);
  std::vector<double> left = FirstRow(a);
  // Repeated values of a that b lacks all stay: {3, 1, 3} without {1} gives {3, 3}.
  std::erase_if(left, [&](double x) { return std::ranges::count(excluded, x) > 0; });
  std::ranges::sort(left);
  return RowOf(left);
}

RMatrix Intersect(const RMatrix& a, const RMatrix& b) {
  const std::vector<double> others = FirstRow(b);
  std::vector<double> common;
  // Each element of a enters as often as b holds it, and not at all when b lacks it: {1, 2} with
  // {2, 2, 3} gives {2, 2}.
  for (double x : FirstRow(a)) common.insert(common.end(), std::ranges::count(others, x), x);
  std::ranges::sort(common);
  return RowOf(common);
}

RMatrix Union(const RMatrix& a, const RMatrix& b) {
  std::vector<double> all = FirstRow(a);
  const std::vector<double> others = FirstRow(b);
  all.insert(all.end(), others.begin(), others.end());
  // std::unique removes only neighbouring duplicates, so the sort has to come first.
  std::ranges::sort(all);
  all.erase(std::unique(all.begin(), all.end()), all.end());
  return RowOf(all);
}

RMatrix RemoveValue(const RMatrix& a, double v) {
  std::vector<double> left = FirstRow(a);
  std::erase(left, v);
  std::ranges::sort(left);
  return RowOf(left);
}

RMatrix NormalizingTransform(const RMatrix& points) {
  const RMatrix flat = points.Rows() == 3 ? Dehomogenize(points) : points;
  const Eigen::Vector2d centroid = flat.Values().topRows<2>().rowwise().mean();
  const double distance = (flat.Values().topRows<2>().colwise() - centroid).colwise().norm().mean();
  // Dividing by this scale brings the mean distance to sqrt(2): a mean of 2 * sqrt(2) gives scale
  // 2, and every distance is halved.
  const double scale = distance / std::sqrt(2.0);
  Eigen::Matrix3d transform;
  // The translation is divided by the scale as well, because the matrix scales a point before it
  // shifts it. The centroid then lands on x / scale - x / scale = 0.
  transform << 1 / scale, 0, -centroid.x() / scale,  //
      0, 1 / scale, -centroid.y() / scale,           //
      0, 0, 1;
  return transform;
}
