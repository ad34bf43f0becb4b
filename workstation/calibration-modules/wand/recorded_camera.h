#pragma once

#include <memory>
#include <optional>

#include "camera-library/core/math/distortion_model.h"
#include "camera-library/devices/camera.h"

class CS2DPointSet;
struct C2DCamera;

// What a take doesn't tell of a camera.
struct RecordedCameraModel {
  // The model with this image size; empty when the camera library has none.
  static std::optional<RecordedCameraModel> OfSize(int width, int height);

  int revision = 0;
  float imager_width = 0;  // millimetres
  float imager_height = 0;
  Core::DistortionModel lens;
};

// A camera of a take, in the form in which the wand engine knows live ones.
class RecordedCamera : public Vistrel::Camera {
 public:
  RecordedCamera(const C2DCamera& entry, const RecordedCameraModel& model);

  int CameraID() const override { return camera_id_; }

  // A frame with these points as round blobs, good until the next call. Without points it is an
  // empty one with the given ID.
  Vistrel::Frame* MakeFrame(const CS2DPointSet* points, int frame_id, double time);

 private:
  const std::unique_ptr<Vistrel::Frame> frame_ = std::make_unique<Vistrel::Frame>();
};
