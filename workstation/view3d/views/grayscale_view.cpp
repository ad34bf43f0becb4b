/*
 * Lists the cameras of the current greyscale stream, and names and polls the view of one of them.
 * The camera id finds the lens and pose through CCameraView, while the slot finds the frame in the
 * stream.
 */
#include "workstation/view3d/views/grayscale_view.h"

#include <mutex>

#include "workstation/base/text.h"
#include "workstation/data/greyscale/grayscale_stream.h"
#include "workstation/doors/doc.h"

std::vector<GrayscaleCameraSlot> ListGrayscaleCameras() {
  std::vector<GrayscaleCameraSlot> cameras;
  const CGrayscaleFrameStream* const stream = DocGetCurrentGrayscaleStream();
  if (stream == nullptr) return cameras;
  // Held over the whole loop, so that the size and the entries read belong together.
  const std::lock_guard guard(stream->GetLock());
  for (int i = 0; i < stream->GetCameraListSize(); ++i) {
    cameras.push_back({stream->GetListSlot(i), static_cast<int32_t>(stream->GetListCameraId(i))});
  }
  return cameras;
}

CGrayscaleView::CGrayscaleView(const GrayscaleCameraSlot& camera)
    : CCameraView(0, camera.camera_id), slot_(camera.slot) {}

void CGrayscaleView::QueryStreamFrame() {
  DocGetGrayscaleFrameInfo(slot_, &last_frame_id_, &last_time_);
}

bool CGrayscaleView::BuildMatrices() {
  const bool has_camera = CCameraView::BuildMatrices();
  name_ = Format("Lumora (%d)", GetCameraId());
  return has_camera;
}
