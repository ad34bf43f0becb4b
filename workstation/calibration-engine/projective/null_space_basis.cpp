/*
 * Finds the four-dimensional column space of an incomplete matrix by collecting what is
 * perpendicular to it. For each trial, ColumnSampler draws four columns with common cameras,
 * SampleBlock arranges their points so that unknown depths become free columns, and AddSample adds
 * the block's left null space to one accumulated square matrix. NullSpaceBasis then takes the
 * eigenvectors of that matrix with the smallest eigenvalues. The sampler is reused between trials;
 * its column and camera lists describe the latest draw and are valid until the next one.
 */
#include "workstation/calibration-engine/projective/null_space_basis.h"

#include <algorithm>
#include <cmath>

#include "workstation/calibration-engine/matrices/matrix_decompositions.h"
#include "workstation/calibration-engine/matrices/matrix_toolbox.h"
#include "workstation/calibration-engine/projective/measurement_matrix.h"

namespace {

using Visibility = Eigen::Array<bool, Eigen::Dynamic, Eigen::Dynamic>;  // m x n

// Whether so many of the indices fulfil the condition. Looks no further than it must.
template <typename Condition>
bool DoAtLeast(int count, const std::vector<int>& indices, Condition condition) {
  for (size_t i = 0; i < indices.size() && count > 0; ++i) count -= condition(indices[i]) ? 1 : 0;
  return count <= 0;
}

// Draws four columns that are likely to have cameras in common.
class ColumnSampler {
 public:
  ColumnSampler(const Visibility& visible, int central_camera, UniformRandom& random)
      : visible_(visible), central_(central_camera - 1), random_(random) {}

  // False when the columns have no camera in common.
  bool Draw() {
    columns_.clear();
    cameras_ = AllIndices(static_cast<int>(visible_.rows()));
    candidates_ = AllIndices(static_cast<int>(visible_.cols()));
    // Without a central camera central_ is -1; its condition then counts as met from the start,
    // and visible_ is not read at that row.
    central_done_ = central_ < 0;
    for (int remaining = kRank - 1; remaining >= 0; --remaining) {
      const int column = PickRandomColumn(candidates_, random_);
      columns_.push_back(column);
      std::erase_if(cameras_, [&](int camera) { return !visible_(camera, column); });
      if (remaining > 0) TrimSampleSets(remaining);
      // Protects the next pick as well: with fewer candidates left than picks to come, the
      // trimming has removed every camera, so PickRandomColumn doesn't meet an empty list.
      if (cameras_.empty()) return false;
    }
    return true;
  }

  const std::vector<int>& Columns() const { return columns_; }
  const std::vector<int>& CommonCameras() const { return cameras_; }

 private:
  // Drops candidates that too few of the common cameras see and cameras that see too few of the
  // candidates left, so that the picks still to come find a common view.
  void TrimSampleSets(int remaining) {
    int least_cameras = 2;
    if (!central_done_) {
      const bool two_cameras = cameras_.size() == 2;
      least_cameras = two_cameras ? 2 : 3;
      const int limit = two_cameras ? 3 : 2;
      const auto seen_by_central =
          std::ranges::count_if(columns_, [&](int column) { return visible_(central_, column); });
      // When the picks still to come just equal the number of columns the central camera lacks,
      // all of them must be ones it sees. With three or more common cameras the limit is 2: if it
      // saw neither of the first two columns, 2 == 2 - 0 restricts both remaining picks.
      if (remaining == limit - seen_by_central) {
        std::erase_if(candidates_, [&](int column) { return !visible_(central_, column); });
        central_done_ = true;
      }
    }
    std::erase_if(candidates_, [&](int column) {
      return !DoAtLeast(least_cameras, cameras_,
                        [&](int camera) { return visible_(camera, column); });
    });
    // Has to run on the reduced candidates, since a camera stays common to all four columns only
    // if it sees enough of those that can still be picked.
    std::erase_if(cameras_, [&](int camera) {
      return !DoAtLeast(remaining, candidates_,
                        [&](int column) { return visible_(camera, column); });
    });
  }

