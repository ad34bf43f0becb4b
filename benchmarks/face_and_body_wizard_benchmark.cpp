// The rigid-body and the facial wizard by mouse clicks in the whole program, in front of simulated
// cameras. Run it from the project's root, as the wizard-benchmark; with a folder as its argument
// it saves a picture of every page there, in place of the measurements that take long.

#include <QListWidget>
#include <QTreeWidget>

#include "benchmarks/process_usage.h"
#include "benchmarks/wizard_operator.h"
#include "tools/common/calibration.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/windows/capture_bar.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/reconstruction/capture_space.h"
#include "workstation/view3d/pane/window.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/wizards/face/route_pages.h"
#include "workstation/wizards/face/template_pages.h"
#include "workstation/wizards/frame/take_files.h"
#include "workstation/wizards/shared/current_markers.h"
#include "workstation/wizards/shared/polygon_page.h"

namespace {

// What both wizards' operators share. It learns beforehand where the simulator puts every marker
// in every frame, and later compares the view and the live model with that. A frame is therefore
// known by its markers' places, not by a number or a time.
class ModelOperator : public WizardOperator {
 public:
  // The scene repeats itself after so many frames.
  ModelOperator(const QString& scene, int frames, Command wizard, const QString& prefix)
      : WizardOperator(ScenePath(scene), wizard, prefix) {
    const QString range = QString("0-%1").arg(frames - 1);
    // The simulator prints one JSON object per line and frame, so the index in truth is the
    // frame's number. The names are cleared for each line and stay as the last frame gave them,
    // which relies on every frame listing its markers in the same order.
    for (const QByteArray& line :
         AskSimulator({"--scene", scene_, "--print-frame", range}).trimmed().split('\n')) {
      const json frame = json::parse(line.toStdString());
      names.clear();
      truth.emplace_back();
      for (const json& marker : frame["markers"]) {
        names.push_back(marker["name"]);
        truth.back().push_back(VectorOf(marker["position"]));
      }
    }
    ConnectCameras();
    UseCalibration(*GetDocument(), scene_.toStdString());
  }

  // These outlast the program's objects.
  ~ModelOperator() override {
    SetAppMode(AppMode::kCapture);
    SetCaptureSpace(CaptureSpace::kFullBody);
  }

  void PictureAndGoOn(const QString& name) {
    Picture(name);
    Click(kNext);
  }

  // The frame of the scene that the view shows, or -1.
  int FindShownFrame() const {
    // A frame's error is the distance from its worst marker to the nearest one shown, whatever
    // that one's label. One marker that isn't shown is thus enough to reject a frame, while
    // surplus ones don't matter. Within 2 mm the best frame counts as found.
    const auto shown = GetCurrentMarkers();
    const auto error = [&](const std::vector<CVector3>& frame) {
      float worst = 0;
      for (const CVector3& place : frame) worst = std::max(worst, shown->DistanceToNearest(place));
      return worst;
    };
    const auto best = std::ranges::min_element(truth, {}, error);
    return error(*best) < 0.002F ? static_cast<int>(best - truth.begin()) : -1;
  }

  // From the capture page to the create page; the take begins with what the condition asks for.
  void Record(const std::function<bool(int frame)>& is_start) {
    Click(CaptureBar::kStartButton);
    WaitUntil([this] { return FindShownFrame() >= 0; });
    Picture("capture");
    // Waits first until the condition fails and then until it holds, so that the take starts at
    // the beginning of a suitable stretch and not near its end. With frame % 1024 < 64 and frame
    // 60 on show, recording waits for the stretch that starts at 1024.
    for (const bool holds : {false, true}) {
      WaitUntil([&] { return FindShownFrame() >= 0 && is_start(FindShownFrame()) == holds; });
    }
    Click(CaptureBar::kRecordButton);
    RunFor(5s);
    Click(CaptureBar::kRecordButton);
    Click(kNext);
  }

