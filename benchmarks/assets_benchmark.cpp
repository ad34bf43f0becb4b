// The assets tree of a long session: 500 takes, each with its file and comments, half of them open.
//
//   tools/build/on-test-display build/release/bin/assets-benchmark
//
// Budget: the whole tree is rebuilt and painted in under 100 ms.

#include <benchmark/benchmark.h>

#include <QApplication>

#include "benchmarks/desktop.h"
#include "workstation/base/text.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/editing/assets/asset_tree.h"
#include "workstation/editing/assets/file_manager.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/testing/parts_for_tests.h"

namespace {

void RebuildTree(benchmark::State& state) {
  CFileManagerDlg* pane = nullptr;
  WindowParts parts = MakeQuietParts();
  parts.make_assets_pane = [&](CMainFrame& frame) { return pane = new CFileManagerDlg(frame); };
  CMainFrame frame(parts, nullptr);
  CMoCapDoc document;
  C3DTrackStreamArray& takes = *document.Get3DTakes();
  for (int take = 0; take < state.range(); ++take) {
    takes.NewTake();
    takes.SetTakeName(take, Format("Take_t%02d", take + 1));
    takes.SetTakeNotes(take, "Walks in, turns at the table and sits down");
    takes.SetTakeFilePath(take, Format("2024-05-12_14-03-22_Take_t%02d.pt3", take + 1));
  }
  pane->UpdateTree(AssetGroup::kProject);
  for (int take = 0; take < state.range(); take += 2) {
    pane->GetTree().Expand({AssetKind::k3DTake, take}, true);
  }
  frame.show();
  for (auto _ : state) {
    pane->UpdateTree(AssetGroup::kProject);
    QApplication::processEvents();
  }
}
BENCHMARK(RebuildTree)->Arg(500)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace

int main(int argc, char** argv) {
  const BenchmarkDesktop desktop(argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
