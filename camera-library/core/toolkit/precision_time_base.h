#pragma once

#include <chrono>

// A stopwatch on the monotonic clock.
class cPrecisionTimeBase {
 public:
  cPrecisionTimeBase() { CatchUp(); }

  // Starts again from now.
  void CatchUp() { start_ = std::chrono::steady_clock::now(); }

  // Seconds since the start.
  double Elapsed() const {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count();
  }

 private:
  std::chrono::steady_clock::time_point start_;
};
