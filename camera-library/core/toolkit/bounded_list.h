#pragma once

#include <array>

namespace Core {

// A list with room for kCapacity items in place, for the frame path, which must not allocate.
template <typename Item, int kMaximum>
class BoundedList {
 public:
  static constexpr int kCapacity = kMaximum;

  int Count() const { return count_; }
  bool IsFull() const { return count_ == kCapacity; }
  void Clear() { count_ = 0; }

  // A full list ignores the item.
  void Add(const Item& item) {
    if (!IsFull()) items_[count_++] = item;
  }

  // The last item takes the removed one's place.
  void Remove(int i) { items_[i] = items_[--count_]; }

  Item& operator[](int i) { return items_[i]; }
  const Item& operator[](int i) const { return items_[i]; }
  Item* begin() { return items_.data(); }
  Item* end() { return items_.data() + count_; }
  const Item* begin() const { return items_.data(); }
  const Item* end() const { return items_.data() + count_; }

 private:
  std::array<Item, kCapacity> items_{};
  int count_ = 0;
};

}  // namespace Core
