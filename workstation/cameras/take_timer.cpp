#include "workstation/cameras/take_timer.h"

#include <algorithm>
#include <chrono>

#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"

TakeTimer::TakeTimer()
    : TakeTimer([] {
        const auto now = std::chrono::steady_clock::now();
        return std::chrono::duration<double>(now.time_since_epoch()).count();
      }) {}

void TakeTimer::Record(bool on) {
  const bool waits =
      on && start_delay > 0 && !timed_by_device && CamerasRunning && !TakeBeingRecorded;
  if (!waits) return RecordAtOnce(on);
  if (!begins_at_) begins_at_ = clock_() + start_delay;
}

void TakeTimer::RecordAtOnce(bool on) {
  // First of all, because ticks go on while the user reads a message about the take.
  begins_at_.reset();
  if (on && TakeBeingRecorded) return;
  ends_at_.reset();
  if (!SetRecordingState(on, scratch)) return;
  if (on && length > 0 && !timed_by_device) ends_at_ = clock_() + length;
}

void TakeTimer::Tick() {
  if (!CamerasRunning || TakeBeingRecorded) begins_at_.reset();
  if (!TakeBeingRecorded) ends_at_.reset();
  if (begins_at_ && clock_() >= *begins_at_) {
    RecordAtOnce(true);
  } else if (ends_at_ && clock_() >= *ends_at_) {
    RecordAtOnce(false);
  }
}

std::optional<double> TakeTimer::GetCountdown() const {
  if (!begins_at_) return {};
  return std::max(*begins_at_ - clock_(), 0.0);
}
