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
#include <vector>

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
    const Clock::time_point start = Clock::now();
    if (count == 1 || alone_for_ > Clock::duration::zero()) {
      for (int part = 0; part < count; ++part) work(part);
      alone_for_ -= Clock::now() - start;
      return;
    }
    const std::thread::id asking = std::this_thread::get_id();
    Clock::duration longest_own{};
    times_.resize(count);
    const auto do_part = [&](int part) {
      NoteHandover();
      const Clock::time_point part_start = Clock::now();
      work(part);
      times_[part] = Clock::now() - part_start;
      if (std::this_thread::get_id() == asking) longest_own = std::max(longest_own, times_[part]);
      NoteHandover();
    };
    arena_.execute([&] {
      NoteHandover();
      tbb::parallel_for(0, count, 1, do_part, tbb::simple_partitioner());
      NoteHandover();
    });
    // Alone, the thread wouldn't have been held up by what interrupted the others.
    Clock::duration time_alone{};
    for (const Clock::duration time : times_) time_alone += std::min(time, longest_own);
    CountSaving(time_alone - (Clock::now() - start));
  }

  // Helpers keep the priority while they sleep, or on a busy machine they would wake up too late
  // for the next call. Other arenas give them theirs.
  void on_scheduler_entry(bool is_helper) override {
    NoteHandover();
    if (is_helper) pthread_setschedparam(pthread_self(), policy_, &priority_);
    NoteHandover();
  }

 private:
  using Clock = std::chrono::steady_clock;

  // Now and then a helper is interrupted anywhere, and where there is much to do, all are still
  // faster together. What is lost counts more than what is saved, because a late frame is worse
  // than a slow one.
  void CountSaving(Clock::duration saved) {
    constexpr int kWeightOfLoss = 4;
    constexpr std::chrono::milliseconds kAlone{100};
    saved_ = std::min(saved_ + (saved.count() < 0 ? kWeightOfLoss * saved : saved), kMostSaved);
    if (saved_ >= Clock::duration::zero()) return;
    alone_for_ = kAlone;
    saved_ = kMostSaved;
  }

  explicit Helpers(int processors) : task_scheduler_observer(arena_), arena_(processors) {
    pthread_getschedparam(pthread_self(), &policy_, &priority_);
    arena_.initialize();
    observe(true);
  }

  static constexpr Clock::duration kMostSaved = std::chrono::milliseconds(20);

  tbb::task_arena arena_;
  std::vector<Clock::duration> times_;  // of each part
  Clock::duration saved_ = kMostSaved;  // by the helpers lately
  Clock::duration alone_for_{};         // so much work is still to be done without them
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
