/*
 * Turns a calibration into the pose, view, lens and projection that a camera works with.
 * ApplyCalibResult unpacks a stored result; SetCalibrationFromParts starts from a lens model and
 * an orientation and also writes a result that comes close to them. Both go through SetPose and
 * SetIntrinsics, which keep the derived fields in step. ApplyGroundPlane moves the pose afterwards
 * and writes it back into the result.
 */
#include <bit>
#include <cmath>

#include "camera-library/core/math/distortion_model.h"
#include "workstation/data/scene/camera_base.h"

// How a camera takes its calibration over, in both forms in which there is one.

namespace {

constexpr float kNearPlane = 0.1F;  // metres
constexpr float kFarPlane = 100;    // metres

// Where the numbers stand in a calibration result. Matrices stand there column by column, but for
// the lens's own intrinsic matrix.
enum Slot {
  kWidth = 0,
  kHeight = 1,
  kErrorDeviation = 2,
  kMeanError = 3,
  kIntrinsics = 4,
  kRotation = 13,
  kTranslation = 22,
  kCentre = 25,
  kLensIntrinsics = 28,
  // Two radial coefficients, then two tangential ones.
  kLens = 37,
};

// A calibration's camera axes point left, up and backward, ours right, up and forward.
constexpr float kAxisSign[3] = {-1, 1, -1};

int32_t IntegerSlot(const StoredCalibResult& result, Slot slot) {
  // The slot holds the integer's bits. Converting it as a number would turn a width of 832 into 0.
  return std::bit_cast<int32_t>(result.slots[slot]);
}

CMatrix4 PoseOf(const StoredCalibResult& result) {
  CMatrix4 pose;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      // Each row of the pose is one camera axis in the world. Row 1, column 2 comes from slot 13 +
      // 1 + 6 = 20.
      pose.m[row][column] = kAxisSign[row] * result.slots[kRotation + row + 3 * column];
    }
    pose.m[3][row] = result.slots[kCentre + row];
  }
  return pose;
}

void StorePose(const CMatrix4& pose, StoredCalibResult& result) {
  for (int row = 0; row < 3; ++row) {
    float along_axis = 0;
    for (int column = 0; column < 3; ++column) {
      const float axis = kAxisSign[row] * pose.m[row][column];
      result.slots[kRotation + row + 3 * column] = axis;
      along_axis += axis * pose.m[3][column];
    }
    // The translation is minus the rotated centre, so that the camera's own place maps to zero.
    // PoseOf doesn't read it, but the result has to agree with itself.
    result.slots[kTranslation + row] = -along_axis;
    result.slots[kCentre + row] = pose.m[3][row];
  }
}

// Both in a camera's image plane at distance 1.
struct RadialCoefficients {
  double k1 = 0;
  double k2 = 0;
};

// The two coefficients that undo the model's three best within the image.
RadialCoefficients InvertRadial(const Core::DistortionModel& model, int width, int height) {
  constexpr int kSteps = 32;  // across the image, each way
  // Sums for a least-squares fit of observed = ideal + k1 * ideal^3 + k2 * ideal^5 over 33 by 33
  // points of the image.
  double a11 = 0, a12 = 0, a22 = 0, b1 = 0, b2 = 0;
  for (int i = 0; i <= kSteps; ++i) {
    for (int j = 0; j <= kSteps; ++j) {
      const double x = (width * i / double{kSteps} - model.cx) / model.fx;
      const double y = (height * j / double{kSteps} - model.cy) / model.fy;
      const double r2 = x * x + y * y;
      const double observed = std::sqrt(r2);
      // The model leads from observed to ideal: with k1 = 0.1 alone, 0.5 becomes 0.5 * 1.025 =
      // 0.5125. The fit goes the other way.
      const double ideal = observed * (1 + r2 * (model.k1 + r2 * (model.k2 + r2 * model.k3)));
      const double cube = ideal * ideal * ideal;
      const double fifth = cube * ideal * ideal;
      a11 += cube * cube;
      a12 += cube * fifth;
      a22 += fifth * fifth;
      b1 += cube * (observed - ideal);
      b2 += fifth * (observed - ideal);
    }
  }
  const double determinant = a11 * a22 - a12 * a12;
  // Written as a negation so that NaN ends here too; the result then has no radial distortion.
  if (!(determinant > 0)) return {};
  return {(b1 * a22 - b2 * a12) / determinant, (a11 * b2 - a12 * b1) / determinant};
}

}  // namespace

void CCameraBase::SetPose(const CMatrix4& new_pose) {
  pose = new_pose;
  position = pose.GetTranslation();
  view = pose.Inverse();
}

