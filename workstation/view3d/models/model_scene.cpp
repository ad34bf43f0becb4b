/*
 * Ties models to their render objects by searching the registry of skeleton objects, so there is
 * no second list to keep in step.
 */
#include "workstation/view3d/models/model_scene.h"

#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/registry.h"

CROSkeleton& AddModelObject(std::shared_ptr<CSkeleton2> model) {
  if (CROSkeleton* const present = FindModelObject(*model)) return *present;
  auto object = std::make_unique<CROSkeleton>();
  // The reference stays good after the move, which hands over the pointer and not the object.
  CROSkeleton& added = *object;
  // Filled before it is registered, so it joins the scene with its model in place.
  added.Create(std::move(model));
  AddSkeletonRenderObject(std::move(object), true);
  return added;
}

void RemoveModelObject(const CSkeleton2& model) {
  RemoveSkeletonRenderObject(FindModelObject(model));
}

CROSkeleton* FindModelObject(const CSkeleton2& model) {
  for (CROSkeleton* const object : GetModelObjects()) {
    // Models are compared by address, not by content.
    if (object->GetModel().get() == &model) return object;
  }
  return nullptr;
}

std::vector<CROSkeleton*> GetModelObjects() {
  std::vector<CROSkeleton*> objects;
  // The list ends at the first null; objects of other types are passed over.
  for (int i = 0; CRenderObject* const object = GetSkeletonRenderObject(i); ++i) {
    if (auto* const of_model = dynamic_cast<CROSkeleton*>(object)) objects.push_back(of_model);
  }
  return objects;
}
