#pragma once

#include "workstation/view3d/views/view.h"

// A view that the user has added. It is moved like an object, and when it follows a bone it turns
// with it, too. Each window has its own copy, with the same id.
class CCustomView : public C3DView {
 public:
  CCustomView(int32_t id, std::string name);

  SceneItemType GetTypeCode() const override { return SceneItemType::kCustomView; }

  // From the view's own space to the world.
  CMatrix4 GetWorldMatrix() const;
  void SetPosition(const CVector3& position);
  void SetOrientation(const CQuaternion& rotation);
  // It keeps its own window's size.
  void CopyFrom(const CCustomView& other);

  // It rides on the bone as it stands to it now, and is saved with the bone's model.
  void AttachToBone(CBone2& bone);
  // The same at a place that a model's file gives.
  void AttachToBone(CBone2& bone, const CMatrix4& bone_from_view);
  bool Follow(CBone2& bone) override;
  void StopFollowing() override;

 protected:
  bool BuildMatrices() override;
  Stance CarryAlong(const Stance& stance, const FollowedBone::Place& place) const override;

 private:
  void UpdateCamera(const CMatrix4& world);
  // Tells the model that it rides on, if any, where it is.
  void KeepInModel() const;
};
