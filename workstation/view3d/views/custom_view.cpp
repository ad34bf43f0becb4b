#include "workstation/view3d/views/custom_view.h"

CCustomView::CCustomView(int32_t id, std::string name) : C3DView(id) { name_ = std::move(name); }

CMatrix4 CCustomView::GetWorldMatrix() const {
  return GetViewOrientation() * CMatrix4::Translation(stance_.eye);
}

void CCustomView::SetPosition(const CVector3& position) {
  UpdateCamera(GetViewOrientation() * CMatrix4::Translation(position));
  SetupProjection();
}

void CCustomView::SetOrientation(const CQuaternion& rotation) {
  UpdateCamera(RotationMatrixFromQuaternion(rotation) * CMatrix4::Translation(stance_.eye));
  SetupProjection();
}

void CCustomView::CopyFrom(const CCustomView& other) {
  stance_ = other.stance_;
  initial_ = other.initial_;
  SetupProjection();
}

// Its target keeps its distance, wherever the eye goes.
bool CCustomView::BuildMatrices() {
  C3DView::BuildMatrices();
  UpdateCamera(GetWorldMatrix());
  return true;
}

void CCustomView::UpdateFollow(const FollowedBone::Place& place) {
  UpdateCamera(GetWorldMatrix() * followed_.world.Inverse() * place.world);
  SetupProjection();
}

void CCustomView::UpdateCamera(const CMatrix4& world) {
  stance_.eye = world.GetTranslation();
  stance_.target = TransformPoint(initial_.target - initial_.eye, world);
  stance_.up = Normalized(TransformNormal(initial_.up, world));
}
