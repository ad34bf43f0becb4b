#pragma once

#include <chrono>
#include <thread>

// Waits until it is so; false when that takes unreasonably long.
template <typename Condition>
bool Eventually(Condition&& condition) {
  const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(60);
  while (!condition()) {
    if (std::chrono::steady_clock::now() > limit) return false;
    std::this_thread::sleep_for(std::chrono::microseconds(200));
  }
  return true;
}
