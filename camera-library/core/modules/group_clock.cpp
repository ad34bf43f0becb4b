#include "camera-library/core/modules/group_clock.h"

#include <algorithm>

namespace Vistrel {
namespace {

// Enough to keep two groups apart when real time can't.
constexpr double kSmallestStep = 1e-6;  // seconds

// How many IDs may seem to be ahead of real time, because some cameras deliver sooner than others.
constexpr int kTrust = 2;

// A count that leaps ahead looks like the end of a stall before which nothing but late frames has
// come. It is taken for that until frames have come regularly for a while.
constexpr double kUntilInStep = 0.5;  // seconds
constexpr double kLongestStall = 2;   // seconds; cameras that are silent for longer count as gone

// What a frame rate that is set a little too high seems to make the frames later.
constexpr double kFastestDrift = 0.002;  // seconds per second

}  // namespace

double GroupClock::Time(std::optional<std::int64_t> id, double period, double arrival) {
  if (group_) {
    const bool counts = id && group_->id && *id > *group_->id;
    if (counts) {
      time_ += static_cast<double>(*id - *group_->id) * period;
    } else {
      time_ += group_->arrival ? std::max(arrival - *group_->arrival, kSmallestStep) : period;
    }
  }
  group_ = {id, arrival};
  return time_;
}

void GroupClock::Hear(std::int64_t id, double period, double arrival) {
  if (newest_.id && newest_.arrival) {
    const double elapsed = std::max(arrival - *newest_.arrival, 0.0);
    const double regular = std::min(elapsed, kTrust * period);
    lateness_ += elapsed - static_cast<double>(id - *newest_.id) * period - kFastestDrift * regular;
    in_step_ = lateness_ < -kTrust * period ? 0 : in_step_ + regular;
    lateness_ = std::max(lateness_, 0.0);
  }
  newest_ = {id, arrival};
}

bool GroupClock::IsPossible(std::int64_t id, double period, double arrival) const {
  if (!newest_.id) return false;
  const double elapsed = newest_.arrival ? arrival - *newest_.arrival : 0;
  const double ahead = static_cast<double>(id - *newest_.id) * period - elapsed - lateness_;
  return ahead <= kTrust * period || (in_step_ < kUntilInStep && ahead <= kLongestStall);
}

void GroupClock::RestartArrivals() {
  if (group_) group_->arrival = {};
  newest_.arrival = {};
  lateness_ = in_step_ = 0;
}

void GroupClock::RestartCount() {
  if (group_) group_->id = {};
  newest_.id = {};
}

}  // namespace Vistrel
