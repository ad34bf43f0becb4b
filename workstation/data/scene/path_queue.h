#pragma once

#include <cstddef>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "workstation/base/math3d.h"

// The way that something took through the scene.
struct C3DPath {
  std::vector<CVector3> points;  // metres
};

// Paths in the order in which they came. Any thread may call anything.
class C3DPathQueue {
 public:
  static constexpr size_t kCapacity = 100;

  // False, and the path is dropped, when the queue is full.
  bool Put(std::unique_ptr<C3DPath> path) {
    std::lock_guard guard(lock_);
    if (paths_.size() == kCapacity) return false;
    paths_.push_back(std::move(path));
    return true;
  }
  // The oldest one; null when there is none.
  std::unique_ptr<C3DPath> Take() {
    std::lock_guard guard(lock_);
    if (paths_.empty()) return nullptr;
    std::unique_ptr<C3DPath> path = std::move(paths_.front());
    paths_.pop_front();
    return path;
  }
  void Clear() {
    std::lock_guard guard(lock_);
    paths_.clear();
  }

 private:
  std::mutex lock_;
  std::deque<std::unique_ptr<C3DPath>> paths_;  // under the lock
};
