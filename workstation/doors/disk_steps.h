#pragma once

#include <coroutine>
#include <exception>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "workstation/doors/host.h"

// What a function returns that has to wait for the disk again and again, but holds nobody up:
// whoever calls it goes on at its first wait. Another such function can wait for its end.
//
//   DiskSteps KeepTake(std::string path) {
//     co_await OnDisk([&] { Write(path); });
//     ShowTake(path);
//   }
class DiskSteps {
  struct Progress {
    std::coroutine_handle<> next;  // of whoever waits for the end
    std::exception_ptr error;
    bool is_over = false;
  };

 public:
  struct promise_type {
    std::shared_ptr<Progress> progress = std::make_shared<Progress>();

    DiskSteps get_return_object() { return DiskSteps(progress); }
    std::suspend_never initial_suspend() { return {}; }
    void return_void() {}
    void unhandled_exception() { progress->error = std::current_exception(); }
    std::suspend_never final_suspend() noexcept {
      progress->is_over = true;
      if (progress->next) progress->next.resume();
      return {};
    }
  };

  bool await_ready() const { return progress_->is_over; }
  void await_suspend(std::coroutine_handle<> next) { progress_->next = next; }
  // What the function throws comes out of the wait.
  void await_resume() const {
    if (progress_->error) std::rethrow_exception(progress_->error);
  }
  // The wait of any other function. See Host::WaitUntil.
  void Wait(const std::string& what, const std::function<double()>& get_share) const {
    GetHost().WaitUntil([this] { return await_ready(); }, what, get_share);
    await_resume();
  }

 private:
  explicit DiskSteps(std::shared_ptr<Progress> progress) : progress_(std::move(progress)) {}

  std::shared_ptr<Progress> progress_;
};

// One wait, for this work. See Host::DoOnDisk.
class OnDisk {
 public:
  explicit OnDisk(std::function<void()> work) : work_(std::move(work)) {}

  bool await_ready() const { return false; }
  void await_suspend(std::coroutine_handle<> next) {
    const auto work = [this] {
      try {
        work_();
      } catch (...) {
        error_ = std::current_exception();
      }
    };
    GetHost().DoOnDisk(work, next);
  }
  void await_resume() const {
    if (error_) std::rethrow_exception(error_);
  }

 private:
  const std::function<void()> work_;
  std::exception_ptr error_;
};
