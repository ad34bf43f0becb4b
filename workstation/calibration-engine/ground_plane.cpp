#include <optional>

#include "workstation/base/math3d.h"
#include "workstation/calibration-engine/calibration.h"
#include "workstation/calibration-engine/files/result_block.h"

namespace {

struct GroundMarkers {
  CVector3 p0;
  CVector3 p1;
  CVector3 p2;

  float Perimeter() const { return Distance(p0, p1) + Distance(p1, p2) + Distance(p2, p0); }
};

// From the calibration's frame to the one in which p1 is the origin, p1 to p2 the z axis and the
// markers' plane the floor. Nothing when the markers don't span a plane.
std::optional<CMatrix4> GroundFromCalibration(const GroundMarkers& markers) {
  // The sine between the two sides at p1. Below it, the noise of the markers decides the tilt.
  constexpr float kLeastSine = 1e-3F;
  const CVector3 z_axis = Normalized(markers.p2 - markers.p1);
  const CVector3 across = Cross(z_axis, Normalized(markers.p0 - markers.p1));
  if (!(across.Length() > kLeastSine)) return {};  // also when a coordinate is no number
  const CVector3 y_axis = Normalized(across);
  const CVector3 x_axis = Cross(y_axis, z_axis);

  const CMatrix4 rotation{{{x_axis.x, y_axis.x, z_axis.x, 0},
                           {x_axis.y, y_axis.y, z_axis.y, 0},
                           {x_axis.z, y_axis.z, z_axis.z, 0},
                           {0, 0, 0, 1}}};
  return CMatrix4::Translation(-markers.p1) * rotation;
}

// Columns in the result are rows here: R(i, j) is axis i of the camera along axis j of the world.
CMatrix4 PoseOf(const CALIB_RESULT& camera) {
  CMatrix4 pose;
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) pose.m[i][j] = camera.R[i + 3 * j];
  }
  pose.SetTranslation({camera.C[0], camera.C[1], camera.C[2]});
  return pose;
}

void SetPose(CALIB_RESULT& camera, const CMatrix4& pose) {
  for (int i = 0; i < 3; ++i) {
    camera.C[i] = pose.m[3][i];
    for (int j = 0; j < 3; ++j) camera.R[i + 3 * j] = pose.m[i][j];
  }
  for (int i = 0; i < 3; ++i) {
    camera.t[i] = -Dot({pose.m[i][0], pose.m[i][1], pose.m[i][2]}, pose.GetTranslation());
  }
}

}  // namespace

int GroundPlaneCalculation(float perimeter, float height_offset, const float points[9],
                           uint8_t* block, int size) {
  auto plain = size % 8 == 0 ? ReadResultBlock(block, size) : std::nullopt;
  if (!plain) return 0;
  const GroundMarkers markers{{points[0], points[1], points[2]},
                              {points[3], points[4], points[5]},
                              {points[6], points[7], points[8]}};
  const auto ground_from_calibration = GroundFromCalibration(markers);
  if (!ground_from_calibration) return 0;
  const float scale = perimeter == 0 ? 1 : perimeter / markers.Perimeter();

  for (int i = 0; i < plain->camera_count; ++i) {
    CALIB_RESULT camera = FromStored(plain->results[i]);
    CMatrix4 pose = PoseOf(camera) * *ground_from_calibration;
    pose.SetTranslation(scale * pose.GetTranslation() + CVector3{0, height_offset, 0});
    SetPose(camera, pose);
    ToStored(camera, plain->results[i]);
  }
  WriteResultBlock(*plain, block);
  return 1;
}
