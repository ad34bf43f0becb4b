/*
 * Fits a rank-4 product of cameras and points to a measurement matrix with gaps. Random column
 * samples give a null space, and from it follows a first basis with four columns; with this basis
 * the unknown depths are solved column by column and multiplied in. BasisExtension then works on
 * the scaled matrix, alternating between point coefficients and basis rows, each fitted from the
 * other. Its done flags for rows and columns carry the progress from pass to pass and finally
 * decide which cameras and points are cut out. If the basis or enough points can't be determined,
 * everything is reported as unrecovered.
 */
#include "workstation/calibration-engine/projective/matrix_completion.h"

#include <algorithm>
#include <cmath>

#include "workstation/calibration-engine/matrices/matrix_decompositions.h"
#include "workstation/calibration-engine/projective/measurement_matrix.h"
#include "workstation/calibration-engine/projective/null_space_basis.h"
#include "workstation/calibration-engine/run/engine_output.h"

namespace {

NullSpaceStats StatisticsOf(const NullSpace& null_space, int points) {
  NullSpaceStats stats;
  stats.tried = null_space.tried;
  stats.used = null_space.used;
  stats.failed = null_space.failed;
  stats.elements = null_space.normal.Rows() * null_space.width;
  if (stats.tried > 0) {
    // Relates the trials to the number of distinct four-point choices: 21 trials for 10 points are
    // 10 percent of C(10, 4) = 210. Draws may repeat, so the figure can pass 100. Trials are made
    // from four points upwards, which keeps the divisor above zero.
    stats.tried_percent = 100.0 * stats.tried / Binomial(points, kRank);
    stats.used_percent = 100.0 * stats.used / stats.tried;
  }
  return stats;
}

MatrixCompletion NothingRecovered(int cameras, int points) {
  MatrixCompletion completion;
  completion.unrecovered_cameras = AllIndices(cameras);
  completion.unrecovered_points = AllIndices(points);
  return completion;
}

// Solves basis * a = point column with the unknown depths as further unknowns, and multiplies the
// column's points by them. Without a solution these points count as missing.
void EstimateColumnDepths(const RMatrix& known_depths, const RMatrix& basis, int column,
                          RMatrix& m) {
  constexpr double kRankTolerance = 1e-9;
  // The two lists run in parallel: both are indexed by position among the seeing cameras, not by
  // camera number.
  std::vector<int> visible;
  std::vector<bool> known;
  for (int k = 0; k < known_depths.Rows(); ++k) {
    if (m.At(3 * k, column) == MATRIX_NAN) continue;
    visible.push_back(k);
    known.push_back(known_depths.At(k, column) != 0);
  }
  // With all depths known, or no camera seeing the point, the column stays as it is.
  if (std::ranges::count(known, false) == 0) return;

  const std::vector<int> rows = ExpandImageRows(visible, 3);
  const SpreadColumn spread = SpreadDepths(SelectBlock(m, rows, {column}), known);
  const auto unknowns = static_cast<int>(spread.unknown_cameras.size());
  RMatrix system = SelectBlock(basis, rows, AllIndices(kRank));
  // Every unknown depth d moves to the left side as a column -point, so that basis * a - d * point
  // equals column 0 of the block. Three seeing cameras without any known depth give 9 equations
  // for 4 + 2 unknowns, because the first point's depth is fixed at 1.
  if (unknowns > 0) system.AppendCols(-RMatrix(spread.block.Values().rightCols(unknowns)));
  // Full column rank is what makes the solution unique.
  const bool solvable =
      system.Rows() >= system.Cols() && Rank(system, kRankTolerance) == system.Cols();
  RMatrix solution;
  if (solvable) PinvSolve(system, spread.block.Values().col(0), solution);
  for (int i = 0; i < unknowns; ++i) {
    // The solution holds the four coefficients first, then the depths in the order of
    // unknown_cameras, whose positions visible turns back into camera numbers.
    auto point = m.Values().col(column).segment<3>(3 * visible[spread.unknown_cameras[i]]);
    if (solvable) {
      point *= solution.At(kRank + i);
    } else {
      // Marks all three rows, because the later fits test every row by itself while KnownEntries
      // reads just the first.
      point.setConstant(MATRIX_NAN);
    }
  }
}

// The measurements times their depths.
RMatrix EstimateMissingDepths(const RMatrix& m, const RMatrix& known_depths, const RMatrix& basis) {
  RMatrix scaled = m;
  for (int j = 0; j < m.Cols(); ++j) EstimateColumnDepths(known_depths, basis, j, scaled);
  return scaled;
}

// The four coefficients c with basis * c = values over the known values; empty when these don't
// determine them.
RMatrix FitCoefficients(const Eigen::MatrixXd& basis, const Eigen::VectorXd& values,
                        double tolerance) {
  std::vector<int> known;
  for (int i = 0; i < values.size(); ++i) {
    if (values[i] != MATRIX_NAN) known.push_back(i);
  }
  const RMatrix known_basis = basis(known, Eigen::all);
  RMatrix coefficients;
  // Fewer than four known values can't reach rank 4, so they end here with an empty result.
  if (Rank(known_basis, tolerance) == kRank) PinvSolve(known_basis, values(known), coefficients);
  return coefficients;
}

// The same, refusing coefficients that blow up where nothing is known.
RMatrix FitBoundedCoefficients(const Eigen::MatrixXd& basis, const Eigen::VectorXd& values,
                               double tolerance) {
  const RMatrix coefficients = FitCoefficients(basis, values, tolerance);
  if (coefficients.IsEmpty()) return coefficients;
  // The product also covers entries without a value. A nearly degenerate fit can match the known
  // ones and still give huge numbers there; with a tolerance of 1e-3, a magnitude above 1000 is
  // refused.
  const double largest = Dot(basis, coefficients).Values().cwiseAbs().maxCoeff();
  return largest > 1 / tolerance ? RMatrix() : coefficients;
}

void ReportFilling(const char* what, const FillOptions& options) {
  if (!options.report_errors) return;
  LogLine("Filling %s of MM which have not been computed yet...\n", what);
  ReportLine("Filling %s which have not been computed yet...\n", what);
}

// Extends the basis over the whole matrix: coefficients for every point that the basis rows
// determine, then the rows that the samples did not reach, then the points that needed these rows.
class BasisExtension {
 public:
  // Keeps references to the scaled values and the options, which must outlive this object. The
  // basis is copied, because its missing rows are filled in.
  BasisExtension(const RMatrix& scaled, const RMatrix& basis, const FillOptions& options)
      : scaled_(scaled.Values()),
        basis_(basis.Values()),
        coefficients_(Eigen::MatrixXd::Zero(kRank, scaled.Cols())),
        row_done_(scaled.Rows()),
        column_done_(scaled.Cols()),
        options_(options) {}

