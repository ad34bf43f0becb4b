/*
 * Holds cameras to the same geometry whether their calibration comes from a stored result or from
 * separate parts. A fixture with a fixed seed places synthetic cameras and points, and
 * SyntheticCamera says at which pixel a point is seen. The tests then go one of two ways:
 * forwards, comparing that pixel with the camera's own projection, or backwards, measuring how far
 * the CameraSight line through the pixel passes from the point. Further tests reload a camera from
 * its result, compare lens removal with the calibration engine and move a camera by a ground
 * plane.
 */
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <random>
#include <vector>

#include "camera-library/core/math/distortion_model.h"
#include "workstation/calibration-engine/metric/lens_model.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/scene/camera_sight.h"
#include "workstation/data/testing/cameras_for_tests.h"

namespace {

constexpr SyntheticCamera::Optics kPinhole{};
constexpr SyntheticCamera::Optics kLens{.k1 = -0.1};

// Eight cameras that look into a room from all sides, and a thousand points in it.
class CameraCalibration : public testing::Test {
 protected:
  // The cameras stand on a circle of radius 4 round the y axis and aim close to (0, 1, 0), the
  // middle of the cube of points. The cube reaches at most 1.13 from the axis, so each point stays
  // more than 2.8 from each camera.
  CameraCalibration() {
    std::uniform_real_distribution<float> angle(0, 6.28F), height(0.3F, 3.5F), place(-0.8F, 0.8F);
    for (int i = 0; i < 8; ++i) {
      const float a = angle(random_);
      positions_.push_back({4 * std::cos(a), height(random_), 4 * std::sin(a)});
      targets_.push_back({place(random_) / 2, 1, place(random_) / 2});
    }
    for (int i = 0; i < 1000; ++i) {
      points_.push_back({place(random_), 1 + place(random_), place(random_)});
    }
  }

  std::vector<SyntheticCamera> Cameras(const SyntheticCamera::Optics& optics) const {
    std::vector<SyntheticCamera> cameras;
    for (size_t i = 0; i < positions_.size(); ++i) {
      cameras.emplace_back(positions_[i], targets_[i], optics);
    }
    return cameras;
  }

