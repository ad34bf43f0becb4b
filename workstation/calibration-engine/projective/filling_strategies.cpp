/*
 * Reconstructs cameras and points from incomplete image measurements by solving sub-problems and
 * writing their predictions into the holes. FillMeasurementMatrix drops points with fewer than two
 * views and hands the rest to a MeasurementFiller. Its passes rate the possible sub-problems on
 * the current mask, solve the most promising one and merge it, and filled holes count as known in
 * the next pass. Once no hole is left, an optional joint factorisation recomputes the last
 * reconstruction. Finally the indices are translated back to those of the input.
 */
#include "workstation/calibration-engine/projective/filling_strategies.h"

#include <algorithm>
#include <utility>

#include "workstation/calibration-engine/matrices/matrix_decompositions.h"
#include "workstation/calibration-engine/projective/measurement_matrix.h"
#include "workstation/calibration-engine/projective/projective_factorisation.h"
#include "workstation/calibration-engine/run/engine_output.h"

namespace {

constexpr int kLeastSharedPoints = 8;  // with the central camera
constexpr int kChosen = -1;            // score of a strategy that had its turn in this pass

// A sub-problem: which cameras and points are reconstructed together, and by which reference.
struct Strategy {
  int central_camera = 0;  // counted from 1; 0: every camera refers to the one before it
  std::vector<int> cameras;
  std::vector<int> points;
  int score = 0;            // entries that it could fill
  int secondary_score = 0;  // how well its cameras are tied together

  // The position counts from 1 within the cameras of the sub-problem, with 0 kept for the
  // sequence. For central_camera 3 and cameras {0, 2, 5} it is 2. CentralStrategy always includes
  // the central camera, so the search finds it.
  int CentralPosition() const {
    if (central_camera == 0) return 0;
    const auto central = std::ranges::find(cameras, central_camera - 1);
    return static_cast<int>(central - cameras.begin()) + 1;
  }
};

int CountZeros(const RMatrix& mask) {
  return static_cast<int>((mask.Values().array() == 0).count());
}

Strategy SequenceStrategy(const RMatrix& known) {
  Strategy strategy;
  strategy.cameras = AllIndices(known.Rows());
  strategy.points = AllIndices(known.Cols());
  strategy.score = CountZeros(known);
  for (const KnownRun& run : LongestKnownRun(known)) strategy.secondary_score += run.length;
  return strategy;
}

// The central camera with all cameras that share enough points with it.
Strategy CentralStrategy(const RMatrix& known, int central_camera) {
  Strategy strategy;
  strategy.central_camera = central_camera;
  const Eigen::RowVectorXd central = known.Values().row(central_camera - 1);
  for (int k = 0; k < known.Rows(); ++k) {
    // Both rows hold only 0 and 1, so the product counts the points that both cameras know. The
    // central camera stays in even if it knows fewer than eight itself.
    const double shared = known.Values().row(k).dot(central);
    if (k == central_camera - 1 || shared >= kLeastSharedPoints) strategy.cameras.push_back(k);
  }
  const RMatrix rows = SelectBlock(known, strategy.cameras, AllIndices(known.Cols()));
  for (int j = 0; j < known.Cols(); ++j) {
    // Views are counted among the chosen cameras only, so a point known to many other cameras can
    // still drop out here.
    if (rows.Values().col(j).sum() >= 2) strategy.points.push_back(j);
  }
  const RMatrix part = SelectBlock(known, strategy.cameras, strategy.points);
  strategy.score = CountZeros(part);
  const Eigen::RowVectorXd central_part = central(strategy.points);
  // Adds up, per chosen camera, the points it shares with the central one, which counts itself
  // too. With 12 kept points in the central camera and 9 of them in one other, the result is 21.
  strategy.secondary_score = static_cast<int>((part.Values() * central_part.transpose()).sum());
  return strategy;
}

std::vector<Strategy> EvaluateStrategies(const RMatrix& known, int selector) {
  if (selector > 0) return {CentralStrategy(known, selector)};
  std::vector<Strategy> strategies;
  if (selector != -2) strategies.push_back(SequenceStrategy(known));
  if (selector == 0) return strategies;
  for (int k = 1; k <= known.Rows(); ++k) strategies.push_back(CentralStrategy(known, k));
  return strategies;
}

// The next strategy of a pass: the one that could fill most. A matrix without holes takes one
// strategy as well. Null ends the pass.
Strategy* ChooseStrategy(std::vector<Strategy>& strategies, bool filled) {
  // The secondary score decides only between equal scores. If both are equal the earlier strategy
  // wins, which puts the sequence before the central ones.
  const auto best = std::ranges::max_element(strategies, {}, [](const Strategy& strategy) {
    return std::pair(strategy.score, strategy.secondary_score);
  });
  const bool nothing_missing =
      std::ranges::all_of(strategies, [](const Strategy& strategy) { return strategy.score == 0; });
  // Once a strategy has filled something the pass ends, because the other scores come from an
  // outdated mask. After a failure the next best with a positive score gets its turn. If all
  // scores are 0, the first call returns one strategy; its score then becomes -1, so the next call
  // ends the pass.
  if (nothing_missing || (!filled && best->score > 0)) return &*best;
  return nullptr;
}

// The long long factor keeps 100 * part from overflowing an int above about 21 million entries.
// The result is cut, not rounded: 2 of 3 gives 66.
int Percent(int part, int whole) { return whole == 0 ? 0 : static_cast<int>(100LL * part / whole); }

void Describe(const Strategy& strategy, const RMatrix& known, FillInfo& info) {
  const RMatrix part = SelectBlock(known, strategy.cameras, strategy.points);
  const int missing = CountZeros(part);
  info.strategy = strategy.central_camera == 0 ? "seq" : "cent";
  info.central_camera = strategy.central_camera;
  // The first figure compares holes with known entries and can exceed 100. For a block of 40
  // entries with 10 holes it is 33, while the second is 25. Entries pile up over all passes,
  // whereas the strategy name above is overwritten.
  info.strategies.push_back({Percent(strategy.score, part.Count() - missing),
                             Percent(missing, part.Count()),
                             Percent(part.Count() - missing, known.Count() - CountZeros(known))});
}

// The filling of one measurement matrix whose points are all seen by two cameras or more.
class MeasurementFiller {
 public:
  // The members are initialised in the order of their declaration: filled_ and known_ read
  // measured_, so it must stay declared first. Options, info and run are kept by reference and
  // must outlive the filler.
  MeasurementFiller(RMatrix measured, const FillOptions& options, FillInfo& info,
                    CalibrationRun& run)
      : measured_(std::move(measured)),
        filled_(measured_),
        known_(KnownEntries(measured_)),
        options_(options),
        info_(info),
        run_(run) {}

