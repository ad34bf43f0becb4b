// The skeleton wizard by mouse clicks in the whole program, in front of simulated cameras and a
// performer in each of the three suits. Run it from the project's root, as the wizard-benchmark;
// with a folder as its argument it also saves a picture of every page there.

#include <map>

#include "benchmarks/process_usage.h"
#include "benchmarks/wizard_operator.h"
#include "tools/common/calibration.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/setup/t_pose_identification.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/wizards/shared/current_markers.h"
#include "workstation/wizards/skeleton/fitting_pages.h"
#include "workstation/wizards/skeleton/height_page.h"
#include "workstation/wizards/skeleton/layout_page.h"
#include "workstation/wizards/skeleton/skeleton_run.h"
#include "workstation/wizards/skeleton/t_pose_pages.h"

namespace {

// One lap of the scene's performer, which begins with the T-pose.
class PerformerTruth {
 public:
  // The simulator prints one JSON object per line; trimming drops the last line break, which would
  // otherwise give an empty line that can't be parsed. Only the first frame is kept whole, for its
  // names and joints. Of the others the positions are enough, as an index into one frame's markers
  // is taken to mean the same marker in all frames.
  explicit PerformerTruth(const QString& scene) {
    for (const QByteArray& line :
         AskSimulator({"--scene", scene, "--print-frame", "0-1023"}).trimmed().split('\n')) {
      const json frame = json::parse(line.toStdString());
      if (frames_.empty()) t_pose_ = frame;
      std::vector<CVector3>& markers = frames_.emplace_back();
      for (const json& marker : frame["markers"]) markers.push_back(VectorOf(marker["position"]));
    }
  }

  // Each true marker needs a seen one within 3 mm. Surplus markers in the seen set don't matter.
  bool IsTPose(const C3DMarkerSet& seen) const {
    return std::ranges::all_of(frames_[0], [&](const CVector3& marker) {
      return seen.DistanceToNearest(marker) < 0.003F;
    });
  }

  // Of a skeleton in the T-pose. Notes which marker is which, and counts those on a wrong bone.
  int Label(const CSkeleton2& skeleton) {
    // From the first word of a marker's name, after its side, to the bone that should carry it. A
    // name that goes on with "left-elbow" after the slash must be on "LUArm". A word that is not
    // listed here throws in at().
    const std::map<std::string, std::string> bones = {
        {"head", "Head"},   {"back", "Chest"},  {"hip", "Hip"},    {"shoulder", "Shoulder"},
        {"upper", "UArm"},  {"elbow", "UArm"},  {"wrist", "Hand"}, {"hand", "Hand"},
        {"thigh", "Thigh"}, {"knee", "Thigh"},  {"shin", "Shin"},  {"ankle", "Shin"},
        {"big", "Foot"},    {"little", "Foot"}, {"heel", "Foot"},  {"toe", "Toes"}};
    // Markers that the skeleton lacks count as wrong from the start: 34 found of 36 begin at 2.
    int wrong = static_cast<int>(frames_[0].size()) - skeleton.GetMarkerCount();
    for (const auto& marker : skeleton.GetMarkers()) {
      const auto distance = [&](const CVector3& truth) {
        return Distance(truth, marker->position);
      };
      // The nearest true marker gives the label. Labels are appended in the order of the
      // skeleton's markers, and LookAt uses them by that index, so this method must run once, and
      // before any LookAt.
      labels_.push_back(std::ranges::min_element(frames_[0], {}, distance) - frames_[0].begin());
      const std::string name = t_pose_["markers"][labels_.back()]["name"];
      QStringList words = QString::fromStdString(name).section('/', 1).split('-');
      const std::string side = words[0] == "left" ? "L" : words[0] == "right" ? "R" : "";
      if (!side.empty()) words.removeFirst();
      wrong += marker->GetBone()->GetName() != side + bones.at(words[0].toStdString());
    }
    return wrong;
  }

  // Metres.
  float WorstLimbError(const CSkeleton2& skeleton) const {
    std::map<std::string, CVector3> joints;
    for (const json& joint : t_pose_["joints"]) joints[joint["name"]] = VectorOf(joint["position"]);
    // The difference between a bone's length and the distance of the true joints at its ends. Only
    // left limbs are compared.
    const auto error = [&](SegmentCode code, const std::string& from, const std::string& to) {
      return std::abs(skeleton.GetBones().FindByCode(code)->GetLength() -
                      Distance(joints.at("person/left-" + from), joints.at("person/left-" + to)));
    };
    using enum SegmentCode;
    return std::max({error(kLeftThigh, "hip", "knee"), error(kLeftShin, "knee", "ankle"),
                     error(kLeftUpperArm, "shoulder", "elbow"),
                     error(kLeftForearm, "elbow", "wrist")});
  }

