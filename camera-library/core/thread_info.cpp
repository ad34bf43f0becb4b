/*
 * Runs one procedure at a time on a thread of its own. A stop is only a request, which the
 * procedure must notice before the join can return.
 */
#include "camera-library/core/thread_info.h"

#include <pthread.h>
#include <sched.h>

#include <system_error>

bool ThreadInfo::StartThread(Procedure procedure) {
  if (running_) return false;
  // A procedure that returned by itself leaves its thread joinable, and assigning over a joinable
  // std::thread would end the process.
  if (thread_.joinable()) thread_.join();
  stop_requested_ = false;
  // Set before the thread exists, or a quick procedure's false could be overwritten.
  running_ = true;
  try {
    thread_ = std::thread([this, procedure = std::move(procedure)] {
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
  if (thread_.joinable() && thread_.get_id() != std::this_thread::get_id()) thread_.join();
}

void ThreadInfo::SetPriority(int level) {
  if (!thread_.joinable()) return;
  sched_param parameters{};
  const int policy = level == 0 ? SCHED_OTHER : SCHED_RR;
  if (level > 0) parameters.sched_priority = sched_get_priority_min(policy) + level;
  pthread_setschedparam(thread_.native_handle(), policy, &parameters);
}
