#pragma once

#include <cstdint>

#include "workstation/data/scene/camera_sight.h"

class CCameraBase;
struct StoredCalibResult;

// What the reconstruction knows of a camera.
class CCameraParam {
 public:
  CCameraParam() = default;
  explicit CCameraParam(const CCameraBase& camera);
  void SetFromCalibResult(int32_t camera_id, const StoredCalibResult& result);

  int32_t id = 0;  // what the user of an engine calls the camera
  int32_t image_width = 0;
  int32_t image_height = 0;
  bool calibrated = false;  // others see nothing
  CameraSight sight;
};