  struct Look {
    int labelled = 0;
    bool is_true = false;  // some frame has each of these markers where its label says
  };
  // It isn't known which frame of the lap the tracker has just seen, so any frame may match, but
  // one and the same frame must fit all labelled markers within 2 cm. Two swapped markers fit none
  // unless they are that close together. With no marker labelled is_true holds as well, hence the
  // count beside it.
  Look LookAt(CSkeleton2& tracked) const {
    std::map<size_t, CVector3> seen;
    {
      // Held only while the positions are copied, not during the search through up to 1024 frames.
      const std::lock_guard guard(tracked.GetLock());
      for (int i = 0; i < tracked.GetMarkerCount(); ++i) {
        const C3DMarker* const marker = tracked.GetMarker(i)->GetAssignedMarker();
        if (marker != nullptr) seen[labels_[i]] = marker->position;
      }
    }
    return {static_cast<int>(seen.size()), std::ranges::any_of(frames_, [&](const auto& frame) {
              return std::ranges::all_of(seen, [&](const auto& marker) {
                return Distance(frame[marker.first], marker.second) < 0.02F;
              });
            })};
  }

 private:
  json t_pose_;
  std::vector<std::vector<CVector3>> frames_;
  std::vector<size_t> labels_;
};

// Plays one user's way through the wizard. The steps build on each other: PlaceMarkers,
// RecordTPose, FitAndAssign, ReviewAndSave; each expects the page on which the one before has
// stopped.
class SkeletonOperator : public WizardOperator {
 public:
  explicit SkeletonOperator(int suit)
      : WizardOperator(ScenePath("performer-" + QString::number(suit)), Command::kSkeletonWizard,
                       "skeleton-" + QString::number(suit)),
        suit_(suit),
        truth(scene_) {
    ConnectCameras();
    UseCalibration(*GetDocument(), scene_.toStdString());
  }

  // Only the usual suit shows the pages that are alike for all.
  void PictureOnce(const QString& name) {
    if (suit_ == 36) Picture(name);
  }
  CSkeleton2& Skeleton() { return *Wizard().GetWizardModel(CWizardMainDlg::Slot::kSkeleton); }

  void PlaceMarkers() {
    Open();
    PictureOnce("welcome");
    Click(kNext);
    // The button depends on the suit: 1026 for 34, 1032 for 36, and 1029 for any other, which is
    // 38 here.
    Click(suit_ == 34 ? 1026 : suit_ == 36 ? 1032 : 1029);
    PictureOnce("layout");
    Click(kNext);
    // Goes on until the source page comes, so the number of placement pages may differ between
    // suits.
    for (int page; (page = Wizard().GetCurrentPage()->GetId()) != SkeletonPage::kTPoseSource;) {
      if (!picture_folder.isEmpty()) RunFor(3s);  // for the eye to come near
      Picture("placement-" + QString::number(page));
      Click(kNext);
    }
    PictureOnce("source");
    Click(kNext);
  }

  void RecordTPose() {
    Click(CaptureBar::kStartButton);
    WaitUntil([] { return GetCurrentMarkers()->GetCount() > 0; });
    PictureOnce("capture");
    // Waits first until the T-pose is not seen and then until it is. The recording thus starts at
    // the beginning of a T-pose, never in the middle of one that is about to end.
    for (const bool holds : {false, true}) {
      WaitUntil([=, this] { return truth.IsTPose(*GetCurrentMarkers()) == holds; });
    }
    Click(CaptureBar::kRecordButton);
    RunFor(7s);
    // The same button ends the recording.
    Click(CaptureBar::kRecordButton);
    Click(kNext);
  }

  void FitAndAssign() {
    const double height = json::parse(std::ifstream(scene_.toStdString()))["items"][0]["height"];
    // The scene gives metres and the page wants whole centimetres: 1.78 becomes 178.
    EnterInto(Find(CSkelWizHeightDlg::kHeight.centimetres), QString::number(qRound(100 * height)));
    PictureOnce("height");
    Click(kNext);
    Click(CSkelWizFitDlg::kFit);
    PictureOnce("fit");
    Click(kNext);
    // Stops on this page without going on, so that callers can look at the assigned skeleton
    // first.
    Click(CSkelWizAssignDlg::kAutoAssign);
    PictureOnce("assign");
  }

  void ReviewAndSave() {
    Click(kNext);
    Wizard().GoToFrame(600);
    PictureOnce("review");
    Click(kNext);
    PictureOnce("save");
    // Must be set before the click on Finish, which leads to the questions for file names.
    // TwentyRuns later loads the second file.
    prompt.files = {PathOf("performer.skl"), PathOf("t-pose.pt2")};
    Click(kFinish);
  }

  // Opens the wizard again on the document's first skeleton, so one must have been saved before.
  // It is abandoned at the end, as only the pictures are wanted.
  void PictureEditing() {
    GetMainFrame()->EditSkeleton(0);
    Click(kNext);
    CBone2& thigh = *Skeleton().GetBones().FindByCode(SegmentCode::kLeftThigh);
    GetSelectList().AddNew(thigh);
    PictureOnce("bone-edit");
    GetSelectList().RemoveAll();
    Click(kNext);
    GetSelectList().AddNew(*thigh.GetMarkers()[0]);
    PictureOnce("marker-edit");
    Wizard().Abandon();
  }

