// The calibration wizard from a new project to its file, by mouse clicks in the whole program, in
// front of simulated cameras. Run it from the project's root:
//
//   tools/build/in-test-network tools/build/on-test-display build/release/bin/wizard-benchmark
//
// With a folder as its argument it also saves a picture of every page there.

#include <benchmark/benchmark.h>

#include <QComboBox>
#include <fstream>
#include <set>

#include "benchmarks/process_usage.h"
#include "benchmarks/wizard_operator.h"
#include "camera-library/devices/camera_list.h"
#include "workstation/calibration-modules/windows/calibration_dialog.h"
#include "workstation/cameras/windows/camera_window.h"
#include "workstation/cameras/windows/video_pane.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/reconstruction/point_cloud.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/view3d/pane/window.h"
#include "workstation/wizards/calibration/calculation_page.h"
#include "workstation/wizards/calibration/end_pages.h"
#include "workstation/wizards/calibration/ground_plane_page.h"
#include "workstation/wizards/calibration/start_pages.h"
#include "workstation/wizards/calibration/wand_pages.h"

namespace {

// The routes with three markers and with one differ only up to the lines; from there they share
// Finish, which checks the saved file and not the result in memory.
class Operator : public WizardOperator {
 public:
  explicit Operator(const QString& scene)
      : WizardOperator(scene, Command::kCalibrationWizard, "calibration") {}

  // From the lines on, and how true the file is in a new project: by how many millimetres the worst
  // camera may be off, and the markers at their root mean square.
  void Finish(benchmark::State& state, const QString& route, double camera_mm, double markers_mm) {
    Picture(route + "-lines");
    ReportFrameRate(state, "lines_frames/s", Wizard().GetViewWindow(0));
    // The simulator changes to the floor scene, but scene_ stays the one that the operator began
    // with. The truth below is read from it, so the cameras must stand alike in both.
    AskSimulator({"--tell", "scene " + ScenePath("floor")});
    Click(kNext);
    Click(CCalWizTrackDlg::kSetGroundPlane);
    ReportFrameRate(state, "floor_frames/s", Wizard().GetViewWindow(0));
    Picture(route + "-ground-plane");
    Click(kNext);
    Click(CCalWizReviewDlg::kPreview);
    Click(CCalWizReviewDlg::kLimitsOn);
    Picture(route + "-review");
    Click(kNext);
    Picture(route + "-save");
    const std::string file = PathOf("lab.cal");
    // Laid ready before the click, because finishing asks for the file's name and the prompt
    // answers from this list.
    prompt.files = {file};
    Click(kFinish);

    // The old document is emptied so that nothing of the calibration survives except through the
    // file. The cameras are connected before it is loaded, so that there is something for it to
    // calibrate.
    GetDocument()->OnNewDocument();
    ConnectCameras();
    GetDocument()->LoadFile(file);
    const json scene = json::parse(std::ifstream(scene_.toStdString()));
    float worst = 0;
    for (const json& truth : scene["cameras"]) {
      // Matched by serial number, as the document needn't list the cameras in the scene's order.
      const CVector3 found = DocFindCamera(truth["serial"], true)->position;
      worst = std::max(worst, Distance(found, VectorOf(truth["position"])));
    }
    ReportAtMost(state, "worst_camera_mm", 1000 * worst, camera_mm);
    ReportAtMost(state, "markers_rms_mm", 1000 * MeasureMarkerError(), markers_mm);
    // Whatever the program told the user on the way fails the benchmark, even when both errors are
    // within their limits.
    for (const std::string& text : prompt.told) state.SkipWithError(text.c_str());
  }

