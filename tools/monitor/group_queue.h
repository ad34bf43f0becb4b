#pragma once

#include <chrono>
#include <deque>
#include <mutex>
#include <optional>
#include <utility>

#include "tools/monitor/seen_group.h"
#include "workstation/base/event.h"

// Brings groups from the thread that delivers them, which never waits, to the one that shows them.
class GroupQueue {
 public:
  void Add(SeenGroup group) {
    std::lock_guard guard(lock_);
    // Whoever reads the output may have stopped reading.
    constexpr size_t kMost = 10'000;
    if (!closed_ && groups_.size() < kMost) groups_.push_back(std::move(group));
    event_.Set();
  }

  // Nothing more is taken in.
  void Close() {
    std::lock_guard guard(lock_);
    closed_ = true;
  }

  void Wait(std::chrono::milliseconds timeout) { event_.Wait(timeout); }
  // The oldest one, or nothing.
  std::optional<SeenGroup> Take() {
    std::lock_guard guard(lock_);
    if (groups_.empty()) return {};
    std::optional<SeenGroup> group = std::move(groups_.front());
    groups_.pop_front();
    return group;
  }

 private:
  std::mutex lock_;
  std::deque<SeenGroup> groups_;  // under the lock
  bool closed_ = false;           // under the lock
  CEvent event_;
};
