#include "camera-library/core/modules/group_clock.h"

#include <algorithm>
#include <cmath>

namespace Vistrel {
namespace {

// Enough to keep two groups apart when real time can't.
constexpr double kSmallestStep = 1e-6;  // seconds

// By how many IDs the counter may be ahead of the time that has really passed: arrivals differ by
// how long each camera takes to deliver.
constexpr int kTrust = 2;

// A frame rate that is set a little too high saves up the same in the course of a take. So this
// part of each group's time is forgotten again, which is little until the groups have caught up.
constexpr double kForgotten = 0.01;

}  // namespace

double GroupClock::FromFrameID(const Reading& reading, double arrival) {
  Align(arrival);
  const std::int64_t ids = IDsSinceLast(reading, arrival);
  id_time_ += reading.period * static_cast<double>(ids);
  latest_ = {reading.id, Count() + ids};

  const double counted = id_time_ + reading.shutter_delay;
  const bool lags = counted - time_ < reading.period / 2;
  const bool leaps = counted > arrival + best_offset_ + kTrust * reading.period;
  double time = counted;
  if (started_ && (lags || leaps)) {
    time = ByArrival(arrival);
    id_time_ = time - reading.shutter_delay;
  } else {
    offset_ = counted - arrival;
    const double best = best_offset_ - kForgotten * reading.period;
    best_offset_ = started_ ? std::max(best, offset_) : offset_;
  }
  started_ = true;
  return time_ = time;
}

double GroupClock::FromArrival(double arrival) {
  Align(arrival);
  time_ = ByArrival(arrival);
  started_ = true;
  return time_;
}

void GroupClock::RestartArrivals() { aligned_ = false; }

void GroupClock::Align(double arrival) {
  if (aligned_) return;
  offset_ = best_offset_ = started_ ? time_ - arrival : 0;
  aligned_ = true;
}

std::int64_t GroupClock::IDsSinceLast(const Reading& reading, double arrival) const {
  if (!latest_) return reading.id;
  // Only in the low byte do different cameras agree.
  const Mark before = reading.before.value_or(*latest_);
  const std::int64_t range = std::int64_t{1} << (reading.before ? reading.id_bits : 8);
  const std::int64_t step = reading.id - before.id + before.count - latest_->count;
  // The counter may have come round meanwhile, and more than once.
  const double expected = (arrival + offset_ - time_) / reading.period;
  return step +
         range * std::llround((expected - static_cast<double>(step)) / static_cast<double>(range));
}

double GroupClock::ByArrival(double arrival) const {
  const double time = arrival + offset_;
  return started_ ? std::max(time, time_ + kSmallestStep) : time;
}

}  // namespace Vistrel
