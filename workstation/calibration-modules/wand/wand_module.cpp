/*
 * Connects the wand engine with the host's frames, the module's windows and the document's
 * cameras. Frames go to the engine while it collects samples; Update then brings the solver's
 * progress to the cameras, until the operator applies the result or gives it up. The engine can be
 * absent, so methods ask for it anew and do without it if there is none. The calibrations in
 * before_ tie the steps together: they are kept when progress first reaches the cameras, put back
 * on a pause, an error or a reset, and dropped once a result is applied.
 */
#include "workstation/calibration-modules/wand/wand_module.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "camera-library/core/modules/frame_group.h"
#include "camera-library/devices/camera.h"
#include "workstation/calibration-modules/modules/module_interface.h"
#include "workstation/calibration-modules/wand/reprojection_error.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruct_3d.h"

namespace {

// Shared by all modules of the process. While it is empty, GetWindows gives null and the module
// works without windows.
cModuleCorvCalibration::WindowMaker wand_window_maker;

// Picks out devices that give the timing but no image. A frame whose camera is null or of another
// type fails the cast and counts as an ordinary one.
bool OnlySynchronises(const Vistrel::Frame& frame) {
  const auto* const device = dynamic_cast<const Vistrel::Camera*>(frame.GetCamera());
  return device != nullptr && !device->IsCamera() && device->IsSyncAuthority();
}

void StoreReprojectionErrors(const CWandDisplayStore& solution) {
  for (const CWandCameraDisplay& solved : solution.cameras) {
    // A solved camera that the document doesn't know is passed over.
    if (const auto camera = DocFindCamera(solved.serial, true)) {
      StoreReprojectionError(solved, *camera);
    }
  }
}

// To be called after the calibrations have changed, since a running reconstruction loads them
// again here.
void FollowChangedCameras() {
  NoteChange(Change::kCalibrations);
  if (CReconstruct3D::IsRunning()) CReconstruct3D::ReloadCameras();
}

}  // namespace

void cModuleCorvCalibration::SetWindowMaker(WindowMaker maker) {
  wand_window_maker = std::move(maker);
}

cModuleCorvCalibration::~cModuleCorvCalibration() = default;

// --- Frames ---

void cModuleCorvCalibration::IncomingFrames(double time_stamp, int camera_group, int count,
                                            Vistrel::Frame* const* frames) {
  // Without an engine the frames are dropped, not kept for later.
  if (const LockedWandEngine engine = holder_.TryEngine()) {
    engine->AddFrames(camera_group, count, frames, time_stamp);
  }
}

void cModuleCorvCalibration::OnFrameGroup(int camera_group, const Vistrel::FrameGroup& group) {
  const LockedWandEngine engine = holder_.TryEngine();
  // Leaves before a frame is fetched, so there is nothing to release on this path.
  if (!engine || engine->GetState() != WandState::kWanding) return;
  // Holds as many frames as a group can have, so the count below can't run past it.
  std::array<Vistrel::Frame*, Vistrel::FrameGroup::kMaxFrames> frames;
  int count = 0;
  for (int i = 0; i < group.Count(); ++i) {
    Vistrel::Frame* const frame = group.GetFrame(i);
    // The frames kept are packed to the front: if the first of three only synchronises, the others
    // land at 0 and 1. The release below applies to skipped frames too, as each was fetched.
    if (!OnlySynchronises(*frame)) frames[count++] = frame;
    frame->Release();  // The group keeps it.
  }
  if (count > 0) engine->AddFrames(camera_group, count, frames.data(), group.TimeStamp());
}

// --- Windows ---

WandModuleWindows* cModuleCorvCalibration::GetWindows() {
  // Made on first demand and then kept; setting another maker later doesn't replace windows that
  // exist.
  if (windows_ == nullptr && wand_window_maker) windows_ = wand_window_maker(*this);
  return windows_.get();
}

QWidget* cModuleCorvCalibration::CreateModuleWindow(QWidget* parent) {
  WandModuleWindows* const windows = GetWindows();
  return windows != nullptr ? windows->GetTabView(parent) : nullptr;
}

QWidget* cModuleCorvCalibration::GetDialogForPage(int id, QWidget* parent) {
  // Tested before GetWindows, so that a foreign ID doesn't create the windows.
  if (id != kCalibrationDialog && id != kGroundPlaneDialog) return nullptr;
  WandModuleWindows* const windows = GetWindows();
  if (windows == nullptr) return nullptr;
  return id == kCalibrationDialog ? windows->GetCalibrationDialog(parent)
                                  : windows->GetGroundPlaneDialog(parent);
}

