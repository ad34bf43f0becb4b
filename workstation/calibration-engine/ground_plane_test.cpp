#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <Eigen/Geometry>
#include <array>
#include <cmath>
#include <random>
#include <vector>

#include "workstation/calibration-engine/calibration.h"
#include "workstation/calibration-engine/files/result_block.h"
#include "workstation/calibration-engine/testing/synthetic_wand.h"

namespace {

using Eigen::Matrix3f;
using Eigen::Vector3f;
using Markers = std::array<Vector3f, 3>;
using Block = std::vector<uint8_t>;

struct Pose {
  Matrix3f camera_from_world;
  Vector3f centre;
};

Block MakeBlock(const std::vector<Pose>& cameras, int size = 8480) {
  std::vector<CALIB_RESULT> results(cameras.size());
  for (size_t i = 0; i < cameras.size(); ++i) {
    Eigen::Map<Matrix3f>(results[i].R) = cameras[i].camera_from_world;
    Eigen::Map<Vector3f>(results[i].C) = cameras[i].centre;
  }
  const std::vector<CameraConfiguration> configurations(cameras.size());
  Block block(static_cast<size_t>(size));
  EXPECT_TRUE(FormCalibrationResult(static_cast<int>(cameras.size()), results.data(),
                                    configurations.data(), block.data(), size));
  EXPECT_TRUE(EncryptCalibrationResult(block.data(), 8480));
  return block;
}

int Rebase(float perimeter, float height, const Markers& markers, Block& block) {
  return GroundPlaneCalculation(perimeter, height, markers[0].data(), block.data(),
                                static_cast<int>(block.size()));
}

CALIB_RESULT CameraOf(const Block& block, size_t camera) {
  return FromStored(ReadResultBlock(block.data(), 8480)->results[camera]);
}

TEST(GroundPlane, TurnsMovesAndScalesTheCameras) {
  // From P1 to P2 the old x axis, which becomes z; the old y axis becomes -y and the old z axis x.
  const Markers markers = {Vector3f(1, 1, 2), Vector3f(1, 1, 1), Vector3f(2, 1, 1)};
  struct Case {
    float perimeter;
    float scale;
  };
  for (const Case& c :
       {Case{2 + std::sqrt(2.0F), 1}, Case{0, 1}, Case{2 * (2 + std::sqrt(2.0F)), 2}}) {
    Block block = MakeBlock({{Matrix3f::Identity(), {2, 4, 6}}}, 8488);
    ASSERT_EQ(Rebase(c.perimeter, 0.5F, markers, block), 1);
    const CALIB_RESULT camera = CameraOf(block, 0);
    Matrix3f expected;  // the old axes in the new world
    expected << 0, 0, 1, 0, -1, 0, 1, 0, 0;
    const Vector3f centre = c.scale * Vector3f(5, -3, 1) + Vector3f(0, 0.5F, 0);
    EXPECT_TRUE(Eigen::Map<const Matrix3f>(camera.R).isApprox(expected));
    EXPECT_TRUE(Eigen::Map<const Vector3f>(camera.C).isApprox(centre));
    EXPECT_TRUE(Eigen::Map<const Vector3f>(camera.t).isApprox(-expected * centre));
  }
}

TEST(GroundPlane, RefusesMarkersWithoutAPlane) {
  const Block block = MakeBlock({{Matrix3f::Identity(), {1, 2, 3}}});
  const Vector3f a(0.1F, 0.2F, 0.3F), b(0.7F, 0.1F, 0.9F), nowhere(NAN, 0, 0);
  for (const Markers& markers :
       {Markers{a, a, b}, Markers{a, b, b}, Markers{a, b, a}, Markers{a, a, a},
        Markers{a, b, a + 0.3F * (b - a)}, Markers{a, b, nowhere}}) {
    Block changed = block;
    EXPECT_EQ(Rebase(1, 0, markers, changed), 0);
    EXPECT_EQ(changed, block);
  }
}

TEST(GroundPlane, RefusesBlocksOfWrongSize) {
  const Markers markers = {Vector3f(0, 0, 1), Vector3f(0, 0, 0), Vector3f(1, 0, 0)};
  for (const int size : {8472, 8484}) {
    Block block(static_cast<size_t>(size), 1);
    EXPECT_EQ(Rebase(1, 0, markers, block), 0);
    EXPECT_THAT(block, testing::Each(1));
  }
}

// Where the calibrated cameras see a marker that stands at the given place in the true world.
Vector3f FindMarker(const SyntheticWand& wand, const std::vector<CALIB_RESULT>& results,
                    const Eigen::Vector3d& marker, std::mt19937& random) {
  std::normal_distribution<double> noise(0, 0.1);  // pixels
  Eigen::Matrix3d normal = Eigen::Matrix3d::Zero();
  Eigen::Vector3d right = Eigen::Vector3d::Zero();
  for (size_t i = 0; i < results.size(); ++i) {
    const SyntheticCamera& truth = wand.Cameras()[i];
    const Eigen::Vector3d seen =
        truth.lens.IntrinsicMatrix() * (truth.rotation * (marker - truth.centre));
    Eigen::Vector3d pixel = seen / seen.z() + Eigen::Vector3d(noise(random), noise(random), 0);
    pixel = Undistorted(pixel, results[i]);

    const auto k = Eigen::Map<const Matrix3f>(results[i].K).cast<double>();
    const auto r = Eigen::Map<const Matrix3f>(results[i].R).cast<double>();
    const Eigen::Vector3d ray = (r.transpose() * k.inverse() * pixel).normalized();
    const Eigen::Matrix3d across = Eigen::Matrix3d::Identity() - ray * ray.transpose();
    normal += across;
    right += across * Eigen::Map<const Vector3f>(results[i].C).cast<double>();
  }
  return (normal.inverse() * right).cast<float>();
}

TEST(GroundPlane, GivesCalibratedCamerasTheirTrueHeight) {
  const SyntheticWand wand({.cameras = 8, .samples = 100}, 1);
  std::vector<CALIB_RESULT> results(8);
  const std::vector<CameraConfiguration> configurations(8);
  Block block(8480);
  const CALIB_OPTION options{};
  ASSERT_EQ(PerformCalibration(8, wand.Samples().data(), results.data(), configurations.data(),
                               block.data(), 8480, &options),
            1);

  // Three markers 5 cm above the floor: a corner, one to its right and one ahead.
  std::mt19937 random(1);
  constexpr double kHeight = 0.05;
  const Markers markers = {FindMarker(wand, results, {0.4, 0, kHeight}, random),
                           FindMarker(wand, results, {0, 0, kHeight}, random),
                           FindMarker(wand, results, {0, 0.6, kHeight}, random)};
  ASSERT_EQ(Rebase(0.4F + 0.6F + std::hypot(0.4F, 0.6F), kHeight, markers, block), 1);
  for (int i = 0; i < 8; ++i) {
    float matrix[16];
    GetCameraMatrix(i, block.data(), 8480, matrix);
    EXPECT_NEAR(matrix[13], wand.Cameras()[static_cast<size_t>(i)].centre.z(), 0.025);
  }
}

}  // namespace
