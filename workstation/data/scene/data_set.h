#pragma once

#include <algorithm>
#include <cassert>
#include <cstdint>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <utility>
#include <vector>

// Scene items that belong together: the markers of one frame, the rays of one marker, a selection.
// Items are shared, so that several sets can hold the same one and a selection outlives the frame
// that it was made from. A set has no holes.
//
// Any thread may call anything; a set never holds its own lock while it asks another one. An index
// that must be there and isn't throws std::out_of_range.
template <typename T>
class CDataSet {
 public:
  using Item = std::shared_ptr<T>;

  CDataSet() = default;
  virtual ~CDataSet() = default;
  CDataSet(const CDataSet&) = delete;
  CDataSet& operator=(const CDataSet&) = delete;

  int GetCount() const {
    std::lock_guard guard(lock_);
    return Count();
  }
  // Null past the end; a negative index throws.
  Item GetAt(int index) const {
    std::lock_guard guard(lock_);
    if (index >= Count()) return nullptr;
    CheckIndex(index, Count());
    return items_[index];
  }
  // A snapshot, for walking over the items.
  std::vector<Item> GetAll() const {
    std::lock_guard guard(lock_);
    return items_;
  }

  // Returns the new count.
  int Add(Item item) {
    assert(item != nullptr);
    std::lock_guard guard(lock_);
    items_.push_back(std::move(item));
    return Count();
  }
  // Replaces an item; the position right behind the last one appends.
  void SetAt(int index, Item item) {
    assert(item != nullptr);
    std::lock_guard guard(lock_);
    CheckIndex(index, Count() + 1);
    if (index == Count()) items_.emplace_back();
    items_[index].swap(item);
  }
  // Later items move up.
  void InsertAt(int index, Item item) {
    assert(item != nullptr);
    std::lock_guard guard(lock_);
    CheckIndex(index, Count() + 1);
    items_.insert(items_.begin() + index, std::move(item));
  }
  // Later items move down.
  void RemoveAt(int index) {
    std::lock_guard guard(lock_);
    CheckIndex(index, Count());
    items_.erase(items_.begin() + index);
  }
  void RemoveAll() { SetAll({}); }
  void SwapItems(int i, int j) {
    std::lock_guard guard(lock_);
    CheckIndex(i, Count());
    CheckIndex(j, Count());
    items_[i].swap(items_[j]);
  }

  // Replaces everything.
  void SetAll(std::vector<Item> items) {
    std::lock_guard guard(lock_);
    items_.swap(items);
  }
  // Makes this set share the source's items from first up to, but not including, last; all from
  // first when last is negative. Returns the new count.
  int AssignRange(const CDataSet& source, int first = 0, int last = -1) {
    std::vector<Item> items = source.GetAll();
    const int count = static_cast<int>(items.size());
    last = last < 0 ? count : std::min(last, count);
    first = std::clamp(first, 0, last);
    SetAll({items.begin() + first, items.begin() + last});
    return last - first;
  }

  // The first item with this id, or null.
  Item FindById(int32_t id) const {
    std::lock_guard guard(lock_);
    const auto found = FindId(id);
    return found != items_.end() ? *found : nullptr;
  }
  // Only the first one; none is no error.
  void RemoveById(int32_t id) {
    std::lock_guard guard(lock_);
    const auto found = FindId(id);
    if (found != items_.end()) items_.erase(found);
  }
  // Removes every item whose id occurs in the other set.
  void RemoveIdsOf(const CDataSet& other) {
    const std::vector<Item> others = other.GetAll();
    std::lock_guard guard(lock_);
    std::erase_if(items_, [&](const Item& item) {
      return std::any_of(others.begin(), others.end(), [&](const Item& other_item) {
        return other_item->GetId() == item->GetId();
      });
    });
  }

  // Seconds. In a float, the frames of cameras that have run for a day would lie unevenly.
  double GetTimeStamp() const { return time_stamp_; }
  void SetTimeStamp(double value) { time_stamp_ = value; }

 protected:
  int Count() const { return static_cast<int>(items_.size()); }
  static void CheckIndex(int index, int end) {
    if (index < 0 || index >= end) throw std::out_of_range("no such item in the set");
  }

  mutable std::mutex lock_;
  std::vector<Item> items_;  // under lock_, none of them null

 private:
  auto FindId(int32_t id) const {
    return std::find_if(items_.begin(), items_.end(),
                        [&](const Item& item) { return item->GetId() == id; });
  }

  double time_stamp_ = 0;
};
