#pragma once

#include <pthread.h>

#include <chrono>
#include <functional>
#include <thread>

// Aborts the program when the number that `progress` gives stays the same for too long. The
// address sanitizer then prints where the thread is that made the watchdog.
class Watchdog {
 public:
  explicit Watchdog(std::function<int()> progress)
      : thread_([this, progress = std::move(progress)](const std::stop_token& stop) {
          Watch(stop, progress);
        }) {}

 private:
  void Watch(const std::stop_token& stop, const std::function<int()>& progress) const;

  const pthread_t watched_ = pthread_self();
  std::jthread thread_;
};