void cModuleCorvCalibration::OnSettingsChanged() {
  // Looks at the member and not at GetWindows, because a mere notice shouldn't create windows.
  if (windows_ == nullptr) return;
  windows_->ReloadSettingsGrid();
  windows_->RefreshStatus();
}

void cModuleCorvCalibration::ReservedNoticeB() {
  if (windows_ != nullptr) windows_->ReloadSettingsGrid();
}

void cModuleCorvCalibration::Update() {
  if (windows_ != nullptr) windows_->RefreshStatus();
  ApplyProgress();
}

void cModuleCorvCalibration::ApplyProgress() {
  const LockedWandEngine engine = GetEngine();
  if (!engine) return;
  // Progress already given to the cameras is taken back when the solver fails.
  if (engine->GetState() == WandState::kError) return RestoreCameras();
  // The states are numbered in the order of the work, so this passes over everything up to the end
  // of wanding.
  if (engine->GetState() < WandState::kInitialPosition) return;
  std::optional<KeptCalibrations> present;
  // Taken before the engine can touch the cameras, but kept only if it then does. Once before_ is
  // filled no other is taken, as that would hold the solver's own progress and not what the
  // cameras had at first.
  if (!before_) present.emplace();
  if (!engine->ApplyPeriodically()) return;
  if (present) before_ = std::move(present);
  StoreReprojectionErrors(engine->GetDisplay());
  FollowChangedCameras();
}

// --- What the operator does ---

void cModuleCorvCalibration::SetSettings(const CWandCalibrationSettings& settings) {
  constexpr double kSameLength = 1e-6;  // metres; the rows of the panel round
  // Both sides of the comparison are read back from the module, so it sees what was really stored.
  const CWandCalibrationSettings before = GetSettings();
  holder_.AssignSettings(settings);
  const CWandCalibrationSettings now = GetSettings();
  const LockedWandEngine engine = GetEngine();
  if (!engine) return;
  // With the wand's length and offset unchanged, only another calibration type can still call for
  // a new solution.
  if (std::abs(now.wandLength - before.wandLength) < kSameLength &&
      std::abs(now.GetNearerOffset() - before.GetNearerOffset()) < kSameLength) {
    if (now.calibrationType == before.calibrationType) return;
    // What was applied and owes nothing to the cameras' former calibration has nothing to gain from
    // another type: that one is for the next wanding.
    if (engine->IsAccepted() && engine->GetDisplay().formerWandLengthMm == 0) return;
  }
  // Asked before the solution is withdrawn, so that a solver is restarted only if it was running.
  // The cameras get their former calibrations back in between, and the new run doesn't start with
  // the withdrawn ones in place.
  const bool was_solving = engine->IsSolverRunning();
  engine->WithdrawSolution();
  RestoreCameras();
  if (was_solving) engine->StartSolver();
}

void cModuleCorvCalibration::StartWanding(std::shared_ptr<WandClock> clock) {
  GetModuleHost().StartWandRecording();
  // A note belongs to the result before this wanding.
  resultNote.clear();
  holder_.StartOrToggleWanding(std::move(clock));
}

void cModuleCorvCalibration::Calculate() {
  resultNote.clear();
  if (const LockedWandEngine engine = GetEngine()) {
    // A toggle: a call during a run stops it and doesn't begin another.
    engine->IsSolverRunning() ? engine->StopSolver() : engine->StartSolver();
  }
}

void cModuleCorvCalibration::Pause() {
  if (const LockedWandEngine engine = GetEngine()) {
    // Guarded by the state, because toggling at another time could start the wanding again.
    if (engine->GetState() == WandState::kWanding) engine->ToggleWanding();
    engine->StopSolver();
  }
  // Follows the stop of the solver, and is done even without an engine.
  RestoreCameras();
}

void cModuleCorvCalibration::Resume() {
  WandState state = WandState::kReady;
  // Only the state is copied out. The handle ends with this statement, before DiscardEngine
  // destroys the engine.
  if (const LockedWandEngine engine = GetEngine()) state = engine->GetState();
  if (state == WandState::kError) DiscardEngine();
  // Calculate toggles, so this relies on the solver being stopped, as Pause leaves it.
  if (state == WandState::kInitialPosition) Calculate();
}

