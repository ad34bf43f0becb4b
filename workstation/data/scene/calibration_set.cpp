/*
 * Takes a snapshot of cameras' calibrations and gives it back by id. The constructor copies just
 * the CCameraBase part of each camera, and GiveTo moves only the calibration fields from there to
 * the camera with the same id.
 */
#include "workstation/data/scene/calibration_set.h"

#include <algorithm>

namespace {

// A calibration field that is added to CCameraBase has to be added here too, or GiveTo leaves the
// old value standing.
void CopyCalibration(const CCameraBase& from, CCameraBase& to) {
  to.calibrated = from.calibrated;
  to.calibrated_from_parts = from.calibrated_from_parts;
  to.calib_result = from.calib_result;
  to.image_width = from.image_width;
  to.image_height = from.image_height;
  to.position = from.position;
  to.pose = from.pose;
  to.view = from.view;
  to.projection = from.projection;
  to.lens = from.lens;
  to.tangential = from.tangential;
  to.field_of_view = from.field_of_view;
  to.principal_offset_x = from.principal_offset_x;
  to.principal_offset_y = from.principal_offset_y;
  to.pixel_aspect = from.pixel_aspect;
  to.skew = from.skew;
  to.error_deviation = from.error_deviation;
  to.mean_error = from.mean_error;
}

}  // namespace

CalibrationSet::CalibrationSet(Cameras cameras) {
  for (const auto& camera : cameras) cameras_.push_back(*camera);
}

void CalibrationSet::GiveTo(Cameras cameras) const {
  for (const auto& camera : cameras) {
    // Stands for no calibration, but with the camera's own image size, so that copying it doesn't
    // set the size to 0.
    CCameraBase none(camera->GetId());
    none.image_width = camera->image_width;
    none.image_height = camera->image_height;
    const auto kept = std::ranges::find(cameras_, camera->GetId(), &CCameraBase::GetId);
    CopyCalibration(kept != cameras_.end() ? *kept : none, *camera);
  }
}

bool IsAnyCalibrated(CalibrationSet::Cameras cameras) {
  return std::ranges::any_of(cameras, [](const auto& camera) { return camera->calibrated; });
}