 private:
  // Of the scene's moving markers, as the simulator says that the cameras see them. Metres, rms.
  double MeasureMarkerError() const {
    CPointCloud cloud;
    // Ends at the first number without a camera, so they must be numbered without gaps. The
    // parameters are those just loaded from the file.
    for (int i = 0; const auto camera = DocGetCamera(i); ++i)
      cloud.AddCamera(CCameraParam(*camera));
    double sum = 0, count = 0;
    const QByteArray frames = AskSimulator({"--scene", scene_, "--print-frame", "0-1000"});
    // One line of JSON for each frame. Without trimmed the newline at the end would leave an empty
    // last part, which the parser rejects with an exception.
    for (const QByteArray& line : frames.trimmed().split('\n')) {
      const json frame = json::parse(line.toStdString());
      for (const json& camera : frame["cameras"]) {
        const json& seen = camera["centroids"];
        // A camera that sees nothing is still entered, with no points, so that it doesn't keep its
        // points of the frame before.
        C2DPointSet* const set = cloud.BeginCameraInput(camera["serial"], std::ssize(seen));
        for (int i = 0; i < std::ssize(seen); ++i)
          set->SetPoint(i, i + 1, seen[i]["x"], seen[i]["y"], 9);
        cloud.EndCameraInput(camera["serial"]);
      }
      cloud.Reconstruct();
      for (const MarkerSolver::Marker& marker : cloud.GetMarkers()) {
        // Goes from the found markers to the true ones: a marker that is made up counts with its
        // distance to the nearest true one, while a true one that wasn't found isn't counted.
        float nearest = INFINITY;
        for (const json& truth : frame["markers"]) {
          nearest = std::min(nearest, Distance(marker.position, VectorOf(truth["position"])));
        }
        sum += nearest * nearest;
        ++count;
      }
    }
    // Errors of 3 and 4 mm give 3.54 mm. Without a single reconstructed marker it is 0 / 0, which
    // is not a number.
    return std::sqrt(sum / count);
  }
};

// By the frame IDs of the scratch take.
double CountLostWandGroups() {
  // A set, so that an ID that occurs twice counts once and the first and last are at hand.
  std::set<int32_t> ids;
  const C2DTakeBody take = GetDocument()->Get2DTakes()->GetTakeStream().GetTake();
  for (const auto& frame : take.frames) {
    // Frames without a set in this place are passed over and add no ID.
    if (const CS2DPointSet* const seen = frame->GetAt(-1)) ids.insert(seen->frame_id);
  }
  if (ids.empty()) throw std::runtime_error("nothing was captured");
  // 5, 6, 8, 9 gives 9 - 5 + 1 - 4 = 1 lost. Groups missing before the first ID or after the last
  // can't be noticed, and without any ID there would be no ends to subtract, hence the exception.
  return static_cast<double>(*ids.rbegin() - *ids.begin() + 1 - std::ssize(ids));
}

void ThreeMarkers(benchmark::State& state) {
  using Dialog = cCorvCalibrationDialog;
  for (auto _ : state) {
    Operator user(ScenePath("wand"));
    ReportAtMost(state, "opens_ms", user.Open(), 1000);
    user.Picture("welcome");
    user.Click(kNext);
    // Keys and not a call choose the size, so the box goes through what it does for a user.
    user.Find<QComboBox>(CCalWizDataSourceDlg::kWandSize)->setFocus();
    QTest::keyClicks(user.Find(CCalWizDataSourceDlg::kWandSize), "500");
    user.Picture("data-source");
    user.Click(kNext);
    user.Picture("capture-volume");
    user.Click(kNext);
    user.Picture("preview");
    user.ReportFrameRate(state, "preview_frames/s", user.Wizard().GetCameraViews().GetWindows()[0]);
    user.Click(kNext);
    user.Click(CCalWizCorvCalibDlg::kSaveTake);
    user.Click(Dialog::kStartWanding);
    // A run for pictures wands only half as long, so its figures aren't comparable with those of a
    // plain run.
    user.RunFor(picture_folder.isEmpty() ? 30s : 15s);
    ReportAtMost(state, "lost_groups", CountLostWandGroups(), 0);
    user.Picture("three-markers-wanding");
    user.Click(Dialog::kCalculate);
    // The solver works during these 15 s, and the figure is the window's worst stall meanwhile.
    // The result is applied straight afterwards, so it has to be ready by then.
    ReportAtMost(state, "stall_ms", user.RunFor(15s), 100);
    user.Picture("three-markers-solving");
    user.Click(Dialog::kApplyResult);
    user.Picture("three-markers-applied");
    // Needed because the take was set to be saved earlier: the next click asks where.
    user.prompt.files = {user.PathOf("wand.pt2")};
    user.Click(kNext);
    user.Finish(state, "three-markers", 60, 5);
  }
}

void OneMarker(benchmark::State& state) {
  using Capture = CCalWizWandCaptureDlg;
  using Calculation = CCalWizCalculateDlg;
  for (auto _ : state) {
    Operator user(ScenePath("waved-marker"));
    SetAppMode(AppMode::kEdit);
    user.Open();
    // The two constants belong to different enumerations; as int they fit into one list.
    for (const int id : {int{kNext}, int{CCalWizDataSourceDlg::kOneMarkerWand}}) user.Click(id);
    // Past the data source, the capture volume and the preview, as the other route does one by
    // one.
    for (int page = 0; page < 3; ++page) user.Click(kNext);
    QTest::keyClicks(user.Find(Capture::kSpeed), "Very");
    user.Click(Capture::kStartCapture);
    user.RunFor(12s);
    user.Picture("one-marker-capture");
    // The capture ends by itself, and the next button becoming usable is the sign of it; the
    // groups are counted only then.
    user.WaitFor(kNext);
    ReportAtMost(state, "lost_groups", CountLostWandGroups(), 0);
    user.Click(kNext);

    user.Click(Calculation::kStart);
    QElapsedTimer clock;
    // Started when the click on Start has returned, so it times the cancelling alone: from the
    // click on Cancel until Start can be used again.
    clock.start();
    user.Click(Calculation::kCancel);
    user.WaitFor(Calculation::kStart);
    ReportAtMost(state, "cancel_ms", static_cast<double>(clock.elapsed()), 1000);
    // The second start goes through to the end, which also shows that a cancelled calculation
    // leaves nothing behind that blocks a new one.
    user.Click(Calculation::kStart);
    ReportAtMost(state, "stall_ms", user.WaitFor(Calculation::kStart), 100);
    user.Picture("one-marker-calculation");
    user.Click(kNext);
    user.Finish(state, "one-marker", 25, 4);
  }
}

// Each as far as the ground plane, with 24 cameras.
void TwentyRuns(benchmark::State& state) {
  json scene = json::parse(std::ifstream(ScenePath("wand").toStdString()));
  // The 16 extra cameras are copies of the first eight with serial numbers 1009 to 1024. Their
  // second coordinate shifts by 0.05 * i - 1, from -0.6 for the first copy to 0.15 for the last.
  for (int i = 8; i < 24; ++i) {
    json camera = scene["cameras"][i % 8];
    camera["serial"] = 1001 + i;
    camera["position"][1] = camera["position"][1].get<double>() + 0.05 * i - 1;
    scene["cameras"].push_back(camera);
  }
  const QTemporaryDir folder;
  // The stream is a temporary that closes at the end of the statement, so the file is complete
  // before the operator reads it.
  std::ofstream(folder.filePath("many.json").toStdString()) << scene;

  for (auto _ : state) {
    Operator user(folder.filePath("many.json"));
    const auto repeat = [&user](int times, bool pictures) {
      for (int run = 0; run < times; ++run) {
        user.Open();
        user.Click(kNext);
        user.Click(CCalWizDataSourceDlg::kGroundPlaneOnly);
        for (int page = 0; page < 2; ++page) user.Click(kNext);
        if (pictures) {
          user.RunFor(2s);  // for all of them to start
          user.Picture("preview-24-cameras");
        }
        user.Click(kNext);
        user.RunFor(200ms);
        user.Wizard().Abandon();
        // Lets the event loop deal with the abandoned wizard before the next one is opened.
        user.RunFor(20ms);
      }
      return PeakMegabytes();
    };
    // Starts the cameras and fills what is kept for good; its memory isn't used. Two more runs
    // then set the mark against which twenty are held.
    repeat(1, true);
    if (picture_folder.isEmpty()) {
      const double memory = repeat(2, false);
      ReportAtMost(state, "memory_growth_MB", repeat(20, false) - memory, kMostGrowth);
      continue;
    }
    // Prepared before the command runs: this closes the dialog, which might otherwise hold the
    // program for good.
    InNextDialog([&user](QWidget* dialog) {
      QTest::qWait(400);  // for it to be painted
      user.Save("merge-" + NameOfSize(dialog->screen()->size(), dialog->devicePixelRatio()),
                dialog);
      dialog->close();
    });
    // Queued, not called: the command starts inside the event loop of RunFor, where the function
    // above can run while the dialog is open.
    QTimer::singleShot(0, [] { GetMainCommands()->Run(Command::kCalibrationMerge); });
    user.RunFor(2s);
  }
}

BENCHMARK(ThreeMarkers)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(OneMarker)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(TwentyRuns)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace

int main(int argc, char** argv) { RunWizardBenchmarks(argc, argv); }