  // False when too few points are determined.
  bool Run() {
    for (int r = 0; r < basis_.rows(); ++r) {
      // A row of near-zero entries counts as not yet computed. The row (0.4, -0.2, 0, 0.2) has a
      // mean magnitude of 0.2 and passes a tolerance of 0.1.
      row_done_[r] = basis_.row(r).cwiseAbs().mean() > options_.rank_tolerance;
    }
    FitColumns();
    // FillRows fits against the coefficients of the done columns, and fewer than four of those
    // can't have rank 4.
    if (std::ranges::count(column_done_, true) < kRank) return false;
    FillRows();
    // Has to follow FillRows: it retries the columns left over with the rows just added.
    FillColumns();
    return true;
  }

  std::vector<int> UnrecoveredCameras() const {
    std::vector<int> cameras;
    for (int r : Missing(row_done_)) {
      // One missing row is enough to give up the whole camera. The missing rows ascend, so
      // comparing with the last entry prevents duplicates: rows 3, 5 and 7 give cameras 1 and 2.
      if (cameras.empty() || cameras.back() != r / 3) cameras.push_back(r / 3);
    }
    return cameras;
  }
  std::vector<int> UnrecoveredPoints() const { return Missing(column_done_); }
  const Eigen::MatrixXd& Basis() const { return basis_; }
  const Eigen::MatrixXd& Coefficients() const { return coefficients_; }

