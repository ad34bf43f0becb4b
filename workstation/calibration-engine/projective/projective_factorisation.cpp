/*
 * Builds a projective reconstruction for one set of cameras and points. SolveSubproblem drives the
 * sequence: fundamental matrices between camera pairs give relative depths, the image points are
 * multiplied by them, BalanceDepths evens out the sizes, and a matrix completion yields cameras
 * and points. central_camera decides whether depths spread from one camera or pass from each
 * camera to the next, so EstimateEpipolarGeometry and EstimateDepths must receive the same value.
 */
#include "workstation/calibration-engine/projective/projective_factorisation.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "workstation/calibration-engine/matrices/matrix_decompositions.h"
#include "workstation/calibration-engine/matrices/matrix_toolbox.h"
#include "workstation/calibration-engine/projective/epipolar_kernels.h"
#include "workstation/calibration-engine/projective/matrix_completion.h"
#include "workstation/calibration-engine/projective/measurement_matrix.h"
#include "workstation/calibration-engine/run/engine_output.h"

namespace {

// Rows 0 to 2 of the pair are this camera and rows 3 to 5 the reference, so F takes a reference
// point to a line in this camera's image. A link returned with an empty fundamental makes
// EstimateDepths pass over the camera.
EpipolarLink LinkCameras(const RMatrix& m, int camera, int reference) {
  EpipolarLink link{reference, {}, {}};
  RMatrix pair = m.Values().middleRows<3>(3 * camera);
  pair.AppendRows(m.Values().middleRows<3>(3 * reference));
  const RMatrix f = EstimateFundamental(pair);
  if (f.IsEmpty()) return link;

  // F is only known up to its sign; the depths of all points flip with it.
  const RMatrix oriented = Det(f) < 0 ? -f : f;
  RMatrix u, s, v;
  Svd(oriented, u, s, v);
  const bool same_turn = Det(u) * Det(v) >= 0;
  const bool non_negative = Det(oriented) >= 0;
  link.fundamental = same_turn == non_negative ? oriented : -oriented;
  // This is the e with e' * F = 0, provided Svd puts the smallest singular value last. Its sign is
  // arbitrary, but the other sign would flip all depths computed through this link together.
  link.epipole = u.Values().col(2);
  return link;
}

// Divides the marked image points by the root of their mean square; returns how far their sum of
// squares was from their count.
double ScaleToUnitSize(Eigen::MatrixXd& b, const std::vector<std::pair<int, int>>& points) {
  if (points.empty()) return 0;
  double squares = 0;
  for (const auto& [k, j] : points) squares += b.col(j).segment<3>(3 * k).squaredNorm();
  // Two points with squared lengths 1 and 7 give squares of 8 and a scale of sqrt(2 / 8) = 0.5.
  // Their squares then sum to 2, while the returned 6 describes the state before scaling.
  const auto count = static_cast<double>(points.size());
  const double scale = std::sqrt(count / squares);
  for (const auto& [k, j] : points) b.col(j).segment<3>(3 * k) *= scale;
  return std::abs(squares - count);
}

void ReportBalancedError(const RMatrix& balanced, const SubproblemSolution& solution) {
  const int cameras = balanced.Rows() / 3;
  // p and x cover only what was recovered, so the same cameras and points are cut out of balanced
  // to make the sizes match.
  const std::vector<int> kept_cameras = IndicesWithout(cameras, solution.unreconstructed_cameras);
  const std::vector<int> kept_points =
      IndicesWithout(balanced.Cols(), solution.unreconstructed_points);
  const RMatrix block = SelectBlock(balanced, ExpandImageRows(kept_cameras, 3), kept_points);
  const double error = MatrixDistance(block, Dot(solution.p, solution.x), KnownEntries(block), 3);
  LogLine("Error balanced: %f\n", error);
  ReportLine("Error balanced: %f\n", error);
}

}  // namespace

RMatrix EstimateFundamental(const RMatrix& pair) {
  std::vector<int> common;
  for (int j = 0; j < pair.Cols(); ++j) {
    // The first coordinate alone decides whether an image point is known, so a hole has to blank
    // at least that one.
    if (pair.At(0, j) != MATRIX_NAN && pair.At(3, j) != MATRIX_NAN) common.push_back(j);
  }
  // F has nine entries but a free scale, so a linear solution takes eight equations, one from each
  // shared point.
  if (common.size() < 8) return RMatrix();
  const RMatrix f =
      SolveEpipolarDesign(EpipolarDesignMatrix(SelectBlock(pair, AllIndices(6), common)));
  return f / Norm(f, 2);
}

std::vector<EpipolarLink> EstimateEpipolarGeometry(const RMatrix& m, int central_camera) {
  std::vector<EpipolarLink> links(m.Rows() / 3);
  for (int k = 0; k < m.Rows() / 3; ++k) {
    // With central_camera 3, cameras refer to index 2, which itself stays unlinked. With 0, index
    // 4 refers to 3, and index 0 has no partner.
    const int reference = central_camera > 0 ? central_camera - 1 : k - 1;
    if (reference >= 0 && reference != k) links[k] = LinkCameras(m, k, reference);
  }
  return links;
}

// A gap restarts the count at the next row, and only a longer run replaces the best, so the first
// of equally long runs wins. A column of 1, 1, 0, 1, 1, 1 gives start 3 and length 3; a column
// without known entries keeps length 0.
std::vector<KnownRun> LongestKnownRun(const RMatrix& known) {
  std::vector<KnownRun> longest(known.Cols());
  for (int j = 0; j < known.Cols(); ++j) {
    KnownRun current;
    for (int k = 0; k < known.Rows(); ++k) {
      if (known.At(k, j) == 0) {
        current = {k + 1, 0};
      } else if (++current.length > longest[j].length) {
        longest[j] = current;
      }
    }
  }
  return longest;
}

