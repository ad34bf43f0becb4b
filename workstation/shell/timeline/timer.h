#pragma once

#include <memory>
#include <thread>

// Ticks at a steady rate on the user interface's thread, from which it is also started and stopped.
//
// A thread of its own waits for each deadline, posts one event and waits until that is handled, so
// that nothing queues up. Ticks that came due while the windows were busy are made up for by that
// event, as far as the last second goes.
class CTimer {
 public:
  class Target {
   public:
    virtual ~Target() = default;
    // It may stop the timer, or start it anew.
    virtual void OnTimer(int id) = 0;
  };

  ~CTimer() { Stop(); }

  // Ends an earlier run. The rate is in ticks per second. The target must stop the timer before it
  // ends.
  void Start(int id, Target* target, int rate);
  // No tick comes after it.
  void Stop();
  void SetRate(int rate);
  // Of the present run; 0 when there is none.
  int GetId() const;

 private:
  struct Schedule;

  static void Run(const std::shared_ptr<Schedule>& schedule);
  static void DeliverTicks(Schedule& schedule);

  std::shared_ptr<Schedule> schedule_;
  std::thread thread_;
};
