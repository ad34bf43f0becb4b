#pragma once

#include <cmath>

// Decides when the next frame is drawn.
class FramePacer {
 public:
  // Times are in seconds; an interval of 0 is no limit. A time that has jumped back counts as time
  // that has passed. True takes the frame as drawn.
  bool IsDue(double time, double minimum_interval) {
    if (std::abs(time - last_frame_time_) < minimum_interval) return false;
    last_frame_time_ = time;
    return true;
  }

 private:
  double last_frame_time_ = 0;  // a float would count in milliseconds after a few hours
};
