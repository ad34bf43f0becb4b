// The whole program at 1280 x 800 in front of the simulated studio, while it records a take. Run it
// from the project's root:
//
//   tools/build/in-test-network tools/build/on-test-display build/release/bin/window-benchmark
//
// The rates are those of the software renderer.

#include "benchmarks/running_window.h"
#include "workstation/cameras/camera_preview.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/tracking/tracker.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/selection/select_list.h"

namespace {

using Layout = ScenePane::Layout;

// The workstation is a temporary: it is opened for the statement and closed at its end. 55 is the
// lowest frame rate that passes.
void Idle(benchmark::State& state) {
  for (auto _ : state) Workstation().Measure(state, 55);
}

// The unused ones, and those of every marker.
void ShowAllRays(Workstation& workstation) {
  // The type has to be shown as well as its items. The rays of single markers hang on the
  // selection, so every marker is put into it, which takes a warm-up first: before that there may
  // be no frame to take them from. Markers that turn up later aren't selected.
  ShowRenderObjectType(RenderType::kRays, true);
  for (const char* item : {"Selected", "Untracked"}) {
    GetRenderObject(RenderType::kRays)->SetItemChecked(kAllWindows, item, true);
  }
  workstation.RunFor(kWarmUp);
  if (const auto frame = DocGet3DMarkerSet(-1)) {
    for (const auto& marker : frame->GetAll()) GetSelectList().AddNew(*marker);
  }
}

void Live(benchmark::State& state, Layout layout, int people, bool with_rays,
          double least_frame_rate) {
  for (auto _ : state) {
    // Declared before the workstation and so destroyed after it: the simulated cameras outlive the
    // program that is connected to them.
    const SimulatedStudio studio(people);
    if (studio.project.empty()) return state.SkipWithError("the simulated cameras don't run");
    Workstation workstation(studio.project);
    // For five people the first skeleton's file is loaded four more times, for one person not at
    // all. It needs a skeleton in the project.
    for (int i = 1; i < people; ++i)
      static_cast<CMoCapDoc&>(CurrentDocument()).LoadFile(DocGetSkeletonFilePath(0));
    workstation.GetPane().SetLayout(layout);
    if (with_rays) ShowAllRays(workstation);
    SetRecordingState(true);
    workstation.Measure(state, least_frame_rate);
    // Read while the cameras still deliver, since it is about the people being tracked at this
    // moment.
    state.counters["tracked_segments"] = GetTracker().GetTrackedSegmentCount();
    SetRecordingState(false);  // else it would ask
    StartStopAllCameras(false);
    // Both counts are read when the recording and the cameras have stopped, so they speak of the
    // same finished take.
    ReportAtMost(state, "lost_groups", CountLostGroups(), 0);
    state.counters["recorded_groups"] = DocGet2DTakeFrameCount(-1);
  }
}

// To the centre of the light within 4 pixels; infinite when there is none.
double DistanceToSpot(const GrayscalePicture& picture, QPointF point) {
  // For a point at 100 it covers the pixels 96 to 103. Cut to the picture, so nothing is read past
  // its edge; a point well outside leaves an empty rectangle, the loops don't run and the distance
  // is infinite.
  const QRect near = QRect(point.toPoint() - QPoint(4, 4), QSize(8, 8)) &
                     QRect(0, 0, picture.width, picture.height);
  QPointF sum;
  int count = 0;
  for (int y = near.top(); y <= near.bottom(); ++y) {
    for (int x = near.left(); x <= near.right(); ++x) {
      // Bright pixels all weigh the same and are taken at their middles: the columns 100 and 101
      // give a centre of 101.0.
      if (picture.pixels->at(y * picture.width + x) < 128) continue;
      sum += QPointF(x + 0.5, y + 0.5);
      ++count;
    }
  }
  return count > 0 ? QLineF(sum / count, point).length() : INFINITY;
}

// Half of the cameras send images, which the camera pane and all four 3D windows show. The markers
// of a person who stands still must lie within 3 pixels of their spots there.
void CameraImages(benchmark::State& state) {
  for (auto _ : state) {
    const SimulatedStudio studio(1, "t-pose");
    if (studio.project.empty()) return state.SkipWithError("the simulated cameras don't run");
    studio.Tell("see-through on");  // Every marker has a spot in every image.
    Workstation workstation(studio.project);
    C3DPane& pane = workstation.GetPane();
    pane.SetLayout(Layout::kFour);
    // Every second camera: window i is later compared with the picture of camera 2 * i, so this
    // loop, the commands and the check must keep the same numbering.
    for (int i = 0; i < kSceneWindowCount; ++i) SetCameraImageMode(2 * i, true);
    workstation.RunFor(1s);
    for (int i = 0; i < kSceneWindowCount; ++i)
      pane.GetWindow(i).GetCommands().Run(Command{50900 + i});
    // No frame rate is demanded here; the limit of this benchmark is the distance below.
    workstation.Measure(state, 0);

    // The markers and the pictures are fetched one after the other and needn't be of the same
    // instant. That does no harm only because the person stands still.
    const auto frame = DocGet3DMarkerSet(-1);
    double worst = 0;
    for (int i = 0; i < kSceneWindowCount; ++i) {
      const GrayscalePicture picture = GetShownPicture(2 * i);
      if (frame == nullptr || picture.pixels == nullptr)
        return state.SkipWithError("nothing to see");
      const C3DView& view = *pane.GetWindow(i).GetCurrentView();
      const QPointF middle(view.GetWidth() / 2.0, view.GetHeight() / 2.0);
      for (const auto& marker : frame->GetAll()) {
        // A marker that can't be projected is taken to be in the window's corner, where it will
        // hardly find its spot.
        const QPointF off_middle = view.Project(marker->position).value_or(QPointF()) - middle;
        // Window and picture share their middle and are scaled by their heights alone, whatever
        // their widths: 100 pixels off the middle of a window 400 high are 120 in a picture 480
        // high.
        const QPointF in_picture = QPointF(picture.width, picture.height) / 2 +
                                   off_middle * picture.height / view.GetHeight();
        // One marker without a spot makes the worst infinite, so a single miss fails the whole
        // benchmark.
        worst = std::max(worst, DistanceToSpot(picture, in_picture));
      }
    }
    state.counters["markers"] = frame->GetCount();
    ReportAtMost(state, "farthest_from_spot_px", worst, 3);
  }
}

// It is reconstructed and tracked while it plays.
void PlayRecordedTake(benchmark::State& state) {
  for (auto _ : state) {
    const SimulatedStudio studio(1);
    if (studio.project.empty()) return state.SkipWithError("the simulated cameras don't run");
    Workstation workstation(studio.project);
    workstation.RunFor(kWarmUp);
    SetRecordingState(true);
    workstation.RunFor(kMeasured + 500ms);
    SetRecordingState(false);  // else it would ask
    StartStopAllCameras(false);
    // Only after recording and cameras have been stopped, so that the playback has the program to
    // itself.
    SetAppMode(AppMode::kEdit);
    state.counters["take_fps"] = TimelineFrameRate.load();
    // Ten seconds of the take, at its own rate: 1000 frames at 100 a second.
    workstation.MeasurePlayback(state, 10 * TimelineFrameRate, PlaybackSpeed);
  }
}

void PlayThreeMarkersFast(benchmark::State& state) {
  constexpr int kFrames = 1000;
  for (auto _ : state) {
    Workstation workstation;
    workstation.GetPane().SetLayout(Layout::kOne);
    // The frames are added between this call and the one with false; playback starts only after
    // both.
    CurrentDocument().Get3DTakes()->ProcessTake(true);
    for (int frame = 0; frame < kFrames; ++frame) {
      const float time = static_cast<float>(frame) / 100;
      C3DMarkerSet markers;
      for (const int id : {1, 2, 3}) {
        // The three stand above each other at 0.5, 1 and 1.5 m and circle together, once in 2 pi
        // seconds or about 628 frames, so that each frame differs from the last.
        markers.AddMarker(
            std::make_shared<C3DMarker>(id, CVector3{std::sin(time), 0.5F * id, std::cos(time)}));
      }
      DocAdd3DUnlabeledFrame(frame, time, markers, 0.1F, true);
    }
    CurrentDocument().Get3DTakes()->ProcessTake(false);
    SetAppMode(AppMode::kEdit);
    workstation.MeasurePlayback(state, kFrames, kMaxPlaybackSpeed);
  }
}

// It is drawn each time. Memory stays flat.
void LoadAndCloseCharacter(benchmark::State& state) {
  const QTemporaryDir folder;
  // Also not 0 when the script can't be started or crashes.
  if (QProcess::execute("tests/write_character.py", {"0", folder.path()}) != 0) {
    return state.SkipWithError("there is no character");
  }
  for (auto _ : state) {
    Workstation workstation;
    const auto repeat = [&](int times) {
      for (int i = 0; i < times; ++i) {
        static_cast<CMoCapDoc&>(CurrentDocument())
            .LoadFile(folder.filePath("Hero.x").toStdString());
        workstation.RunFor(40ms);
        DocDeleteSkeleton(0);
      }
      return PeakMegabytes();
    };
    // The first ten rounds let caches and pools fill and aren't judged. The hundred after them may
    // add 10 MB, or 0.1 MB a round.
    const double memory = repeat(10);
    ReportAtMost(state, "memory_growth_MB", repeat(100) - memory, 10);
  }
}

// Registered first, because it compares peaks of the whole process: a higher peak left by another
// benchmark would hide any growth.
BENCHMARK(LoadAndCloseCharacter)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(PlayRecordedTake)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(PlayThreeMarkersFast)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(CameraImages)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(Idle)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Live, one_view, Layout::kOne, 1, false, 55)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Live, four_views, Layout::kFour, 1, false, 40)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Live, five_people_with_rays, Layout::kFour, 5, true, 0)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);

}  // namespace

int main(int argc, char** argv) { return RunWindowBenchmarks(argc, argv); }
