#include "camera-library/core/toolkit/thread_info.h"

#include <pthread.h>
#include <sched.h>

#include <system_error>

namespace {
// The ThreadInfo whose procedure the calling thread runs. thread_ itself is set only after the
// thread may have begun, so the thread must not read it.
thread_local const ThreadInfo* own_thread = nullptr;
}  // namespace

bool ThreadInfo::StartThread(Procedure procedure) {
  if (running_) return false;
  if (thread_.joinable()) thread_.join();
  stop_requested_ = false;
  running_ = true;
  try {
    thread_ = std::thread([this, procedure = std::move(procedure)] {
      own_thread = this;
      procedure(*this);
      running_ = false;
    });
  } catch (const std::system_error&) {
    running_ = false;
    return false;
  }
  return true;
}

void ThreadInfo::StopThread() {
  stop_requested_ = true;
  if (own_thread != this && thread_.joinable()) thread_.join();
}

void ThreadInfo::SetPriority(int level) {
  if (own_thread != this && !thread_.joinable()) return;
  const pthread_t thread = own_thread == this ? pthread_self() : thread_.native_handle();
  sched_param parameters{};
  const int policy = level == 0 ? SCHED_OTHER : SCHED_RR;
  if (level > 0) parameters.sched_priority = sched_get_priority_min(policy) + level;
  pthread_setschedparam(thread, policy, &parameters);
}
