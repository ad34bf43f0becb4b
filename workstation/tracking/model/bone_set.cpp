/*
 * Searches the bones one after another in the set's order, so the first match wins where two bones
 * share an id, code or name. The pointers it returns don't own their bones.
 */
#include "workstation/tracking/model/bone_set.h"

#include <algorithm>

#include "workstation/tracking/model/bone.h"

CBone2* CBoneSet::FindById(int32_t id) const {
  const auto found = std::ranges::find(bones_, id, &CBone2::GetId);
  return found != bones_.end() ? found->get() : nullptr;
}

CBone2* CBoneSet::FindByCode(SegmentCode code) const {
  const auto found = std::ranges::find(bones_, code, &CBone2::code);
  return found != bones_.end() ? found->get() : nullptr;
}

CBone2* CBoneSet::FindByName(std::string_view name) const {
  const auto found = std::ranges::find(bones_, name, &CBone2::GetName);
  return found != bones_.end() ? found->get() : nullptr;
}

int CBoneSet::IndexOf(const CBone2* bone) const {
  for (int i = 0; i < GetCount(); ++i) {
    if (bones_[i].get() == bone) return i;
  }
  return -1;
}

int32_t CBoneSet::FindFreeId(int32_t step) const {
  // With the ids 1, 2 and -3 taken, a step of 1 gives 3 and a step of -1 gives -1. The step must
  // not be 0, or the search could stay on one id.
  int32_t id = step;
  while (FindById(id) != nullptr) id += step;
  return id;
}

void CBoneSet::Remove(const CBone2* bone) {
  std::erase_if(bones_, [bone](const auto& item) { return item.get() == bone; });
}
