/*
 * Builds a view's matrices from a document camera. BuildMatrices() finds the camera by its id on
 * each call, sets the name and leaves the rest to LookThrough(), which subclasses can also feed
 * with a camera of their own. Without the camera the view falls back to the matrices of C3DView.
 */
#include "workstation/view3d/views/camera_view.h"

#include <cmath>

#include "workstation/base/text.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/doors/doc.h"

namespace {

// The window shows the image's whole height, and as much of its sides as there is room for.
CMatrix4 ProjectionThrough(const CCameraBase& camera, float aspect) {
  constexpr float kNear = 0.1f;
  const float tangent = std::tan(camera.field_of_view / 2);
  const float half_height = kNear * tangent;
  const float half_width = half_height * aspect * camera.pixel_aspect;
  // Both offsets become shares of half the image. With a height of 1000, an aspect of 1.5 and a
  // sideways offset of 75, right is 150 / 1500 = 0.1, so the frustum reaches from -0.9 to 1.1 half
  // widths.
  const float right = 2 * camera.principal_offset_x / (camera.image_height * aspect);
  const float down = 2 * camera.principal_offset_y / camera.image_height;
  CMatrix4 projection = CMatrix4::PerspectiveOffCenter(
      -half_width * (1 - right), half_width * (1 + right), -half_height * (1 + down),
      half_height * (1 - down), kNear, 100);
  projection.m[1][0] = camera.skew / (aspect * tangent);
  return projection;
}

}  // namespace

CCameraView::CCameraView(int position, int32_t camera_id)
    : C3DView(kPresetCount + position), camera_id_(camera_id) {}

bool CCameraView::BuildMatrices() {
  const std::shared_ptr<CCameraBase> camera = DocFindCamera(camera_id_, true);
  if (!camera) {
    C3DView::BuildMatrices();
    return false;
  }
  const bool films = camera->IsVirtual() && camera->GetTypeCode() == SceneItemType::kLumoraCam;
  name_ = films ? Format("Lumora (%d)", camera_id_) : Format("Camera %d", camera->number);
  LookThrough(camera->Shown());
  return true;
}

void CCameraView::LookThrough(const CCameraBase& camera) {
  C3DView::BuildMatrices();
  calibration_ = {camera.error_deviation, camera.mean_error, camera.lens.m[3][0],
                  camera.lens.m[3][1], camera.skew};
  if (camera.field_of_view > 0 && camera.image_height > 0) {
    projection_ = ProjectionThrough(camera, GetAspect());
  }
  // During a drag the stance and view of the user's navigation stay; the first build after it
  // returns to the camera's pose.
  if (IsNavigating()) return;
  stance_.eye = camera.pose.GetTranslation();
  stance_.target = TransformPoint({0, 0, 5}, camera.pose);
  stance_.up = TransformNormal({0, 1, 0}, camera.pose);
  view_ = camera.view;
}
