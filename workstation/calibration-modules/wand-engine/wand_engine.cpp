/*
 * Takes one calibration from the wanding through solving to an applied result. The samples are
 * looked up by a camera's serial number in the session, which the engine shares with its solver.
 * StartSolver prepares that session and then runs the solver on a thread, whose published progress
 * GetDisplay copies and ApplyToCameras hands to the workstation's cameras. Complete and
 * WithdrawSolution end that thread before they change the outcome. Comparisons with < and > rely
 * on the order of the WandState values, in which wanding comes before solving.
 */
#include "workstation/calibration-modules/wand-engine/wand_engine.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <ranges>
#include <utility>

#include "camera-library/core/frames/camera_traits.h"
#include "camera-library/devices/camera.h"
#include "workstation/base/text.h"
#include "workstation/calibration-modules/modules/module_interface.h"
#include "workstation/calibration-modules/wand-engine/wand_session.h"
#include "workstation/calibration-modules/wand-engine/wand_solver.h"

namespace {

bool WandsInPrecisionMode(const Vistrel::Camera& camera) {
  return Vistrel::TraitsOf(camera.Revision()).wands_in_precision_mode;
}

// Three points of two coordinates fill the six places exactly: A (10, 20), middle (30, 40) and B
// (60, 80) become 10, 20, 30, 40, 60, 80.
WandObservation ObservationOf(const CWandSample& sample) {
  WandObservation observation{sample.groupIndex};
  float* coordinate = observation.points.data();
  for (const WandPixel& point : {sample.ends[kEndA], sample.middle, sample.ends[kEndB]}) {
    *coordinate++ = static_cast<float>(point.x);
    *coordinate++ = static_cast<float>(point.y);
  }
  return observation;
}

// Only for users who may. The priorities of ThreadInfo are real-time ones, with which a thread that
// never rests would starve the window that is to stop it.
void FavourThisThread(int steps) {
  // On Linux a thread ID given to PRIO_PROCESS changes that thread alone. A lower nice value means
  // more processor time, hence the subtraction: with 2 steps, 0 becomes -2.
  const id_t thread = gettid();
  setpriority(PRIO_PROCESS, thread, getpriority(PRIO_PROCESS, thread) - std::clamp(steps, 0, 2));
}

}  // namespace

// The session must exist before the solver, which refers to it, and before the clock is asked.
// Members are initialised in the order of their declaration, so that order in the class matters.
CWandCalibrationEngine::CWandCalibrationEngine(SharedWandSettings& settings,
                                               std::shared_ptr<WandClock> clock)
    : session_(std::make_unique<WandSession>(
          settings, clock != nullptr ? std::move(clock) : std::make_shared<WandClock>())),
      solver_(std::make_unique<WandSolver>(*session_)),
      grade_time_(session_->clock->Now()),
      apply_time_(grade_time_) {
  session_->published.colours = {CoverageColour(1, kOuterShade), CoverageColour(1, kInnerShade),
                                 0xDCDCDC, 0xAAAAAA};
}

// The thread's function uses the members of this object, so it has to end before they are
// destroyed.
CWandCalibrationEngine::~CWandCalibrationEngine() { StopSolver(); }

WandState CWandCalibrationEngine::GetState() const { return session_->state; }

WandError CWandCalibrationEngine::GetErrorCode() const { return session_->errorCode; }

// With error camera 3 the text begins with "Camera 3: "; 0 or less names no camera.
std::string CWandCalibrationEngine::ErrorText() const {
  const int camera = session_->errorCamera;
  return (camera > 0 ? Format("Camera %d: ", camera) : "") + WandErrorText(GetErrorCode());
}

// The copy is made while the lock is held, so the caller can keep reading it while the solver
// publishes anew.
CWandDisplayStore CWandCalibrationEngine::GetDisplay() const {
  std::lock_guard guard(session_->engineLock);
  return session_->published;
}

WandColour CWandCalibrationEngine::LevelColour(int index, int shade) const {
  return GradeColour(index, session_->settings.Get().level, shade);
}

// --- Wanding ---

