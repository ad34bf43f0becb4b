#pragma once

#include <cstdint>
#include <optional>

namespace Vistrel {

// Gives frame groups their time where it is computed: from frame IDs as long as the cameras agree
// on them, else from when the frames arrived.
//
// However the two take turns, and whatever the cameras' counters do, time rises from group to group
// and never leaps ahead of real time. All times are in seconds.
class GroupClock {
 public:
  // What a camera's counter showed when the groups had gone on by so many IDs altogether.
  struct Mark {
    int id;
    std::int64_t count;
  };

  // What a camera's frame counter says about a group.
  struct Reading {
    std::optional<Mark> before;  // the latest of the same camera
    int id;
    int id_bits;           // width of the counter
    double period;         // from one ID to the next
    double shutter_delay;  // from the counter's tick to the exposure
  };

  double FromFrameID(const Reading& reading, double arrival);
  double FromArrival(double arrival);

  // The clock that arrivals are read from has started again.
  void RestartArrivals();

  // By how many IDs the groups have gone on altogether, up to the last one that had any.
  std::int64_t Count() const { return latest_ ? latest_->count : 0; }

 private:
  void Align(double arrival);
  std::int64_t IDsSinceLast(const Reading& reading, double arrival) const;
  double ByArrival(double arrival) const;

  bool started_ = false;
  double time_ = 0;  // of the last group

  // From arrivals to the groups' time, as the counter told it with the last group and with the
  // promptest one of late.
  double offset_ = 0;
  double best_offset_ = 0;
  bool aligned_ = false;  // the offsets are known

  std::optional<Mark> latest_;  // of any camera
  double id_time_ = 0;          // what the counter says, without the shutter delay
};

}  // namespace Vistrel
