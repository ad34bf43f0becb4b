#pragma once

#include <cstddef>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "workstation/base/log.h"

// Frames on their way from the thread that makes them to the one that works on them, each once and
// in order. That one may be held up for a moment, and then works on all that wait. One that doesn't
// keep up at all gets the newest frame and no other, because what is live must not lag behind, and
// because a machine that is overloaded needs its time for the recording. It has to keep up with
// these for a while before it gets all frames again.
//
// Any thread may add and clear, but only one takes. It learns of new frames by an event of theirs.
template <typename Frame>
class FrameQueue {
 public:
  // A tenth of a second at the highest common frame rate.
  static constexpr size_t kMostWaiting = 20;
  // So many newest frames in a row must each be taken before the next one comes: a second's.
  static constexpr int kFramesToCatchUp = 200;

  // With what the log calls the one who works on the frames: "The reconstruction".
  explicit FrameQueue(const char* worker) : worker_(worker) {}
  FrameQueue(const FrameQueue&) = delete;
  FrameQueue& operator=(const FrameQueue&) = delete;

  void Add(std::shared_ptr<Frame> frame) {
    Frames left_out;  // freed when others may have the lock again
    std::lock_guard guard(lock_);
    const size_t room = to_catch_up_ > 0 ? 1 : kMostWaiting;
    if (waiting_.size() >= room) {
      waiting_.swap(left_out);
      to_catch_up_ = kFramesToCatchUp;
    } else if (to_catch_up_ > 0) {
      --to_catch_up_;
    }
    waiting_.push_back(std::move(frame));
  }

  // The one that has waited longest; null when there is none.
  std::shared_ptr<Frame> Take() {
    std::shared_ptr<Frame> next;
    std::unique_lock guard(lock_);
    const bool is_to_be_told = to_catch_up_ > 0 && !std::exchange(is_told_, true);
    if (!waiting_.empty()) {
      next = std::move(waiting_.front());
      waiting_.erase(waiting_.begin());
    }
    guard.unlock();
    if (is_to_be_told) LogWarning("%s doesn't keep up and leaves out frames.", worker_);
    return next;
  }

  // For a worker that begins, and where other frames count from now on.
  void Clear() {
    Frames dropped;
    std::lock_guard guard(lock_);
    waiting_.swap(dropped);
    to_catch_up_ = 0;
    is_told_ = false;
  }

 private:
  using Frames = std::vector<std::shared_ptr<Frame>>;  // short, and keeps its memory

  const char* const worker_;
  std::mutex lock_;
  Frames waiting_;       // under the lock, as what follows
  int to_catch_up_ = 0;  // frames, while the worker gets only the newest
  bool is_told_ = false;
};