void CWandCalibrationEngine::ToggleWanding() {
  // Read once for both tests: if the second one read the state again, it would undo what the first
  // has just set.
  const WandState state = GetState();
  if (state == WandState::kWanding) session_->state = WandState::kWandingComplete;
  if (state == WandState::kWandingComplete) session_->state = WandState::kWanding;
}

CWandCameraRecord* CWandCalibrationEngine::FindCamera(int serial) const {
  const auto found = std::ranges::find(session_->cameras, serial, &CWandCameraRecord::serial);
  return found != session_->cameras.end() ? found->get() : nullptr;
}

int CWandCalibrationEngine::GetSampleCount(int serial) const {
  const CWandCameraRecord* const camera = FindCamera(serial);
  return camera != nullptr ? static_cast<int>(camera->samples.size()) : 0;
}

// Groups in which the wand wasn't found don't count towards n. Of a found, a missed and a found
// sample, n = 1 gives the third. An n beyond the last found one gives nothing.
std::optional<WandObservation> CWandCalibrationEngine::GetWandSample(int serial, int n) const {
  const CWandCameraRecord* const camera = FindCamera(serial);
  if (camera == nullptr || camera->samples.empty()) return {};
  if (n < 0 && camera->samples.back().found) return ObservationOf(camera->samples.back());
  if (n < 0) return {};
  for (const CWandSample& sample : camera->samples) {
    // The order of the two tests matters, since n is only lowered for a sample that was found.
    if (sample.found && n-- == 0) return ObservationOf(sample);
  }
  return {};
}

// The binary search needs the samples in ascending order of their group index. It yields the first
// one that isn't below the wanted group, which may belong to a later group, so the index is
// compared again.
std::optional<WandImagePoints> CWandCalibrationEngine::GetWandSampleOfGroup(int serial,
                                                                            int group_index) const {
  const CWandCameraRecord* const camera = FindCamera(serial);
  if (camera == nullptr) return {};
  const auto sample =
      std::ranges::lower_bound(camera->samples, group_index, {}, &CWandSample::groupIndex);
  if (sample == camera->samples.end() || sample->groupIndex != group_index || !sample->found) {
    return {};
  }
  return ObservationOf(*sample).points;
}

std::vector<WandObservation> CWandCalibrationEngine::GetRecentWandSamples(int serial,
                                                                          int max_count) const {
  std::vector<WandObservation> recent;
  const CWandCameraRecord* const camera = FindCamera(serial);
  if (camera == nullptr) return recent;
  for (const CWandSample& sample : std::views::reverse(camera->samples)) {
    // The limit by foundCount ends the walk once all found samples are taken, instead of going on
    // through older groups without the wand. A max_count of 0 or less gives an empty list.
    if (std::ssize(recent) >= std::min(max_count, camera->foundCount)) break;
    if (sample.found) recent.push_back(ObservationOf(sample));
  }
  return recent;
}

bool CWandCalibrationEngine::NeedsObjectMode() const {
  return std::ranges::any_of(session_->cameras, [](const auto& record) {
    return WandsInPrecisionMode(record->camera) &&
           record->camera.VideoType() != eVideoMode::kObject;
  });
}

// Cameras that don't wand in precision mode keep their video type. The host is told once, after
// the loop.
void CWandCalibrationEngine::SetRevision21VideoType(eVideoMode type) {
  for (const auto& record : session_->cameras) {
    if (WandsInPrecisionMode(record->camera)) record->camera.SetVideoType(type);
  }
  GetModuleHost().CalibrationChanged();
}

// --- Solving ---

void CWandCalibrationEngine::StartSolver() {
  if (IsSolverRunning()) return;
  GetModuleHost().StopCameras();
  // Only the first start after the wanding comes in here; the state set here then also meets the
  // next condition.
  if (GetState() <= WandState::kWandingComplete) {
    session_->state = WandState::kInitialPosition;
    for (size_t i = 0; i < session_->cameras.size(); ++i) ShowCoverage(i);  // the final counts
  }
  // What is refined is what the cameras have now, also when that was chosen after the wanding.
  if (GetState() == WandState::kInitialPosition &&
      session_->settings.Get().calibrationType != CWandCalibrationSettings::kFull) {
    ReloadCameraCalibrations();
  }
  // The thread starts last, because ReloadCameraCalibrations does nothing once it runs.
  solver_thread_.StartThread([this](ThreadInfo&) { SolverThreadEntry(); });
}