ProjectiveDepths EstimateDepths(const RMatrix& m, int central_camera,
                                const std::vector<EpipolarLink>& links) {
  const RMatrix visible = KnownEntries(m);
  ProjectiveDepths result{Ones(visible.Rows(), visible.Cols()),
                          Zeros(visible.Rows(), visible.Cols())};
  std::vector<KnownRun> runs;
  // Depths are relative, so a point needs a camera where its depth is set to 1: the central one if
  // it sees the point, or the first of the point's longest run.
  if (central_camera > 0) {
    result.known.Values().row(central_camera - 1) = visible.Values().row(central_camera - 1);
  } else {
    runs = LongestKnownRun(visible);
    for (int j = 0; j < visible.Cols(); ++j) {
      if (runs[j].length > 0) result.known.At(runs[j].start, j) = 1;
    }
  }
  // The rising order matters when cameras are chained, because camera k needs the depths of k - 1.
  // A gap ends the chain for that point, as the next camera finds its reference unknown.
  for (int k = 0; k < visible.Rows(); ++k) {
    const EpipolarLink& link = links[k];
    if (link.fundamental.IsEmpty()) continue;
    const Eigen::Matrix3d f = link.fundamental.Values();
    const Eigen::Vector3d e = link.epipole.Values();
    for (int j = 0; j < visible.Cols(); ++j) {
      if (!runs.empty() && runs[j].start >= k) continue;
      if (result.known.At(link.reference, j) == 0 || visible.At(k, j) == 0) continue;
      const Eigen::Vector3d point = m.Values().col(j).segment<3>(3 * k);
      const Eigen::Vector3d reference_point = m.Values().col(j).segment<3>(3 * link.reference);
      // The depth times a should equal F * reference_point times the reference depth; projecting
      // onto a gives the least-squares answer. With a = (0, 0, 2), F * reference_point = (0, 0, 3)
      // and a reference depth of 2, the depth is 6 / 4 * 2 = 3.
      const Eigen::Vector3d a = e.cross(point);
      result.known.At(k, j) = 1;
      result.depths.At(k, j) =
          a.dot(f * reference_point) / a.squaredNorm() * result.depths.At(link.reference, j);
    }
  }
  return result;
}

void BalanceDepths(RMatrix& b, const CalibrationRun& run) {
  constexpr int kMostRounds = 21;
  const RMatrix known = KnownEntries(b);
  std::vector<std::vector<std::pair<int, int>>> by_column(known.Cols()), by_camera(known.Rows());
  for (int j = 0; j < known.Cols(); ++j) {
    for (int k = 0; k < known.Rows(); ++k) {
      if (known.At(k, j) == 0) continue;
      by_column[j].emplace_back(k, j);
      by_camera[k].emplace_back(k, j);
    }
  }
  for (int round = 0; round < kMostRounds; ++round) {
    run.ThrowIfCancelled();
    const Eigen::MatrixXd before = b.Values();
    double column_deviation = 0;
    for (const auto& points : by_column) {
      column_deviation = std::max(column_deviation, ScaleToUnitSize(b.Values(), points));
    }
    // Cameras come second, so a round ends with each camera's squares matching its count, while
    // the columns may have drifted a little again.
    double row_deviation = 0;
    for (const auto& points : by_camera) {
      row_deviation = std::max(row_deviation, ScaleToUnitSize(b.Values(), points));
    }
    const double change = (b.Values() - before).squaredNorm();
    LogLine("change=%f, diff_cols=%f, diff_rows=%f\n", change, column_deviation, row_deviation);
    ReportLine("Change:%3.3f DiffCols:%3.3f DiffRows:%3.3f\n", change, column_deviation,
               row_deviation);
    // The deviations were taken before each scaling, so passing this test means the round had
    // little left to correct. Without that, the result of the last round stands.
    if (change <= 0.01 && row_deviation <= 1 && column_deviation <= 1) return;
  }
}

SubproblemSolution SolveSubproblem(const RMatrix& all_points, const RMatrix& chosen_points,
                                   int central_camera, const FillOptions& options, FillInfo& info,
                                   CalibrationRun& run) {
  const ProjectiveDepths epipolar = EstimateDepths(
      chosen_points, central_camera, EstimateEpipolarGeometry(all_points, central_camera));
  // Kron repeats a camera's depth over its three rows. An undetermined depth is 1 and leaves the
  // point as measured.
  const RMatrix rescaled =
      chosen_points * Kron(epipolar.depths, Ones(3, 1));  // missing points stay missing
  RMatrix balanced = rescaled;
  BalanceDepths(balanced, run);

  // The mask goes along because the depths alone cannot tell a starting depth of 1 from an
  // undetermined one.
  MatrixCompletion completion =
      CompleteMeasurementMatrix(balanced, epipolar.known, central_camera, options, info, run);
  SubproblemSolution solution;
  solution.p = completion.p;
  solution.x = completion.x;
  solution.unreconstructed_cameras = completion.unrecovered_cameras;
  solution.unreconstructed_points = completion.unrecovered_points;
  solution.scaled_measurements = completion.scaled_measurements;
  if (options.report_errors && !solution.p.IsEmpty()) ReportBalancedError(balanced, solution);
  return solution;
}
