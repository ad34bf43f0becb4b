/*
 * Keeps a camera as fourteen plain numbers that a search can vary one at a time, and as the model
 * that is built from them. The constructor fills the numbers and builds the model; after that each
 * setter rebuilds the rotation, or the position and lens, so that the two agree. The parameter
 * list says which of the numbers are varied, by the solver's state and scope.
 */
#include "workstation/calibration-modules/wand-engine/camera_search.h"

#include <cmath>

#include "camera-library/core/math/quaternion.h"

namespace {

bool VariesThirdRadial(WandState state, const CWandCalibrationSettings& settings) {
  return settings.thirdRadial == CWandCalibrationSettings::kThirdRadialAlways ||
         (settings.thirdRadial == CWandCalibrationSettings::kThirdRadialFinalPhase &&
          state == WandState::kGlobalFinal);
}

}  // namespace

CWandCameraPose::CWandCameraPose(const WandCameraModel& camera,
                                 const CWandCalibrationSettings& settings, WandState state)
    : model_(camera), single_focal_(settings.singleFocal == 1) {
  const auto q = Core::Quaternion::FromOrienationMatrix(camera.pose.rotation.data());
  const Core::Vector& position = camera.pose.position;
  const WandLens& lens = camera.lens;
  // In the order of Parameter, by which the values are addressed, so k3 comes last.
  values_ = {q.x,     q.y,     q.z,     q.w,     position.X(), position.Y(), position.Z(),
             lens.fx, lens.fy, lens.k1, lens.k2, lens.cx,      lens.cy,      lens.k3};
  if (!VariesThirdRadial(state, settings)) values_[kK3] = 0;
  if (settings.lockPrincipalPoint == 1) {
    values_[kCentreX] = lens.imageWidth / 2;
    values_[kCentreY] = lens.imageHeight / 2;
  }
  StoreRotation();
  StorePositionAndLens();
}

void CWandCameraPose::Set(int parameter, double value) {
  if (parameter == kFocalX || parameter == kFocalY) {
    // From 800 to 880 pixels growth is 1.1, and a camera 2 m from the origin moves to 2.2 m. The
    // old value is needed here, so it is overwritten only afterwards, and it must not be 0.
    const double growth = value / values_[parameter];
    for (int axis = 0; axis < 3; ++axis) values_[kPosition + axis] *= growth;
  }
  values_[parameter] = value;
  parameter < kPosition ? StoreRotation() : StorePositionAndLens();
}

void CWandCameraPose::SetFocalLengths(double fx, double fy) {
  values_[kFocalX] = fx;
  values_[kFocalY] = fy;
  StorePositionAndLens();
}

void CWandCameraPose::StoreRotation() {
  const double* const q = &values_[kQuaternion];
  Core::Quaternion{q[0], q[1], q[2], q[3]}.ToOrientationMatrix(model_.pose.rotation.data());
}

void CWandCameraPose::StorePositionAndLens() {
  model_.pose.position = {values_[kPosition], values_[kPosition + 1], values_[kPosition + 2]};
  WandLens& lens = model_.lens;
  // A step can carry a focal length below 0; the model gets its size without the sign. With a
  // single focal length fy follows the first one.
  lens.fx = std::abs(values_[kFocalX]);
  lens.fy = std::abs(values_[single_focal_ ? kFocalX : kFocalY]);
  lens.k1 = values_[kK1];
  lens.k2 = values_[kK2];
  lens.k3 = values_[kK3];
  lens.cx = values_[kCentreX];
  lens.cy = values_[kCentreY];
}

std::vector<int> BuildParameterList(WandState state, const CWandCalibrationSettings& settings) {
  using Pose = CWandCameraPose;
  using Settings = CWandCalibrationSettings;
  const int scope = settings.solverScope;
  std::vector<int> list;
  if (scope != Settings::kIntrinsicOnly) {
    for (int parameter = 0; parameter < Pose::kFocalX; ++parameter) list.push_back(parameter);
  }
  // The early states leave the lens alone, so with kIntrinsicOnly their list is empty.
  if (state <= WandState::kRefineInitialSolution || scope == Settings::kExtrinsicOnly) return list;
  list.push_back(Pose::kFocalX);
  if (settings.singleFocal == 0) list.push_back(Pose::kFocalY);
  if (scope == Settings::kExtrinsicAndFocal) return list;
  list.insert(list.end(), {Pose::kK1, Pose::kK2});
  if (settings.lockPrincipalPoint != 1) list.insert(list.end(), {Pose::kCentreX, Pose::kCentreY});
  if (VariesThirdRadial(state, settings)) list.push_back(Pose::kK3);
  return list;
}