  // By their places in the scene's frames.
  void ClickOnMarkers(const std::vector<int>& places) {
    RunFor(200ms);
    WaitUntil([this] { return FindShownFrame() >= 0; });
    // The frame is looked up once for all the clicks, so the view has to stand still meanwhile, or
    // the later clicks would miss their markers.
    const std::vector<CVector3>& frame = truth[FindShownFrame()];
    C3DWnd* const window = Wizard().GetViewWindow(0);
    // This click goes without Ctrl to the left edge, away from the markers, so that the
    // Ctrl-clicks below, which add up, don't extend an earlier selection.
    QTest::mouseClick(window, Qt::LeftButton, {}, {4, window->height() / 2});
    for (const int place : places) {
      // A marker that the view can't project makes value() throw, which ends the run instead of
      // clicking at a wrong point.
      const QPoint point = window->GetCurrentView()->Project(frame[place]).value().toPoint();
      QTest::mouseClick(window, Qt::LeftButton, Qt::ControlModifier, point);
      RunFor(20ms);
    }
  }

  void ChoosePolygonAndSave(int entry, const char* file) {
    const auto* const list = Find<QListWidget>(PolygonPage::kList);
    // The rectangle is in the coordinates of the viewport, which is also the widget that takes an
    // item view's mouse events; the list itself would be the wrong target.
    QTest::mouseClick(list->viewport(), Qt::LeftButton, {},
                      list->visualItemRect(list->item(entry)).center());
    RunFor(50ms);
    PictureAndGoOn("polygon");
    Wizard().GoToFrame(450);
    PictureAndGoOn("review");
    Picture("save");
    // The answer has to be in place before the click, because finishing asks for the file's name.
    prompt.files = {PathOf(file)};
    Click(kFinish);
  }

  // The model's markers should be those at these places in the scene's frames, and its origin the
  // one at that place.
  void TrackLive(benchmark::State& state, std::chrono::seconds time, const std::vector<int>& places,
                 std::optional<int> origin = {}) {
    if (!picture_folder.isEmpty()) return;
    SetAppMode(AppMode::kCapture);
    StartStopAllCameras(true);
    RunFor(1s);
    double looks = 0, swapped = 0, labelled = 0;
    float origin_error = 0;
    for (const QDeadlineTimer end(time); !end.hasExpired(); ++looks) {
      RunFor(20ms);
      // The root and the markers must belong to one instant, so they are copied under the model's
      // lock. It is released before the search through all of the scene's frames, which would hold
      // up the tracking.
      CSkeleton2& model = *DocHoldSkeleton(0);
      std::unique_lock guard(model.GetLock());
      const CVector3 root = model.GetRootPosition();
      // Maps a place in the scene to where the model sees that marker. The order of places must be
      // that of the model's markers. A marker without an assignment is left out: it lowers
      // mean_labelled but isn't a swap.
      std::map<int, CVector3> seen;
      for (int i = 0; i < model.GetMarkerCount(); ++i) {
        const C3DMarker* const marker = model.GetMarker(i)->GetAssignedMarker();
        if (marker != nullptr) seen[places[i]] = marker->position;
      }
      guard.unlock();
      // Unlike in FindShownFrame, each marker is compared with its own place, so exchanged labels
      // fit no frame. If two markers 30 mm apart swap, even the right frame has an error of 30 mm,
      // and the look counts as swapped because that exceeds 5 mm.
      const auto error = [&](const std::vector<CVector3>& frame) {
        float worst = 0;
        for (const auto& [place, at] : seen) worst = std::max(worst, Distance(frame[place], at));
        return worst;
      };
      const std::vector<CVector3>& frame = *std::ranges::min_element(truth, {}, error);
      swapped += error(frame) > 0.005F;
      labelled += static_cast<double>(seen.size());
      // Tests whether an origin was given, not its value, so place 0 would be checked too. The
      // worst look counts, in metres here and in millimetres in the report.
      if (origin) origin_error = std::max(origin_error, Distance(root, frame[*origin]));
    }
    state.counters["live_looks"] = looks;
    ReportAtMost(state, "looks_with_a_swap", swapped, 0);
    state.counters["mean_labelled"] = labelled / looks;
    if (origin) ReportAtMost(state, "worst_origin_mm", 1000 * origin_error, 2);
  }

  // Whatever the program told its user during the run fails the benchmark, so this comes after the
  // last step.
  void Report(benchmark::State& state) const {
    for (const std::string& text : prompt.told) state.SkipWithError(text.c_str());
  }

