/*
 * Checks pose and lens estimation on synthetic views: points are projected through a known lens
 * and pose, and the estimators must recover these from the pixels alone. The projection itself is
 * checked against small numerical steps, and the rotation conversions by going there and back. The
 * points follow fixed formulas, so each run sees the same data.
 */
#include "workstation/calibration-engine/metric/lens_estimation.h"

#include <gtest/gtest.h>

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <numbers>

#include "workstation/calibration-engine/metric/camera_pose.h"
#include "workstation/calibration-engine/run/engine_output.h"

namespace {

// Unequal focal lengths and five different distortion factors, so that mixing up two of them shows
// in the results.
LensModel BentLens() {
  LensModel lens;
  lens.focal_length = {710, 700};
  lens.principal_point = {319.5, 239.5};
  lens.distortion << -0.15, 0.05, 0.002, -0.001, 0.01;
  return lens;
}

const CameraPose kPose = {{0.3, -0.5, 0.2}, {0.1, 0.2, 4}};

// Points all over the image, some metres away.
RMatrix World(int count, double depth) {
  RMatrix world(3, count);
  for (int i = 0; i < count; ++i) {
    // A spiral: the square root in the radius spreads the points evenly over a disc of radius 1.2.
    // A depth of 0 makes them exactly flat.
    const double angle = 2.4 * i;
    const double radius = 1.2 * std::sqrt((i + 0.5) / count);
    world.Values().col(i) << radius * std::cos(angle), radius * std::sin(angle),
        depth * std::sin(1.7 * i);
  }
  return world;
}

TEST(Rodrigues, ReturnsTheVectorOfEveryRotation) {
  const double pi = std::numbers::pi;
  const Eigen::Vector3d axis = Eigen::Vector3d(-1, 2, -0.5).normalized();
  // The angles reach each branch of the conversion: pi - 1e-3 still uses the sine, while pi - 1e-7
  // has a sine below 1e-5 and needs the half-turn case.
  for (double angle : {0.0, 1e-4, 0.5, 2.0, pi - 1e-3, pi - 1e-7, pi}) {
    const Eigen::Matrix3d turn = Eigen::AngleAxisd(angle, axis).toRotationMatrix();
    EXPECT_LT((RodriguesOf(Eigen::Vector3d(angle * axis)) - turn).norm(), 1e-12) << angle;
    // Compares matrices and not vectors, because at half a turn an axis and its opposite are both
    // right.
    EXPECT_LT((RodriguesOf(RodriguesOf(turn)) - turn).norm(), 1e-6) << angle;
  }
}

TEST(EstimateViewPose, WarnsOfAViewWhoseFirstPointIsMissing) {
  const RMatrix world = World(20, 0.5);
  RMatrix pixels = ProjectPointsPose(world, kPose, BentLens()).points;
  const auto warns = [&] {
    // The warning reaches stderr while this switch is on. It is turned off again so that other
    // tests log nothing more.
    diagnostic_log_switches.debugger = true;
    testing::internal::CaptureStderr();
    EstimateViewPose(pixels, world, BentLens());
    diagnostic_log_switches.debugger = false;
    return testing::internal::GetCapturedStderr().find("Cannot calibrate with image 0") !=
           std::string::npos;
  };
  EXPECT_FALSE(warns());
  // The whole point gets the marker, though the check reads just its first coordinate. The pose
  // found from such pixels does not matter here.
  pixels.Values().col(0).setConstant(MATRIX_NAN);
  EXPECT_TRUE(warns());
}

TEST(ProjectPoints, DerivativesMatchSmallSteps) {
  constexpr double kStep = 1e-6;
  LensModel lens = BentLens();
  // Without skew, the part of the derivatives that leads from the vertical distortion to the
  // horizontal pixel would be 0 and go untested.
  lens.skew = 0.01;
  const RMatrix world = World(7, 0.5);
  const Projection projection = ProjectPoints(world, kPose, lens);
  const auto expect_column = [&](const RMatrix& derivative, int column, const CameraPose& pose,
                                 const LensModel& changed) {
    // Reading the 2 x n differences column by column gives x and y of point 0, then of point 1,
    // which matches rows 2i and 2i + 1 of the derivatives.
    const Eigen::VectorXd numeric =
        ((ProjectPoints(world, pose, changed).points.Values() - projection.points.Values()) / kStep)
            .reshaped();
    EXPECT_LT((numeric - derivative.Values().col(column)).norm(), 1e-2) << column;
  };
  for (int i = 0; i < 3; ++i) {
    CameraPose turned = kPose, moved = kPose;
    turned.rotation[i] += kStep;
    moved.translation[i] += kStep;
    expect_column(projection.by_pose, i, turned, lens);
    expect_column(projection.by_pose, 3 + i, moved, lens);
  }
  for (int i = 0; i < 10; ++i) {
    LensModel changed = lens;
    // Must list the parameters in the column order of by_intrinsics, since the index picks both.
    double* const parameters[] = {&changed.focal_length[0],
                                  &changed.focal_length[1],
                                  &changed.principal_point[0],
                                  &changed.principal_point[1],
                                  &changed.skew,
                                  &changed.distortion[0],
                                  &changed.distortion[1],
                                  &changed.distortion[2],
                                  &changed.distortion[3],
                                  &changed.distortion[4]};
    *parameters[i] += kStep;
    expect_column(projection.by_intrinsics, i, kPose, changed);
  }
}

TEST(UndistortPixels, TakesTheDistortionOfAProjectionOut) {
  LensModel straight = BentLens();
  straight.distortion.setZero();
  const RMatrix world = World(30, 0.5);
  const RMatrix bent = ProjectPoints(world, kPose, BentLens()).points;
  const RMatrix expected = ProjectPoints(world, kPose, straight).points;
  // Makes sure that the lens moves some point by more than two pixels; otherwise undistorting
  // could pass by doing nothing.
  EXPECT_GT((bent.Values() - expected.Values()).cwiseAbs().maxCoeff(), 2);
  const RMatrix undistorted = UndistortPixels(bent, BentLens());
  EXPECT_LT((undistorted.Values().topRows<2>() - expected.Values()).cwiseAbs().maxCoeff(), 1e-6);
  EXPECT_EQ(undistorted.At(2, 0), 1);
}

TEST(EstimateViewPose, FindsTheCameraOfPointsInSpaceAndOnAPlane) {
  // The first world takes the path for points in space. The second is flat with z = 0, and the
  // third has just the four points that a homography needs.
  for (const RMatrix& world : {World(20, 0.5), World(20, 0), World(4, 0)}) {
    const RMatrix pixels = ProjectPoints(world, kPose, BentLens()).points;
    const CameraPose pose = EstimateViewPose(pixels, world, BentLens());
    const Eigen::MatrixXd reprojected = ProjectPoints(world, pose, BentLens()).points.Values();
    // Small reprojection errors alone could hide a wrong pose, so the pose is compared as well.
    EXPECT_LT((reprojected - pixels.Values()).cwiseAbs().maxCoeff(), 1e-5);
    EXPECT_LT((pose.translation - kPose.translation).norm(), 1e-5);
    EXPECT_LT((pose.rotation - kPose.rotation).norm(), 1e-5);
  }
}

TEST(EstimateLensDistortion, FindsTheLensAlsoInAMirroredWorld) {
  LensModel truth = BentLens();
  truth.distortion << -0.15, 0.05, 0, 0, 0;
  RMatrix world = World(80, 0.8);
  const RMatrix pixels = ProjectPoints(world, kPose, truth).points;
  const CalibrationRun run{UniformRandom(1), {}};
  for (int mirrored = 0; mirrored < 2; ++mirrored) {
    // Estimates just the first two distortion factors, the ones that are not 0 in the true lens.
    const LensModel lens =
        EstimateLensDistortion(world, pixels, {.estimate = {true, true}}, 640, 480, run);
    EXPECT_LT((lens.focal_length - truth.focal_length).norm(), 1e-4);
    EXPECT_LT((lens.distortion - truth.distortion).norm(), 1e-6);
    // Exact equality holds because the principal point is never stepped: 640 x 480 gives (319.5,
    // 239.5) from the start.
    EXPECT_EQ(lens.principal_point, truth.principal_point);
    // The pixels stay as they are, so the second round has no true pose in front of the camera. A
    // rotation with the points behind it projects to the same pixels, and the lens must come out
    // the same.
    world.Values().row(0) *= -1;
  }
}

}  // namespace