bool cModuleCorvCalibration::HasResult() const {
  const LockedWandEngine engine = GetEngine();
  return engine && HasResult(*engine);
}

bool cModuleCorvCalibration::HasResult(const CWandCalibrationEngine& engine) {
  const WandState state = engine.GetState();
  // The phase alone isn't enough: the figures must hold a solution as well. A completed or failed
  // calibration is outside the range.
  return state >= WandState::kRefineInitialSolution && state <= WandState::kGlobalFinal &&
         engine.GetDisplay().HasSolution();
}

bool cModuleCorvCalibration::IsResultApplied() const {
  const LockedWandEngine engine = GetEngine();
  return engine && engine->IsAccepted();
}

std::optional<CWandDisplayStore> cModuleCorvCalibration::StopForResult() {
  const LockedWandEngine engine = GetEngine();
  if (!engine || !HasResult(*engine)) return {};
  // Stopped before the quality is computed, so that the returned copy describes one solution that
  // no longer changes.
  engine->StopSolver();
  engine->ComputeWandingQuality();
  return engine->GetDisplay();
}

bool cModuleCorvCalibration::ApplyResult(float residual) {
  const LockedWandEngine engine = GetEngine();
  if (!engine || !engine->ApplyToCameras(residual)) return false;
  // From here on the result is the cameras' own calibration, and a later pause or reset has
  // nothing to put back.
  before_.reset();
  const CWandDisplayStore& result = engine->GetDisplay();
  StoreReprojectionErrors(result);
  std::vector<int32_t> fitting;
  // Runs through the document's cameras until the index gives none.
  for (int i = 0; const auto camera = DocGetCamera(i, kAnyCamera, false); ++i) {
    const bool is_solved =
        std::ranges::count(result.cameras, camera->GetId(), &CWandCameraDisplay::serial) > 0;
    // If the result keeps the world, cameras that weren't solved still fit it and are listed too;
    // otherwise only the solved ones are.
    if (is_solved || result.KeepsWorld()) fitting.push_back(camera->GetId());
  }
  DocTakeOverCalibration(fitting);
  if (!CReconstruct3D::IsRunning()) CReconstruct3D::Start();
  FollowChangedCameras();
  return true;
}

void cModuleCorvCalibration::Reset() {
  // The cameras' first frames are reconstructed with what they had before.
  DiscardEngine();
  GetModuleHost().FinishWanding();
}

void cModuleCorvCalibration::DiscardEngine() {
  resultNote.clear();
  // The engine goes before the cameras are restored, so that no progress of it can be applied over
  // them.
  holder_.DestroyEngine();
  RestoreCameras();
}

void cModuleCorvCalibration::RestoreCameras() {
  // Without kept calibrations there is nothing to undo, so callers needn't check first and a
  // second call does nothing.
  if (!before_) return;
  before_->Restore();
  // Emptied so that the next progress keeps a new set.
  before_.reset();
  FollowChangedCameras();
}

// --- Queries ---

bool cModuleCorvCalibration::IsWanding() const {
  const LockedWandEngine engine = GetEngine();
  return engine && engine->GetState() == WandState::kWanding;
}

// Without an engine, this and the queries below answer as if nothing had been sampled: zero here,
// an empty value or list there.
int cModuleCorvCalibration::SampleCount(int serial) const {
  const LockedWandEngine engine = GetEngine();
  return engine ? engine->GetSampleCount(serial) : 0;
}

std::optional<WandObservation> cModuleCorvCalibration::GetSample(int serial, int n) const {
  const LockedWandEngine engine = GetEngine();
  return engine ? engine->GetWandSample(serial, n) : std::nullopt;
}

std::optional<WandImagePoints> cModuleCorvCalibration::GetSampleOfGroup(int serial,
                                                                        int group_index) const {
  const LockedWandEngine engine = GetEngine();
  return engine ? engine->GetWandSampleOfGroup(serial, group_index) : std::nullopt;
}

std::vector<WandObservation> cModuleCorvCalibration::GetRecentSamples(int serial,
                                                                      int max_count) const {
  const LockedWandEngine engine = GetEngine();
  return engine ? engine->GetRecentWandSamples(serial, max_count) : std::vector<WandObservation>();
}