  const Visibility& visible_;
  const int central_;
  UniformRandom& random_;
  std::vector<int> columns_;
  std::vector<int> cameras_;
  std::vector<int> candidates_;
  bool central_done_ = false;
};

// The sample's columns over its common cameras, unknown depths spread out.
Eigen::MatrixXd SampleBlock(const RMatrix& m, const RMatrix& known_depths,
                            const ColumnSampler& sample) {
  const std::vector<int>& cameras = sample.CommonCameras();
  const std::vector<int> rows = ExpandImageRows(cameras, 3);
  std::vector<SpreadColumn> spread;
  int width = 0;
  for (int column : sample.Columns()) {
    std::vector<bool> known;
    for (int camera : cameras) known.push_back(known_depths.At(camera, column) != 0);
    spread.push_back(SpreadDepths(SelectBlock(m, rows, {column}), known));
    width += spread.back().block.Cols();
  }
  // Three cameras with one unknown depth among their twelve points give 9 rows and 4 + 1 columns.
  Eigen::MatrixXd block(rows.size(), width);
  int next = 0;
  for (const SpreadColumn& part : spread) {
    block.middleCols(next, part.block.Cols()) = part.block.Values();
    next += part.block.Cols();
  }
  return block;
}

void AddSample(const Eigen::MatrixXd& block, const std::vector<int>& cameras, double threshold,
               NullSpace& null_space) {
  const auto directions = static_cast<int>(block.rows() - block.cols());
  // With full column rank, rows - cols directions are perpendicular to the block. A 9 x 5 block
  // leaves four, and two cameras with all depths known (6 x 4) leave two; a single camera's 3 rows
  // leave none.
  if (directions < 1) return;
  RMatrix u, s, v;
  SvdEconomy(block, 0, u, s, v);
  const auto smallest = static_cast<int>(block.cols()) - 1;
  // In a rank-deficient block some columns of U lie outside the column space, and subtracting them
  // would lose real null directions. Samples skipped here or above count neither as used nor as
  // failed.
  if (s.At(smallest, smallest) <= threshold) return;
  // With Z the block's left null space, Z * Z' = I - U * U'.
  const std::vector<int> rows = ExpandImageRows(cameras, 3);
  null_space.normal.Values()(rows, rows) -= Dot(u, Transpose(u)).Values();
  for (int row : rows) null_space.normal.Values()(row, row) += 1;
  null_space.width += directions;
  ++null_space.used;
}

}  // namespace

int PickRandomColumn(std::vector<int>& candidates, UniformRandom& random) {
  const auto picked =
      candidates.begin() + static_cast<int>(random() * static_cast<double>(candidates.size()));
  const int column = *picked;
  candidates.erase(picked);
  return column;
}

double Binomial(int n, int k) {
  double product = 1;
  // Calculated in floating point, so that large counts don't overflow an int. C(10, 4) runs
  // through 10, 45, 120 and 210.
  for (int i = 1; i <= k; ++i) product *= static_cast<double>(n - i + 1) / i;
  return product;
}

SpreadColumn SpreadDepths(const RMatrix& column, const std::vector<bool>& known_depth) {
  const auto cameras = static_cast<int>(known_depth.size());
  const bool none_known = std::ranges::count(known_depth, true) == 0;
  SpreadColumn spread;
  // The flags {true, false, false} and {false, false, false} thus give the same 9 x 3 block, with
  // unknown positions 1 and 2.
  for (int k = none_known ? 1 : 0; k < cameras; ++k) {
    if (!known_depth[k]) spread.unknown_cameras.push_back(k);
  }
  // Relies on a new matrix being filled with zeros, since each further column is written in one
  // camera's rows only.
  spread.block = RMatrix(3 * cameras, 1 + static_cast<int>(spread.unknown_cameras.size()));
  spread.block.Values().col(0) = column.Values();
  for (int i = 1; i < spread.block.Cols(); ++i) {
    const int row = 3 * spread.unknown_cameras[i - 1];
    spread.block.Values().col(i).segment<3>(row) = column.Values().col(0).segment<3>(row);
    // The point must leave column 0, or it would also enter with a fixed depth of 1.
    spread.block.Values().col(0).segment<3>(row).setZero();
  }
  return spread;
}

NullSpace BuildNullSpace(const RMatrix& m, const RMatrix& known_depths, int central_camera,
                         int trials_per_point, double threshold, CalibrationRun& run) {
  const Visibility visible = KnownEntries(m).Values().array() != 0;
  NullSpace null_space{.normal = RMatrix(m.Rows(), m.Rows())};
  // Fewer than four columns can't form a sample. No trial runs then, the width stays 0 and
  // NullSpaceBasis gives no result.
  null_space.tried = m.Cols() < kRank ? 0 : m.Cols() * trials_per_point;
  ColumnSampler sampler(visible, central_camera, run.random);
  for (int trial = 0; trial < null_space.tried; ++trial) {
    run.ThrowIfCancelled();
    if (!sampler.Draw()) {
      ++null_space.failed;
      continue;
    }
    AddSample(SampleBlock(m, known_depths, sampler), sampler.CommonCameras(), threshold,
              null_space);
  }
  return null_space;
}

std::optional<RMatrix> NullSpaceBasis(const NullSpace& null_space, double tolerance) {
  const int rows = null_space.normal.Rows();
  if (null_space.width == 0 || rows <= kRank) return std::nullopt;
  RMatrix eigenvalues, vectors;
  EigJacobi(null_space.normal, eigenvalues, vectors);
  // The eigenvalues are squares of N's singular values. A narrow N is judged by the squares, which
  // lets it pass more easily.
  const bool narrow = null_space.width < 10 * rows;
  // Relies on ascending eigenvalues: the first four vectors form the basis, and index 4 is the
  // smallest eigenvalue outside it. This is why more than four rows are required above.
  const double smallest_outside = eigenvalues.At(kRank);
  // Rounding can push a zero eigenvalue slightly below zero, hence the clamp before the root.
  const double measure = narrow ? smallest_outside : std::sqrt(std::max(0.0, smallest_outside));
  // Written as a negation so that a NaN is rejected too.
  if (!(measure > tolerance)) return std::nullopt;
  return vectors.Values().leftCols<kRank>();
}
