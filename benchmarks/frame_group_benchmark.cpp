// What it costs to bring the frames of many cameras together: 24 cameras that see 200 markers each,
// from the decoded frame to the group that its consumer has released. The time per iteration is the
// processor time of one group, of which 250 come in a second.

#include <benchmark/benchmark.h>

#include <memory>
#include <vector>

#include "benchmarks/budget.h"
#include "benchmarks/process_usage.h"
#include "camera-library/core/modules/module_sync.h"
#include "camera-library/core/testing/sync_test_camera.h"

namespace {

constexpr int kCameras = 24;
constexpr int kObjects = 200;
constexpr double kPeriod = 0.004;  // seconds

class MarkerCamera : public Vistrel::SyncTestCamera {
 public:
  void Decode(Vistrel::Frame& frame) override {
    for (int i = 0; i < kObjects; ++i) {
      frame.Object(i)->SetObject(static_cast<float>(3 * i), static_cast<float>(i), 20.0f, 1024);
    }
    frame.SetObjectCount(kObjects);
  }
};

// Reads every marker once, as whoever consumes the group must.
float Consume(Vistrel::FrameGroup& group) {
  float sum = 0;
  for (int i = 0; i < group.Count(); ++i) {
    Vistrel::Frame* frame = group.GetFrame(i);
    for (int k = 0; k < frame->ObjectCount(); ++k) sum += frame->Object(k)->X();
    frame->Release();
  }
  group.Release();
  return sum;
}

template <typename Camera>
void GroupFrames(benchmark::State& state) {
  std::vector<std::unique_ptr<Camera>> cameras;
  Vistrel::cModuleSync synchroniser;
  synchroniser.SetAllowIncompleteGroups(true);
  synchroniser.SetTimeStampMode(Vistrel::cModuleSync::kFromFrameID);
  for (int i = 0; i < kCameras; ++i) {
    cameras.push_back(std::make_unique<Camera>());
    synchroniser.AddCamera(cameras.back().get(), i);
  }

  int id = 0;
  const double start = ProcessorSeconds();
  for (auto _ : state) {
    ++id;
    for (auto& camera : cameras) camera->Post(id, id * kPeriod);
    Vistrel::FrameGroup* group = synchroniser.GetFrameGroup();
    if (group == nullptr || group->Count() != kCameras) {
      state.SkipWithError("a group is missing or incomplete");
      break;
    }
    benchmark::DoNotOptimize(Consume(*group));
  }
  constexpr double kMostMs = 0.4;  // a tenth of the time until the next group
  ReportAtMost(state, "group_ms", 1000 * (ProcessorSeconds() - start) / id, kMostMs);
  state.SetItemsProcessed(state.iterations() * kCameras);
  synchroniser.RemoveAllCameras();
}

// Frames without markers: the synchroniser alone.
BENCHMARK(GroupFrames<Vistrel::SyncTestCamera>)->Name("GroupFrames/empty");
BENCHMARK(GroupFrames<MarkerCamera>)->Name("GroupFrames/200_markers");

}  // namespace

BENCHMARK_MAIN();