  std::mt19937 random_{7};
  std::vector<CVector3> positions_;
  std::vector<CVector3> targets_;
  std::vector<CVector3> points_;
};

// The parts that say the same as a camera's calibration result, with a lens of its own.
CCameraBase FromParts(const SyntheticCamera& truth, const Core::DistortionModel& lens) {
  // Only position and rotation come from truth. Its own optics are ignored, so a caller passes a
  // pinhole camera here and gives the lens separately.
  const StoredCalibResult result = truth.Result();
  std::array<float, 9> orientation;
  std::copy_n(&result.slots[13], 9, orientation.begin());
  CCameraBase camera(3);
  camera.SetCalibrationFromParts(832, 832, lens, truth.GetPosition(), orientation);
  return camera;
}

// With all coefficients zero the lens is still enabled but bends nothing, which the pinhole
// comparisons rely on.
Core::DistortionModel Lens(double k1, double k2 = 0, double k3 = 0) {
  return {
      .enabled = true, .cx = 416, .cy = 416, .fx = 700, .fy = 700, .k1 = k1, .k2 = k2, .k3 = k3};
}

// What Lens shows of a point that a pinhole camera sees there.
Pixel Observed(const Core::DistortionModel& lens, const Pixel& ideal) {
  auto x = static_cast<float>(ideal.x), y = static_cast<float>(ideal.y);
  Core::Distort2DPoint(lens, x, y);
  return {x, y};
}

float PassingDistance(const CameraSight& sight, const Pixel& pixel, const CVector3& point) {
  const CVector3 direction =
      sight.DirectionOf(static_cast<float>(pixel.x), static_cast<float>(pixel.y));
  // The cross product with a direction of length 1 is the distance at right angles to the line: an
  // offset of (3, 0, 4) from a line along z gives 3.
  return Cross(point - sight.GetPosition(), direction).Length();
}

void ExpectProjects(const CCameraBase& camera, const SyntheticCamera& truth,
                    const std::vector<CVector3>& points) {
  for (const CVector3& point : points) {
    // A projected point runs from -1 to 1 with y upwards, while pixel rows run downwards, hence
    // the flipped sign: y = 0.5 is row 208. A failed ASSERT leaves this helper only, and the test
    // goes on with its next camera.
    const CVector3 seen = ProjectPoint(TransformPoint(point, camera.view), camera.projection);
    const Pixel expected = truth.Project(point);
    ASSERT_NEAR((seen.x + 1) / 2 * 832, expected.x, 0.01);
    ASSERT_NEAR((1 - seen.y) / 2 * 832, expected.y, 0.01);
  }
}

TEST_F(CameraCalibration, BothFormsProjectPointsWhereTheCameraSeesThem) {
  for (const SyntheticCamera& truth : Cameras(kPinhole)) {
    ExpectProjects(*truth.MakeCamera(1), truth, points_);
    ExpectProjects(FromParts(truth, Lens(0)), truth, points_);
  }
}

TEST_F(CameraCalibration, BothFormsSeePointsThroughTheirLens) {
  constexpr float kTolerance = 1e-4F;  // metres, at about 4
  // Both lists are built from the same positions and targets, so index i is the same pose with and
  // without a lens.
  const auto with_lens = Cameras(kLens), without = Cameras(kPinhole);
  for (size_t i = 0; i < with_lens.size(); ++i) {
    const CameraSight from_result(*with_lens[i].MakeCamera(1));
    const Core::DistortionModel lens = Lens(-0.1, 0.02, 0.005);
    const CameraSight from_parts(FromParts(without[i], lens));
    for (const CVector3& point : points_) {
      ASSERT_LT(PassingDistance(from_result, with_lens[i].Project(point), point), kTolerance);
      // The polynomial of a lens from parts leads from observed to ideal pixels, so the observed
      // pixel has to be made from the pinhole one.
      const Pixel pixel = Observed(lens, without[i].Project(point));
      ASSERT_LT(PassingDistance(from_parts, pixel, point), kTolerance);
    }
  }
}

// Recordings keep only the result, so it must say nearly the same.
TEST_F(CameraCalibration, PartsAlsoFillTheResult) {
  const SyntheticCamera truth = Cameras(kPinhole)[0];
  const Core::DistortionModel lens = Lens(0.12066932, -0.15053783, 0.0049657);
  const CCameraBase camera = FromParts(truth, lens);
  CCameraBase reloaded;
  reloaded.ApplyCalibResult(camera.calib_result);
  EXPECT_FALSE(reloaded.calibrated_from_parts);
  EXPECT_NEAR(reloaded.field_of_view, camera.field_of_view, 1e-6);
  // With the flag false, the sight reads the lens from the result, which has no k3 and a
  // polynomial in the other direction. The match is therefore only near: 2 mm are allowed instead
  // of 0.1 mm, and only inside the image.
  const CameraSight sight(reloaded);
  for (const CVector3& point : points_) {
    const Pixel pixel = Observed(lens, truth.Project(point));
    if (pixel.x < 0 || pixel.y < 0 || pixel.x > 832 || pixel.y > 832) continue;
    ASSERT_LT(PassingDistance(sight, pixel, point), 0.002F);
  }
}

// The engine that made the result takes the distortion out in the same way.
TEST_F(CameraCalibration, AgreesWithTheCalibrationEngineAboutTheLens) {
  StoredCalibResult result = Cameras(kPinhole)[0].Result();
  LensModel lens;
  lens.focal_length = {705, 695};
  lens.principal_point = {410, 420};
  lens.distortion << -0.15, 0.04, 0.002, -0.001, 0;
  // The same lens as above in the order of the slots: nine intrinsics by rows, then k1, k2, p1 and
  // p2. Focal lengths that differ between x and y let mixed-up axes show.
  const float slots[] = {705, 0, 410, 0, 695, 420, 0, 0, 1, -0.15F, 0.04F, 0.002F, -0.001F};
  std::copy(std::begin(slots), std::end(slots), &result.slots[28]);
  CCameraBase camera;
  camera.ApplyCalibResult(result);
  const CameraSight sight(camera);

  for (double x = 0; x <= 832; x += 104) {
    for (double y = 0; y <= 832; y += 104) {
      const RMatrix ideal = UndistortPixels(RMatrix(Eigen::Vector2d(x, y)), lens);
      const auto [right, up] = sight.PlanePointOf(static_cast<float>(x), static_cast<float>(y));
      // Goes from the plane one metre ahead back to ideal pixels: 0.1 to the right is column 486,
      // 0.1 up is row 346.
      EXPECT_NEAR(416 + 700 * right, ideal.Values()(0, 0), 0.001);
      EXPECT_NEAR(416 - 700 * up, ideal.Values()(1, 0), 0.001);
    }
  }
}

TEST_F(CameraCalibration, AGroundPlaneMovesCamerasTogetherWithWhatTheySee) {
  const CMatrix4 transform =
      CMatrix4::Translation({0.3F, -0.8F, 0.1F}) * CMatrix4::RotationAxis({1, 2, 0.5F}, 0.7F);
  constexpr float kScale = 1.1F, kOffset = 0.053F;
  const SyntheticCamera truth = Cameras(kPinhole)[2];
  for (CCameraBase camera : {*truth.MakeCamera(1), FromParts(truth, Lens(0))}) {
    const bool from_parts = camera.calibrated_from_parts;
    camera.ApplyGroundPlane(transform, kScale, kOffset);
    CCameraBase reloaded;
    reloaded.ApplyCalibResult(camera.calib_result);
    // The flag decides which way the lens polynomial is read, so moving the camera must not change
    // it.
    EXPECT_EQ(camera.calibrated_from_parts, from_parts);
    for (const CVector3& point : points_) {
      const CVector3 moved = kScale * TransformPoint(point, transform) + CVector3{0, kOffset, 0};
      // The pixel comes from the camera before the move: when camera and scene are turned, shifted
      // and scaled together, the image stays the same.
      const Pixel pixel = truth.Project(point);
      ASSERT_LT(PassingDistance(CameraSight(camera), pixel, moved), 1e-4F);
      ASSERT_LT(PassingDistance(CameraSight(reloaded), pixel, moved), 1e-4F);
    }
  }
}

}  // namespace
