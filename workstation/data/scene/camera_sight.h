#pragma once

#include "camera-library/core/math/distortion_model.h"
#include "workstation/base/math3d.h"

class CCameraBase;

// Turns the pixels of a calibrated camera into lines of sight in the world, without the distortion
// of its lens. It is a value of its own, so that other threads can keep it while the camera
// changes.
class CameraSight {
 public:
  // A point of the plane one metre in front of the camera, in metres from where the camera looks.
  struct PlanePoint {
    float right = 0;
    float up = 0;
  };

  CameraSight() = default;
  explicit CameraSight(const CCameraBase& camera);

  PlanePoint PlanePointOf(float pixel_x, float pixel_y) const;
  // Of length 1, in the world.
  CVector3 DirectionThrough(PlanePoint point) const;
  CVector3 DirectionOf(float pixel_x, float pixel_y) const {
    return DirectionThrough(PlanePointOf(pixel_x, pixel_y));
  }

  // From the camera, whose axes point right, up and forward, to the world.
  const CMatrix4& GetPose() const { return pose_; }
  CVector3 GetPosition() const { return pose_.GetTranslation(); }

 private:
  void RemoveDistortion(double& x, double& y) const;

  CMatrix4 pose_;
  // With a calibration from parts the lens's polynomial takes observed to ideal pixels, else ideal
  // to observed ones, and it has focal lengths and a principal point of its own.
  Core::DistortionModel lens_;
  bool lens_takes_observed_ = true;
  // Of the ideal image, in pixels.
  double focal_x_ = 1;
  double focal_y_ = 1;
  double centre_x_ = 0;
  double centre_y_ = 0;
  double lean_ = 0;  // sideways, for each unit that a line of sight rises
};