  // False when holes remain that no strategy can fill, or too few cameras are reconstructed.
  bool Fill() {
    // Each further round requires that the last one filled a hole, so the loop ends. A matrix
    // without holes still gets one pass, since complete_ is set only by Merge.
    for (bool filled = true; filled && !complete_;) {
      run_.ThrowIfCancelled();
      filled = RunPass();
      if (!filled && CountZeros(known_) > 0) return false;
    }
    return merged_.cameras.size() >= 2;
  }

  // One factorisation over everything that the last sub-problem reconstructed. It takes the depths
  // from there, measured points as they were measured and predictions only for the holes.
  void FactoriseJointly() {
    RMatrix scaled = ScaledMeasurements();
    NormalizedImages normalized = NormalizeImages(scaled);
    BalanceDepths(normalized.measurements, run_);
    RMatrix u, s, v;
    // The matrix goes in transposed, so v belongs to the image rows and u to the points. Four
    // singular values are kept because cameras times homogeneous points has rank 4, and each
    // factor takes their square root.
    SvdEconomy(normalized.measurements.Values().transpose(), 0, u, s, v);
    const Eigen::Vector4d root = s.Values().diagonal().head<4>().cwiseSqrt();
    // Normalisation acted on the image rows alone, so only the cameras have to be converted back.
    // The predicted and scaled matrices in merged_ keep their earlier values.
    merged_.p =
        DenormalizeCameras(v.Values().leftCols<4>() * root.asDiagonal(), normalized.transforms);
    merged_.x = root.asDiagonal() * u.Values().leftCols<4>().transpose();
  }

  // Entry k of cameras owns rows 3k to 3k + 2 of p, predicted and scaled; entry j of points owns
  // column j of x and of both matrices. Points are numbered as in measured_, not as in the
  // caller's input.
  struct Reconstruction {
    std::vector<int> cameras;
    std::vector<int> points;
    RMatrix p;
    RMatrix x;
    RMatrix predicted;  // p * x
    RMatrix scaled;     // the measurements with their depths
  };
  const Reconstruction& Result() const { return merged_; }

