#include "workstation/calibration-modules/wand/recorded_camera.h"

#include <algorithm>

#include "camera-library/devices/camera_manager.h"
#include "workstation/data/takes-2d/point_set_take.h"

namespace {

struct ImageSizeOfRevision {
  int width;
  int height;
  int revision;
};
constexpr ImageSizeOfRevision kImageSizes[] = {
    {832, 832, 11}, {640, 480, 12}, {1280, 1024, 21}, {2048, 2048, 26}};

}  // namespace

std::optional<RecordedCameraModel> RecordedCameraModel::OfSize(int width, int height) {
  for (const ImageSizeOfRevision& size : kImageSizes) {
    if (size.width != width || size.height != height) continue;
    const std::unique_ptr<Vistrel::Camera> device(
        Vistrel::CameraManager::CameraFactory(size.revision, false, 0));
    if (device == nullptr) break;
    // The lens is described about the centre of the image.
    device->SendVirtualConfigurationData(
        {.name = {}, .width = width, .height = height, .revision = size.revision});
    RecordedCameraModel model{size.revision, device->ImagerWidth(), device->ImagerHeight(), {}};
    device->GetDistortionModel(model.lens);
    return model;
  }
  return {};
}

RecordedCamera::RecordedCamera(const C2DCamera& entry, const RecordedCameraModel& model)
    : recorded_model_(model) {
  serial_ = static_cast<int>(entry.serial);
  camera_id_ = static_cast<int>(entry.number);
  revision_ = model.revision;
  physical_pixel_width_ = entry.width;
  physical_pixel_height_ = entry.height;
  SetExtents(0, 0, entry.width - 1, entry.height - 1);
  frame_->SetCamera(this);
}

Vistrel::Frame* RecordedCamera::MakeFrame(const CS2DPointSet* points, int frame_id, double time) {
  constexpr float kAreaOfOldTakes = 10;  // pixels
  constexpr int kAreaSteps = 1024;       // per pixel; the centroid is kept as finely
  frame_->SetFrameID(points != nullptr ? points->frame_id : frame_id);
  frame_->SetTimeStamp(time);
  const int count =
      std::min(points != nullptr ? points->GetCount() : 0, Vistrel::Frame::kMaxObjects);
  for (int i = 0; i < count; ++i) {
    const s2DPoint& point = points->points[i];
    Vistrel::cObject& blob = *frame_->Object(i);
    blob.Clear();
    blob.SetObject(point.x, point.y, point.area > 0 ? point.area : kAreaOfOldTakes, kAreaSteps);
    blob.SetRoundness(1);
  }
  frame_->SetObjectCount(count);
  return frame_.get();
}
