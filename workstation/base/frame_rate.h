#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

// Counts frames for one second after another. One thread counts, any may ask.
class FrameRate {
 public:
  void CountFrame() {
    ++count_;
    const auto now = std::chrono::steady_clock::now();
    const auto passed = std::chrono::duration_cast<std::chrono::milliseconds>(now - since_).count();
    if (passed < 1000) return;
    rate_ = static_cast<int>(count_ * 1000 / passed);
    count_ = 0;
    since_ = now;
  }
  // Frames per second.
  int Get() const { return rate_; }

 private:
  std::atomic<int> rate_{0};
  int64_t count_ = 0;
  std::chrono::steady_clock::time_point since_ = std::chrono::steady_clock::now();
};
