// The whole program at 1280 x 800 in front of the simulated studio, while it records a take. Run it
// from the project's root:
//
//   tools/build/in-test-network tools/build/on-test-display build/release/bin/window-benchmark
//
// Budgets on the software renderer: idle, 55 to 60.1 frames a second; live, 55 in one view and 40
// in four; no frame group lost, memory flat. Playback takes its nominal time within 5 %.

#include <benchmark/benchmark.h>

#include <QElapsedTimer>
#include <QProcess>
#include <QTemporaryDir>
#include <fstream>
#include <nlohmann/json.hpp>

#include "benchmarks/process_usage.h"
#include "workstation/base/timeline_values.h"
#include "workstation/cameras/camera_preview.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/program/window_parts.h"
#include "workstation/shell/desktop.h"
#include "workstation/shell/mocap_app.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/tracking/tracker.h"
#include "workstation/ui/main_window.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/pane/pane.h"
#include "workstation/view3d/selection/select_list.h"

namespace {

using namespace std::chrono_literals;
using Layout = ScenePane::Layout;

constexpr auto kWarmUp = 3s;
constexpr auto kMeasured = 10s;

class CountingPane : public C3DPane {
 public:
  bool PresentWindows() override {
    ++frames;
    return C3DPane::PresentWindows();
  }
  int frames = 0;
};

// The program, from its start to its end.
class Workstation {
 public:
  explicit Workstation(const std::string& project = {}) {
    parts_.scene_pane = std::make_unique<CountingPane>();
    const bool is_live = !project.empty();
    application_.InitInstance(parts_, {is_live, is_live, project});
    GetMainWindow()->resize(1280, 800);
  }
  ~Workstation() { application_.ExitInstance(); }

  CountingPane& GetPane() { return static_cast<CountingPane&>(*parts_.scene_pane); }

  void Measure(benchmark::State& state) {
    RunFor(kWarmUp);
    const double memory = PeakMegabytes();
    GetPane().frames = 0;
    RunFor(kMeasured);
    state.counters["frames/s"] = GetPane().frames / static_cast<double>(kMeasured.count());
    state.counters["memory_growth_MB"] = PeakMegabytes() - memory;
  }

  // From the timeline's first frame on, without looping.
  void MeasurePlayback(benchmark::State& state, int frames, int speed) {
    CTimeFrameBar::SetFrameRange(frames, 0, frames);
    PlaybackSpeed = speed;
    PlaybackLoop = false;
    RunFor(1s);
    QTimer watch;
    QObject::connect(&watch, &QTimer::timeout, [] {
      if (!CTimeFrameBar::IsPlaying()) QCoreApplication::exit();
    });
    watch.start(5ms);
    GetPane().frames = 0;
    QElapsedTimer clock;
    clock.start();
    TogglePlayback(PlayDirection::kForward);
    application_.Run();
    const double seconds = static_cast<double>(clock.elapsed()) / 1000;
    state.counters["played_s"] = seconds;
    state.counters["nominal_s"] = static_cast<double>(frames) / speed;
    state.counters["frames/s"] = GetPane().frames / seconds;
  }

  void RunFor(std::chrono::milliseconds time) {
    QTimer::singleShot(time, Qt::PreciseTimer, [] { QCoreApplication::exit(); });
    application_.Run();
  }

 private:
  CMoCapApp application_;
  WindowParts parts_ = MakeWindowParts();
};

// Simulated cameras before the studio with that many people in it, and their project.
class SimulatedStudio {
 public:
  explicit SimulatedStudio(int people, const std::string& name = "studio") {
    const QString programs = QCoreApplication::applicationDirPath();
    const QString original =
        QString::fromStdString("tools/simulated-cameras/scenes/" + name + ".json");
    cameras_.start(programs + "/simulated-cameras", {"--scene", original});
    cameras_.waitForReadyRead();
    QProcess writer;
    writer.start(programs + "/scene-project", {"--scene", original});
    writer.waitForFinished();
    project = writer.readAllStandardOutput().trimmed().toStdString();

    const QString scene = folder_.filePath("crowd.json");
    WriteCrowd(original.toStdString(), people, scene.toStdString());
    QProcess order;
    order.start(cameras_.program(), {"--tell", "scene " + scene});
    order.waitForFinished();
  }
  ~SimulatedStudio() {
    cameras_.terminate();
    cameras_.waitForFinished();
  }

  std::string project;

 private:
  static void WriteCrowd(const std::string& original, int people, const std::string& path) {
    auto scene = nlohmann::json::parse(std::ifstream(original));
    auto person = scene["items"][0];
    for (int i = 1; i < people; ++i) {
      person["name"] = "person-" + std::to_string(i);
      person["centre"] = {i % 2 == 0 ? 1.2 : -1.2, 0, i <= 2 ? 1.2 : -1.2};
      person["circle"] = 0.7;
      scene["items"].push_back(person);
    }
    std::ofstream(path) << scene;
  }

