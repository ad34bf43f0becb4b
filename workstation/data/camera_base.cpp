#include "workstation/data/camera_base.h"

#include <bit>
#include <cmath>

#include "workstation/base/archive.h"

namespace {

constexpr float kNearPlane = 0.1F;  // metres
constexpr float kFarPlane = 100;    // metres

// Where the numbers stand in a calibration result. Matrices stand there column by column.
enum Slot { kWidth = 0, kHeight = 1, kIntrinsics = 4, kRotation = 13, kCentre = 25, kLens = 37 };

int32_t IntegerSlot(const StoredCalibResult& result, Slot slot) {
  return std::bit_cast<int32_t>(result.slots[slot]);
}

// A calibration's camera axes point left, up and backward, ours right, up and forward.
CMatrix4 PoseOf(const StoredCalibResult& result) {
  constexpr float kSign[3] = {-1, 1, -1};
  CMatrix4 pose;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      pose.m[row][column] = kSign[row] * result.slots[kRotation + row + 3 * column];
    }
    pose.m[3][row] = result.slots[kCentre + row];
  }
  return pose;
}

}  // namespace

void CCameraBase::Reset() {
  number = 0;
  name.clear();
  image_width = image_height = 0;
  calibrated = false;
  calib_result = {};
  blocking_rectangles.clear();

  position = {};
  pose = view = projection = lens = CMatrix4();
  lens.m[0][2] = lens.m[1][2] = -1;  // no principal point yet
  field_of_view = principal_offset_x = principal_offset_y = skew = 0;
  pixel_aspect = 1;
}

void CCameraBase::ApplyCalibResult(const StoredCalibResult& result) {
  if (IntegerSlot(result, kWidth) < 1 && IntegerSlot(result, kHeight) < 1) {
    calib_result = {};
    calibrated = false;
    return;
  }
  calib_result = result;
  calibrated = true;
  image_width = IntegerSlot(result, kWidth);
  image_height = IntegerSlot(result, kHeight);
  pose = PoseOf(result);
  position = pose.GetTranslation();
  view = pose.Inverse();

  // Their signs belong to the axes of the calibration.
  const float* const intrinsics = &result.slots[kIntrinsics];
  const auto width = static_cast<float>(image_width), height = static_cast<float>(image_height);
  const float focal_x = std::abs(intrinsics[0]), focal_y = std::abs(intrinsics[4]);  // pixels
  const float centre_x = std::abs(intrinsics[6]), centre_y = std::abs(intrinsics[7]);
  field_of_view = 2 * std::atan(height / (2 * focal_y));
  principal_offset_x = width / 2 - centre_x;
  principal_offset_y = height / 2 - centre_y;
  pixel_aspect = focal_y / focal_x;
  skew = intrinsics[3] / focal_y;

  lens = CMatrix4();
  lens.m[0][0] = focal_x;
  lens.m[0][2] = centre_x;
  lens.m[1][1] = focal_y;
  lens.m[1][2] = centre_y;
  lens.m[3][0] = result.slots[kLens];
  lens.m[3][1] = result.slots[kLens + 1];

  projection = CMatrix4::PerspectiveOffCenter(
      -centre_x / focal_x * kNearPlane, (width - centre_x) / focal_x * kNearPlane,
      (centre_y - height) / focal_y * kNearPlane, centre_y / focal_y * kNearPlane, kNearPlane,
      kFarPlane);
  // Not what a projection has here: it is how far a line of sight leans sideways for each unit that
  // it rises, for those who turn pixels into lines of sight.
  projection.m[1][0] = intrinsics[3] / intrinsics[0];
}

void CCameraBase::Serialize(CArchive& archive) {
  if (archive.IsStoring()) {
    archive.Write<int32_t>(GetId());
    archive.WriteBytes(calib_result.slots.data(), sizeof(calib_result.slots));
    archive.WriteCount(blocking_rectangles.size());
    for (const BlockingRectangle& rectangle : blocking_rectangles) {
      archive.Write<int32_t>(rectangle.left);
      archive.Write<int32_t>(rectangle.top);
      archive.Write<int32_t>(rectangle.right);
      archive.Write<int32_t>(rectangle.bottom);
    }
    return;
  }
  SetId(archive.Read<int32_t>());
  StoredCalibResult result;
  archive.ReadBytes(result.slots.data(), sizeof(result.slots));
  ApplyCalibResult(result);
  blocking_rectangles.resize(archive.ReadCount(sizeof(BlockingRectangle)));
  for (BlockingRectangle& rectangle : blocking_rectangles) {
    rectangle.left = archive.Read<int32_t>();
    rectangle.top = archive.Read<int32_t>();
    rectangle.right = archive.Read<int32_t>();
    rectangle.bottom = archive.Read<int32_t>();
  }
}
