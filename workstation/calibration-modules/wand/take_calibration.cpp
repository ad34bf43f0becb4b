/*
 * Calibrates cameras from a recorded take in two steps. The constructor makes a camera for each
 * entry, feeds all instants to the engine and refuses the take if a camera has too few samples.
 * Solve then runs the solver on its own thread, waits for it, judges the figures and builds the
 * solved cameras. The solver's time is counted in sweeps instead of being read from a real clock,
 * so the speed of the machine doesn't decide when it ends.
 */
#include "workstation/calibration-modules/wand/take_calibration.h"

#include <algorithm>
#include <chrono>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

#include "workstation/base/text.h"
#include "workstation/calibration-modules/wand/recorded_camera.h"
#include "workstation/calibration-modules/wand/reprojection_error.h"
#include "workstation/calibration-modules/wand/wand_status.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/takes-2d/point_set_take.h"

namespace {

constexpr int kFewestFoundSamples = 100;  // those of the lowest grade

bool IsRatedPoor(std::string_view rating) { return rating == "Poor"; }

std::shared_ptr<CCameraBase> MakeSolvedCamera(const CWandCameraDisplay& solved) {
  const auto [lens, position, orientation] = solved.GetParts();
  auto camera = std::make_shared<CCameraBase>(solved.serial);
  camera->SetCalibrationFromParts(solved.camera->Width(), solved.camera->Height(), lens,
                                  {position[0], position[1], position[2]}, orientation);
  StoreReprojectionError(solved, *camera);
  return camera;
}

}  // namespace

bool SweepClock::Tick(const WandSweep& sweep) {
  constexpr int kMostSweeps = 3000;
  // The 3,000th sweep is the one refused, when Now stands at 150 seconds, so a solution that never
  // settles still ends.
  if (++sweeps_ >= kMostSweeps) return false;
  // The first sweep of the final phase is the last one over all cameras; the rounds begin with it.
  if (sweep.state != WandState::kGlobalFinal || final_sweeps_++ % camera_count_ != 0) return true;
  // Reached once per round: with 4 cameras, at final sweeps 1, 5, 9 and so on. The new cost is
  // stored as the mark for the next round.
  const double before = std::exchange(cost_before_round_, sweep.globalCost);
  // The first round has no earlier cost to be measured against. After that, a round that began at
  // 100 must bring the cost below 99.9 to go on.
  return final_sweeps_ == 1 || sweep.globalCost < 0.999 * before;
}

class WandTakeCalibration::ReportingClock : public SweepClock {
 public:
  ReportingClock(int camera_count, Progress progress)
      : SweepClock(camera_count), progress_(std::move(progress)) {}

  bool Tick(const WandSweep& sweep) override {
    // The state is exchanged before the callback is tested, so each phase is reported once, at its
    // first sweep.
    if (std::exchange(state_, sweep.state) != sweep.state && progress_) progress_(sweep.state);
    return SweepClock::Tick(sweep);
  }

 private:
  const Progress progress_;
  WandState state_ = WandState::kReady;
};

