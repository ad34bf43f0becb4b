#pragma once

#include <functional>
#include <string>

// Work that waits for the disk or for a device, perhaps for minutes, while the window lives on and
// whoever asked for it goes on, too. One work is done after the other. What comes of it is told by
// `then`, on the user interface's thread; `work` itself throws nothing.
struct DiskWork {
  std::string what;  // a sentence for the user; empty for work that tells it itself
  std::function<void()> work;
  std::function<void()> then = [] {};
  std::function<double()> get_share = [] { return 0.0; };  // that is done, from 0 to 1
};

// Without a worker, as in programs without windows, everything is done when the call returns.
void DoOnDisk(DiskWork work);

class DiskWorker {
 public:
  virtual ~DiskWorker() = default;
  virtual void Do(DiskWork work) = 0;
};
// The one of the main window; null for none.
void SetDiskWorker(DiskWorker* worker);
bool HasDiskWorker();
