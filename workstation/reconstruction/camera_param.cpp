/*
 * Copies what the reconstruction needs out of a camera; a stored calibration is first applied to a
 * temporary CCameraBase, so both ways fill the same fields.
 */
#include "workstation/reconstruction/camera_param.h"

#include "workstation/data/scene/camera_base.h"

CCameraParam::CCameraParam(const CCameraBase& camera)
    : id(camera.GetId()),
      image_width(camera.image_width),
      image_height(camera.image_height),
      calibrated(camera.calibrated),
      sight(camera) {}

void CCameraParam::SetFromCalibResult(int32_t camera_id, const StoredCalibResult& result) {
  CCameraBase camera(camera_id);
  camera.ApplyCalibResult(result);
  *this = CCameraParam(camera);
}
