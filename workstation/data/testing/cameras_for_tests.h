/*
 * Gives tests a camera whose projection is known, to compare with what the workstation computes.
 * The constructor turns a position, a target and the optics into matrices in double precision.
 * Project and IsInImage use these directly, while Result packs the same values as floats into a
 * calibration result, which MakeCamera applies to a CCameraBase. The two paths therefore agree
 * only to float precision.
 */
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <memory>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/camera_base.h"

struct Pixel {
  double x = 0;
  double y = 0;
};

// A camera as a calibration describes it, in double precision: its axes point left, up and
// backward.
class SyntheticCamera {
 public:
  struct Optics {
    int32_t width = 832;
    int32_t height = 832;
    double focal_x = 700;
    double focal_y = 700;
    double centre_x = 416;
    double centre_y = 416;
    double skew = 0;
    double k1 = 0;  // from ideal to observed points
  };

  SyntheticCamera(const CVector3& position, const CVector3& target, const Optics& optics)
      : optics_(optics), centre_{position.x, position.y, position.z} {
    // The target must differ from the position and must not lie straight above or below it: the
    // cross product with the vertical would be zero and give no direction to the right.
    const CVector3 forward = Normalized(target - position);
    const CVector3 right = Normalized(Cross({0, 1, 0}, forward));
    const CVector3 up = Cross(forward, right);
    const CVector3 axes[3] = {-right, up, -forward};
    for (int i = 0; i < 3; ++i) {
      rotation_[i][0] = axes[i].x;
      rotation_[i][1] = axes[i].y;
      rotation_[i][2] = axes[i].z;
    }
    // The signs undo the axes, which point left and backward. For a point at depth d and r to the
    // right, the first row gives focal_x * r + centre_x * d without skew and the last gives d, so
    // their quotient is the pixel. Up in the world is a smaller y.
    const double intrinsics[3][3] = {{-optics.focal_x, optics.skew, -optics.centre_x},
                                     {0, -optics.focal_y, -optics.centre_y},
                                     {0, 0, -1}};
    std::copy_n(&intrinsics[0][0], 9, &intrinsics_[0][0]);
  }

  StoredCalibResult Result() const {
    StoredCalibResult result;
    // The slots are floats, but the size is kept as the bits of an integer. A conversion to float
    // would store other bits.
    result.slots[0] = std::bit_cast<float>(optics_.width);
    result.slots[1] = std::bit_cast<float>(optics_.height);
    for (int row = 0; row < 3; ++row) {
      for (int column = 0; column < 3; ++column) {
        // Matrices are stored column by column: row 0, column 2 of the intrinsics goes to slot 4 +
        // 0 + 6 = 10.
        result.slots[4 + row + 3 * column] = static_cast<float>(intrinsics_[row][column]);
        result.slots[13 + row + 3 * column] = static_cast<float>(rotation_[row][column]);
      }
      result.slots[25 + row] = static_cast<float>(centre_[row]);
    }
    // Unlike the matrices above, this one goes row by row and has positive focal lengths. The ten
    // values fill slots 28 to 37, with k1 last.
    const double lens[] = {
        optics_.focal_x, 0, optics_.centre_x, 0, optics_.focal_y, optics_.centre_y, 0, 0, 1,
        optics_.k1};
    std::transform(std::begin(lens), std::end(lens), &result.slots[28],
                   [](double value) { return static_cast<float>(value); });
    return result;
  }

  std::shared_ptr<CCameraBase> MakeCamera(int32_t id) const {
    auto camera = std::make_shared<CCameraBase>(id);
    camera->ApplyCalibResult(Result());
    return camera;
  }

  // K * R * (X - C), through the lens.
  Pixel Project(const CVector3& point) const {
    const double offset[3] = {point.x - centre_[0], point.y - centre_[1], point.z - centre_[2]};
    double eye[3] = {}, image[3] = {};
    for (int i = 0; i < 3; ++i) {
      for (int j = 0; j < 3; ++j) eye[i] += rotation_[i][j] * offset[j];
    }
    for (int i = 0; i < 3; ++i) {
      for (int j = 0; j < 3; ++j) image[i] += intrinsics_[i][j] * eye[j];
    }
    const double x = image[0] / image[2] - optics_.centre_x;
    const double y = image[1] / image[2] - optics_.centre_y;
    const double u = x / optics_.focal_x, v = y / optics_.focal_y;
    // The distortion grows with the distance from the centre in units of the focal length. With k1
    // = 0.1, a point 350 pixels right of the centre at focal length 700 has u = 0.5 and a factor
    // of 1.025, so it moves to 358.75.
    const double radial = 1 + optics_.k1 * (u * u + v * v);
    return {x * radial + optics_.centre_x, y * radial + optics_.centre_y};
  }

  bool IsInImage(const CVector3& point, double border = 0) const {
    // The third axis points backward, hence the minus. The test is needed because the division in
    // Project also gives a plausible pixel for a point behind the camera.
    const double ahead =
        -(rotation_[2][0] * (point.x - centre_[0]) + rotation_[2][1] * (point.y - centre_[1]) +
          rotation_[2][2] * (point.z - centre_[2]));
    const Pixel pixel = Project(point);
    return ahead > 0 && pixel.x >= border && pixel.y >= border &&
           pixel.x <= optics_.width - border && pixel.y <= optics_.height - border;
  }

  CVector3 GetPosition() const {
    return {static_cast<float>(centre_[0]), static_cast<float>(centre_[1]),
            static_cast<float>(centre_[2])};
  }

 private:
  Optics optics_;
  double centre_[3];
  double rotation_[3][3];
  double intrinsics_[3][3];
};
