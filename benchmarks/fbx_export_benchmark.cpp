// What it costs to export a long take as FBX with markers, actor and nulls.

#include <benchmark/benchmark.h>

#include <chrono>
#include <filesystem>

#include "benchmarks/budget.h"
#include "benchmarks/process_usage.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/take_export.h"
#include "workstation/document/testing/takes_3d_for_tests.h"

namespace {

// The document, its skeleton and the take are made before the memory reading and the clock start,
// so that only the export counts. The folder has to live until the end, because the file's size is
// read from it.
void ExportPersonAsFbx(benchmark::State& state) {
  const TestFolder folder;
  const std::string path = folder / "dance.fbx";
  CMoCapDoc document;
  const auto person = MakeStagePerson();
  DocAddSkeleton(person);
  AddDancingTake("dance", person, static_cast<int>(state.range(0)), 100);

  const double memory_before = PeakMegabytes();
  const auto start = std::chrono::steady_clock::now();
  for (auto _ : state) Export3DTakes(0, ProposeTakeExport(DataKind::kFbx, 0), path);
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  ReportAtMost(state, "export_s", time.count(), 15);
  ReportAtMost(state, "added_memory_MB", PeakMegabytes() - memory_before, 50);
  state.counters["file_MB"] = static_cast<double>(std::filesystem::file_size(path)) / 1e6;
}
// Just one iteration: time and memory are taken around the whole loop and not divided by the
// number of passes, so a second export would add its seconds to export_s.
BENCHMARK(ExportPersonAsFbx)
    ->ArgName("frames")
    ->Arg(12'000)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kSecond);

}  // namespace

BENCHMARK_MAIN();
