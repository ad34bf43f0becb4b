/*
 * Writes the settings pages into a project without the window that normally shows them. Each page
 * adds its block to the same archive, one after the other. The order of the calls is therefore
 * part of the file's format and must match the order of reading.
 */
#include "tools/scene-project/settings_pages.h"

#include "workstation/cameras/camera_page_settings.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/settings_storage.h"
#include "workstation/streaming/streaming.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/solvers/tracking_settings.h"
#include "workstation/view3d/display_page.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/stage/background.h"

namespace {

void StoreDisplayPage(CMoCapArchive& archive) {
  // The page is stored from the render objects, so they have to exist until SerializePage is done.
  CreateRenderObjects(true);
  GetRenderObject<CROBackGround>()->gradient_mask = MaskOf(kAllWindows);
  for (const auto& model : DocHoldSkeletons()) {
    CROSkeleton& object = AddModelObject(model);
    // Face templates and rigid bodies get their object too, but no shadow.
    const bool is_person = !model->IsFaceTemplate() && !model->IsRigidBody();
    if (is_person) object.SetItemChecked(kAllWindows, CROSkeleton::kShadowItem, true);
  }
  CROParamPageDlg().SerializePage(archive);
  CreateRenderObjects(false);
}

}  // namespace

// In the order of the window's tabs.
void StoreSettingsPages(CMoCapArchive& archive) {
  CameraPageSettings cameras;
  // Takes over the cameras' present state, and so has to come before Serialize.
  cameras.FollowCameras();
  cameras.Serialize(archive);
  SerializeReconstructionSettings(archive);
  SerializeTrackingSettings(archive);
  StoreDisplayPage(archive);
  SerializeStreamingSettings(archive);
}
