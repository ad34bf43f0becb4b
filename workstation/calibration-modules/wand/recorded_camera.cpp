/*
 * Presents the cameras and 2D points of a take as objects of the camera library. The image size
 * selects a model, and a temporary device made for it supplies the sensor size and the lens. A
 * recorded camera joins this model with the numbers of its take entry, then refills one frame of
 * its own for each instant.
 */
#include "workstation/calibration-modules/wand/recorded_camera.h"

#include <algorithm>

#include "camera-library/core/frames/camera_traits.h"
#include "camera-library/devices/camera_manager.h"
#include "workstation/data/takes-2d/point_set_take.h"

std::optional<RecordedCameraModel> RecordedCameraModel::OfSize(int width, int height) {
  const auto traits =
      std::ranges::find_if(Vistrel::kCameraTraits, [=](const Vistrel::CameraTraits& row) {
        // Only rows marked for lookup by size count, and the first match wins.
        return row.is_taken_for_size && row.imager.width == width && row.imager.height == height;
      });
  if (traits == std::end(Vistrel::kCameraTraits)) return {};
  // The device lives only until the end of this function, so what is needed of it is copied into
  // the model.
  const Vistrel::OwnedCamera device(
      Vistrel::CameraManager::CameraFactory(traits->revision, false, 0));
  // The lens is described about the centre of the image.
  device->SendVirtualConfigurationData(
      {.name = {}, .width = width, .height = height, .revision = traits->revision});
  RecordedCameraModel model{traits->revision, device->ImagerWidth(), device->ImagerHeight(), {}};
  device->GetDistortionModel(model.lens);
  return model;
}

RecordedCamera::RecordedCamera(const C2DCamera& entry, const RecordedCameraModel& model)
    : Camera(model.revision) {
  serial_ = static_cast<int>(entry.serial);
  camera_id_ = static_cast<int>(entry.number);
  revision_ = model.revision;
  physical_pixel_width_ = entry.width;
  physical_pixel_height_ = entry.height;
  // The extents name the last pixel, not the size: an image 832 wide ends at 831.
  SetExtents(0, 0, entry.width - 1, entry.height - 1);
  frame_->SetCamera(this);
}

Vistrel::Frame* RecordedCamera::MakeFrame(const CS2DPointSet* points, int frame_id, double time) {
  constexpr float kAreaOfOldTakes = 10;  // pixels
  constexpr int kAreaSteps = 1024;       // per pixel; the centroid is kept as finely
  // The ID stored with the points wins; the argument serves only a camera without points.
  frame_->SetFrameID(points != nullptr ? points->frame_id : frame_id);
  frame_->SetTimeStamp(time);
  // Points beyond the frame's capacity are dropped.
  const int count =
      std::min(points != nullptr ? points->GetCount() : 0, Vistrel::Frame::kMaxObjects);
  for (int i = 0; i < count; ++i) {
    const s2DPoint& point = points->points[i];
    Vistrel::cObject& blob = *frame_->Object(i);
    // The objects are used again from call to call, so what an earlier blob left is wiped first.
    blob.Clear();
    blob.SetObject(point.x, point.y, point.area > 0 ? point.area : kAreaOfOldTakes, kAreaSteps);
    blob.SetRoundness(1);
  }
  frame_->SetObjectCount(count);
  return frame_.get();
}
