#pragma once

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdint>

#include "tools/simulated-cameras/camera_line.h"

namespace simulated_cameras {

// Cameras in different processes count alike without a word, since all read the same clock.
inline std::uint64_t FrameAt(TimePoint now, float rate) {
  const std::chrono::duration<double> seconds = now.time_since_epoch();
  return static_cast<std::uint64_t>(std::floor(seconds.count() * rate));
}

inline TimePoint StartOf(std::uint64_t frame, float rate) {
  // A little late, so that rounding never finds the frame before.
  constexpr double kMargin = 2e-6;
  const std::chrono::duration<double> seconds(static_cast<double>(frame) / rate + kMargin);
  return TimePoint(std::chrono::duration_cast<TimePoint::duration>(seconds));
}

// The number of a camera's own frame when all cameras count at the rate of the fastest one: slower
// ones skip numbers.
inline std::uint64_t CommonNumber(std::uint64_t frame, float rate, float fastest_rate) {
  return FrameAt(StartOf(frame, rate), std::max(rate, fastest_rate));
}

// The time by which cameras take their frames, for the thread that sends them. They skip none
// because this machine is busy: those that the thread has slept through are sent late, and all
// cameras are late alike, since real ones take their frames together. Only a thread that can't keep
// up leaves some out.
class CameraTime {
 public:
  // For one frame of each camera. The rate is that at which they count.
  TimePoint Next(TimePoint now, float rate) {
    constexpr std::uint64_t kMostLate = 16;
    const std::uint64_t next = FrameAt(time_, rate) + 1, current = FrameAt(now, rate);
    const bool late = next < current && current - next < kMostLate;
    return time_ = late ? StartOf(next, rate) : now;
  }

 private:
  TimePoint time_{};
};

}  // namespace simulated_cameras
