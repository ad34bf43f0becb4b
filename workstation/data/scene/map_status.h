#pragma once

#include <cstdint>
#include <mutex>
#include <unordered_map>

// Who reads something that changes, and how many changes each reader hasn't seen yet, so that any
// number of readers can poll without an event for each. Any thread may call anything.
class CMapStatus {
 public:
  // Any address that the reader chooses, usually its own. It is only compared, never followed.
  using Reader = const void*;

  void IncrementAll(int changes = 1) {
    std::lock_guard guard(lock_);
    for (auto& [reader, unseen] : unseen_changes_) unseen += changes;
  }

  // The reader has seen everything until now. Null is nobody.
  void SetSeen(Reader reader) {
    std::lock_guard guard(lock_);
    if (reader != nullptr) unseen_changes_[reader] = 0;
  }

  // Whether at least so many changes wait for the reader; with reset it has seen them now. For a
  // reader that never asked before everything is new: it is registered and the answer is true. So
  // it always is for null, which is never registered.
  bool HasChanges(Reader reader, int minimum, bool reset) {
    if (reader == nullptr) return true;
    std::lock_guard guard(lock_);
    const auto [entry, is_new] = unseen_changes_.try_emplace(reader, 0);
    const bool has_changes = is_new || entry->second >= minimum;
    if (reset) entry->second = 0;
    return has_changes;
  }

 private:
  std::mutex lock_;
  std::unordered_map<Reader, int64_t> unseen_changes_;
};
