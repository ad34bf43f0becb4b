#pragma once

#include <cstdint>
#include <optional>

namespace Vistrel {

// Tells when the frames of a group were taken, where that is computed: by the count that the
// cameras share, however late their frames come and however many get lost. Only where the count
// doesn't tell, as when all cameras have started again, does time go on by when frames arrive.
//
// Time rises from group to group. All times are in seconds.
class GroupClock {
 public:
  bool HasStarted() const { return group_.has_value(); }
  // Tells the time of the first group.
  void Start(double time) { time_ = time; }
  // The time of the next group, with its ID in the common count if it has one. `period` lies
  // between two IDs.
  double Time(std::optional<std::int64_t> id, double period, double arrival);

  // A frame with a newer ID than all others has come.
  void Hear(std::int64_t id, double period, double arrival);
  // Whether the cameras can have got as far as this ID: their count never leaps ahead of real time,
  // but what comes after a stall may be far ahead of the late frames before it.
  bool IsPossible(std::int64_t id, double period, double arrival) const;

  // The clock that arrivals are read from has started again.
  void RestartArrivals();
  // The cameras count otherwise than before.
  void RestartCount();

 private:
  struct Moment {
    std::optional<std::int64_t> id;
    std::optional<double> arrival;
  };

  std::optional<Moment> group_;  // the latest one
  double time_ = 0;              // its

  Moment newest_;        // the newest frame
  double lateness_ = 0;  // its, compared with the promptest ones of late
  double in_step_ = 0;   // how long frames have come regularly, and none much more promptly
};

}  // namespace Vistrel
