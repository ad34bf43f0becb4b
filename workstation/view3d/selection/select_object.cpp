#include "workstation/view3d/selection/select_object.h"

#include <algorithm>

#include "workstation/data/scene/camera_base.h"
#include "workstation/data/scene/line_3d.h"
#include "workstation/document/undo_action.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/view3d/views/view.h"

CSelectObject::CSelectObject(const CData& object, std::weak_ptr<CData> watched)
    : id_(object.GetId()), type_(object.GetTypeCode()), object_(std::move(watched)) {}

std::unique_ptr<CSelectObject> CSelectObject::OfMarker(const C3DMarker& marker) {
  std::unique_ptr<CSelectObject> entry(new CSelectObject(marker, {}));
  entry->FollowMarker(marker);
  return entry;
}

std::unique_ptr<CSelectObject> CSelectObject::OfBone(CBone2& bone) {
  if (bone.GetOwner() == nullptr) return nullptr;
  return std::unique_ptr<CSelectObject>(new CSelectObject(bone, bone.weak_from_this()));
}

std::unique_ptr<CSelectObject> CSelectObject::OfBoneMarker(CBone2& bone, int32_t marker_id) {
  const auto model_lock = bone.LockOwner();
  const auto found = std::ranges::find(bone.GetMarkers(), marker_id, &CBoneMarker::GetId);
  if (found == bone.GetMarkers().end()) return nullptr;
  std::unique_ptr<CSelectObject> entry(new CSelectObject(**found, *found));
  entry->position = (*found)->position;
  return entry;
}

std::unique_ptr<CSelectObject> CSelectObject::OfCamera(const CCameraBase& camera) {
  return std::unique_ptr<CSelectObject>(new CSelectObject(camera, {}));
}

std::unique_ptr<CSelectObject> CSelectObject::OfView(const C3DView& view) {
  return std::unique_ptr<CSelectObject>(new CSelectObject(view, view.Watch()));
}

std::unique_ptr<CSelectObject> CSelectObject::OfLine(const std::shared_ptr<C3DLine>& line) {
  return std::unique_ptr<CSelectObject>(new CSelectObject(*line, line));
}

std::shared_ptr<CData> CSelectObject::GetObject() const {
  switch (type_) {
    case SceneItemType::k3DMarker:
      return marker_copy_;
    case SceneItemType::kBone:
      return GetBone();
    case SceneItemType::kBoneMarker:
      return GetBoneMarker();
    case SceneItemType::kCameraBase:
    case SceneItemType::kLumoraCam:
      return DocFindCamera(id_, true);
    default:
      return object_.lock();
  }
}

std::shared_ptr<CBone2> CSelectObject::GetBone() const {
  if (const std::shared_ptr<CBoneMarker> marker = GetBoneMarker()) {
    return marker->GetBone()->shared_from_this();
  }
  if (type_ != SceneItemType::kBone) return nullptr;
  std::shared_ptr<CBone2> bone = std::static_pointer_cast<CBone2>(object_.lock());
  return bone != nullptr && bone->GetOwner() != nullptr ? bone : nullptr;
}

std::shared_ptr<CBoneMarker> CSelectObject::GetBoneMarker() const {
  if (type_ != SceneItemType::kBoneMarker) return nullptr;
  std::shared_ptr<CBoneMarker> marker = std::static_pointer_cast<CBoneMarker>(object_.lock());
  return marker != nullptr && marker->GetBone() != nullptr ? marker : nullptr;
}

void CSelectObject::FollowMarker(const C3DMarker& marker) {
  position = marker.position;
  marker_copy_ = ResidualOption != 0
                     ? marker.Clone()
                     : std::make_shared<C3DMarker>(id_, marker.position, marker.camera_mask);
}

void NoteModelEdit(const CBone2& bone) {
  if (bone.GetOwner() == nullptr) return;
  bone.GetOwner()->BumpReaders();
  CurrentDocument().SetModifiedFlag(true);
}

void NoteLastingEdit(const std::string& name, CBone2* bone) {
  if (bone != nullptr) NoteModelEdit(*bone);
  DocPushUndo(std::make_unique<CUndoAction>(name, bone));
}

void NoteManipulation(CBone2* bone) {
  NoteLastingEdit("Moving, turning and scaling in the 3D windows", bone);
}
