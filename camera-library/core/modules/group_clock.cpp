#include "camera-library/core/modules/group_clock.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace Vistrel {
namespace {

// Enough to keep two groups apart when real time can't.
constexpr double kSmallestStep = 1e-6;  // seconds

// How many IDs the counter may be behind the last group, or ahead of it in no time at all, and
// still be trusted: arrivals differ by how long each camera takes to deliver, and groups come in
// bursts.
constexpr int kTrust = 10;

// The same where arrivals have been timing the groups.
constexpr int kTrustAfterArrivals = 2;

// How long a pause of the computer may be after which the groups catch up with real time.
constexpr double kLongestPause = 10;  // seconds

// A frame rate that is set a little too high saves up the same in the course of a take. So this
// part of each group's time is forgotten again, which is little until the groups have caught up.
constexpr double kForgotten = 0.01;

}  // namespace

double GroupClock::FromFrameID(const Reading& reading, double arrival) {
  Align(arrival);
  const bool was_in_last = reading.before && reading.before->count == Count();
  const bool counts_otherwise = std::exchange(count_restarted_, false) && started_ && !was_in_last;
  const std::int64_t ids = IDsSinceLast(reading, arrival);
  id_time_ += reading.period * static_cast<double>(ids);
  latest_ = {reading.id, Count() + ids};

  const double counted = id_time_ + reading.shutter_delay;
  const double step = counted - time_;
  const double half = reading.period / 2;
  double time = counted;
  if (started_ && (counts_otherwise || step < half || IsLeap(counted, arrival, reading.period))) {
    if (!counts_otherwise && ids > 0 && step < half && step > -kTrust * reading.period) {
      // The last groups were timed by a late arrival. The counter soon catches up.
      time = time_ + half;
    } else {
      time = ByArrival(arrival);
      id_time_ = time - reading.shutter_delay;
    }
  }
  if (id_time_ + reading.shutter_delay == counted) {
    offset_ = counted - arrival;
    const double best = best_offset_ - kForgotten * reading.period;
    best_offset_ = started_ ? std::clamp(best, offset_, offset_ + kLongestPause) : offset_;
  }
  started_ = from_id_ = true;
  return time_ = time;
}

double GroupClock::FromArrival(double arrival) {
  Align(arrival);
  time_ = ByArrival(arrival);
  started_ = true;
  from_id_ = false;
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

// Whether the counter claims more time than has really passed.
bool GroupClock::IsLeap(double counted, double arrival, double period) const {
  if (from_id_ && counted - time_ <= kTrust * period) return false;
  return counted > arrival + best_offset_ + kTrustAfterArrivals * period;
}

double GroupClock::ByArrival(double arrival) const {
  const double time = arrival + offset_;
  return started_ ? std::max(time, time_ + kSmallestStep) : time;
}

}  // namespace Vistrel