  QTemporaryDir folder_;
  QProcess cameras_;
};

// By the gaps in the first camera's frame IDs in the last take.
int CountLostGroups() {
  DocSelect2DTake(DocGet2DTakeCount() - 1, true);
  const int frames = DocGet2DTakeFrameCount(-1);
  int lost = 0;
  for (int frame = 1; frame < frames; ++frame) {
    const auto before = DocGet2DCameraPointSet(frame - 1, 0);
    const auto set = DocGet2DCameraPointSet(frame, 0);
    lost += before && set ? (set->frame_id - before->frame_id - 1) & 0xFF : 1;
  }
  return lost;
}

void Idle(benchmark::State& state) {
  for (auto _ : state) Workstation().Measure(state);
}

// The unused ones, and those of every marker.
void ShowAllRays(Workstation& workstation) {
  ShowRenderObjectType(RenderType::kRays, true);
  for (const char* item : {"Selected", "Untracked"}) {
    GetRenderObject(RenderType::kRays)->SetItemChecked(kAllWindows, item, true);
  }
  workstation.RunFor(kWarmUp);
  if (const auto frame = DocGet3DMarkerSet(-1)) {
    for (const auto& marker : frame->GetAll()) GetSelectList().AddNew(*marker);
  }
}

void Live(benchmark::State& state, Layout layout, int people, bool with_rays) {
  for (auto _ : state) {
    const SimulatedStudio studio(people);
    if (studio.project.empty()) return state.SkipWithError("the simulated cameras don't run");
    Workstation workstation(studio.project);
    for (int i = 1; i < people; ++i)
      static_cast<CMoCapDoc&>(CurrentDocument()).LoadFile(DocGetSkeletonFilePath(0));
    workstation.GetPane().SetLayout(layout);
    if (with_rays) ShowAllRays(workstation);
    SetRecordingState(true);
    workstation.Measure(state);
    state.counters["tracked_segments"] = GetTracker().GetTrackedSegmentCount();
    StartStopAllCameras(false);
    state.counters["lost_groups"] = CountLostGroups();
    state.counters["recorded_groups"] = DocGet2DTakeFrameCount(-1);
  }
}

// To the centre of the light within 4 pixels; infinite when there is none.
double DistanceToSpot(const GrayscalePicture& picture, QPointF point) {
  const QRect near = QRect(point.toPoint() - QPoint(4, 4), QSize(8, 8)) &
                     QRect(0, 0, picture.width, picture.height);
  QPointF sum;
  int count = 0;
  for (int y = near.top(); y <= near.bottom(); ++y) {
    for (int x = near.left(); x <= near.right(); ++x) {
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
    Workstation workstation(studio.project);
    C3DPane& pane = workstation.GetPane();
    pane.SetLayout(Layout::kFour);
    for (int i = 0; i < kSceneWindowCount; ++i) SetCameraImageMode(2 * i, true);
    workstation.RunFor(1s);
    for (int i = 0; i < kSceneWindowCount; ++i)
      pane.GetWindow(i).GetCommands().Run(Command{50900 + i});
    workstation.Measure(state);

    const auto frame = DocGet3DMarkerSet(-1);
    double worst = 0;
    for (int i = 0; i < kSceneWindowCount; ++i) {
      const GrayscalePicture picture = GetShownPicture(2 * i);
      if (frame == nullptr || picture.pixels == nullptr)
        return state.SkipWithError("nothing to see");
      const C3DView& view = *pane.GetWindow(i).GetCurrentView();
      const QPointF middle(view.GetWidth() / 2.0, view.GetHeight() / 2.0);
      for (const auto& marker : frame->GetAll()) {
        const QPointF off_middle = view.Project(marker->position).value_or(QPointF()) - middle;
        const QPointF in_picture = QPointF(picture.width, picture.height) / 2 +
                                   off_middle * picture.height / view.GetHeight();
        worst = std::max(worst, DistanceToSpot(picture, in_picture));
      }
    }
    state.counters["markers"] = frame->GetCount();
    state.counters["farthest_from_spot_px"] = worst;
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
    StartStopAllCameras(false);
    SetAppMode(AppMode::kEdit);
    state.counters["take_fps"] = TimelineFrameRate.load();
    workstation.MeasurePlayback(state, 10 * TimelineFrameRate, PlaybackSpeed);
  }
}

void PlayThreeMarkersFast(benchmark::State& state) {
  constexpr int kFrames = 1000;
  for (auto _ : state) {
    Workstation workstation;
    workstation.GetPane().SetLayout(Layout::kOne);
    CurrentDocument().Get3DTakes()->ProcessTake(true);
    for (int frame = 0; frame < kFrames; ++frame) {
      const float time = static_cast<float>(frame) / 100;
      C3DMarkerSet markers;
      for (const int id : {1, 2, 3}) {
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
    const double memory = repeat(10);
    state.counters["memory_growth_MB"] = repeat(100) - memory;
  }
}

BENCHMARK(LoadAndCloseCharacter)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(PlayRecordedTake)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(PlayThreeMarkersFast)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(CameraImages)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(Idle)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Live, one_view, Layout::kOne, 1, false)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Live, four_views, Layout::kFour, 1, false)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Live, five_people_with_rays, Layout::kFour, 5, true)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);

// The end of the application is that of its cameras for good, so each case gets a process.
void RunEachCaseAlone(const QString& program) {
  QProcess lister;
  lister.start(program, {"--benchmark_list_tests"});
  lister.waitForFinished();
  for (const QString& name : QString(lister.readAll()).split('\n', Qt::SkipEmptyParts)) {
    QProcess::execute(program, {"--benchmark_filter=" + name});
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc == 1) {
    RunEachCaseAlone(argv[0]);
    return 0;
  }
  benchmark::Initialize(&argc, argv);
  const QTemporaryDir home;
  qputenv("HOME", home.path().toUtf8());
  qputenv("VISTREL_NETWORK_ADAPTERS", "127.13.0.1/24");  // that of the simulated cameras
  const std::unique_ptr<QApplication> qt = ConnectToDisplay(argc, argv);
  Theme::Apply();
  benchmark::RunSpecifiedBenchmarks();
}
