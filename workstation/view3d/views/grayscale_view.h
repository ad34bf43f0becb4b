#pragma once

#include <vector>

#include "workstation/view3d/views/camera_view.h"

// A camera whose images the document's current greyscale stream has.
struct GrayscaleCameraSlot {
  int slot = 0;
  int32_t camera_id = 0;

  bool operator==(const GrayscaleCameraSlot&) const = default;
};
// In the order in which they were added to the stream.
std::vector<GrayscaleCameraSlot> ListGrayscaleCameras();

// Looks through a camera like its camera view, and has the camera's image behind the scene.
class CGrayscaleView : public CCameraView {
 public:
  explicit CGrayscaleView(const GrayscaleCameraSlot& camera);

  SceneItemType GetTypeCode() const override { return SceneItemType::kGrayscaleView; }

  int GetCameraSlot() const { return slot_; }
  // Notes the frame ID and the time of the camera's latest image.
  void QueryStreamFrame();
  int GetLastFrameId() const { return last_frame_id_; }
  float GetLastTime() const { return last_time_; }  // seconds

 protected:
  bool BuildMatrices() override;

 private:
  int slot_;
  int last_frame_id_ = 0;
  float last_time_ = 0;
};