// The engine is built on settings_, which is declared before it and so exists already. For the
// same reason the cameras and settings outlive the engine on destruction.
WandTakeCalibration::WandTakeCalibration(const C2DTakeBody& take,
                                         CWandCalibrationSettings::WandType wand, Progress progress)
    : engine_(settings_, std::make_shared<ReportingClock>(static_cast<int>(take.cameras.size()),
                                                          std::move(progress))) {
  CWandCalibrationSettings settings;
  settings.wandType = wand;
  // The wand type has to be in place before Wand feeds the first frame.
  settings_.Assign(settings);
  for (const C2DCamera& entry : take.cameras) {
    const auto model = RecordedCameraModel::OfSize(entry.width, entry.height);
    if (!model) {
      throw WandCalibrationError(
          Format("Camera %u (serial %u) has images of %d x %d pixels, as no known model has.",
                 entry.number, entry.serial, entry.width, entry.height));
    }
    // Not made with make_unique, because the pointer has a deleter of its own.
    cameras_.emplace_back(new RecordedCamera(entry, *model));
  }

  // The answer is kept for the complaint below; an error state of the engine is reported first.
  const bool shows_one_marker = Wand(take);
  ThrowIfFailed();
  const CWandDisplayStore seen = engine_.GetDisplay();
  for (const C2DCamera& entry : take.cameras) {
    const auto serial = static_cast<int>(entry.serial);
    // At most 100 samples are asked for, so getting exactly 100 means that there are enough.
    const size_t found = engine_.GetRecentWandSamples(serial, kFewestFoundSamples).size();
    if (found == kFewestFoundSamples) continue;
    const auto camera = std::ranges::find(seen.cameras, serial, &CWandCameraDisplay::serial);
    // The two counts may differ in signedness, and cmp_greater compares their true values. A
    // camera missing from the display counts as not having seen several.
    const bool saw_several =
        camera != seen.cameras.end() && std::cmp_greater(camera->doubleCount, found);
    throw WandCalibrationError(
        Format("Camera %u (serial %u) has found the wand in only %zu of the %d samples that it "
               "needs: %s.",
               entry.number, entry.serial, found, kFewestFoundSamples,
               shows_one_marker ? "the take shows one marker, not a wand of three"
               : saw_several ? "it mostly saw several; cover what reflects the wand, like the floor"
                             : "wave the wand for longer where this camera sees it"));
  }
}

WandTakeCalibration::~WandTakeCalibration() = default;

bool WandTakeCalibration::Wand(const C2DTakeBody& take) {
  engine_.modeCheckDone = true;
  std::vector<Vistrel::Frame*> frames(cameras_.size());
  int with_one_marker = 0;
  for (const auto& instant : take.frames) {
    // This set only lends its frame ID to cameras without points, so that their empty frames carry
    // the ID of the instant and not 0.
    const CS2DPointSet* const any = instant->GetAt(-1);
    const double time = instant->GetTimeStamp();
    const int count = static_cast<int>(cameras_.size());
    for (int i = 0; i < count; ++i) {
      frames[i] =
          cameras_[i]->MakeFrame(instant->GetAt(i), any != nullptr ? any->frame_id : 0, time);
    }
    // Each camera refills a single frame, so the engine has to take what it needs before the next
    // instant.
    engine_.AddFrames(0, count, frames.data(), time);
    with_one_marker += engine_.mostCamerasSeeOneObject;
  }
  // Strictly more than half: 226 of 450 instants suffice, 225 don't, and an empty take gives
  // false.
  return 2 * with_one_marker > std::ssize(take.frames);
}

void WandTakeCalibration::ThrowIfFailed() const {
  if (engine_.GetState() == WandState::kError) throw WandCalibrationError(engine_.ErrorText());
}

WandTakeCalibration::Result WandTakeCalibration::Solve() {
  // This thread then polls every 10 ms. It sets no time limit of its own, as the clock's limit on
  // sweeps ends the solver.
  engine_.StartSolver();
  while (engine_.IsSolverRunning()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  ThrowIfFailed();

  Result result{{}, engine_.GetDisplay()};
  const CWandDisplayStore& figures = result.figures;
  // A mean error of 0.5 pixels or more, or a wand error of 5 mm or more, is refused, and so is
  // NaN.
  if (!figures.HasSolution() || IsRatedPoor(WandErrorRating(figures.meanError)) ||
      IsRatedPoor(WandLengthRating(figures.meanWandErrorMm))) {
    const std::string advice = AdviseOnResult(figures);
    throw WandCalibrationError(
        Format("The result is poor, with a mean error of %.3f pixels and a wand error of %.3f mm. ",
               figures.meanError, figures.meanWandErrorMm) +
        (advice.empty() ? "Wave the wand again, evenly through the whole volume." : advice));
  }
  // Going through cameras_ gives the order of the take, whatever order the figures have. The
  // figures must list each of these serials.
  for (const auto& camera : cameras_) {
    result.cameras.push_back(MakeSolvedCamera(
        *std::ranges::find(figures.cameras, camera->Serial(), &CWandCameraDisplay::serial)));
  }
  return result;
}
