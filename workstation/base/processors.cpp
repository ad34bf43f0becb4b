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
constexpr int kMostProcessors = 4;

}  // namespace

class Processors::Helpers : public tbb::task_scheduler_observer {
 public:
  Helpers() : Helpers(std::min(tbb::info::default_concurrency(), kMostProcessors)) {}
  ~Helpers() override { observe(false); }

  void DoParts(int count, const std::function<void(int)>& work) {
    if (Clock::now() < alone_until_) {
      for (int part = 0; part < count; ++part) work(part);
      return;
    }
    const std::thread::id asking = std::this_thread::get_id();
    Clock::time_point idle_since = Clock::now();
    arena_.execute([&] {
      // The library itself isn't compiled with the thread sanitizer, which needs to see who waits
      // for whom.
      std::atomic<int> done{0};
      tbb::parallel_for(
          0, count, 1,
          [&](int part) {
            done.load(std::memory_order_acquire);
            work(part);
            done.fetch_add(1, std::memory_order_acq_rel);
            if (std::this_thread::get_id() == asking) idle_since = Clock::now();
          },
          tbb::simple_partitioner());
      done.load(std::memory_order_acquire);
    });
    CountWait(idle_since);
  }

  void on_scheduler_entry(bool is_helper) override {
    if (is_helper) pthread_setschedparam(pthread_self(), policy_, &priority_);
  }
  void on_scheduler_exit(bool is_helper) override {
    constexpr sched_param kNone{};
    if (is_helper) pthread_setschedparam(pthread_self(), SCHED_OTHER, &kNone);
  }

 private:
  using Clock = std::chrono::steady_clock;

  // One long wait may happen anywhere, two in short succession mean that the machine is busy.
  void CountWait(Clock::time_point since) {
    constexpr std::chrono::microseconds kLongWait{500};
    constexpr std::chrono::milliseconds kShortSuccession{500};
    constexpr std::chrono::seconds kAlone{2};
    const Clock::time_point now = Clock::now();
    if (now - since < kLongWait) return;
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
