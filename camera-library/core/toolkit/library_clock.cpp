/*
 * Measures seconds on the monotonic clock from an atomic zero point, so that changing the system's
 * time of day doesn't shift them.
 */
#include "camera-library/core/toolkit/library_clock.h"

#include <atomic>
#include <chrono>

namespace Vistrel {
namespace {

std::chrono::nanoseconds::rep Now() {
  return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
}

std::atomic<std::chrono::nanoseconds::rep> zero_point{Now()};

}  // namespace

double LibraryTime() { return static_cast<double>(Now() - zero_point) * 1e-9; }

void ResetLibraryTime() { zero_point = Now(); }

}  // namespace Vistrel
