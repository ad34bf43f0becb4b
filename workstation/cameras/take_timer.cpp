/*
 * Turns a wish for a take into calls of Recording at the right time. Record either sets the time
 * of the beginning or goes straight to RecordAtOnce, which sets the time of the end; Tick compares
 * both with the clock and drops those that the recording's state has overtaken.
 */
#include "workstation/cameras/take_timer.h"

#include <algorithm>
#include <chrono>

#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/recording.h"
#include "workstation/doors/host.h"

TakeTimer::TakeTimer()
    : TakeTimer([] {
        const auto now = std::chrono::steady_clock::now();
        return std::chrono::duration<double>(now.time_since_epoch()).count();
      }) {}

void TakeTimer::Record(bool on) {
  const bool waits =
      on && start_delay > 0 && !timed_by_device && CamerasRunning && Recording::Get().IsKept();
  if (!waits) return RecordAtOnce(on);
  // Asking again during a countdown doesn't prolong it.
  if (!begins_at_) begins_at_ = clock_() + start_delay;
}

void TakeTimer::RecordAtOnce(bool on) {
  // First of all, because ticks go on while the user reads a message about the take.
  begins_at_.reset();
  Recording& recording = Recording::Get();
  if (on == recording.IsRunning() || recording.IsChanging()) return;
  ends_at_.reset();
  on ? recording.Begin(scratch) : recording.End();
  // It may have waited for a webcam.
  if (on && length > 0 && !timed_by_device) ends_at_ = clock_() + length;
}

void TakeTimer::Tick() {
  const Recording::State state = Recording::Get().GetState();
  if (!CamerasRunning || state != Recording::State::kKept) begins_at_.reset();
  if (state == Recording::State::kKept || state == Recording::State::kEnding) ends_at_.reset();
  // Moves the end along until the preparing is over: with a length of 5, a last such tick at 12
  // gives an end at 17.
  if (state == Recording::State::kPreparing && ends_at_) ends_at_ = clock_() + length;
  if (IsDue(begins_at_)) {
    RecordAtOnce(true);
  } else if (IsEndDue()) {
    RecordAtOnce(false);
  }
}

bool TakeTimer::IsDue(std::optional<double> time) const {
  // A time that passes while the host is held up stays set, so a later Tick still acts on it.
  return time && clock_() >= *time && !GetHost().IsHeldUp();
}

std::optional<double> TakeTimer::GetCountdown() const {
  if (!begins_at_) return {};
  // Stays at 0 when the beginning is overdue.
  return std::max(*begins_at_ - clock_(), 0.0);
}
