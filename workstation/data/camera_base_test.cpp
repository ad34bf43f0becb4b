/*
 * Checks that a camera takes over a calibration correctly, loses it again and survives storing.
 * CalibratedCamera is the yardstick: it builds a calibration result from a position and a target,
 * and projects points in double precision by its own arithmetic, without the matrices under test.
 * The tests feed its result to a CCameraBase and compare pixels or lines of sight with what the
 * yardstick says.
 */
#include "workstation/data/camera_base.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <vector>

#include "workstation/base/archive.h"

namespace {

constexpr int kWidth = 832;
constexpr int kHeight = 640;
constexpr double kFocalX = 700;
constexpr double kFocalY = 710;
// Off the image's middle of 416 and 320 in both directions, so the principal offsets are 16 and
// -10 and a mistaken sign shows.
constexpr double kCentreX = 400;
constexpr double kCentreY = 330;

struct Pixel {
  double x;
  double y;
};

// A camera as a calibration describes it, its axes pointing left, up and backward.
class CalibratedCamera {
 public:
  CalibratedCamera(const CVector3& position, const CVector3& target, double skew)
      : centre_{position.x, position.y, position.z} {
    const CVector3 forward = Normalized(target - position);
    // Up cross forward gives right, as the world is left-handed. A line of sight straight up or
    // down would make this zero, so a target must not lie right above or below the position.
    const CVector3 right = Normalized(Cross({0, 1, 0}, forward));
    const CVector3 up = Cross(forward, right);
    const CVector3 axes[3] = {-right, up, -forward};
    for (int i = 0; i < 3; ++i) {
      rotation_[i][0] = axes[i].x;
      rotation_[i][1] = axes[i].y;
      rotation_[i][2] = axes[i].z;
    }
    // The minus signs undo the axes that point left and backward: the third row turns the backward
    // distance into a positive depth, and y grows downward in the image.
    const double intrinsics[3][3] = {
        {-kFocalX, skew, -kCentreX}, {0, -kFocalY, -kCentreY}, {0, 0, -1}};
    std::copy_n(&intrinsics[0][0], 9, &intrinsics_[0][0]);
  }

  StoredCalibResult Result() const {
    StoredCalibResult result;
    // The sizes are integers in float slots, so their bits are copied; a conversion would store
    // 832.0F, which reads back as another integer.
    result.slots[0] = std::bit_cast<float>(int32_t{kWidth});
    result.slots[1] = std::bit_cast<float>(int32_t{kHeight});
    for (int row = 0; row < 3; ++row) {
      for (int column = 0; column < 3; ++column) {
        // Column by column: the skew in row 0, column 1 lands in slot 4 + 0 + 3 = 7.
        result.slots[4 + row + 3 * column] = static_cast<float>(intrinsics_[row][column]);
        result.slots[13 + row + 3 * column] = static_cast<float>(rotation_[row][column]);
      }
      result.slots[25 + row] = static_cast<float>(centre_[row]);
    }
    return result;
  }

  // K * R * (X - C)
  Pixel Project(const CVector3& point) const {
    const double offset[3] = {point.x - centre_[0], point.y - centre_[1], point.z - centre_[2]};
    double eye[3] = {}, image[3] = {};
    for (int i = 0; i < 3; ++i) {
      for (int j = 0; j < 3; ++j) eye[i] += rotation_[i][j] * offset[j];
    }
    for (int i = 0; i < 3; ++i) {
      for (int j = 0; j < 3; ++j) image[i] += intrinsics_[i][j] * eye[j];
    }
    return {image[0] / image[2], image[1] / image[2]};
  }

