/*
 * Runs the program with its window inside a benchmark and measures how often it draws, how its
 * memory grows and how well playback keeps time. A SimulatedStudio starts the cameras' process and
 * yields the project that a Workstation can be opened with, so it is made first. The Workstation
 * turns the event loop for a while, and its pane counts what is presented meanwhile.
 * RunWindowBenchmarks either runs the cases in this process or starts the program again for each.
 */
#pragma once

// What the benchmarks of the whole window share.

#include <benchmark/benchmark.h>

#include <QElapsedTimer>
#include <QProcess>
#include <QTemporaryDir>
#include <fstream>
#include <nlohmann/json.hpp>

#include "benchmarks/budget.h"
#include "benchmarks/desktop.h"
#include "benchmarks/process_usage.h"
#include "workstation/base/timeline_values.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/program/window_parts.h"
#include "workstation/shell/mocap_app.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/main_window.h"
#include "workstation/view3d/pane/pane.h"

using namespace std::chrono_literals;

inline constexpr auto kWarmUp = 3s;
inline constexpr auto kMeasured = 10s;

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
    // Has to replace the pane before InitInstance gets the parts; the cast in GetPane relies on
    // this type.
    parts_.scene_pane = std::make_unique<CountingPane>();
    const bool is_live = !project.empty();
    application_.InitInstance(parts_, {is_live, is_live, project});
    GetMainWindow()->resize(1280, 800);
  }
  ~Workstation() { application_.ExitInstance(); }

  CountingPane& GetPane() { return static_cast<CountingPane&>(*parts_.scene_pane); }

  void Measure(benchmark::State& state, double least_frame_rate) {
    RunFor(kWarmUp);
    // A peak, so what is reported is only the growth beyond the highest point of start and
    // warm-up.
    const double memory = PeakMegabytes();
    GetPane().frames = 0;
    RunFor(kMeasured);
    const double frame_rate = GetPane().frames / static_cast<double>(kMeasured.count());
    ReportAtLeast(state, "frames/s", frame_rate, least_frame_rate);
    ReportAtMost(state, "memory_growth_MB", PeakMegabytes() - memory, 10);
  }

  // From the timeline's first frame on, without looping.
  void MeasurePlayback(benchmark::State& state, int frames, int speed) {
    Timeline::Get().SetFrameRange(frames, 0, frames);
    Timeline::Get().SetSpeed(speed);
    Timeline::Get().SetLoop(false, false);
    RunFor(1s);
    QTimer watch;
    // Ends the loop at the first look that finds playback stopped, thus up to about 5 ms late.
    QObject::connect(&watch, &QTimer::timeout, [] {
      if (!Timeline::Get().IsPlaying()) QCoreApplication::exit();
    });
    watch.start(5ms);
    GetPane().frames = 0;
    QElapsedTimer clock;
    clock.start();
    TogglePlayback(PlayDirection::kForward);
    application_.Run();
    const double seconds = static_cast<double>(clock.elapsed()) / 1000;
    const double nominal = static_cast<double>(frames) / speed;
    state.counters["played_s"] = seconds;
    // Too fast counts like too slow: 1000 frames at speed 100 should take 10 s, and both 9.6 s and
    // 10.4 s are 4 % off.
    ReportAtMost(state, "off_time_%", 100 * std::abs(seconds / nominal - 1), 5);
    state.counters["frames/s"] = GetPane().frames / seconds;
  }

  void RunFor(std::chrono::milliseconds time) {
    // Only queued here; it fires once Run turns the loop, which an exit before Run wouldn't end.
    QTimer::singleShot(time, Qt::PreciseTimer, [] { QCoreApplication::exit(); });
    application_.Run();
  }

 private:
  CMoCapApp application_;
  // Destroyed before application_, being declared after it, but both only after ExitInstance.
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
    // The project comes from the original scene; the cameras start with that one too and are told
    // of the crowd afterwards.
    WriteCrowd(original.toStdString(), people, scene.toStdString());
    Tell("scene " + scene);
  }
  ~SimulatedStudio() {
    cameras_.terminate();
    cameras_.waitForFinished();
  }

  // One of the simulated cameras' orders.
  void Tell(const QString& order) const {
    QProcess teller;
    teller.start(cameras_.program(), {"--tell", order});
    teller.waitForFinished();
  }

  std::string project;

 private:
  static void WriteCrowd(const std::string& original, int people, const std::string& path) {
    auto scene = nlohmann::json::parse(std::ifstream(original));
    // A copy, since push_back may move the items.
    auto person = scene["items"][0];
    for (int i = 1; i < people; ++i) {
      person["name"] = "person-" + std::to_string(i);
      // The first four added people get a corner each: 1 stands at (-1.2, 1.2), 4 at (1.2, -1.2).
      // From the fifth on, they share the last two.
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
inline int CountLostGroups() {
  DocSelect2DTake(DocGet2DTakeCount() - 1, true);
  const int frames = DocGet2DTakeFrameCount(-1);
  int lost = 0;
  for (int frame = 1; frame < frames; ++frame) {
    const auto before = DocGet2DCameraPointSet(frame - 1, 0);
    const auto set = DocGet2DCameraPointSet(frame, 0);
    // Modulo 256, so that a wrapping ID leaves no gap: 13 after 10 gives 2 lost, 0 after 255 gives
    // none. Where either set is missing, one is counted.
    lost += before && set ? (set->frame_id - before->frame_id - 1) & 0xFF : 1;
  }
  return lost;
}

// The end of the application is that of its cameras for good, so each case gets a process.
inline void RunEachCaseAlone(const QString& program) {
  QProcess lister;
  lister.start(program, {"--benchmark_list_tests"});
  lister.waitForFinished();
  for (const QString& name : QString(lister.readAll()).split('\n', Qt::SkipEmptyParts)) {
    QProcess::execute(program, {"--benchmark_filter=" + name});
  }
}

inline int RunWindowBenchmarks(int argc, char** argv) {
  // The processes started for the cases carry a filter argument, so they go past this branch and
  // don't start others.
  if (argc == 1) {
    RunEachCaseAlone(argv[0]);
    return 0;
  }
  const BenchmarkDesktop desktop(argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  return 0;
}
