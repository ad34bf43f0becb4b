/*
 * Keeps the picked things in order and hides those whose objects have gone. Such entries stay
 * stored until the next Add or RemoveAt; the reading methods merely skip them, so an entry whose
 * object comes back is there again. An index therefore counts present entries only, and isn't a
 * position in the stored vector unless the gone have just been dropped. DeleteSelected works on a
 * copy of the list, because the deletions change the list itself.
 */
#include "workstation/view3d/selection/select_list.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <ranges>

#include "workstation/base/text.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/prompt.h"
#include "workstation/view3d/selection/mouse_handler.h"
#include "workstation/view3d/selection/surroundings.h"
#include "workstation/view3d/views/view.h"

namespace {

std::unique_ptr<CSelectObject> MakeSelectObject(CData& object) {
  if (auto* const marker = dynamic_cast<CBoneMarker*>(&object)) {
    CBone2* const bone = marker->GetBone();
    // A bone marker that is on no bone can't be selected. The null goes on to Add, which answers
    // -1.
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

bool IsPresent(const CSelectList::Entry& entry) { return entry->IsPresent(); }

// One question covers all selected bone markers, and it comes before anything is deleted. With
// another tool, or with none selected, nobody is asked and the markers stay.
bool MayDeleteBoneMarkers() {
  if (ActiveMouseTool->GetKind() != ToolKind::kAssign) return false;
  const int count = std::ssize(GetSelectList().GetAll(SceneItemType::kBoneMarker));
  return count > 0 &&
         GetPrompt().Confirm(Format("Delete the selected %d control marker(s)?", count));
}

}  // namespace

int CSelectList::Add(std::unique_ptr<CSelectObject> entry) {
  if (entry == nullptr) return -1;
  // Comes before the push, so that the new entry's place in the vector is also its index among the
  // present ones.
  ForgetTheGone();
  entries_.push_back(std::move(entry));
  return std::ssize(entries_) - 1;
}

int CSelectList::AddNew(CData& object) { return Add(MakeSelectObject(object)); }

void CSelectList::RemoveAt(int index, int count) {
  // The caller's index counts present entries only, so the gone have to leave first. With a gone
  // entry before A and B, index 0 then means A.
  ForgetTheGone();
  const int behind = std::ssize(entries_) - index;
  if (index < 0 || behind < 1 || count < 1) return;
  // Cuts the count to what is there: with 3 entries, index 1 and count 5, two are behind and both
  // go.
  entries_.erase(entries_.begin() + index, entries_.begin() + index + std::min(count, behind));
}

// Goes by the entry itself, not by what it stands for. Another entry for the same thing stays, and
// one that has already left the list does no harm.
void CSelectList::Remove(const CSelectObject& entry) {
  std::erase_if(entries_, [&entry](const Entry& other) { return other.get() == &entry; });
}

// Compares the owner's address, so it has to be called while the bones still know their model.
// Entries without a bone stay.
void CSelectList::RemoveOfModel(const CSkeleton2& model) {
  std::erase_if(entries_, [&model](const Entry& entry) {
    const std::shared_ptr<CBone2> bone = entry->GetBone();
    return bone != nullptr && bone->GetOwner() == &model;
  });
}

void CSelectList::ForgetTheGone() { std::erase_if(entries_, std::not_fn(IsPresent)); }

int CSelectList::GetCount() const { return std::ranges::count_if(entries_, IsPresent); }

std::vector<CSelectList::Entry> CSelectList::GetAll() const {
  std::vector<Entry> present;
  std::ranges::copy_if(entries_, std::back_inserter(present), IsPresent);
  return present;
}

std::vector<CSelectList::Entry> CSelectList::GetAll(SceneItemType type) const {
  std::vector<Entry> found = GetAll();
  std::erase_if(found, [type](const Entry& entry) { return entry->GetType() != type; });
  return found;
}

// Filters the list anew in each call. An index is good only until something goes: two calls with
// the same one can give different entries.
CSelectList::Entry CSelectList::GetAt(int index) const {
  const std::vector<Entry> entries = GetAll();
  return index >= 0 && index < std::ssize(entries) ? entries[index] : nullptr;
}

int32_t CSelectList::GetIdAt(int index) const {
  const Entry entry = GetAt(index);
  return entry ? entry->GetId() : 0;
}

std::shared_ptr<CData> CSelectList::GetObjectAt(int index) const {
  const Entry entry = GetAt(index);
  return entry ? entry->GetObject() : nullptr;
}

std::optional<CVector3> CSelectList::GetPositionAt(int index) const {
  const Entry entry = GetAt(index);
  return entry ? entry->GetMarkerPosition() : std::nullopt;
}

SceneItemType CSelectList::GetTypeAt(int index) const {
  const Entry entry = GetAt(index);
  return entry ? entry->GetType() : SceneItemType::kData;
}

std::vector<std::shared_ptr<CBone2>> CSelectList::GetBones() const {
  std::vector<std::shared_ptr<CBone2>> bones;
  for (const Entry& entry : GetAll(SceneItemType::kBone)) bones.push_back(entry->GetBone());
  return bones;
}

// Everything that is drawn is looked for in every frame and mostly isn't there, so only a hit is
// worth looking whether it has gone.
template <typename Test>
int CSelectList::FindFirst(const Test& test) const {
  // A matching entry that has gone doesn't end the search, as a later one may match and be
  // present.
  const auto found = std::ranges::find_if(
      entries_, [&test](const Entry& entry) { return test(*entry) && entry->IsPresent(); });
  if (found == entries_.end()) return -1;
  // Turns the place in the vector into an index among the present: with one gone entry in front, a
  // hit at place 2 gives 1.
  return std::ranges::count_if(entries_.begin(), found, IsPresent);
}

int CSelectList::Find(const CData& object) const {
  return FindFirst([&object](const CSelectObject& entry) { return entry.StandsFor(object); });
}

// Compares nothing but kind and id. Where two models use the same id, the first one picked is
// found, whereas Find tells them apart.
int CSelectList::FindById(SceneItemType type, int32_t id) const {
  return FindFirst(
      [&](const CSelectObject& entry) { return entry.GetType() == type && entry.GetId() == id; });
}

int CSelectList::FindType(SceneItemType type) const {
  return FindFirst([type](const CSelectObject& entry) { return entry.GetType() == type; });
}

// Closing a model empties the selection, and anything may happen while a question is open. So this
// goes through the entries as they were, and passes over what has gone.
bool CSelectList::DeleteSelected() {
  // The shared pointers in this copy keep the entries valid while models close and the list
  // shrinks. The last picked is deleted first.
  const std::vector<Entry> entries = GetAll();
  // Handed to each Delete by reference, so that what the user has said about one entry still holds
  // for the next.
  CSelectObject::DeleteAnswers answers{.bone_markers = MayDeleteBoneMarkers()};
  for (const Entry& entry : std::views::reverse(entries)) {
    // Asked again for each entry, since an earlier deletion may have taken this one's object
    // along. A refusal returns at once and leaves the gizmos as they are.
    if (entry->IsPresent() && !entry->Delete(answers)) return false;
  }
  GetToolPane().HideGizmos();
  return true;
}

CSelectList& GetSelectList() {
  static CSelectList selection;
  return selection;
}

std::vector<int32_t> GetSelectedMarkerIds() {
  std::vector<int32_t> ids;
  for (const CSelectList::Entry& entry : GetSelectList().GetAll(SceneItemType::k3DMarker)) {
    // The whole id, not the low 16 bits that the information table shows.
    ids.push_back(entry->GetId());
  }
  return ids;
}
