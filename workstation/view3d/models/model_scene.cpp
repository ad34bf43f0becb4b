#include "workstation/view3d/models/model_scene.h"

#include <mutex>

#include "workstation/tracking/model/skeleton.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/selection/surroundings.h"
#include "workstation/view3d/views/custom_view.h"

CROSkeleton& AddModelObject(std::shared_ptr<CSkeleton2> model) {
  if (CROSkeleton* const present = FindModelObject(*model)) return *present;
  auto object = std::make_unique<CROSkeleton>();
  CROSkeleton& added = *object;
  added.Create(std::move(model));
  AddSkeletonRenderObject(std::move(object), true);
  return added;
}

void RemoveModelObject(const CSkeleton2& model) {
  RemoveSkeletonRenderObject(FindModelObject(model));
}

void HandSceneOver(const CSkeleton2& former, CSkeleton2& successor) {
  CROSkeleton* const object = FindModelObject(former);
  CROSkeleton* const heir = FindModelObject(successor);
  if (object != nullptr && heir != nullptr) {
    heir->TakeLookOf(*object);
    ExchangeSkeletonRenderObjects(object, heir);
  }
  std::vector<AttachedView> views;
  {
    const std::lock_guard guard(former.GetLock());
    views = former.attached_views;
  }
  {
    const std::lock_guard guard(successor.GetLock());
    successor.attached_views = views;
  }
  for (const AttachedView& view : views) {
    CBone2* const bone = successor.GetBones().FindById(view.bone_id);
    if (bone == nullptr) continue;
    for (CCustomView* const copy : GetToolPane().GetCopiesOfCustomView(view.id)) {
      copy->AttachToBone(*bone, view.bone_from_view);
    }
  }
}

CROSkeleton* FindModelObject(const CSkeleton2& model) {
  for (CROSkeleton* const object : GetModelObjects()) {
    if (object->GetModel().get() == &model) return object;
  }
  return nullptr;
}

std::vector<CROSkeleton*> GetModelObjects() {
  std::vector<CROSkeleton*> objects;
  for (int i = 0; CRenderObject* const object = GetSkeletonRenderObject(i); ++i) {
    if (auto* const of_model = dynamic_cast<CROSkeleton*>(object)) objects.push_back(of_model);
  }
  return objects;
}