 private:
  // Returns whether any hole was filled.
  bool RunPass() {
    std::vector<Strategy> strategies = EvaluateStrategies(known_, options_.strategy);
    bool filled = false;
    while (Strategy* strategy = ChooseStrategy(strategies, filled)) {
      // Has to come before Solve, which may fill holes and replace the mask that these percentages
      // refer to.
      Describe(*strategy, known_, info_);
      filled = Solve(*strategy);
      // Takes the strategy out of this pass, whether it succeeded or not; without this a failing
      // one would be chosen again and again.
      strategy->score = kChosen;
    }
    return filled;
  }

  bool Solve(const Strategy& strategy) {
    // Works on filled_, so predictions of earlier passes are used like measurements. The
    // sub-problem is passed twice: with all points and with only those of the strategy.
    const NormalizedImages normalized = NormalizeImages(filled_);
    const std::vector<int> rows = ExpandImageRows(strategy.cameras, 3);
    const SubproblemSolution solution =
        SolveSubproblem(SelectBlock(normalized.measurements, rows, AllIndices(filled_.Cols())),
                        SelectBlock(normalized.measurements, rows, strategy.points),
                        strategy.CentralPosition(), options_, info_, run_);
    // A failed solution leaves merged_, filled_ and known_ as they were.
    if (solution.p.IsEmpty() || solution.x.IsEmpty()) return false;
    return Merge(strategy, solution, normalized.transforms);
  }

  bool Merge(const Strategy& strategy, const SubproblemSolution& solution,
             const std::vector<RMatrix>& all_transforms) {
    // The solution numbers cameras and points by their position in the strategy. With cameras {0,
    // 2, 5} and position 1 lost, positions {0, 2} remain, which are cameras 0 and 5.
    const std::vector<int> kept_cameras =
        IndicesWithout(static_cast<int>(strategy.cameras.size()), solution.unreconstructed_cameras);
    const std::vector<int> kept_points =
        IndicesWithout(static_cast<int>(strategy.points.size()), solution.unreconstructed_points);
    // Results do not accumulate: each merge replaces the last, and earlier ones live on only
    // through the holes they filled.
    merged_ = {};
    std::vector<RMatrix> transforms;
    for (int k : kept_cameras) {
      merged_.cameras.push_back(strategy.cameras[k]);
      transforms.push_back(all_transforms[strategy.cameras[k]]);
    }
    for (int j : kept_points) merged_.points.push_back(strategy.points[j]);
    merged_.p = DenormalizeCameras(solution.p, transforms);
    merged_.x = solution.x;
    merged_.predicted = Dot(merged_.p, merged_.x);
    // The scaled measurements still cover the whole sub-problem, so the lost cameras and points
    // are cut out here to match p and x.
    merged_.scaled = DenormalizeKnown(
        SelectBlock(solution.scaled_measurements, ExpandImageRows(kept_cameras, 3), kept_points),
        transforms);

    // FillHoles reads the old mask to find the holes, so known_ may be recomputed only afterwards.
    const bool filled = FillHoles();
    known_ = KnownEntries(filled_);
    complete_ = CountZeros(known_) == 0;
    // Compares with measured_ rather than filled_, as predictions would otherwise be compared with
    // themselves.
    info_.error_before_factorisation = FactorizationError(
        SelectBlock(measured_, ExpandImageRows(merged_.cameras, 3), merged_.points),
        merged_.predicted);
    LogLine("info.err.no_fact = %f\n", info_.error_before_factorisation);
    ReportLine("info.err.no_fact = %f\n", info_.error_before_factorisation);
    return filled;
  }

  static RMatrix DenormalizeKnown(const RMatrix& a, const std::vector<RMatrix>& transforms) {
    RMatrix denormalized = a;
    for (int k = 0; k < a.Rows() / 3; ++k) {
      const Eigen::Matrix3d inverse = Inv(transforms[k]).Values();
      for (int j = 0; j < a.Cols(); ++j) {
        auto point = denormalized.Values().col(j).segment<3>(3 * k);
        // MATRIX_NAN is an ordinary comparable value that marks a hole. Multiplying it by the
        // inverse would destroy the mark that ScaledMeasurements looks for.
        if (point[0] != MATRIX_NAN) point = (inverse * point).eval();
      }
    }
    return denormalized;
  }

