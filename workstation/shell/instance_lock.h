#pragma once

#include <string>

// Sees to it that a user runs the program once at a time. The kernel's own lock on the file
// decides, and it ends with the process, however that ends: whatever a crash, another machine or
// another program has left in the file means nothing. Programs from before go by what the file
// says, and so it says that, too.
class InstanceLock {
 public:
  // Without a path, and where files can't be locked, there is no lock and everybody may run.
  explicit InstanceLock(std::string path);
  ~InstanceLock();
  InstanceLock(const InstanceLock&) = delete;
  InstanceLock& operator=(const InstanceLock&) = delete;

  // False while another process has it.
  bool MayRun() const { return may_run_; }

 private:
  bool Lock();

  const std::string path_;
  int descriptor_ = -1;
  bool may_run_ = true;
};
