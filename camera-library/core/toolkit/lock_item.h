#pragma once

#include <mutex>

// A recursive lock. It also works with std::lock_guard and std::unique_lock.
class LockItem {
 public:
  void Lock() { mutex_.lock(); }
  void UnLock() { mutex_.unlock(); }
  bool TryLock() { return mutex_.try_lock(); }

  void lock() { mutex_.lock(); }
  void unlock() { mutex_.unlock(); }
  bool try_lock() { return mutex_.try_lock(); }

 private:
  std::recursive_mutex mutex_;
};
