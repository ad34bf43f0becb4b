#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "workstation/tracking/model/segment_code.h"

class CBone2;

// Bones in an order. They are shared, so that a selection or an undo action can tell when one is
// gone. A set has no lock of its own.
class CBoneSet {
 public:
  int GetCount() const { return static_cast<int>(bones_.size()); }
  // Null outside the set.
  CBone2* GetAt(int index) const {
    return index >= 0 && index < GetCount() ? bones_[index].get() : nullptr;
  }
  auto begin() const { return bones_.begin(); }
  auto end() const { return bones_.end(); }

  // The first such bone, or null.
  CBone2* FindById(int32_t id) const;
  CBone2* FindByCode(SegmentCode code) const;
  CBone2* FindByName(std::string_view name) const;
  // -1 when the bone isn't in the set.
  int IndexOf(const CBone2* bone) const;
  // The first of 1, 2, 3 and so on, or with a step of -1 of -1, -2, -3, that no bone has.
  int32_t FindFreeId(int32_t step) const;

  void Add(std::shared_ptr<CBone2> bone) { bones_.push_back(std::move(bone)); }
  void Remove(const CBone2* bone);
  void RemoveAll() { bones_.clear(); }

 private:
  std::vector<std::shared_ptr<CBone2>> bones_;
};
