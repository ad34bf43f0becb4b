/*
 * Checks that a camera takes over calibrations in both forms, projects points accordingly, and
 * survives copying, storing and resetting. SyntheticCamera supplies the reference: its Result goes
 * into the camera under test, and its Project tells at which pixel a point has to appear. The
 * expected pixels thus don't depend on the camera's own matrices.
 */
#include "workstation/data/scene/camera_base.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>
#include <vector>

#include "camera-library/core/math/distortion_model.h"
#include "workstation/base/archive.h"
#include "workstation/data/scene/camera_sight.h"
#include "workstation/data/testing/cameras_for_tests.h"

namespace {

// The principal point lies off the middle, 400 instead of 416 and 330 instead of 320, and the
// focal lengths differ, so that a swapped axis or a wrong sign shows.
constexpr SyntheticCamera::Optics kOptics{
    .width = 832, .height = 640, .focal_x = 700, .focal_y = 710, .centre_x = 400, .centre_y = 330};

const std::vector<CVector3> kPoints = {{0, 1, 0}, {0.5F, 1.8F, -0.3F}, {-0.7F, 0.1F, 0.6F}};
const std::vector<CVector3> kPositions = {{4, 2, 0}, {-2.5F, 2.2F, 3}, {0.3F, 0.5F, -4}};

TEST(CameraBase, CopiesACalibrationOfEitherFormExactlyAndStaysItself) {
  CCameraBase from_result(1), from_parts(2);
  from_result.ApplyCalibResult(SyntheticCamera({4, 2, 0}, {0, 1, 0}, kOptics).Result());
  from_parts.SetCalibrationFromParts(832, 640,
                                     {.enabled = true,
                                      .cx = 400,
                                      .cy = 330,
                                      .fx = 700,
                                      .fy = 710,
                                      .k1 = 0.1,
                                      .k3 = 0.02,
                                      .p1 = 0.001},
                                     {1, 2, 3}, {0, 0, 1, 0, 1, 0, -1, 0, 0});
  CCameraBase copy(7);
  copy.number = 3;
  // One copy takes both in turn. The calibration from parts comes first, so the second round also
  // shows that its flag and lens don't linger.
  for (CCameraBase* const source : {&from_parts, &from_result}) {
    source->SetFrameRate(100 * source->GetId());
    copy.CopySettings(*source);
    // Compared for equality, not nearness: a lens rebuilt from the stored result would be only
    // close for the camera from parts.
    EXPECT_EQ(CameraSight(copy).DirectionOf(20, 30), CameraSight(*source).DirectionOf(20, 30));
    EXPECT_EQ(copy.position, source->position);
    EXPECT_EQ(copy.GetFrameRate(), source->GetFrameRate());
    EXPECT_EQ(copy.GetId(), 7);
    EXPECT_EQ(copy.number, 3);
  }
}

TEST(CameraBase, KnowsItsImagerFromTheDeviceElseByTheResolution) {
  CCameraBase camera;
  EXPECT_EQ(camera.GetImagerSizeMm(), std::pair(0.0F, 0.0F));
  camera.image_width = 640;
  camera.image_height = 480;
  // The width alone isn't enough, so the resolution still decides.
  camera.imager_width = 4.5F;
  EXPECT_EQ(camera.GetImagerSizeMm(), std::pair(3.84F, 2.88F));
  camera.imager_height = 3;
  EXPECT_EQ(camera.GetImagerSizeMm(), std::pair(4.5F, 3.0F));
}

TEST(CameraBase, SeesPointsWhereTheCalibrationPutsThem) {
  for (const CVector3& position : kPositions) {
    const SyntheticCamera truth(position, {0.1F, 1, 0.1F}, kOptics);
    CCameraBase camera(7);
    camera.ApplyCalibResult(truth.Result());
    ASSERT_TRUE(camera.calibrated);
    EXPECT_EQ(camera.position, position);
    for (const CVector3& point : kPoints) {
      const CVector3 seen = ProjectPoint(TransformPoint(point, camera.view), camera.projection);
      const Pixel expected = truth.Project(point);
      // Projected coordinates run from -1 to 1 with y upward, while pixel rows count downward. An
      // x of 0 becomes 416, and a y of 1 becomes row 0.
      EXPECT_NEAR((seen.x + 1) / 2 * kOptics.width, expected.x, 0.01);
      EXPECT_NEAR((1 - seen.y) / 2 * kOptics.height, expected.y, 0.01);
    }
  }
}

// As lines of sight are drawn: from the projection's scales and lean, and the principal offsets.
TEST(CameraBase, LinesOfSightPassThroughThePointEvenWithSkewedPixels) {
  SyntheticCamera::Optics skewed = kOptics;
  skewed.skew = 12;
  const SyntheticCamera truth(kPositions[1], {0, 1, 0}, skewed);
  CCameraBase camera;
  camera.ApplyCalibResult(truth.Result());
  for (const CVector3& point : kPoints) {
    const Pixel pixel = truth.Project(point);
    // Shifts the pixel so that the principal point falls on the image's middle: 400 + 16 = 416 and
    // 330 - 10 = 320.
    const double x = pixel.x + camera.principal_offset_x, y = pixel.y + camera.principal_offset_y;
    const auto& scale = camera.projection.m;
    const double rise = -(2 * y / kOptics.height - 1) / scale[1][1];
    // The rise has to be known first, because the lean moves the line sideways in proportion to
    // it.
    const double side = (2 * x / kOptics.width - 1) / scale[0][0] + scale[1][0] * rise;
    const CVector3 direction = Normalized(
        TransformNormal({static_cast<float>(side), static_cast<float>(rise), 1}, camera.pose));
    const CVector3 wanted = point - camera.position;
    // Without its part along the line of sight, what is left of the vector is the point's distance
    // from that line, here below a tenth of a millimetre.
    EXPECT_LT((wanted - direction * Dot(wanted, direction)).Length(), 1e-4F);
  }
  EXPECT_NEAR(camera.field_of_view, 2 * std::atan(kOptics.height / (2 * kOptics.focal_y)), 1e-5);
  EXPECT_NEAR(camera.pixel_aspect, kOptics.focal_y / kOptics.focal_x, 1e-5);
}

TEST(CameraBase, AResultWithoutAnImageSizeTakesTheCalibrationAway) {
  CCameraBase camera(7);
  camera.ApplyCalibResult(SyntheticCamera(kPositions[0], {}, kOptics).Result());
  StoredCalibResult empty;
  // A leftover number without an image size; the stored result must come out empty all the same.
  empty.slots[5] = 3;
  camera.ApplyCalibResult(empty);
  EXPECT_FALSE(camera.calibrated);
  EXPECT_EQ(camera.calib_result, StoredCalibResult());
}

TEST(CameraBase, IsStoredWithItsCalibrationAndMask) {
  CCameraBase camera(-123456);
  camera.ApplyCalibResult(SyntheticCamera(kPositions[2], {}, kOptics).Result());
  camera.blocking_rectangles = {{1, 2, 30, 40}, {-5, 6, 7, 8}};
  std::vector<uint8_t> bytes;
  {
    CArchive archive(&bytes);
    camera.Serialize(archive);
  }
  // The id, the 43 slots, the count and two rectangles of four int32 values: 212 bytes.
  EXPECT_EQ(bytes.size(), 4U + 172 + 4 + 2 * 16);

  CCameraBase loaded;
  CArchive archive(bytes);
  loaded.Serialize(archive);
  EXPECT_EQ(archive.BytesLeft(), 0U);
  EXPECT_EQ(loaded.GetId(), -123456);
  EXPECT_EQ(loaded.calib_result, camera.calib_result);
  EXPECT_EQ(loaded.position, camera.position);
  ASSERT_EQ(loaded.blocking_rectangles.size(), 2U);
  EXPECT_EQ(loaded.blocking_rectangles[1].left, -5);

  loaded.Reset();
  EXPECT_FALSE(loaded.calibrated);
  EXPECT_EQ(loaded.GetId(), -123456);
  // The highest byte of the count, which turns 2 into 0x7F000002.
  bytes[4 + 172 + 3] = 0x7F;  // far more rectangles than there are
  CArchive forged(bytes);
  EXPECT_THROW(loaded.Serialize(forged), ArchiveDataError);
}

}  // namespace
