// The track editor with 100 trajectories of 60,000 frames, and a graph of 1,500 x 400 pixels:
//
//   tools/build/on-test-display build/release/bin/track-editor-benchmark

#include <benchmark/benchmark.h>

#include <QApplication>
#include <cmath>
#include <random>

#include "benchmarks/budget.h"
#include "benchmarks/desktop.h"
#include "benchmarks/process_usage.h"
#include "workstation/document/items/current_take.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/editing/tracks/track_editor.h"
#include "workstation/shell/timeline/time_frame_bar.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr int kTracks = 100;
constexpr int kFrames = 60'000;
constexpr int kFramesFromGapToGap = 600;

// Swinging markers with half a millimetre of noise, each with 100 gaps of 5 frames.
class LongTake : private Host {
 public:
  // Registers itself as the host first and fills the take before the editor is made, so that the
  // editor finds complete tracks.
  LongTake() {
    SetHost(this);
    C3DTrackStreamArray& takes = *document_.Get3DTakes();
    std::mt19937 random;
    std::normal_distribution noise(0.0F, 0.0005F);
    for (int i = 0; i < kTracks; ++i) {
      auto track = std::make_unique<C3DTrackStream>(1, "Actor", i, std::to_string(i));
      track->SetCount(kFrames);
      for (int frame = 0; frame < kFrames; ++frame) {
        // Leaves out frames 300 to 304, 900 to 904 and so on: 60,000 / 600 = 100 gaps, none of
        // them at an end of the take, so each has neighbours on both sides to be filled from.
        if ((frame + 300) % kFramesFromGapToGap < 5) continue;
        const float time = static_cast<float>(frame) / 100;
        // The track's number shifts the phase, so the curves don't lie on top of each other.
        const auto swing = [&](float pace) { return std::sin(pace * time + i) + noise(random); };
        track->ReplaceAt(frame, C3DTrack(time, CVector3{swing(1), swing(6), swing(2.3F)}));
      }
      // Needed after the frames are set one by one, so that the segments match the gaps.
      track->RebuildSegments();
      takes.AppendToCurrentTake(std::move(track));
    }
    takes.SetTakeLength(kFrames);
    DocPlay(PlayedData::k3D);
    bar.SetEditor(std::make_unique<CEditorDlg>(bar));
    // A fixed size keeps the drawing times comparable, whatever layout the bar gives its children.
    GetEditor().GetGraph().setFixedSize(1500, 400);
    bar.resize(1750, 550);
    bar.show();
  }
  // The host is global and must not point to this object once it is gone.
  ~LongTake() override { SetHost(nullptr); }

  CEditorDlg& GetEditor() { return static_cast<CEditorDlg&>(*bar.GetEditor()); }
  void Open(int shown_tracks) {
    bar.UpdateBar();
    bar.OnToggleEditor();
    for (int row = 0; row < shown_tracks; ++row) GetEditor().GetList().SetListItemState(row, true);
    QApplication::processEvents();
    // Draws the graph at once into a picture, so that the painting falls within the caller's
    // measured time.
    GetEditor().GetGraph().grab();
  }

  CTimeFrameBar bar;

 private:
  void ShowMessage(const std::string&) override {}
  std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>&,
                                              std::string_view) override {
    return {};
  }
  void ShowTrack(int track) override { GetEditor().ShowTracks(track); }

  CMoCapDoc document_;
};

// The first to run, since it goes by the process's peak.
void OpenWithAllTracksShown(benchmark::State& state) {
  LongTake take;
  // Read after the take is built, so that only what the opened editor adds is counted.
  const double memory = PeakMegabytes();
  const Clock::time_point start = Clock::now();
  for (auto _ : state) take.Open(kTracks);
  ReportMeanAtMost(state, start, 1000);
  ReportAtMost(state, "lines_MB", PeakMegabytes() - memory, 200);
}

void RedrawGraph(benchmark::State& state, int tracks, int frames, double most_ms) {
  LongTake take;
  take.Open(tracks);
  int shift = 0;
  const Clock::time_point start = Clock::now();
  for (auto _ : state) {
    shift = 1 - shift;  // other frames, so that the curves are drawn anew
    // The last frame is included: 500 frames alternate between 0 to 499 and 1 to 500.
    take.bar.SetViewRange(shift, frames - 1 + shift, false);
    take.GetEditor().GetGraph().grab();
  }
  ReportMeanAtMost(state, start, most_ms);
}

// Each case can run just once per take: a second fill would find the gaps closed, and a second
// undo would have no fill to take back.
void FillAllGaps(benchmark::State& state, bool measures_undo) {
  LongTake take;
  take.Open(kTracks);
  take.GetEditor().GetCommands().Run(Command::kFillGaps);
  const auto fill = [] { FillGaps({10, GapFill::kLinear, TrackChoice::kAll}); };
  // The fill that is to be undone happens before the clock starts.
  if (measures_undo) fill();
  // Handles what is still pending from the preparation, which would otherwise be counted in the
  // measured time.
  QApplication::processEvents();
  const Clock::time_point start = Clock::now();
  for (auto _ : state) {
    measures_undo ? DocUndo() : fill();
    QApplication::processEvents();  // the list of gaps follows
  }
  ReportMeanAtMost(state, start, 1000);
}

BENCHMARK(OpenWithAllTracksShown)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(RedrawGraph, 36_tracks_500_frames, 36, 500, 30)
    ->Iterations(50)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(RedrawGraph, 10_tracks_whole_take, 10, kFrames, 200)
    ->Iterations(10)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(FillAllGaps, fill, false)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(FillAllGaps, undo, true)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char** argv) {
  // Lives until all benchmarks have run, since their widgets need the desktop it sets up.
  const BenchmarkDesktop desktop(argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