 private:
  const int suit_;

 public:
  PerformerTruth truth;
};

// Microseconds.
double TimeOneLook(const CSkeleton2& skeleton) {
  constexpr int kLooks = 1000;
  QElapsedTimer clock;
  clock.start();
  for (int i = 0; i < kLooks; ++i) {
    // The result is otherwise unused, and DoNotOptimize keeps the compiler from dropping the call.
    // 500 ms for all 1000 looks would be reported as 500 microseconds each.
    benchmark::DoNotOptimize(IdentifyTPoseMarkers(skeleton.marker_layout, &skeleton,
                                                  GetCurrentMarkers().get(), nullptr));
  }
  return static_cast<double>(clock.nsecsElapsed()) / 1000 / kLooks;
}

// Expects the saved skeleton as the document's first, and labels noted by Label. The second before
// the loop lets the cameras and the tracker settle, so that their start isn't judged.
void TrackLive(benchmark::State& state, SkeletonOperator& user, std::chrono::seconds time) {
  SetAppMode(AppMode::kCapture);
  StartStopAllCameras(true);
  user.RunFor(1s);
  double looks = 0, untrue = 0, labelled = 0;
  // Looks are counted by the loop itself. With 20 ms between them, 12 seconds give at most 600.
  for (const QDeadlineTimer end(time); !end.hasExpired(); ++looks) {
    user.RunFor(20ms);
    const PerformerTruth::Look look = user.truth.LookAt(*DocHoldSkeleton(0));
    untrue += !look.is_true;
    labelled += look.labelled;
  }
  state.counters["live_looks"] = looks;
  ReportAtMost(state, "looks_with_a_swap", untrue, 0);
  state.counters["mean_labelled"] = labelled / looks;
}

// The arguments are the suit and the seconds of live tracking.
void Performer(benchmark::State& state) {
  for (auto _ : state) {
    SkeletonOperator user(static_cast<int>(state.range(0)));
    user.PlaceMarkers();
    // When pictures are taken, the other suits only need their placement pages, so the wizard is
    // left here.
    if (!picture_folder.isEmpty() &&
        state.range(0) != 36) {  // what follows looks alike in all suits
      user.Wizard().Abandon();
      continue;
    }
    user.RecordTPose();
    user.FitAndAssign();
    ReportAtMost(state, "on_wrong_bones", user.truth.Label(user.Skeleton()), 0);
    ReportAtMost(state, "worst_limb_mm", 1000 * user.truth.WorstLimbError(user.Skeleton()), 20);
    ReportAtMost(state, "look_us", TimeOneLook(user.Skeleton()), 1000);
    user.ReviewAndSave();
    // Left out when pictures are taken, since tracking shows no page.
    if (picture_folder.isEmpty()) TrackLive(state, user, std::chrono::seconds(state.range(1)));
    user.PictureEditing();
    // Whatever the program told the user on the way counts as a failure of the run.
    for (const std::string& text : user.prompt.told) state.SkipWithError(text.c_str());
  }
}

void TwentyRuns(benchmark::State& state) {
  for (auto _ : state) {
    if (!picture_folder.isEmpty()) continue;
    SkeletonOperator user(36);
    user.PlaceMarkers();
    user.RecordTPose();
    user.FitAndAssign();
    user.ReviewAndSave();
    // Loads the recorded T-pose, so that the repeated runs can take it from the project and
    // needn't record it again.
    GetDocument()->LoadFile(user.PathOf("t-pose.pt2"));
    const auto repeat = [&user](int times) {
      for (int run = 0; run < times; ++run) {
        user.Open();
        while (user.Wizard().GetCurrentPage()->GetId() != SkeletonPage::kTPoseSource) {
          user.Click(kNext);
        }
        user.Click(CSkelWizTPoseSourceDlg::kCurrentProject);
        user.Click(kNext);
        user.FitAndAssign();
        user.Click(kNext);
        user.Wizard().Abandon();
        user.RunFor(20ms);
      }
      return PeakMegabytes();
    };
    // The first two runs fill caches and pools; only what the next twenty add to the peak counts
    // as growth.
    const double memory = repeat(2);
    ReportAtMost(state, "memory_growth_MB", repeat(20) - memory, kMostGrowth);
  }
}

// Registered first because it goes by the process's peak memory, which never falls: a higher peak
// left by Performer would hide growth here.
BENCHMARK(TwentyRuns)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(Performer)->Args({36, 60})->Args({34, 12})->Args({38, 12})->Iterations(1)->Unit(
    benchmark::kSecond);

}  // namespace

int main(int argc, char** argv) { RunWizardBenchmarks(argc, argv); }
