/*
 * Two threads share one Schedule. Run, on the timer's own thread, sleeps until the deadline, sets
 * is_posted and queues an event; DeliverTicks, on the application's thread, calls the target for
 * the ticks that are due and clears is_posted, which lets Run look at the deadline again. What
 * changes in a Schedule is touched under its mutex, and `changed` wakes Run from either of its
 * waits.
 */
#include "workstation/shell/timeline/timer.h"

#include <QCoreApplication>
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <utility>

// One run. An event that is still on its way keeps it alive, and finds it stopped.
struct CTimer::Schedule {
  using Clock = std::chrono::steady_clock;

  Schedule(int id, Target* target, int rate)
      : id(id), target(target), period(PeriodOf(rate)), deadline(Clock::now() + period) {}

  static Clock::duration PeriodOf(int rate) {
    // At least one tick a second, so nothing is divided by zero; a rate of 250 gives 4 ms.
    return Clock::duration(std::chrono::seconds(1)) / std::max(rate, 1);
  }

  const int id;
  Target* const target;

  std::mutex mutex;  // guards everything below
  std::condition_variable changed;
  Clock::duration period;
  Clock::time_point deadline;  // of the next tick
  bool is_posted = false;
  bool is_stopped = false;
};

void CTimer::Start(int id, Target* target, int rate) {
  Stop();
  schedule_ = std::make_shared<Schedule>(id, target, rate);
  thread_ = std::thread(Run, schedule_);
}

void CTimer::Stop() {
  // Emptied first, so that GetId gives 0 from here on and a second Stop returns at once.
  const std::shared_ptr<Schedule> schedule = std::exchange(schedule_, nullptr);
  if (schedule == nullptr) return;
  {
    std::lock_guard guard(schedule->mutex);
    schedule->is_stopped = true;
  }
  schedule->changed.notify_one();
  // Run never calls the target itself, so this can't wait for an OnTimer that is calling Stop.
  thread_.join();
}

void CTimer::SetRate(int rate) {
  if (schedule_ == nullptr) return;
  std::lock_guard guard(schedule_->mutex);
  const auto period = Schedule::PeriodOf(rate);
  // Without this, setting the same rate again and again would keep pushing the next tick away.
  if (period == schedule_->period) return;
  schedule_->period = period;
  schedule_->deadline = Schedule::Clock::now() + period;
  schedule_->changed.notify_one();
}

int CTimer::GetId() const { return schedule_ != nullptr ? schedule_->id : 0; }

void CTimer::Run(const std::shared_ptr<Schedule>& schedule) {
  std::unique_lock lock(schedule->mutex);
  while (!schedule->is_stopped) {
    if (schedule->is_posted) {
      schedule->changed.wait(lock);
    } else if (const auto deadline = schedule->deadline; Schedule::Clock::now() < deadline) {
      schedule->changed.wait_until(lock, deadline);
    } else {
      schedule->is_posted = true;
      QMetaObject::invokeMethod(
          qApp, [schedule] { DeliverTicks(*schedule); }, Qt::QueuedConnection);
    }
  }
}

void CTimer::DeliverTicks(Schedule& schedule) {
  using namespace std::chrono_literals;
  // However slow the ticks are, the windows get their turn in between.
  constexpr auto kLongestDelivery = 50ms;

  const auto begin = Schedule::Clock::now();
  std::unique_lock lock(schedule.mutex);
  // Forgets what is more than a second late: at 250 ticks a second, no more than 251 stay due.
  schedule.deadline = std::max(schedule.deadline, begin - 1s);
  while (!schedule.is_stopped && schedule.deadline <= begin &&
         Schedule::Clock::now() - begin < kLongestDelivery) {
    // Moved on before the call, so that a deadline that SetRate sets within OnTimer stands as it
    // is.
    schedule.deadline += schedule.period;
    // OnTimer may call Stop or SetRate, which lock this mutex; the loop then looks at is_stopped
    // again.
    lock.unlock();
    schedule.target->OnTimer(schedule.id);
    lock.lock();
  }
  // If ticks are still due, Run finds the deadline past and posts the next event at once.
  schedule.is_posted = false;
  schedule.changed.notify_one();
}