// Reads the image size, so callers set that first. It also clears the whole lens, so the radial
// coefficients have to be written afterwards.
void CCameraBase::SetIntrinsics(float focal_x, float focal_y, float centre_x, float centre_y,
                                float lean) {
  const auto width = static_cast<float>(image_width), height = static_cast<float>(image_height);
  field_of_view = 2 * std::atan(height / (2 * focal_y));
  principal_offset_x = width / 2 - centre_x;
  principal_offset_y = height / 2 - centre_y;
  pixel_aspect = focal_y / focal_x;
  // From pixels per focal length of rise to pixels per pixel: 12 / 710 is about 0.017.
  skew = lean / focal_y;

  lens = CMatrix4();
  lens.m[0][0] = focal_x;
  lens.m[0][2] = centre_x;
  lens.m[1][1] = focal_y;
  lens.m[1][2] = centre_y;

  // The image's edges as seen from the principal point, brought to the near plane. With a width of
  // 832, a centre of 400 and a focal length of 700, left is -0.057 and right 0.062. Rows count
  // downward, so the bottom edge comes from centre_y - height.
  projection = CMatrix4::PerspectiveOffCenter(
      -centre_x / focal_x * kNearPlane, (width - centre_x) / focal_x * kNearPlane,
      (centre_y - height) / focal_y * kNearPlane, centre_y / focal_y * kNearPlane, kNearPlane,
      kFarPlane);
  // Not what a projection has here: it is how far a line of sight leans sideways for each unit that
  // it rises, for those who turn pixels into lines of sight.
  projection.m[1][0] = -lean / focal_x;
}

void CCameraBase::ApplyCalibResult(const StoredCalibResult& result) {
  calibrated_from_parts = false;
  if (IntegerSlot(result, kWidth) < 1 && IntegerSlot(result, kHeight) < 1) {
    // Only the result and the flags are cleared; pose, lens and image size keep their last values.
    calib_result = {};
    calibrated = false;
    return;
  }
  calib_result = result;
  calibrated = true;
  image_width = IntegerSlot(result, kWidth);
  image_height = IntegerSlot(result, kHeight);
  error_deviation = result.slots[kErrorDeviation];
  mean_error = result.slots[kMeanError];
  SetPose(PoseOf(result));

  // The signs of the intrinsics belong to the axes of the calibration.
  const float* const intrinsics = &result.slots[kIntrinsics];
  // Column by column, 0 and 4 are the focal lengths, 6 and 7 the centre and 3 the lean, which
  // alone keeps its sign.
  SetIntrinsics(std::abs(intrinsics[0]), std::abs(intrinsics[4]), std::abs(intrinsics[6]),
                std::abs(intrinsics[7]), intrinsics[3]);
  lens.m[3][0] = result.slots[kLens];
  lens.m[3][1] = result.slots[kLens + 1];
  tangential = {result.slots[kLens + 2], result.slots[kLens + 3]};
}

void CCameraBase::SetCalibrationFromParts(int32_t width, int32_t height,
                                          const Core::DistortionModel& lens_model,
                                          const CVector3& new_position,
                                          const std::array<float, 9>& orientation) {
  calibrated = calibrated_from_parts = true;
  image_width = width;
  image_height = height;
  error_deviation = mean_error = 0;

  CMatrix4 new_pose;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      // Takes a column of the orientation as a row of the pose. A left axis of (0, 0, -1) becomes
      // a right axis of (0, 0, 1).
      new_pose.m[row][column] = kAxisSign[row] * orientation[row + 3 * column];
    }
  }
  new_pose.SetTranslation(new_position);
  SetPose(new_pose);

  const auto focal_x = static_cast<float>(lens_model.fx);
  const auto focal_y = static_cast<float>(lens_model.fy);
  const auto centre_x = static_cast<float>(lens_model.cx);
  const auto centre_y = static_cast<float>(lens_model.cy);
  SetIntrinsics(focal_x, focal_y, centre_x, centre_y, 0);
  lens.m[3][0] = static_cast<float>(lens_model.k1);
  lens.m[3][1] = static_cast<float>(lens_model.k2);
  // The result has no place for this third coefficient, which is why InvertRadial fits two.
  lens.m[3][2] = static_cast<float>(lens_model.k3);
  tangential = {static_cast<float>(lens_model.p1), static_cast<float>(lens_model.p2)};

  // Recordings keep nothing but the result.
  const RadialCoefficients radial = InvertRadial(lens_model, width, height);
  calib_result = {};
  auto& slots = calib_result.slots;
  slots[kWidth] = std::bit_cast<float>(width);
  slots[kHeight] = std::bit_cast<float>(height);
  // Column by column, with the signs that axes to the left, up and backward call for.
  const float intrinsics[9] = {-focal_x, 0, 0, 0, -focal_y, 0, -centre_x, -centre_y, -1};
  const float lens_intrinsics[9] = {focal_x, 0, centre_x, 0, focal_y, centre_y, 0, 0, 1};
  for (int i = 0; i < 9; ++i) {
    slots[kIntrinsics + i] = intrinsics[i];
    slots[kLensIntrinsics + i] = lens_intrinsics[i];
  }
  slots[kLens] = static_cast<float>(radial.k1);
  slots[kLens + 1] = static_cast<float>(radial.k2);
  // To first order, changing the sign reverses the tangential shift.
  slots[kLens + 2] = -tangential[0];
  slots[kLens + 3] = -tangential[1];
  StorePose(pose, calib_result);
}

void CCameraBase::ApplyGroundPlane(const CMatrix4& transform, float scale, float height_offset) {
  if (!calibrated) return;
  // Points are row vectors here, so the transform acts after the pose.
  CMatrix4 new_pose = pose * transform;
  // The offset isn't scaled: a height of 1.5 with scale 2 and offset 0.1 becomes 3.1.
  new_pose.SetTranslation(scale * new_pose.GetTranslation() + CVector3{0, height_offset, 0});
  SetPose(new_pose);
  // Without this, a stored or copied camera would return to its place before the move.
  StorePose(new_pose, calib_result);
}
