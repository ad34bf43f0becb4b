/*
 * Records what tests write and plays back scripted or hand-made events. Write stores each message,
 * then asks the script for an answer; Answer and Deliver put events in a queue, from which the
 * reader thread started by Open calls the listener. One mutex guards the recorded messages and the
 * closed flag.
 */
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "camera-library/core/toolkit/queue.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "camera-library/devices/input.h"
#include "camera-library/devices/testing/eventually.h"

// An input without a device, for tests: it keeps what is written to it and answers from a script,
// on a thread of its own like a real one.
class ScriptedInput : public cInputBase {
 public:
  using Message = std::vector<std::uint8_t>;
  using Script = std::function<Message(const Message&)>;  // an empty answer is none

  explicit ScriptedInput(Script script = nullptr) : script_(std::move(script)) {}
  ~ScriptedInput() override { reader_.StopThread(); }

  void Open() override {
    ++open_count;
    std::lock_guard guard(mutex_);
    if (closed_) return;  // a release can overtake the command thread
    reader_.StartThread([this](ThreadInfo& thread) {
      // Once awake, the thread hands out everything queued before it looks at the stop request
      // again.
      while (!thread.StopRequested()) {
        events_.Wait();
        while (const auto event = events_.Pop()) ToListener(*event);
      }
    });
  }
  void Close() override {
    ++close_count;
    {
      // The lock ends before the thread is stopped, because a listener call still running there
      // may need the mutex for Write.
      std::lock_guard guard(mutex_);
      closed_ = true;
    }
    // The request comes before the wake, so that a thread asleep in Wait finds it set; the other
    // way round it could go back to sleep.
    reader_.RequestStop();
    events_.Wake();
    reader_.StopThread();
  }
  int Write(Bytes data) override {
    // A refused write leaves no trace: it isn't recorded and the script doesn't see it.
    if (refuses_writes) return 0;
    const Message message(data.begin(), data.end());
    {
      std::lock_guard guard(mutex_);
      written_.push_back(message);
    }
    // The script runs on the writer's thread, outside the lock, so it may call TakeWritten itself.
    if (script_) {
      if (const Message answer = script_(message); !answer.empty()) Answer(answer);
    }
    return static_cast<int>(data.size());
  }
  bool IsDisconnected() const override { return disconnected; }
  void StopReading() override { ++stop_count; }
  void StartReading() override { ++start_count; }
  int ConnectionType() const override { return InputManager::kUSB; }
  std::string DevicePath() const override { return path; }
  cParentDevice ParentDevice() const override { return parent; }

  // Something that the device does, on the input's thread.
  void Deliver(std::function<void(cInputListener&)> event) {
    events_.Push(std::make_shared<std::function<void(cInputListener&)>>(std::move(event)));
  }
  void Answer(Message packet) {
    Deliver(
        [packet = std::move(packet)](cInputListener& listener) { listener.IncomingComm(packet); });
  }

  std::vector<Message> TakeWritten() {
    std::lock_guard guard(mutex_);
    return std::exchange(written_, {});
  }

  std::atomic<bool> disconnected{false}, refuses_writes{false};
  std::atomic<int> open_count{0}, close_count{0}, stop_count{0}, start_count{0};
  std::string path;
  cParentDevice parent;

 private:
  Script script_;
  std::mutex mutex_;
  std::vector<Message> written_;
  bool closed_ = false;
  Queue<std::shared_ptr<std::function<void(cInputListener&)>>> events_;
  ThreadInfo reader_;
};
