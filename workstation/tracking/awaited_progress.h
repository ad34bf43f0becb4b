#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <utility>

#include "workstation/tracking/trajectorize_options.h"

// Stands in for the progress dialog and its event loop where there are no windows.
//
//   AwaitedProgress progress;
//   GetTracker().StartTrajectorize(progress, take, options);
//   const bool succeeded = progress.Await();
class AwaitedProgress : public TrajectorizeProgress {
 public:
  // Does the user interface's share of the run until it is over. True when every take was
  // trajectorized.
  bool Await() {
    while (!succeeded_) TakeNext()();
    return *succeeded_;
  }

  void OnProgress(ProgressMessage message, int first, int /*second*/) override {
    if (message == ProgressMessage::kDone) succeeded_ = first != 0;
  }
  void Post(std::function<void()> function) override {
    std::lock_guard guard(lock_);
    posted_.push_back(std::move(function));
    has_posted_.notify_one();
  }

 private:
  std::function<void()> TakeNext() {
    std::unique_lock guard(lock_);
    has_posted_.wait(guard, [this] { return !posted_.empty(); });
    std::function<void()> next = std::move(posted_.front());
    posted_.pop_front();
    return next;
  }

  std::optional<bool> succeeded_;
  std::mutex lock_;
  std::condition_variable has_posted_;
  std::deque<std::function<void()>> posted_;  // under the lock
};