void CWandCalibrationEngine::SolverThreadEntry() {
  FavourThisThread(session_->settings.Get().solverPriority);
  {
    // The lock is held only to note the start, not during Solve, or GetSolveTime would block until
    // the solver ends.
    std::lock_guard guard(solver_lock_);
    solve_start_ = session_->clock->Now();
  }
  solver_->Solve(solver_thread_);
  {
    // Adding the run and clearing its start under one lock keeps GetSolveTime from counting it
    // twice or missing it. After runs of 10 and 5 seconds the total is 15.
    std::lock_guard guard(solver_lock_);
    total_solve_time_ += session_->clock->Now() - *std::exchange(solve_start_, {});
  }
  GetModuleHost().CalibrationChanged();
}

void CWandCalibrationEngine::StopSolver() { solver_thread_.StopThread(); }

double CWandCalibrationEngine::GetSolveTime() const {
  std::lock_guard guard(solver_lock_);
  return total_solve_time_ + (solve_start_ ? session_->clock->Now() - *solve_start_ : 0);
}

// An error stays visible, and nothing is accepted then. The state is set after the thread has
// ended, so the solver can't replace it.
void CWandCalibrationEngine::Complete() {
  StopSolver();
  if (GetState() == WandState::kError) return;
  session_->state = WandState::kComplete;
  is_accepted_ = true;
}

void CWandCalibrationEngine::WithdrawSolution() {
  if (GetState() <= WandState::kWandingComplete || GetState() == WandState::kError) return;
  // The thread works in the solver that is replaced below, so it must have ended first.
  StopSolver();
  for (const auto& record : session_->cameras) record->selected.clear();
  solver_ = std::make_unique<WandSolver>(*session_);
  is_accepted_ = false;
  session_->originLocked = false;
  session_->state = WandState::kInitialPosition;
  std::lock_guard guard(session_->engineLock);
  session_->published.state = session_->state;
  // Without solved cameras HasSolution is false, so ApplyToCameras hands out nothing until the
  // solver has published anew.
  for (CWandCameraDisplay& camera : session_->published.cameras) camera.solved = false;
}

void CWandCalibrationEngine::ComputeWandingQuality() {
  if (IsSolverRunning()) return;
  // Measured before the lock is taken, so that readers of the display wait only for the
  // assignment.
  const WandingQuality quality = MeasureWandingQuality(session_->cameras);
  std::lock_guard guard(session_->engineLock);
  session_->published.wandingQuality = quality;
}

void CWandCalibrationEngine::ReloadCameraCalibrations() {
  if (IsSolverRunning()) return;
  for (const auto& record : session_->cameras) record->LoadCalibration();
}

// Holds until WithdrawSolution unlocks the origin again.
void CWandCalibrationEngine::LockOrigin() { session_->originLocked = true; }

bool CWandCalibrationEngine::ApplyToCameras(float residual) {
  // Held through the whole loop, so that all cameras get their parts from the same published
  // solution.
  std::lock_guard guard(session_->engineLock);
  if (!session_->published.HasSolution()) return false;
  bool has_reached_any = false;
  for (const CWandCameraDisplay& display : session_->published.cameras) {
    const auto [lens, position, orientation] = display.GetParts();
    // Unlike ||, this operator still makes the call after an earlier camera was reached, so no
    // camera is left out.
    has_reached_any |=
        GetModuleHost().SetCameraCalibration(display.camera, lens, position, orientation, residual);
  }
  return has_reached_any;
}

bool CWandCalibrationEngine::ApplyPeriodically() {
  const WandState state = GetState();
  const double now = session_->clock->Now();
  if (session_->settings.Get().applyResult != CWandCalibrationSettings::kContinuous ||
      state < WandState::kInitialPosition || state > WandState::kGlobalFinal ||
      now - apply_time_ <= 1) {
    return false;
  }
  // Set before the attempt, so one that fails also waits more than a second for the next.
  apply_time_ = now;
  return ApplyToCameras(0);
}
