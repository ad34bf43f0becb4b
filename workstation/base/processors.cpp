#include "workstation/base/processors.h"

#include <pthread.h>
#include <sched.h>
#include <tbb/info.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>
#include <tbb/task_scheduler_observer.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

namespace {

// The cameras' threads, the tracking and the windows need some as well.
int CountProcessors() {
  constexpr int kMost = 4;
  constexpr int kForOthers = 2;
  return std::clamp(tbb::info::default_concurrency() - kForOthers, 1, kMost);
}

// The library itself isn't compiled with the thread sanitizer, which needs to see who waits for
// whom: what a thread did before it came here is seen by all who come later.
void NoteHandover() {
  static std::atomic<int> handovers{0};
  handovers.fetch_add(1, std::memory_order_acq_rel);
}

}  // namespace

class Processors::Helpers : public tbb::task_scheduler_observer {
 public:
  Helpers() : Helpers(CountProcessors()) {}
  ~Helpers() override {
    observe(false);
    NoteHandover();
  }

  void DoParts(int count, const std::function<void(int)>& work) {
    if (count == 1 || Clock::now() < alone_until_) {
      for (int part = 0; part < count; ++part) work(part);
      return;
    }
    const std::thread::id asking = std::this_thread::get_id();
    Clock::time_point idle_since = Clock::now();
    Clock::duration longest_part{};
    const auto do_part = [&](int part) {
      NoteHandover();
      const Clock::time_point start = Clock::now();
      work(part);
      if (std::this_thread::get_id() == asking) {
        idle_since = Clock::now();
        longest_part = std::max(longest_part, idle_since - start);
      }
      NoteHandover();
    };
    arena_.execute([&] {
      NoteHandover();
      tbb::parallel_for(0, count, 1, do_part, tbb::simple_partitioner());
      NoteHandover();
    });
    CountWait(Clock::now() - idle_since, longest_part);
  }

  void on_scheduler_entry(bool is_helper) override {
    NoteHandover();
    if (is_helper) pthread_setschedparam(pthread_self(), policy_, &priority_);
    NoteHandover();
  }
  void on_scheduler_exit(bool is_helper) override {
    constexpr sched_param kNone{};
    if (is_helper) pthread_setschedparam(pthread_self(), SCHED_OTHER, &kNone);
  }

 private:
  using Clock = std::chrono::steady_clock;

  // One long wait may happen anywhere, two in short succession mean that the machine is busy.
  void CountWait(Clock::duration wait, Clock::duration longest_part) {
    constexpr std::chrono::microseconds kLongWait{500};
    constexpr std::chrono::milliseconds kShortSuccession{500};
    constexpr std::chrono::seconds kAlone{2};
    if (wait < kLongWait || wait < 2 * longest_part) return;
    const Clock::time_point now = Clock::now();
    if (now - last_long_wait_ < kShortSuccession) alone_until_ = now + kAlone;
    last_long_wait_ = now;
  }

  explicit Helpers(int processors) : task_scheduler_observer(arena_), arena_(processors) {
    pthread_getschedparam(pthread_self(), &policy_, &priority_);
    arena_.initialize();
    observe(true);
  }

  tbb::task_arena arena_;
  Clock::time_point last_long_wait_;
  Clock::time_point alone_until_;
  // Of the thread that asks. Users who may not raise priorities have no others.
  int policy_ = SCHED_OTHER;
  sched_param priority_{};
};

Processors::Processors() = default;
Processors::Processors(Processors&&) noexcept = default;
Processors::~Processors() = default;

void Processors::DoParts(int count, const std::function<void(int part)>& work) {
  if (helpers_ == nullptr) helpers_ = std::make_unique<Helpers>();
  helpers_->DoParts(count, work);
}
