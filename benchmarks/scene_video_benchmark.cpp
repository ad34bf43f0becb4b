// A video camera with 640 x 480 pixels beside eight cameras that see 60 markers. Run it from the
// project's root:
//
//   tools/build/in-test-network tools/build/on-test-display build/release/bin/scene-video-benchmark
//
// Budgets: no frame group lost; 2 ms for the callback of a raw frame; memory flat over 20 takes.

#include <random>

#include "benchmarks/median.h"
#include "benchmarks/running_window.h"
#include "tools/simulated-video/testing/simulated_video.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/reference-video/av_source.h"
#include "workstation/view3d/objects/registry.h"

namespace {

// Measures what the studio's video camera costs the program in three ways: live beside the marker
// cameras, over twenty short takes, and in the callback for a single picture. The first two open a
// FilmedStudio, which runs the whole window against simulated cameras, and then drive the
// recording through the document's global functions. HandleFrame needs no window and hands
// pictures straight to a CAVSource. The three values add load step by step: no video, video
// previewed and recorded, and the same with the picture also drawn in the 3D view.
enum class Video { kNone, kRecorded, kBehindTheScene };

// The simulated studio's video camera, whose view fills the pane.
class FilmedStudio {
 public:
  explicit FilmedStudio(Video video) {
    // Both video cases preview and record; they differ only in the render type that is switched at
    // the end of this constructor.
    ScenePreviewEnabled = SceneVideoRecordingEnabled = video != Video::kNone;
    FollowScenePreview();
    window_.RunFor(1s);
    C3DPane& pane = window_.GetPane();
    pane.SetLayout(ScenePane::Layout::kOne);
    constexpr Command kFirstSceneVideoView{50800};
    pane.GetWindow(0).GetCommands().Run(kFirstSceneVideoView);
    ShowRenderObjectType(RenderType::kVideo, video == Video::kBehindTheScene);
  }

  Workstation& GetWindow() { return window_; }
  static uint64_t CountPictures() {
    const std::shared_ptr<CAVCamera> camera = DocGetCurrentSceneAVCamera();
    // Without a video camera the count is 0, so that the case without video reports a rate of 0
    // instead of failing.
    if (camera == nullptr) return 0;
    const std::lock_guard guard(camera->GetLock());
    return camera->GetFrameCounter();
  }

 private:
  // Must stay declared before window_, which is built from its project and is destroyed before it.
  const SimulatedStudio cameras_{1, "video"};
  Workstation window_{cameras_.project};
};

void Live(benchmark::State& state, Video video) {
  for (auto _ : state) {
    FilmedStudio studio(video);
    SetRecordingState(true);
    const uint64_t before = FilmedStudio::CountPictures();
    studio.GetWindow().Measure(state);
    // The count before was taken ahead of the warm-up, so the rate is over both spans and not just
    // the measured one.
    const double seconds = std::chrono::duration<double>(kWarmUp + kMeasured).count();
    state.counters["pictures/s"] = (FilmedStudio::CountPictures() - before) / seconds;
    const auto markers = DocGet3DMarkerSet(-1);
    if (markers == nullptr) return state.SkipWithError("the simulated cameras don't run");
    state.counters["markers"] = markers->GetCount();
    SetRecordingState(false);  // else it would ask
    StartStopAllCameras(false);
    state.counters["lost_groups"] = CountLostGroups();
    state.counters["recorded_groups"] = DocGet2DTakeFrameCount(-1);
  }
}
BENCHMARK_CAPTURE(Live, without_video, Video::kNone)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Live, video_recorded, Video::kRecorded)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Live, video_recorded_and_behind_the_scene, Video::kBehindTheScene)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);

void RecordTwentyTakes(benchmark::State& state, Video video) {
  for (auto _ : state) {
    FilmedStudio studio(video);
    for (int take = 1; take <= 20; ++take) {
      SetRecordingState(true);
      studio.GetWindow().RunFor(2s);
      SetRecordingState(false);
      studio.GetWindow().RunFor(500ms);
      // Gives four figures, after takes 5, 10, 15 and 20, so that steady growth can be told from a
      // single step at the beginning.
      if (take % 5 == 0) state.counters["MB_after_" + std::to_string(take)] = ResidentMegabytes();
    }
    state.counters["videos"] = DocGetSceneAVFileCount();
  }
}
BENCHMARK_CAPTURE(RecordTwentyTakes, without_video, Video::kNone)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(RecordTwentyTakes, with_video, Video::kBehindTheScene)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);

// Of a picture with gradients, a sensor's noise and 80 bright spots. Each time it is copied first.
void HandleFrame(benchmark::State& state, FrameStyle::Display display) {
  constexpr int kWidth = 640, kHeight = 480;
  std::vector<uint8_t> picture;
  // The default seed gives the same noise in every run, which keeps the results comparable.
  std::mt19937 random;
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      // One spot in the middle of each tile of 64 x 60 pixels: 10 across and 8 down make the 80.
      // The background reaches at most 79 + 59 + 7 = 145, far below a spot's 250.
      const bool in_spot = std::hypot(x % 64 - 32, y % 60 - 30) < 5;
      for (int colour = 0; colour < 3; ++colour)
        picture.push_back(in_spot ? 250 : x / 8 + y / 8 + random() % 8);
    }
  }
  CAVSource source;
  source.style.display = display;
  std::vector<uint8_t> frame;
  ReportMedian(state, [&] {
    // The callback gets a writable pointer, so each call starts from a fresh copy. The copying is
    // part of the measured time.
    frame = picture;
    CAVSource::OnVideoFrame(0, frame.data(), std::ssize(frame), kWidth, kHeight, &source);
  });
}
BENCHMARK_CAPTURE(HandleFrame, raw, FrameStyle::kRaw)->Iterations(1000);
BENCHMARK_CAPTURE(HandleFrame, contours, FrameStyle::kContours)->Iterations(1000);
BENCHMARK_CAPTURE(HandleFrame, raw_and_contours, FrameStyle::kRawAndContours)->Iterations(1000);
BENCHMARK_CAPTURE(HandleFrame, threshold, FrameStyle::kThreshold)->Iterations(1000);

}  // namespace

int main(int argc, char** argv) {
  const SimulatedVideo machine;
  // Set before any benchmark runs, so that it is in the environment when the first studio opens.
  setenv("SIMULATED_VIDEO_SCENE", "kinetra-simulated-cameras-127.13.0.255", 1);
  return RunWindowBenchmarks(argc, argv);
}
