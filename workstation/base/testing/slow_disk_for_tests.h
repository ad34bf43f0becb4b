#pragma once

#include <dlfcn.h>
#include <sys/stat.h>

#include <functional>
#include <mutex>
#include <utility>

// While it lives, recordings lie on a disk that is asleep or far away: whoever makes their files,
// waits until data has reached them, or looks whether a name is free, first has to wait for these
// functions.
class SlowDisk {
 public:
  explicit SlowDisk(std::function<void()> make_file, std::function<void()> sync = {},
                    std::function<void()> look = {}) {
    std::lock_guard guard(lock_);
    make_file_ = std::move(make_file);
    sync_ = std::move(sync);
    look_ = std::move(look);
  }
  ~SlowDisk() {
    std::lock_guard guard(lock_);
    make_file_ = sync_ = look_ = {};
  }
  SlowDisk(const SlowDisk&) = delete;
  SlowDisk& operator=(const SlowDisk&) = delete;

  // For the functions below, which stand in front of the system's own in the test's process.
  static void WaitToMakeFile() { Wait(make_file_); }
  static void WaitToSync() { Wait(sync_); }
  static void WaitToLook() { Wait(look_); }
  template <typename Function>
  static Function* SystemFunction(const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
  }

 private:
  static void Wait(const std::function<void()>& delay) {
    std::unique_lock guard(lock_);
    const std::function<void()> wait = delay;
    guard.unlock();
    if (wait) wait();
  }

  inline static std::mutex lock_;
  inline static std::function<void()> make_file_;  // under the lock
  inline static std::function<void()> sync_;       // under the lock
  inline static std::function<void()> look_;       // under the lock
};

extern "C" {

[[gnu::used, gnu::visibility("default")]] inline int mkostemps(char* name, int suffix, int flags) {
  SlowDisk::WaitToMakeFile();
  return SlowDisk::SystemFunction<int(char*, int, int)>("mkostemps")(name, suffix, flags);
}

[[gnu::used, gnu::visibility("default")]] inline int fdatasync(int descriptor) {
  SlowDisk::WaitToSync();
  return SlowDisk::SystemFunction<int(int)>("fdatasync")(descriptor);
}

[[gnu::used, gnu::visibility("default")]] inline int fsync(int descriptor) {
  SlowDisk::WaitToSync();
  return SlowDisk::SystemFunction<int(int)>("fsync")(descriptor);
}

[[gnu::used, gnu::visibility("default")]] inline int lstat(const char* path, struct stat* status) {
  SlowDisk::WaitToLook();
  return SlowDisk::SystemFunction<int(const char*, struct stat*)>("lstat")(path, status);
}

}  // extern "C"