 private:
  static std::vector<int> Missing(const std::vector<bool>& done) {
    std::vector<int> missing;
    for (size_t i = 0; i < done.size(); ++i) {
      if (!done[i]) missing.push_back(static_cast<int>(i));
    }
    return missing;
  }
  std::vector<int> DoneRows() const {
    return IndicesWithout(static_cast<int>(row_done_.size()), Missing(row_done_));
  }
  std::vector<int> DoneColumns() const {
    return IndicesWithout(static_cast<int>(column_done_.size()), Missing(column_done_));
  }

  // A column without a fit keeps its zero coefficients; its flag then keeps these zeros out of the
  // row fits.
  void FitColumns() {
    const std::vector<int> rows = DoneRows();
    const Eigen::MatrixXd basis = basis_(rows, Eigen::all);
    for (int c = 0; c < scaled_.cols(); ++c) {
      const RMatrix fit = FitCoefficients(basis, scaled_(rows, c), options_.rank_tolerance);
      if (!fit.IsEmpty()) coefficients_.col(c) = fit.Values();
      column_done_[c] = !fit.IsEmpty();
    }
  }

  void FillRows() {
    const std::vector<int> missing = Missing(row_done_);
    if (missing.empty()) return;
    ReportFilling("rows", options_);
    const std::vector<int> columns = DoneColumns();
    // For a single row the roles are swapped: transposed coefficients times the transposed basis
    // row give the measured values, so the same solver finds basis rows. Both lists are fixed
    // before the loop, so a row filled here has no influence on the next one.
    const Eigen::MatrixXd points = coefficients_(Eigen::all, columns).transpose();
    for (int r : missing) {
      const RMatrix fit =
          FitBoundedCoefficients(points, scaled_(r, columns).transpose(), options_.rank_tolerance);
      if (!fit.IsEmpty()) basis_.row(r) = fit.Values().transpose();
      row_done_[r] = !fit.IsEmpty();
    }
  }

  void FillColumns() {
    const std::vector<int> missing = Missing(column_done_);
    if (missing.empty()) return;
    ReportFilling("columns", options_);
    const std::vector<int> rows = DoneRows();
    const Eigen::MatrixXd basis = basis_(rows, Eigen::all);
    for (int c : missing) {
      const RMatrix fit = FitBoundedCoefficients(basis, scaled_(rows, c), options_.rank_tolerance);
      if (!fit.IsEmpty()) coefficients_.col(c) = fit.Values();
      column_done_[c] = !fit.IsEmpty();
    }
  }

  const Eigen::MatrixXd& scaled_;
  Eigen::MatrixXd basis_;
  Eigen::MatrixXd coefficients_;
  std::vector<bool> row_done_;
  std::vector<bool> column_done_;
  const FillOptions& options_;
};

}  // namespace

MatrixCompletion CompleteMeasurementMatrix(const RMatrix& m, const RMatrix& known_depths,
                                           int central_camera, const FillOptions& options,
                                           FillInfo& info, CalibrationRun& run) {
  const int cameras = known_depths.Rows();
  const int points = m.Cols();
  const NullSpace null_space = BuildNullSpace(
      m, known_depths, central_camera, options.trials_per_point, options.null_space_threshold, run);
  // Recorded before the first early return, so that failed attempts appear in the statistics too.
  info.null_spaces.push_back(StatisticsOf(null_space, points));
  const auto basis = NullSpaceBasis(null_space, options.null_space_threshold);
  if (!basis) return NothingRecovered(cameras, points);

  const RMatrix scaled = EstimateMissingDepths(m, known_depths, *basis);
  BasisExtension extension(scaled, *basis, options);
  if (!extension.Run()) return NothingRecovered(cameras, points);

  MatrixCompletion completion;
  completion.unrecovered_cameras = extension.UnrecoveredCameras();
  completion.unrecovered_points = extension.UnrecoveredPoints();
  // The cut makes p and x denser than the input: row block i of p belongs to kept_cameras[i] and
  // column i of x to kept_points[i]. The scaled measurements keep their full size.
  const std::vector<int> kept_cameras = IndicesWithout(cameras, completion.unrecovered_cameras);
  const std::vector<int> kept_points = IndicesWithout(points, completion.unrecovered_points);
  completion.p = extension.Basis()(ExpandImageRows(kept_cameras, 3), Eigen::all);
  completion.x = extension.Coefficients()(Eigen::all, kept_points);
  completion.scaled_measurements = scaled;
  return completion;
}
