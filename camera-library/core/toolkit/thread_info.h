#pragma once

#include <atomic>
#include <functional>
#include <thread>

// A worker thread that is asked to stop by a flag and then waited for.
//
// The procedure gets the ThreadInfo, polls StopRequested and returns when it is set. A ThreadInfo
// can be started again after its thread has ended.
class ThreadInfo {
 public:
  using Procedure = std::function<void(ThreadInfo&)>;

  ThreadInfo() = default;
  ~ThreadInfo() { StopThread(); }
  ThreadInfo(const ThreadInfo&) = delete;
  ThreadInfo& operator=(const ThreadInfo&) = delete;

  // False when the thread is running already or the system has no thread to give.
  bool StartThread(Procedure procedure);

  // Sets the flag without waiting.
  void RequestStop() { stop_requested_ = true; }
  bool StopRequested() const { return stop_requested_; }

  // Sets the flag and waits for the thread's end, without a time limit. When the thread itself
  // calls it, it only sets the flag.
  void StopThread();

  bool IsThreadRunning() const { return running_; }

  // Scheduling priorities are granted by the system only to users who may raise them; for everybody
  // else the calls change nothing.
  void SetNormalPropriority() { SetPriority(0); }
  void SetHighPropriority() { SetPriority(1); }
  void SetHighestPropriority() { SetPriority(2); }
  void SetTimeCritical() { SetPriority(3); }

 private:
  void SetPriority(int level);

  std::atomic<bool> stop_requested_{false};
  std::atomic<bool> running_{false};
  std::thread thread_;
};
