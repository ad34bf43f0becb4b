// What it costs to record a large studio: 24 cameras that see 200 markers each, 200 frames a
// second, which is 15 MB/s on the disk. And how long it takes to get somewhere in a long take.
//
// Budgets: no frame lost in a minute, memory flat, no call of the capturing thread longer than the
// 5 ms until the next group; a seek below 1 ms.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <random>
#include <thread>
#include <vector>

#include "benchmarks/process_usage.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/testing/frame_groups_for_tests.h"

namespace {

using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr int kCameras = 24;
constexpr int kPoints = 200;
constexpr int kFrameRate = 200;

class Studio {
 public:
  Studio() {
    for (int i = 0; i < kCameras; ++i) manager.AddCamera(CCameraBase(i + 1));
    for (int i = 0; i < kPoints; ++i) blobs_.push_back({3.0F * i, 1.0F * i, 20});
  }

  const Vistrel::FrameGroup& MakeGroup(int id) {
    groups_.Begin(static_cast<double>(id) / kFrameRate);
    for (int i = 0; i < kCameras; ++i) groups_.AddCamera(i, id, blobs_);
    return groups_.Get();
  }

  C2DStreamManager manager;

 private:
  FrameGroupMaker groups_;
  std::vector<FrameGroupMaker::Blob> blobs_;
};

// At the cameras' own pace. The figures are in the counters; the time is just the take's length.
void RecordTake(benchmark::State& state) {
  const int count = static_cast<int>(state.range(0)) * kFrameRate;
  for (auto _ : state) {
    Studio studio;
    if (!studio.manager.NewTake(false)) return state.SkipWithError("nothing can be recorded");
    std::vector<double> calls;  // milliseconds
    calls.reserve(count);
    double memory_at_start = 0;
    double highest_memory = 0;
    const auto start = Clock::now();
    for (int id = 0; id < count; ++id) {
      std::this_thread::sleep_until(start + id * std::chrono::microseconds(1'000'000 / kFrameRate));
      const Vistrel::FrameGroup& group = studio.MakeGroup(id);
      const auto before = Clock::now();
      studio.manager.AddFrameGroup(group);
      calls.push_back(Milliseconds(Clock::now() - before).count());
      if (id % kFrameRate == 0) highest_memory = std::max(highest_memory, ResidentMegabytes());
      if (id == 2 * kFrameRate) memory_at_start = highest_memory;
    }
    if (!studio.manager.StopRecording()) state.SkipWithError("the recording broke off");
    std::sort(calls.begin(), calls.end());
    state.counters["lost_frames"] = count - studio.manager.GetTakeFrameCount(-1);
    state.counters["median_call_ms"] = calls[calls.size() / 2];
    state.counters["99.9%_call_ms"] = calls[calls.size() * 999 / 1000];
    state.counters["longest_call_ms"] = calls.back();
    state.counters["memory_MB"] = highest_memory;
    state.counters["memory_growth_MB"] = highest_memory - memory_at_start;
    studio.manager.RemoveTake(-1, true);  // or it would be recovered at the next start
  }
}
BENCHMARK(RecordTake)
    ->ArgName("seconds")
    ->Arg(60)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kSecond);

// The capturing thread's share alone, without its pauses.
void AddFrameGroup(benchmark::State& state) {
  Studio studio;
  const Vistrel::FrameGroup& group = studio.MakeGroup(1);
  for (auto _ : state) studio.manager.AddFrameGroup(group);
}
BENCHMARK(AddFrameGroup)->Unit(benchmark::kMicrosecond);

void SeekTime(benchmark::State& state) {
  C2DTakeBody take;
  for (int i = 0; i < state.range(0); ++i) {
    take.frames.push_back(std::make_shared<C2DPointSetArray>(kCameras));
    take.frames.back()->SetTimeStamp(static_cast<float>(i) / kFrameRate);
  }
  C2DPointSetArrayStream stream;
  stream.SetTake(std::move(take));
  std::mt19937 random(1);
  std::uniform_real_distribution<float> times(0, stream.GetLastTime());
  for (auto _ : state) benchmark::DoNotOptimize(stream.SeekTime(times(random)));
}
BENCHMARK(SeekTime)->ArgName("frames")->Arg(1000)->Arg(100'000)->Unit(benchmark::kMicrosecond);

}  // namespace

BENCHMARK_MAIN();
