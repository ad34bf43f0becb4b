// The whole program before the simulated wand, from uncalibrated cameras to an applied result,
// through the wand's panel. Run it from the project's root:
//
//   tools/build/in-test-network tools/build/on-test-display tools/build/with-simulated-cameras
//     build/release/bin/simulated-cameras --scene tools/simulated-cameras/scenes/wand.json --
//     build/release/bin/wand-panel-benchmark
//
// Budget: afterwards the live wand's ends are 500 ± 2 mm apart at the median.

#include <benchmark/benchmark.h>

#include <QAbstractButton>
#include <QElapsedTimer>
#include <algorithm>

#include "benchmarks/desktop.h"
#include "camera-library/devices/camera_list.h"
#include "workstation/calibration-modules/windows/calibration_dialog.h"
#include "workstation/calibration-modules/windows/wand_status_view.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/start_options.h"
#include "workstation/data/scene/kept_calibrations.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/doors/doc.h"
#include "workstation/program/window_parts.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/shell/mocap_app.h"
#include "workstation/ui/testing/grid_user.h"
#include "workstation/ui/testing/scripted_prompt.h"

namespace {

using Panel = cCorvCalibrationDialog;

class Operator {
 public:
  Operator() {
    constexpr int kCameras = 8;  // of the scene
    application_.InitInstance(parts_, {});
    panel_.reset(DocGetWandModule()->GetDialogForPage(9001, nullptr));
    panel_->show();
    // On a busy machine they are found one after the other, and only those are used that are there.
    RunUntil([] { return Vistrel::CameraList().Count() == kCameras; });
    SelectCamerasOption = StartCamerasOption = true;
    ApplyStartOptions();
    SetCameraVideoType(-1, static_cast<int>(eVideoMode::kPrecision));
    // A camera that joins the wanding late would end it.
    const QDeadlineTimer all_deliver(3000);
    RunUntil([&] { return all_deliver.hasExpired(); });
  }
  ~Operator() {
    panel_.reset();
    DocGetWandModule()->DiscardEngine();
    CurrentDocument().SetModifiedFlag(false);
    application_.ExitInstance();
  }

  GridUser GetGrid() const { return GridUser(panel_->findChild<PropertyGrid*>()); }
  void Click(int id) { static_cast<QAbstractButton*>(Find(id))->click(); }
  const WandStatus& GetStatus() const {
    return static_cast<WandStatusView*>(Find(Panel::kStatusView))->GetStatus();
  }

  // Returns the seconds that it took; throws when the engine fails or something is asked, and after
  // two minutes.
  double RunUntil(const std::function<bool()>& condition) {
    QElapsedTimer clock;
    clock.start();
    const auto is_stuck = [&] {
      return clock.hasExpired(120'000) || !prompt_.asked.empty() ||
             GetStatus().title == WandStateName(WandState::kError);
    };
    QTimer updates;
    updates.callOnTimeout([&] {
      DocGetWandModule()->Update();
      if (condition() || is_stuck()) QCoreApplication::exit();
    });
    updates.start(100);
    application_.Run();
    if (is_stuck()) {
      throw std::runtime_error("Stuck at " + GetStatus().title + ": " + GetStatus().summary +
                               (prompt_.asked.empty() ? "" : ", asked: " + prompt_.asked.front()));
    }
    return static_cast<double>(clock.elapsed()) / 1000;
  }

  // Millimetres between its ends, the median of ten seconds.
  double MeasureWand() {
    std::vector<double> lengths;
    RunUntil([&] {
      const auto markers = DocGet3DMarkerSet(-1);
      if (markers == nullptr || markers->GetCount() != 3) return false;
      double longest = 0;
      for (int i = 0; i < 3; ++i) {
        const CVector3 side = markers->GetAt(i)->position - markers->GetAt((i + 1) % 3)->position;
        longest = std::max<double>(longest, side.Length());
      }
      lengths.push_back(1000 * longest);
      return lengths.size() >= 100;
    });
    std::ranges::sort(lengths);
    return lengths[lengths.size() / 2];
  }

 private:
  QWidget* Find(int id) const { return panel_->findChild<QWidget*>(QString::number(id)); }

  ScriptedPrompt prompt_;
  CMoCapApp application_;
  WindowParts parts_ = MakeWindowParts();
  std::unique_ptr<QWidget> panel_;
};

void Calibrate(benchmark::State& state, Operator* session, const char* mode) try {
  Operator& user = *session;
  const KeptCalibrations uncalibrated;
  const WandStatus& status = user.GetStatus();
  user.GetGrid().Choose("Apply Result", mode);
  for (auto _ : state) {
    user.Click(Panel::kStartWanding);
    user.RunUntil([&] { return status.summary == "Continue Wanding"; });
    state.counters["wanding_s"] =
        user.RunUntil([&] { return status.summary == "Sufficient for Quality: Very High"; });
    user.Click(Panel::kCalculate);
    state.counters["solving_s"] = user.RunUntil([&] { return status.ready_to_apply; });
    user.Click(Panel::kApplyResult);
    user.RunUntil([&] { return status.title == "Calibration Complete"; });
  }
  user.Click(Panel::kReset);
  if (!DocIsCalibrated()) throw std::runtime_error("The document isn't calibrated.");
  state.counters["wand_mm"] = user.MeasureWand();
  uncalibrated.Restore();
} catch (const std::exception& error) {
  session->Click(Panel::kReset);
  state.SkipWithError(error.what());
}

}  // namespace

int main(int argc, char** argv) {
  const BenchmarkDesktop desktop(argc, argv);
  Operator user;
  for (const char* const mode : {"Continuous", "Apply Button"}) {
    benchmark::RegisterBenchmark(mode, Calibrate, &user, mode)
        ->Iterations(1)
        ->Unit(benchmark::kSecond);
  }
  benchmark::RunSpecifiedBenchmarks();
}