 private:
  double centre_[3];
  double rotation_[3][3];
  double intrinsics_[3][3];
};

const std::vector<CVector3> kPoints = {{0, 1, 0}, {0.5F, 1.8F, -0.3F}, {-0.7F, 0.1F, 0.6F}};
const std::vector<CVector3> kPositions = {{4, 2, 0}, {-2.5F, 2.2F, 3}, {0.3F, 0.5F, -4}};

TEST(CameraBase, SeesPointsWhereTheCalibrationPutsThem) {
  for (const CVector3& position : kPositions) {
    // No skew here, because the projection keeps a lean for lines of sight in m[1][0], which isn't
    // a term for projecting points.
    const CalibratedCamera truth(position, {0.1F, 1, 0.1F}, 0);
    CCameraBase camera(7);
    camera.ApplyCalibResult(truth.Result());
    ASSERT_TRUE(camera.calibrated);
    EXPECT_EQ(camera.position, position);
    for (const CVector3& point : kPoints) {
      const CVector3 seen = ProjectPoint(TransformPoint(point, camera.view), camera.projection);
      const Pixel expected = truth.Project(point);
      // From -1..1 to pixels: 0 becomes 416 across and 320 down. The vertical axis is turned over,
      // as rows count from the top.
      EXPECT_NEAR((seen.x + 1) / 2 * kWidth, expected.x, 0.01);
      EXPECT_NEAR((1 - seen.y) / 2 * kHeight, expected.y, 0.01);
    }
  }
}

// As lines of sight are drawn: from the projection's scales and lean, and the principal offsets.
TEST(CameraBase, LinesOfSightPassThroughThePointEvenWithSkewedPixels) {
  const CalibratedCamera truth(kPositions[1], {0, 1, 0}, 12);
  CCameraBase camera;
  camera.ApplyCalibResult(truth.Result());
  for (const CVector3& point : kPoints) {
    const Pixel pixel = truth.Project(point);
    // Moves the pixel as if the principal point were the image's middle: 400 + 16 = 416 and 330 -
    // 10 = 320.
    const double x = pixel.x + camera.principal_offset_x, y = pixel.y + camera.principal_offset_y;
    const auto& scale = camera.projection.m;
    const double rise = -(2 * y / kHeight - 1) / scale[1][1];
    // The scales turn the pixel into sideways and upward steps per unit of depth. The skew had
    // pushed x by 12 / 700 for each unit of rise, and the lean of 12 / -700 takes that back.
    const double side = (2 * x / kWidth - 1) / scale[0][0] + scale[1][0] * rise;
    const CVector3 direction = Normalized(
        TransformNormal({static_cast<float>(side), static_cast<float>(rise), 1}, camera.pose));
    const CVector3 wanted = point - camera.position;
    // What remains after removing the part along the line is the point's distance from it, here
    // under a tenth of a millimetre.
    EXPECT_LT((wanted - direction * Dot(wanted, direction)).Length(), 1e-4F);
  }
  EXPECT_NEAR(camera.field_of_view, 2 * std::atan(kHeight / (2 * kFocalY)), 1e-5);
  EXPECT_NEAR(camera.pixel_aspect, kFocalY / kFocalX, 1e-5);
}

TEST(CameraBase, AResultWithoutAnImageSizeTakesTheCalibrationAway) {
  CCameraBase camera(7);
  camera.ApplyCalibResult(CalibratedCamera(kPositions[0], {}, 0).Result());
  StoredCalibResult empty;
  // Something other than zero, so that the comparison below shows that the result is dropped and
  // not copied.
  empty.slots[5] = 3;
  camera.ApplyCalibResult(empty);
  EXPECT_FALSE(camera.calibrated);
  EXPECT_EQ(camera.calib_result, StoredCalibResult());
}

TEST(CameraBase, IsStoredWithItsCalibrationAndMask) {
  CCameraBase camera(-123456);
  camera.ApplyCalibResult(CalibratedCamera(kPositions[2], {}, 0).Result());
  camera.blocking_rectangles = {{1, 2, 30, 40}, {-5, 6, 7, 8}};
  std::vector<uint8_t> bytes;
  {
    CArchive archive(&bytes);
    camera.Serialize(archive);
  }
  // The id, the 43 slots, the count, and four integers for each of the two rectangles.
  EXPECT_EQ(bytes.size(), 4U + 172 + 4 + 2 * 16);

  CCameraBase loaded;
  CArchive archive(bytes);
  loaded.Serialize(archive);
  // Reading must take exactly what storing wrote, or whatever follows in a recording would be
  // misread.
  EXPECT_EQ(archive.BytesLeft(), 0U);
  EXPECT_EQ(loaded.GetId(), -123456);
  EXPECT_EQ(loaded.calib_result, camera.calib_result);
  EXPECT_EQ(loaded.position, camera.position);
  ASSERT_EQ(loaded.blocking_rectangles.size(), 2U);
  EXPECT_EQ(loaded.blocking_rectangles[1].left, -5);

  loaded.Reset();
  EXPECT_FALSE(loaded.calibrated);
  EXPECT_EQ(loaded.GetId(), -123456);
  // The highest byte of the count, which turns 2 into 0x7F000002. Loading has to throw instead of
  // making room for so many.
  bytes[4 + 172 + 3] = 0x7F;  // far more rectangles than there are
  CArchive forged(bytes);
  EXPECT_THROW(loaded.Serialize(forged), ArchiveDataError);
}

}  // namespace