  std::vector<std::string> names;
  // By frame and then by place, in metres. A place is an index into names as well.
  std::vector<std::vector<CVector3>> truth;
};

// Adds the way through the facial wizard. In its scenes the four markers of the cap come first, at
// places 0 to 3, and the names of the face's own markers begin with "face/".
class FaceOperator : public ModelOperator {
 public:
  FaceOperator(const QString& scene, const QString& prefix)
      : ModelOperator(scene, 1024, Command::kFaceWizard, prefix) {}

  // As far as the create page, with the face at rest and the cap selected.
  void Prepare(FaceKind kind) {
    Open();
    PictureAndGoOn("welcome");
    PictureAndGoOn("source");
    Click(std::ranges::find(kFaceLayouts, kind, &FaceLayout::kind)->radio);
    PictureAndGoOn("type");
    if (kind != FaceKind::kCustom) PictureAndGoOn("placement");
    // The last marker stands for the whole face: it is at rest when that marker is within 0.01 mm
    // of where frame 0 has it.
    Record([this](int frame) { return Distance(truth[frame].back(), truth[0].back()) < 1e-5F; });
    ClickOnMarkers({0, 1, 2, 3});
  }
  // Takes the same way as Prepare but needs no recording, and abandons the wizard so that nothing
  // stays open. It is not for the custom kind, which has no placement page.
  void PictureOfPlacement(FaceKind kind) {
    Open();
    for (int page = 0; page < 2; ++page) Click(kNext);
    Click(std::ranges::find(kFaceLayouts, kind, &FaceLayout::kind)->radio);
    Click(kNext);
    Picture("placement");
    Wizard().Abandon();
  }
  // An unknown name gives names.size(), which is past the end of each frame in truth.
  int PlaceOf(const std::string& name) const {
    return static_cast<int>(std::ranges::find(names, "face/" + name) - names.begin());
  }
  CSkeleton2& Face() { return *Wizard().GetWizardModel(CWizardMainDlg::Slot::kFaceTemplate); }
};

void RigidBody(benchmark::State& state) {
  constexpr int kCreate = 1301, kSetOrigin = 1497, kBall = 3;
  for (auto _ : state) {
    ModelOperator user("small", 4096, Command::kRigidBodyWizard, "rigid-body");
    user.Open();
    user.PictureAndGoOn("welcome");
    // Suitable stretches start at frames 0, 1024, 2048 and 3072 and last 64 frames each.
    user.PictureAndGoOn("source");
    // No marker must hide another in the front view.
    user.Record([](int frame) { return frame % 1024 < 64; });
    user.ClickOnMarkers({0, 1, 2, 3});
    user.Click(kCreate);
    user.PictureAndGoOn("create");
    user.ClickOnMarkers({1});
    user.Click(kSetOrigin);
    user.PictureAndGoOn("origin");
    user.ChoosePolygonAndSave(kBall, "body.rgb");
    user.TrackLive(state, 10s, {0, 1, 2, 3}, 1);
    user.Report(state);
  }
}

// The argument is the number of markers.
void StandardFace(benchmark::State& state) {
  using enum FaceKind;
  const auto count = state.range(0);
  const QString scene = "face-" + QString::number(count);
  for (auto _ : state) {
    FaceOperator user(scene, scene);
    const FaceKind kind = count == 23 ? k23Markers : count == 33 ? k33Markers : k37Markers;
    if (!picture_folder.isEmpty() && count != 23) {  // only one page looks different
      user.PictureOfPlacement(kind);
      continue;
    }
    user.Prepare(kind);
    const auto frame = GetCurrentMarkers();
    QElapsedTimer clock;
    clock.start();
    // Called directly first, on the same frame and selection that the button will use, because a
    // click would also time the user interface.
    if (!CreateStandardFace(kind, *frame, *GetSelectedMarkers(*frame))) {
      return state.SkipWithError("the face isn't identified");
    }
    ReportAtMost(state, "identification_ms", static_cast<double>(clock.nsecsElapsed()) / 1e6, 100);
    user.Click(CFaceWizCreateDlg::kCreate);
    state.counters["segments"] = std::ssize(user.Face().GetRootBone()->GetChildren());
    // The identification decides the order of the model's markers, so their places are looked up
    // by name. This lets the live tracking check the identification too: a marker with a wrong
    // name is far from its true place and counts as a swap.
    std::vector<int> places;
    for (const auto& marker : user.Face().GetMarkers()) {
      places.push_back(user.PlaceOf(marker->GetName()));
    }
    user.PictureAndGoOn("create");
    auto* const labels = user.Find<QTreeWidget>(CFaceWizMarkersDlg::kList);
    labels->setCurrentItem(labels->topLevelItem(8));
    user.PictureAndGoOn("labels");
    user.ChoosePolygonAndSave(1, "face.fct");
    user.TrackLive(state, 30s, places);
    user.Report(state);
  }
}

void CustomFace(benchmark::State& state) {
  for (auto _ : state) {
    FaceOperator user("face-23", "face-custom");
    user.Prepare(FaceKind::kCustom);
    user.Click(CFaceWizCreateDlg::kCreate);
    // Grows in the order in which the segments are created, as the model's markers do: the cap's
    // four, then two for the brow and two for the chin, eight in the end.
    std::vector<int> places = {0, 1, 2, 3};
    for (const auto& [one, other] : {std::pair("LBrowInner", "LBrowOuter"), {"LChin", "RChin"}}) {
      const std::vector<int> segment = {user.PlaceOf(one), user.PlaceOf(other)};
      user.ClickOnMarkers(segment);
      user.Click(CFaceWizCreateDlg::kCreate);
      places.insert(places.end(), segment.begin(), segment.end());
    }
    user.PictureAndGoOn("create");
    user.Click(kNext);
    GetSelectList().RemoveAll();
    // The freedom page works on the selected segment. The last child of the root is the chin,
    // which was created last.
    GetSelectList().AddNew(*user.Face().GetRootBone()->GetChildren().back());
    user.RunFor(200ms);
    QTest::keyClick(user.Find(CFaceWizDOFDlg::kChoice), Qt::Key_End);
    user.PictureAndGoOn("freedom");
    user.PictureAndGoOn("origin");
    user.ChoosePolygonAndSave(0, "face.fct");
    user.TrackLive(state, 12s, places);
    user.Report(state);
  }
}

void TwentyRuns(benchmark::State& state) {
  constexpr int kFromCurrentTake = 1545;
  for (auto _ : state) {
    if (!picture_folder.isEmpty()) continue;
    FaceOperator user("face-37", {});
    user.Prepare(FaceKind::k37Markers);
    user.prompt.files = {user.PathOf("face.pt2")};
    // The take is recorded once, saved and loaded into the document, so that the runs below can
    // start from it without capturing again.
    SaveScratchTake({}, {});
    user.Wizard().Abandon();
    GetDocument()->LoadFile(user.PathOf("face.pt2"));
    const auto repeat = [&user](int times) {
      for (int run = 0; run < times; ++run) {
        user.Open();
        user.Click(kNext);
        user.Click(kFromCurrentTake);
        // These leave the source, type and placement pages. The capture page doesn't come, as the
        // take exists already.
        for (int page = 0; page < 3; ++page) user.Click(kNext);
        user.ClickOnMarkers({0, 1, 2, 3});
        user.Click(CFaceWizCreateDlg::kCreate);
        for (int page = 0; page < 3; ++page) user.Click(kNext);
        user.Wizard().Abandon();
        user.RunFor(20ms);
      }
      return PeakMegabytes();
    };
    // Two runs first, so that what is allocated once and kept isn't taken for growth. The next
    // twenty may raise the peak only by kMostGrowth.
    const double memory = repeat(2);
    ReportAtMost(state, "memory_growth_MB", repeat(20) - memory, kMostGrowth);
    user.Report(state);
  }
}

// Stands first because benchmarks run in the order of their registration and the process's peak
// memory never falls: a higher peak left by another one would hide growth here.
BENCHMARK(TwentyRuns)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(RigidBody)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(StandardFace)->Arg(23)->Arg(33)->Arg(37)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(CustomFace)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace

int main(int argc, char** argv) { RunWizardBenchmarks(argc, argv); }
