#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

// A locked queue of pointers (plain or smart) with a wake-up event. An empty queue yields a null T.
template <typename T>
class Queue {
 public:
  void Push(T item) {
    {
      std::lock_guard guard(mutex_);
      items_.push_back(std::move(item));
      signalled_ = true;
    }
    event_.notify_all();
  }

  T Pop() {
    std::lock_guard guard(mutex_);
    if (items_.empty()) return T{};
    T item = std::move(items_.front());
    items_.pop_front();
    return item;
  }

  T Peek() const {
    std::lock_guard guard(mutex_);
    return items_.empty() ? T{} : items_.front();
  }

  bool IsEmpty() const {
    std::lock_guard guard(mutex_);
    return items_.empty();
  }

  int Size() const {
    std::lock_guard guard(mutex_);
    return static_cast<int>(items_.size());
  }

  // Empties the queue and hands its items over, so that they can be let go outside the lock.
  std::deque<T> TakeAll() {
    std::lock_guard guard(mutex_);
    return std::exchange(items_, {});
  }

  // Waits until something was pushed or Wake was called, at most 100 ms.
  void Wait() {
    std::unique_lock guard(mutex_);
    event_.wait_for(guard, std::chrono::milliseconds(100), [this] { return signalled_; });
    signalled_ = false;
  }

  // Ends a Wait early, for example to let a thread see that it should stop.
  void Wake() {
    {
      std::lock_guard guard(mutex_);
      signalled_ = true;
    }
    event_.notify_all();
  }

 private:
  mutable std::mutex mutex_;
  std::condition_variable event_;
  std::deque<T> items_;
  bool signalled_ = false;
};
