#pragma once

#include <functional>
#include <optional>

// Begins a take after a start delay and ends it after a set length. For the user interface's
// thread, which calls Tick every few milliseconds while the cameras run.
class TakeTimer {
 public:
  // Seconds since any moment. Not the capture's time, which begins anew with every take.
  using Clock = std::function<double()>;

  TakeTimer();
  explicit TakeTimer(Clock clock) : clock_(std::move(clock)) {}

  // The user asks for a take, which begins after the delay, or wants the countdown or the take to
  // end. Nothing begins while the cameras are stopped.
  void Record(bool on);
  // The same without the delay.
  void RecordAtOnce(bool on);
  // Begins or ends the take when its time has come. A countdown ends when the cameras stop or
  // somebody else begins a take; such a take has no set length.
  void Tick();

  // Seconds until the take begins; nothing without a countdown.
  std::optional<double> GetCountdown() const;
  // Whether the take that is being recorded will end by itself.
  bool HasSetEnd() const { return ends_at_.has_value(); }
  // Whether the next Tick ends it.
  bool IsEndDue() const { return IsDue(ends_at_); }

  int start_delay = 0;  // seconds
  int length = 0;       // seconds, 0 for none; counts from the next take on
  // An input of the synchronisation device times the takes: neither of the two counts.
  bool timed_by_device = false;
  bool scratch = false;  // see SetRecordingState

 private:
  // Never in the middle of what somebody does to the document.
  bool IsDue(std::optional<double> time) const;

  Clock clock_;
  std::optional<double> begins_at_;
  std::optional<double> ends_at_;
};