  bool FillHoles() {
    bool filled = false;
    for (size_t j = 0; j < merged_.points.size(); ++j) {
      for (size_t k = 0; k < merged_.cameras.size(); ++k) {
        const int camera = merged_.cameras[k];
        const int point = merged_.points[j];
        // Skips measured entries and also holes that an earlier pass filled, so the first
        // prediction stays.
        if (known_.At(camera, point) != 0) continue;
        filled_.Values().col(point).segment<3>(3 * camera) = Predicted(k, j);
        filled = true;
      }
    }
    return filled;
  }

  // Both arguments are positions in merged_, not camera or point numbers.
  Eigen::Vector3d Predicted(size_t k, size_t j) const {
    return merged_.predicted.Values().col(static_cast<int>(j)).segment<3>(3 * static_cast<int>(k));
  }

  RMatrix ScaledMeasurements() const {
    RMatrix scaled = merged_.predicted;
    for (size_t j = 0; j < merged_.points.size(); ++j) {
      const auto column = static_cast<int>(j);
      for (size_t k = 0; k < merged_.cameras.size(); ++k) {
        const auto row = 3 * static_cast<int>(k);
        const Eigen::Vector3d measured =
            measured_.Values().col(merged_.points[j]).segment<3>(3 * merged_.cameras[k]);
        if (measured[0] == MATRIX_NAN) continue;
        Eigen::Vector3d target = merged_.scaled.Values().col(column).segment<3>(row);
        if (target[0] == MATRIX_NAN) target = Predicted(k, j);  // its depth stayed unknown
        // Projects the target onto the measured direction, which keeps the image point and takes
        // over only the depth. For measured (2, 1, 1) and target (4, 2, 2.6) the factor is 12.6 /
        // 6 = 2.1, giving (4.2, 2.1, 2.1).
        scaled.Values().col(column).segment<3>(row) =
            measured.dot(target) / measured.squaredNorm() * measured;
      }
    }
    return scaled;
  }

  const RMatrix measured_;
  // Starts as a copy of measured_ and gains the predictions; known_ is its mask and must be
  // renewed after each change.
  RMatrix filled_;
  RMatrix known_;
  bool complete_ = false;
  Reconstruction merged_;
  const FillOptions& options_;
  FillInfo& info_;
  CalibrationRun& run_;
};

std::vector<int> PointsSeenTwice(const RMatrix& measurements) {
  const RMatrix known = KnownEntries(measurements);
  std::vector<int> points;
  for (int j = 0; j < known.Cols(); ++j) {
    if (known.Values().col(j).sum() >= 2) points.push_back(j);
  }
  return points;
}

}  // namespace

FilledReconstruction FillMeasurementMatrix(const RMatrix& measurements, const FillOptions& options,
                                           CalibrationRun& run) {
  const int cameras = measurements.Rows() / 3;
  FilledReconstruction result;
  // Everything counts as missing until the filling succeeds, so the early returns below report all
  // cameras and points with p and x empty.
  result.missing_cameras = AllIndices(cameras);
  result.missing_points = AllIndices(measurements.Cols());
  const std::vector<int> usable = PointsSeenTwice(measurements);
  if (usable.empty()) return result;

  // The filler writes straight into result.info, so a failed filling still tells which strategies
  // were tried.
  MeasurementFiller filler(SelectBlock(measurements, AllIndices(measurements.Rows()), usable),
                           options, result.info, run);
  if (!filler.Fill()) return result;
  if (!options.skip_joint_factorisation) filler.FactoriseJointly();

  const auto& reconstruction = filler.Result();
  result.p = reconstruction.p;
  result.x = reconstruction.x;
  result.missing_cameras = IndicesWithout(cameras, reconstruction.cameras);
  std::vector<int> points;
  // Translates filler columns into input columns. With usable {0, 3, 4} and reconstructed points
  // {0, 2}, the input points are 0 and 4, so 1, 2 and 3 of five are missing. Cameras need no such
  // step because no rows were dropped.
  for (int j : reconstruction.points) points.push_back(usable[j]);
  result.missing_points = IndicesWithout(measurements.Cols(), points);
  return result;
}
