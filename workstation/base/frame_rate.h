#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

// Counts frames for one second after another. One thread counts, any may ask.
class FrameRate {
 public:
  void CountFrame() {
    ++count_;
    const auto now = Clock::now();
    const auto passed = (now - since_.load()) / std::chrono::milliseconds(1);
    if (passed < 1000) return;
    rate_ = static_cast<int>(count_ * 1000 / passed);
    count_ = 0;
    since_ = now;
  }
  // Frames per second; 0 soon after they have stopped coming.
  int Get() const {
    return Clock::now() - since_.load() < std::chrono::seconds(2) ? rate_.load() : 0;
  }

 private:
  using Clock = std::chrono::steady_clock;

  std::atomic<int> rate_{0};
  int64_t count_ = 0;
  std::atomic<Clock::time_point> since_{Clock::now()};
};
