#pragma once

#include "workstation/view3d/views/view.h"

class CCameraBase;

// Looks through one of the document's cameras with its calibrated lens. A drag moves it only for as
// long as it lasts.
class CCameraView : public C3DView {
 public:
  struct Calibration {
    float error_deviation = 0;  // pixels
    float mean_error = 0;       // pixels
    float first_coefficient = 0;
    float second_coefficient = 0;
    float shear = 0;
  };

  // The position is the camera's in the document's list.
  CCameraView(int position, int32_t camera_id);

  SceneItemType GetTypeCode() const override { return SceneItemType::kCameraView; }
  void ResetEye() override {}
  bool Follow(CBone2&) override { return false; }

  int32_t GetCameraId() const { return camera_id_; }
  const Calibration& GetCalibration() const { return calibration_; }

 protected:
  bool BuildMatrices() override;
  // Makes all but the name from the camera.
  void LookThrough(const CCameraBase& camera);

 private:
  int32_t camera_id_;
  Calibration calibration_;
};
