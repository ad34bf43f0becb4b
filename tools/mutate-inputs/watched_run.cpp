#include "tools/mutate-inputs/watched_run.h"

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <new>
#include <stdexcept>
#include <thread>

#include "tools/mutate-inputs/mutation.h"

// The address sanitizer's own; the compiler brings no header for them.
extern "C" size_t __sanitizer_get_current_allocated_bytes();
extern "C" int __sanitizer_install_malloc_and_free_hooks(void (*)(const volatile void*, size_t),
                                                         void (*)(const volatile void*));

// So that a signal and what nobody has caught leave a trace, too.
extern "C" const char* __asan_default_options() {
  return "handle_abort=1:detect_leaks=0:allocator_may_return_null=0";
}

namespace {

using Clock = std::chrono::steady_clock;

constexpr uint64_t kMostFinds = 10;
constexpr double kPatience = 20;          // seconds for one input, on a busy machine
constexpr uint64_t kGrowthPerByte = 100;  // some structure for each byte that is read

// What the child tells, readable after its end.
struct Progress {
  std::atomic<uint64_t> number{0};  // of the input that is being read
  std::atomic<bool> reading{false};
  std::array<std::atomic<uint64_t>, 3> reached{};
  std::atomic<uint64_t> largest_growth{0};
  std::atomic<uint64_t> slowest{0};  // microseconds
};

// --- What is allocated ---

struct {
  std::atomic<bool> on{false};
  std::atomic<uint64_t> since_look{0};  // bytes
  uint64_t before = 0;                  // bytes
  uint64_t limit = 0;                   // bytes
  std::atomic<uint64_t> largest{0};     // bytes
} guard;

void OnAllocation(const volatile void*, size_t size) {
  constexpr uint64_t kLookEvery = 1 << 20;  // bytes; a look takes its time
  if (!guard.on || (guard.since_look += size) < kLookEvery) return;
  guard.since_look = 0;
  const uint64_t now = __sanitizer_get_current_allocated_bytes();
  const uint64_t growth = now - std::min(now, guard.before);
  if (growth > guard.largest) guard.largest = growth;
  if (growth <= guard.limit) return;
  guard.on = false;
  std::fprintf(stderr, "%llu MB are allocated for one input:\n",
               static_cast<unsigned long long>(growth >> 20));
  std::abort();
}

void OnRelease(const volatile void*) {}

void WatchAllocations(size_t input_size, uint64_t free_growth) {
  guard.since_look = 0;
  guard.largest = 0;
  guard.before = __sanitizer_get_current_allocated_bytes();
  guard.limit = (free_growth << 20) + kGrowthPerByte * input_size;
  guard.on = true;
}

// --- The child ---

template <typename Value>
void RaiseTo(std::atomic<Value>& most, Value value) {
  if (value > most) most = value;
}

void Feed(InputReader& reader, const InputBytes& input, uint64_t free_growth, Progress& progress) {
  // Of the exact size, so that the sanitizer sees who reads behind its end.
  const auto copy = std::make_unique_for_overwrite<uint8_t[]>(input.size());
  std::ranges::copy(input, copy.get());
  const Clock::time_point begin = Clock::now();
  WatchAllocations(input.size(), free_growth);
  const Depth depth = reader.Read({copy.get(), input.size()});
  guard.on = false;
  ++progress.reached[static_cast<size_t>(depth)];
  RaiseTo(progress.largest_growth, guard.largest.load());
  const auto time = std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - begin);
  RaiseTo(progress.slowest, static_cast<uint64_t>(time.count()));
}

void FeedAll(const InputKind& kind, const RunPlan& plan, Progress& progress) {
  const std::unique_ptr<InputReader> reader = kind.make_reader();
  const std::vector<SeedGroup> seeds = reader->MakeSeeds();
  progress.reading = true;
  for (; progress.number < plan.first + plan.count; ++progress.number) {
    const InputBytes input = MakeInput(seeds, plan.seed, progress.number);
    if (!plan.save_path.empty()) {
      std::ofstream(plan.save_path, std::ios::binary)
          .write(reinterpret_cast<const char*>(input.data()),
                 static_cast<std::streamsize>(input.size()));
    }
    Feed(*reader, input, kind.free_growth, progress);
  }
  progress.reading = false;
}

[[noreturn]] void RunChild(const InputKind& kind, const RunPlan& plan, Progress& progress) {
  __sanitizer_install_malloc_and_free_hooks(&OnAllocation, &OnRelease);
  // On a thread of its own, where an exception that nobody catches ends the program at the place
  // that has thrown it.
  std::thread(FeedAll, std::cref(kind), std::cref(plan), std::ref(progress)).join();
  std::exit(0);
}

// --- The parent ---

// True when it ended by itself and well.
bool Await(pid_t child, const Progress& progress) {
  uint64_t number = progress.number;
  Clock::time_point since = Clock::now();
  bool is_aborted = false;
  for (int status = 0;; std::this_thread::sleep_for(std::chrono::milliseconds(20))) {
    if (waitpid(child, &status, WNOHANG) == child) return status == 0;
    const double waited = std::chrono::duration<double>(Clock::now() - since).count();
    if (number != progress.number || !progress.reading) {
      number = progress.number;
      since = Clock::now();
    } else if (waited > kPatience && !is_aborted) {
      std::fprintf(stderr, "No end after %g s:\n", kPatience);
      kill(child, SIGABRT);
      is_aborted = true;
    } else if (waited > 2 * kPatience) {
      kill(child, SIGKILL);
    }
  }
}

// The end of what a child has said: its trace. What libraries say of damaged inputs stands before.
void ShowLastWords(std::FILE* words) {
  constexpr long kMostShown = 12'000;  // bytes
  std::fseek(words, 0, SEEK_END);
  std::fseek(words, std::max(std::ftell(words) - kMostShown, 0L), SEEK_SET);
  std::string text(kMostShown, '\0');
  text.resize(std::fread(text.data(), 1, text.size(), words));
  std::fputs(text.c_str(), stderr);
}

}  // namespace

RunResult RunWatched(const InputKind& kind, const RunPlan& plan) {
  void* const memory =
      mmap(nullptr, sizeof(Progress), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) throw std::bad_alloc();
  const Clock::time_point begin = Clock::now();
  Progress& progress = *new (memory) Progress;
  progress.number = plan.first;
  RunResult result;
  while (progress.number < plan.first + plan.count && result.finds < kMostFinds) {
    progress.reading = false;
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> words(std::tmpfile(), &std::fclose);
    if (words == nullptr) throw std::runtime_error("no temporary file");
    const pid_t child = fork();
    if (child == 0) {
      dup2(fileno(words.get()), STDERR_FILENO);
      RunChild(kind, plan, progress);
    }
    if (child < 0) throw std::runtime_error("no child process");
    if (Await(child, progress)) break;
    ShowLastWords(words.get());
    ++result.finds;
    const auto number = static_cast<unsigned long long>(progress.number.load());
    std::fprintf(stderr, "FOUND: --kind %s --seed %llu --first %llu --count 1%s\n\n",
                 kind.name.c_str(), static_cast<unsigned long long>(plan.seed), number,
                 progress.reading ? "" : " (outside of its reading)");
    ++progress.number;
  }
  std::ranges::copy(progress.reached, result.reached.begin());
  result.largest_growth = progress.largest_growth;
  result.slowest = static_cast<double>(progress.slowest) / 1e6;
  result.duration = std::chrono::duration<double>(Clock::now() - begin).count();
  munmap(memory, sizeof(Progress));
  return result;
}
