/*
 * Checks the reconstruction chain on synthetic data, from matrix completion, hole filling and
 * depth balancing to bundle adjustment, metric upgrade and outlier detection. Several tests turn
 * the samples of a SyntheticWand into a measurement matrix, blank chosen entries and compare the
 * product of the recovered cameras and points with what is left. The fixture gives each of its
 * tests a fresh run and fill info and clears the global error flag.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <Eigen/Geometry>

#include "workstation/calibration-engine/metric/euclidean_upgrade.h"
#include "workstation/calibration-engine/metric/reprojection_errors.h"
#include "workstation/calibration-engine/projective/camera_by_camera.h"
#include "workstation/calibration-engine/projective/fill_and_bundle.h"
#include "workstation/calibration-engine/projective/filling_strategies.h"
#include "workstation/calibration-engine/projective/matrix_completion.h"
#include "workstation/calibration-engine/projective/measurement_matrix.h"
#include "workstation/calibration-engine/projective/null_space_basis.h"
#include "workstation/calibration-engine/projective/projective_factorisation.h"
#include "workstation/calibration-engine/testing/synthetic_wand.h"

namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// Holds the same 320 and 240 that Measurements subtracts as the image centre, so the two have to
// change together.
const std::vector<Eigen::Vector2d> kImageScales(6, Eigen::Vector2d(320, 240));

// The samples of six cameras as a measurement matrix, relative to the centres of the images.
RMatrix Measurements(const SyntheticWand& wand) {
  RMatrix m(3 * static_cast<int>(wand.Samples().size()), static_cast<int>(wand.Marker().cols()));
  m.Values().setConstant(MATRIX_NAN);
  for (size_t i = 0; i < wand.Samples().size(); ++i) {
    for (int j = 0; j < m.Cols(); ++j) {
      // pPoints stores x and y of successive samples in turn. An x of -1 marks a sample that the
      // camera missed, and its three rows then keep MATRIX_NAN.
      const float* point = wand.Samples()[i].pPoints + 2 * j;
      if (point[0] == -1) continue;
      m.Values().col(j).segment<3>(3 * static_cast<int>(i)) =
          Eigen::Vector3d(point[0] - 320, point[1] - 240, 1);
    }
  }
  return m;
}

double MeanError(const RMatrix& m, const ProjectiveReconstruction& reconstruction) {
  return FactorizationError(m, Dot(reconstruction.p, reconstruction.x));
}

class ProjectiveReconstructionTest : public testing::Test {
 protected:
  // MATRIX_ERROR is global, so an error left by one test would otherwise show up in the check of a
  // later one.
  ProjectiveReconstructionTest() { MATRIX_ERROR = 0; }

  CalibrationRun run_{UniformRandom(5), {}};
  FillInfo info_;
};

TEST_F(ProjectiveReconstructionTest, CompletesAMatrixOfRankFourWithUnknownDepths) {
  const RMatrix p = Eigen::MatrixXd(Eigen::MatrixXd::Random(15, 4));
  const RMatrix x = Eigen::MatrixXd(Eigen::MatrixXd::Random(4, 40));
  const RMatrix truth = Dot(p, x);
  RMatrix m = truth;
  RMatrix known_depths(5, 40);
  known_depths.Values().setOnes();
  for (int j = 0; j < 40; ++j) {
    // The hole and the rescaled camera of a column are two apart modulo 5, so they cannot
    // coincide: column 9 loses camera 4 and has camera 1 rescaled.
    if (j % 3 == 0) m.Values().col(j).segment<3>(3 * (j % 5)).setConstant(MATRIX_NAN);
    if (j % 4 != 1) continue;
    m.Values().col(j).segment<3>(3 * ((j + 2) % 5)) *= 7;  // some other depth than the rest
    known_depths.At((j + 2) % 5, j) = 0;
  }
  FillOptions options;
  options.trials_per_point = 20;
  const MatrixCompletion completion =
      CompleteMeasurementMatrix(m, known_depths, 0, options, info_, run_);
  ASSERT_THAT(completion.unrecovered_cameras, IsEmpty());
  ASSERT_THAT(completion.unrecovered_points, IsEmpty());
  // Holes and rescaled entries are compared as well, so the completion has to restore the missing
  // values and undo the factor of 7.
  const Eigen::MatrixXd error = Dot(completion.p, completion.x).Values() - truth.Values();
  EXPECT_LT(error.cwiseAbs().maxCoeff(), 1e-8);
  ASSERT_EQ(info_.null_spaces.size(), 1);
  // 20 trials for each of the 40 points make 800.
  EXPECT_EQ(info_.null_spaces[0].tried, 800);
}

TEST_F(ProjectiveReconstructionTest, ASampleWithoutAKnownDepthTakesItsScaleFromTheFirstPoint) {
  const SpreadColumn spread =
      SpreadDepths(Eigen::VectorXd(Eigen::VectorXd::LinSpaced(9, 1, 9)), {false, false, false});
  // The input is 1 to 9, three values per camera. Camera 0 sets the scale in column 0 with 1, 2,
  // 3, while cameras 1 and 2 each get a column of their own, holding 4, 5, 6 and 7, 8, 9 in their
  // own rows and zeros elsewhere.
  EXPECT_THAT(spread.unknown_cameras, ElementsAre(1, 2));
  ASSERT_EQ(spread.block.Cols(), 3);
  EXPECT_EQ(spread.block.At(2, 0), 3);
  EXPECT_EQ(spread.block.At(3, 0), 0);
  EXPECT_EQ(spread.block.At(3, 1), 4);
  EXPECT_EQ(spread.block.At(8, 2), 9);
}

TEST_F(ProjectiveReconstructionTest, FillsHolesAndLeavesOutWhatOneCameraSees) {
  const SyntheticWand wand({.cameras = 6, .samples = 60, .noise = 0, .missing_share = 0.3}, 2);
  RMatrix m = Measurements(wand);
  // Blanks cameras 1 to 5 for sample 7. A single view cannot fix a point in space, so this sample
  // must be reported as missing.
  m.Values().col(7).tail(15).setConstant(MATRIX_NAN);
  const FilledReconstruction filled = FillMeasurementMatrix(m, {.trials_per_point = 10}, run_);
  EXPECT_THAT(filled.missing_cameras, IsEmpty());
  ASSERT_THAT(filled.missing_points, ElementsAre(7));
  // Column 7 is dropped because filled.x has no column for a missing point; the remaining 59 line
  // up again.
  const RMatrix seen = SelectBlock(m, AllIndices(18), IndicesWithout(60, {7}));
  EXPECT_LT(MeanError(seen, {filled.p, filled.x}), 0.01);
  EXPECT_EQ(MATRIX_ERROR, 0);
}

TEST_F(ProjectiveReconstructionTest, FailsWhenACameraSharesTooFewPoints) {
  const SyntheticWand wand({.cameras = 6, .samples = 60}, 2);
  RMatrix m = Measurements(wand);
  // Leaves the last camera 7 of 60 samples, one fewer than EstimateFundamental accepts.
  m.Values().bottomRows<3>().rightCols(53).setConstant(MATRIX_NAN);
  const FilledReconstruction filled = FillMeasurementMatrix(m, {.trials_per_point = 10}, run_);
  // The failure is total: all cameras and points are reported missing, not only the camera that
  // lacks samples.
  EXPECT_EQ(filled.missing_cameras.size(), 6);
  EXPECT_EQ(filled.missing_points.size(), 60);
  EXPECT_TRUE(filled.p.IsEmpty());
}

TEST_F(ProjectiveReconstructionTest, AdjustmentReachesTheNoiseLevelOfTheMeasuredPoints) {
  const SyntheticWand wand({.cameras = 6, .samples = 60, .missing_share = 0.2}, 4);
  const RMatrix m = Measurements(wand);
  const FilledBundle rough = FillAndBundle(
      m, kImageScales, {.skip_bundle_adjustment = true, .trials_per_point = 10}, run_);
  const FilledBundle adjusted = FillAndBundle(m, kImageScales, {.trials_per_point = 10}, run_);
  ASSERT_TRUE(rough.complete && adjusted.complete);
  ASSERT_THAT(adjusted.missing_points, IsEmpty());
  EXPECT_LT(MeanError(m, rough.reconstruction), 0.5);
  EXPECT_LT(MeanError(m, adjusted.reconstruction), 0.11);
  // The fixed bounds above could both hold without any gain from the adjustment, so the two
  // results are also compared directly.
  EXPECT_LT(MeanError(m, adjusted.reconstruction), MeanError(m, rough.reconstruction));
}

TEST_F(ProjectiveReconstructionTest, JoinsCamerasThatOnlyShareSamplesWithTheirNeighbours) {
  const SyntheticWand wand({.cameras = 6, .samples = 300}, 4);
  RMatrix m = Measurements(wand);
  for (int j = 0; j < m.Cols(); ++j) {
    for (int k = 0; k < 6; ++k) {  // each sample is seen by three in a row
      // Samples fall into four windows, cameras 0 to 2 up to cameras 3 to 5, with 75 samples each.
      // Cameras 0 and 1 share 75 samples and cameras 1 and 2 share 150, but cameras 0 and 5 share
      // none, so no single camera can link all others.
      if (k < j % 4 || k > j % 4 + 2) m.Values().col(j).segment<3>(3 * k).setConstant(MATRIX_NAN);
    }
  }
  const FilledBundle joined = ReconstructCameraByCamera(m, kImageScales, {}, run_);
  ASSERT_THAT(joined.missing_cameras, IsEmpty());
  const RMatrix seen =
      SelectBlock(m, AllIndices(18), IndicesWithout(m.Cols(), joined.missing_points));
  EXPECT_LT(MeanError(seen, joined.reconstruction), 0.12);

  // Of the five samples left, the last camera sees only sample 3, so it cannot be joined and the
  // whole reconstruction is reported as missing.
  m.Values().bottomRows<3>().rightCols(295).setConstant(MATRIX_NAN);
  EXPECT_THAT(ReconstructCameraByCamera(m, kImageScales, {}, run_).missing_cameras, SizeIs(6));
}

TEST_F(ProjectiveReconstructionTest, UpgradeIsMetricFromAnyProjectiveFrame) {
  const SyntheticWand wand({.cameras = 6, .samples = 60, .noise = 0}, 4);
  Eigen::Matrix4d frame = Eigen::Matrix4d::Identity();
  // A last row other than 0, 0, 0, 1 makes the frame truly projective. Cameras are multiplied by
  // it and points by its inverse, so the image points stay the same while distances between the
  // points are distorted.
  frame.row(3) << 0.2, -0.1, 0.15, 0.8;
  ProjectiveReconstruction projective{RMatrix(18, 4), RMatrix(4, 60)};
  for (int i = 0; i < 6; ++i) {
    const SyntheticCamera& camera = wand.Cameras()[i];
    Eigen::Matrix<double, 3, 4> p;
    p << camera.rotation, -camera.rotation * camera.centre;
    const double f = camera.lens.focal_length.x();
    projective.p.Values().middleRows<3>(3 * i) =
        (Eigen::Vector3d(f, f, 1).asDiagonal() * p * frame).normalized();
  }
  projective.x = frame.inverse() * wand.Marker().colwise().homogeneous();

  const EuclideanReconstruction euclidean = EuclideanUpgrade(projective, kImageScales);
  const Eigen::Matrix3Xd points = euclidean.x.Values().topRows<3>();
  // An upgrade leaves position, orientation and overall size open, so only distances are compared,
  // after the first two points have set the scale. That pair would match by construction, which is
  // why the loop starts at 2.
  const double scale =
      (points.col(1) - points.col(0)).norm() / (wand.Marker().col(1) - wand.Marker().col(0)).norm();
  for (int j = 2; j < 60; ++j) {
    EXPECT_NEAR((points.col(j) - points.col(0)).norm() / scale,
                (wand.Marker().col(j) - wand.Marker().col(0)).norm(), 1e-6);
  }
}

TEST_F(ProjectiveReconstructionTest, BalancingLeavesUnitPointsAlone) {
  RMatrix b = Measurements(SyntheticWand({.cameras = 6, .samples = 30}, 4));
  BalanceDepths(b, run_);
  const RMatrix balanced = b;
  const RMatrix known = KnownEntries(b);
  for (int j = 0; j < b.Cols(); ++j) {
    double squares = 0;
    for (int k = 0; k < 6; ++k) {
      if (known.At(k, j) != 0) squares += b.Values().col(j).segment<3>(3 * k).squaredNorm();
    }
    // Cameras are scaled last in a round, so the columns are the looser side. The margin of 1 is
    // the same deviation that BalanceDepths accepts when it stops.
    EXPECT_NEAR(squares, known.Values().col(j).sum(), 1);
  }
}

TEST(FindOutliers, JudgesByToleranceAndDeviation) {
  struct Case {
    double mean, deviation, tolerance;
    std::vector<double> errors;
    int outliers;
  };
  // The numbers fit a limit of the mean plus the larger of three deviations and the tolerance. In
  // the second case this is 2 + 3 = 5, between 4.9 and 5.1; in the third it is 2 + 10 = 12,
  // between 11.9 and 12.1. In the first, mean plus three deviations is 5, below the tolerance of
  // 10, and even an error of 50 stays.
  const std::vector<Case> cases = {
      {2, 1, 10, {2, 50}, 0},       // the camera as a whole is fine
      {2, 1, 1, {2, 4.9, 5.1}, 1},  // beyond three deviations
      {2, 3, 10, {2, 11.9, 12.1}, 1},
  };
  for (const Case& c : cases) {
    std::vector<CameraErrors> cameras(2);
    cameras[0].columns = AllIndices(static_cast<int>(c.errors.size()));
    cameras[0].errors = c.errors;
    cameras[0].mean2Derr = c.mean;
    cameras[0].std2Derr = c.deviation;
    // The second camera has a small mean and no errors of its own, so outliers can only come from
    // the first.
    cameras[1].mean2Derr = 0.1;
    RMatrix validated = Eigen::MatrixXd(Eigen::MatrixXd::Ones(2, 10));
    EXPECT_EQ(FindOutliers(cameras, {4, 5, 6}, c.tolerance, validated), c.outliers);
    // The mask starts with 2 * 10 ones, and an outlier takes away its sample in both rows, hence
    // two for each.
    EXPECT_EQ(validated.Values().sum(), 20 - 2 * c.outliers);  // gone from all cameras
  }
}

}  // namespace
