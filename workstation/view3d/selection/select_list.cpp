#include "workstation/view3d/selection/select_list.h"

#include <algorithm>

#include "workstation/data/scene/camera_base.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/view3d/views/view.h"

namespace {

std::unique_ptr<CSelectObject> MakeSelectObject(CData& object) {
  if (auto* const marker = dynamic_cast<CBoneMarker*>(&object)) {
    CBone2* const bone = marker->GetBone();
    return bone != nullptr ? CSelectObject::OfBoneMarker(*bone, marker->GetId()) : nullptr;
  }
  if (auto* const marker = dynamic_cast<C3DMarker*>(&object)) {
    return CSelectObject::OfMarker(*marker);
  }
  if (auto* const bone = dynamic_cast<CBone2*>(&object)) return CSelectObject::OfBone(*bone);
  if (auto* const view = dynamic_cast<C3DView*>(&object)) return CSelectObject::OfView(*view);
  const auto* const camera = dynamic_cast<CCameraBase*>(&object);
  return camera != nullptr ? CSelectObject::OfCamera(*camera) : nullptr;
}

}  // namespace

int CSelectList::Add(std::unique_ptr<CSelectObject> entry) {
  if (entry == nullptr) return -1;
  const std::lock_guard guard(lock_);
  ForgetTheGone();
  entries_.push_back(std::move(entry));
  changes_.IncrementAll();
  return std::ssize(entries_) - 1;
}

int CSelectList::AddNew(CData& object) { return Add(MakeSelectObject(object)); }

void CSelectList::RemoveAt(int index, int count) {
  const std::lock_guard guard(lock_);
  const int behind = std::ssize(entries_) - index;
  if (index < 0 || behind < 1 || count < 1) return;
  entries_.erase(entries_.begin() + index, entries_.begin() + index + std::min(count, behind));
  changes_.IncrementAll();
}

void CSelectList::RemoveAll() {
  const std::lock_guard guard(lock_);
  entries_.clear();
  changes_.IncrementAll();
}

void CSelectList::RemoveOfModel(const CSkeleton2& model) {
  const std::lock_guard guard(lock_);
  const auto belongs = [&model](const Entry& entry) {
    const std::shared_ptr<CBone2> bone = entry->GetBone();
    return bone != nullptr && bone->GetOwner() == &model;
  };
  if (std::erase_if(entries_, belongs) > 0) changes_.IncrementAll();
}

void CSelectList::Remove(const Entry& entry) {
  const std::lock_guard guard(lock_);
  if (std::erase(entries_, entry) > 0) changes_.IncrementAll();
}

void CSelectList::ForgetTheGone() {
  const auto is_gone = [](const Entry& entry) {
    return entry->GetType() != SceneItemType::k3DMarker && entry->GetObject() == nullptr;
  };
  if (std::erase_if(entries_, is_gone) > 0) changes_.IncrementAll();
}

int CSelectList::GetCount() {
  const std::lock_guard guard(lock_);
  ForgetTheGone();
  return std::ssize(entries_);
}

std::vector<CSelectList::Entry> CSelectList::GetAll() {
  const std::lock_guard guard(lock_);
  ForgetTheGone();
  return entries_;
}

CSelectList::Entry CSelectList::GetAt(int index) {
  const std::lock_guard guard(lock_);
  return index >= 0 && index < GetCount() ? entries_[index] : nullptr;
}

int32_t CSelectList::GetIdAt(int index) {
  const Entry entry = GetAt(index);
  return entry ? entry->GetId() : 0;
}

std::shared_ptr<CData> CSelectList::GetObjectAt(int index) {
  const Entry entry = GetAt(index);
  return entry ? entry->GetObject() : nullptr;
}

std::optional<CVector3> CSelectList::GetPositionAt(int index) {
  const Entry entry = GetAt(index);
  return entry ? entry->position : std::nullopt;
}

SceneItemType CSelectList::GetTypeAt(int index) {
  const Entry entry = GetAt(index);
  return entry ? entry->GetType() : SceneItemType::kData;
}

std::vector<std::shared_ptr<CBone2>> CSelectList::GetBones() {
  std::vector<std::shared_ptr<CBone2>> bones;
  for (const Entry& entry : GetAll()) {
    if (entry->GetType() == SceneItemType::kBone) bones.push_back(entry->GetBone());
  }
  return bones;
}

// Everything that is drawn is looked for in every frame and mostly isn't there, so only a hit is
// worth looking which entries have gone.
template <typename Test>
int CSelectList::FindFirst(int start, const Test& test) {
  const std::lock_guard guard(lock_);
  if (std::ranges::none_of(entries_, test)) return -1;
  ForgetTheGone();
  for (int i = std::max(start, 0); i < std::ssize(entries_); ++i) {
    if (test(entries_[i])) return i;
  }
  return -1;
}

int CSelectList::Find(const CData& object) {
  switch (object.GetTypeCode()) {
    case SceneItemType::kBone: {
      const CSkeleton2* const model = static_cast<const CBone2&>(object).GetOwner();
      return model != nullptr ? FindBone(model->GetId(), object.GetId()) : -1;
    }
    case SceneItemType::kBoneMarker:
      return FindBoneMarker(static_cast<const CBoneMarker&>(object).GetBone(), object.GetId());
    default:
      return FindById(object.GetTypeCode(), object.GetId());
  }
}

int CSelectList::FindById(SceneItemType type, int32_t id) {
  return FindFirst(
      0, [&](const Entry& entry) { return entry->GetType() == type && entry->GetId() == id; });
}

int CSelectList::FindBone(int32_t model_id, int32_t bone_id) {
  return FindFirst(0, [&](const Entry& entry) {
    if (entry->GetType() != SceneItemType::kBone || entry->GetId() != bone_id) return false;
    const std::shared_ptr<CBone2> bone = entry->GetBone();
    return bone != nullptr && bone->GetOwner()->GetId() == model_id;
  });
}

int CSelectList::FindBoneMarker(const CBone2* bone, int32_t marker_id) {
  return FindFirst(0, [&](const Entry& entry) {
    return entry->GetType() == SceneItemType::kBoneMarker && entry->GetId() == marker_id &&
           entry->GetBone().get() == bone;
  });
}

int CSelectList::FindType(SceneItemType type, int start) {
  return FindFirst(start, [type](const Entry& entry) { return entry->GetType() == type; });
}

CMapStatus& CSelectList::GetChanges() {
  const std::lock_guard guard(lock_);
  ForgetTheGone();
  return changes_;
}

CSelectList& GetSelectList() {
  static CSelectList selection;
  return selection;
}
