/*
 * Finds the cameras' poses and lenses from their wand samples, in phases that the session's state
 * names. Single-camera estimates are chained along a hierarchy, then each camera is refined
 * against fixed markers, and then global rounds adjust all cameras together and end with searches
 * in which the markers follow each camera. The phases work on the camera records in place, while
 * the markers and their statistics follow only when they are triangulated or evaluated, so the
 * order of those calls matters. Solutions are set aside as copies to return to. What the display
 * shows is replaced under engineLock.
 */
#include "workstation/calibration-modules/wand-engine/wand_solver.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <utility>

#include "workstation/calibration-modules/wand-engine/camera_search.h"
#include "workstation/calibration-modules/wand-engine/initial_estimate.h"
#include "workstation/calibration-modules/wand-engine/sample_selection.h"
#include "workstation/calibration-modules/wand-engine/wand_adjustment.h"

namespace {

using WandSettings = CWandCalibrationSettings;

constexpr int kChosenLens = -1;  // as the option of SetInitialIntrinsics
constexpr LineSearchSteps kSweepSteps{1, 100, 1e-10, 1000};
constexpr LineSearchSteps kFinalSteps{0.1, 10, 1e-13, 100};
constexpr int kSweepsPerRecentring = 50;
constexpr double kPoorError = 1;  // pixels; a result with it has no colour
// The global phase has stalled when so many seconds haven't brought one percent.
constexpr double kStallTime = 15;

// Pixels are square unless two focal lengths are really better.
template <typename Cost>
void PreferEqualFocalLengths(CWandCameraPose& camera, Cost cost) {
  const double fx = camera.GetModel().lens.fx, fy = camera.GetModel().lens.fy;
  const auto cost_of = [&](double x, double y) {
    camera.SetFocalLengths(x, y);
    return cost(camera.GetModel());
  };
  // Each trial leaves its focal lengths in the camera, so both_x has to come last: when it wins or
  // ties, nothing more is set. Two focal lengths must beat both equal pairs strictly; with costs
  // of 5.0 apart, 5.0 for both_x and 5.2 for both_y, the camera keeps fx twice.
  const double apart = cost_of(fx, fy), both_y = cost_of(fy, fy), both_x = cost_of(fx, fx);
  if (apart < both_x && apart < both_y) return camera.SetFocalLengths(fx, fy);
  if (both_y < both_x) camera.SetFocalLengths(fy, fy);
}

void ShowSolution(const CWandCameraRecord& camera, CWandCameraDisplay& display) {
  const WandLens& lens = camera.lens;
  display.solved = true;
  display.meanReprojectionError = static_cast<float>(camera.meanReprojectionError);
  display.reprojectionDeviation = static_cast<float>(camera.reprojectionDeviation);
  // Pixels become a share of the image and then of the imager: 640 of 1280 pixels on an imager
  // width of 0.006 give 3.
  display.focalLengthX = static_cast<float>(lens.fx / lens.imageWidth * lens.imagerWidth * 1000);
  display.focalLengthY = static_cast<float>(lens.fy / lens.imageHeight * lens.imagerHeight * 1000);
  display.camera = &camera.camera;
  display.model = camera;
  display.colour = CoverageColour(camera.meanReprojectionError, kInnerShade);
  display.samples.clear();
  for (const SelectedWandSample& sample : camera.selected) {
    if (!sample.IsMeasured() || display.samples.size() == CWandCameraDisplay::kMaxSamples) continue;
    display.samples.push_back({sample.corrected, sample.projections, sample.singleCamera});
  }
}

}  // namespace

void WandSolver::Solve(ThreadInfo& thread) {
  thread_ = &thread;
  settings_ = session_.settings.Get();
  display_time_ = session_.clock->Now();
  // Not when it goes on: then the cameras have moved.
  const bool begins_to_refine =
      Refines() && IsAt(WandState::kInitialPosition, WandState::kInitialPosition);
  // While world_ is empty, Recentre puts the origin in the middle of the wanding; once it is
  // filled, Recentre returns the cameras to it instead. So it must be taken before the initial
  // phase moves anything.
  if (session_.originLocked || begins_to_refine) world_ = GetSolution();
  // A phase that succeeds enters the next state, so one call can run through all of them, and a
  // later call goes on from the state that was reached.
  if (IsAt(WandState::kInitialPosition, WandState::kInitialPosition)) RunInitialPhase();
  if (IsAt(WandState::kRefineInitialSolution, WandState::kRefineInitialSolution)) RunRefinement();
  for (bool is_first = true; IsAt(WandState::kGlobalInitial, WandState::kGlobalFinal);
       is_first = false) {
    RunGlobalRound(is_first);
  }
}

// False in any state once it is to stop.
bool WandSolver::IsAt(WandState first, WandState last) const {
  // Read once, so that both comparisons see the same state. They rely on the states being declared
  // in the order of the phases.
  const WandState state = session_.state;
  return first <= state && state <= last && !thread_->StopRequested();
}

// Without any calibration there is nothing to refine.
bool WandSolver::Refines() const {
  return settings_.calibrationType == WandSettings::kRefine &&
         std::ranges::any_of(cameras_, [](const auto& camera) { return camera->isCalibrated; });
}

void WandSolver::EnterState(WandState state) {
  session_.state = state;
  // RunRefinement counts against its limit with this and doesn't reset it, so a refinement that is
  // stopped and resumed doesn't get its full number of sweeps again.
  phase_iteration_ = 0;
}

WandSolver::Solution WandSolver::GetSolution() const {
  Solution solution;
  for (const auto& camera : cameras_) solution.push_back(*camera);
  return solution;
}

void WandSolver::SetSolution(const Solution& solution) {
  // Entry i goes to camera i, so the cameras must be those of the copy, in the same order. The
  // markers and errors still belong to the former models until they are evaluated again.
  for (size_t i = 0; i < cameras_.size(); ++i) cameras_[i]->SetModel(solution[i]);
}

// --- Initial Position ---

void WandSolver::RunInitialPhase() {
  if (cameras_.empty()) return session_.Fail(WandError::kNoCameras);
  const bool refines = Refines();
  // A refinement without any calibrated camera becomes a full calibration, because Refines is
  // false then.
  const bool is_full = !refines && settings_.calibrationType != WandSettings::kVisualizeOnly;
  const Solution before = GetSolution();
  // Has to be measured before the poses change. A full calibration has no former length and stores
  // 0.
  former_wand_length_ = is_full ? 0 : MeasureWandLength(cameras_);
  chosen_level_ = settings_.level;
  chosen_lens_option_ = is_full ? settings_.lensOption : WandSettings::kStoredLens;
  if (is_full) ResetPoses();
  // What one camera can tell depends on the wand, whose size may have been corrected meanwhile.
  for (const auto& camera : cameras_) {
    for (CWandSample& sample : camera->samples) sample.singlePoseValid = true;
  }
  EstimateSingleCameraPoses();

  const WandCovisibility covisibility(cameras_);
  // A calibrated root stays; otherwise the first calibrated camera takes its place. The loop ends
  // because Refines has found at least one.
  int root = FindRootCamera(covisibility);
  // The others are placed by it.
  for (int i = 0; refines && !cameras_[root]->isCalibrated; ++i) root = i;
  const auto hierarchy = BuildHierarchy(covisibility, root);
  if (!hierarchy) return session_.Fail(WandError::kNoHierarchy);
  if (is_full) PlaceCameras(*hierarchy);
  if (refines) PlaceNewCameras(*hierarchy);
  const bool has_samples = SelectForLevel();
  if (is_full && has_samples) JoinCameras();
  // Comes before the check for too few samples, so that a stop at this point leaves the state
  // alone instead of setting an error.
  if (thread_->StopRequested()) {
    // The next start begins this phase anew.
    SetSolution(before);
    for (const auto& camera : cameras_) camera->selected.clear();
    return;
  }

  if (!has_samples) return session_.Fail(WandError::kTooFewSamples);
  markers_.Triangulate();
  if (markers_.GetMarkers().empty()) return session_.Fail(WandError::kNoData);
  if (is_full) {
    EnterState(WandState::kRefineInitialSolution);
    Recentre();
    PublishMarkers();
    // Recentre may have moved the cameras, and PublishMarkers has left the wand's errors of all
    // samples. This brings both back to the selected samples.
    markers_.Triangulate();
    return;
  }
  PublishMarkers();
  // What is still to be refined would be called poor, and another wave be asked for.
  if (refines) return EnterState(WandState::kGlobalInitial);
  EnterState(WandState::kComplete);
  // No Triangulate comes between, so the wand errors shown are those of all samples.
  PublishResults();
}

void WandSolver::PlaceCameras(const WandHierarchy& hierarchy) {
  if (chosen_lens_option_ != WandSettings::kAutoSelectLens) {
    return PlaceWithLens(hierarchy, kChosenLens);
  }
  // The right lens is that with which the wand comes out nearest to its length.
  std::array<double, 4> costs{};
  // Trials 2 to 0 are the narrow, wide and normal lens. Trial 3 takes the narrow lens too, and its
  // cost isn't compared. After a stop the costs of lenses not tried are still 0, but
  // RunInitialPhase then puts the former solution back.
  for (int trial = 3; trial >= 0 && !thread_->StopRequested(); --trial) {
    PlaceWithLens(hierarchy, std::min<int>(trial, WandSettings::kNarrowLens));
    SelectPairSamples(cameras_, hierarchy, settings_.maxSelected, random_);
    markers_.Triangulate();
    costs[trial] = markers_.GetStatistics().meanSquareWandErrorMm2;
  }
  // The index is the lens option itself: costs of 9, 4 and 16 choose 1, the wide lens.
  const auto option =
      static_cast<int>(std::min_element(costs.begin(), costs.begin() + 3) - costs.begin());
  // The last trial has left the normal lens in the cameras, so the chosen one is placed once more.
  PlaceWithLens(hierarchy, option);
  chosen_lens_option_ = option;
}

void WandSolver::PlaceWithLens(const WandHierarchy& hierarchy, int option) {
  // Nothing of an earlier trial may remain. The samples' poses are estimated after the lens is
  // set, and the cameras are then joined from them.
  ResetPoses();
  SetInitialIntrinsics(cameras_, option, chosen_lens_option_, settings_);
  for (const auto& camera : cameras_) camera->selected.clear();
  EstimateSingleCameraPoses();
  BuildInitialPoses(cameras_, hierarchy);
}

// Those without a calibration, beside the others: roughly, as if they had been pushed.
void WandSolver::PlaceNewCameras(const WandHierarchy& hierarchy) {
  const Solution known = GetSolution();
  ResetPoses();
  EstimateSingleCameraPoses();
  // Puts the calibrated cameras back where they were; the reset was only for the estimates. A new
  // camera that is a parent must be placed by an earlier link than its children.
  SetSolution(known);
  for (const auto& [parent, child] : hierarchy.links) {
    if (!cameras_[child]->isCalibrated) EstimateRelativePose(*cameras_[parent], *cameras_[child]);
  }
}

// What single cameras tell of a wand that is many metres away is rough, and the search would lose
// its way from there, as it would among samples of a wand's reflection.
void WandSolver::JoinCameras() {
  constexpr int kFewestViews = 20;
  // One size serves for all cameras, since their selections run parallel by frame group.
  const size_t wanted = cameras_[0]->selected.size();
  EnrichSelection(cameras_, kFewestViews, settings_.maxSelected);
  markers_.Triangulate();
  markers_.Reject(AdjustPoses(cameras_, markers_.GetMarkers(), settings_, *thread_));
  // The added views served only the adjustment. With 100 groups before and 130 after, the last 30
  // go again. The markers still refer to them until the caller triangulates.
  for (const auto& camera : cameras_) camera->selected.resize(wanted);
}

void WandSolver::ResetPoses() {
  for (const auto& camera : cameras_) camera->pose = {};
}

void WandSolver::EstimateSingleCameraPoses() {
  for (const auto& camera : cameras_) camera->ComputeSamplePoses(settings_);
}

bool WandSolver::SelectForLevel() {
  return SelectSamples(cameras_, WandSampleBudget(chosen_level_, CountCameras()),
                       settings_.maxSelected, random_);
}

// --- Refine Initial Solution ---

void WandSolver::RunRefinement() {
  // With 8 cameras the cameras are reseated every 18 sweeps, at sweeps 0, 18, 36, 54, 72 and 90,
  // and the limit is 92 sweeps.
  const int sweeps_per_seating = CountCameras() + 10;
  const int most_sweeps = 5 * CountCameras() + 52;
  Solution kept = GetSolution();
  double kept_worst = 1e20;  // ray errors
  double previous_worst = 9999999, previous_mean = 9999999;
  bool with_focal = false;
  bool has_converged = false;
  for (int sweep = 0; !has_converged && phase_iteration_ < most_sweeps;
       ++sweep, ++phase_iteration_) {
    // Taken anew for each sweep, so that the operator's changes have effect during the phase.
    settings_ = session_.settings.Get();
    SearchSweep(with_focal);
    if (thread_->StopRequested()) return;

    double worst = 0;
    bool are_all_better = true;
    for (const auto& camera : cameras_) {
      // A sweep is kept only if each camera's ray error is below the largest one of the kept
      // solution. With 3 kept, errors of 2 and 2.5 are taken and 2.5 becomes the new bound; 2 and
      // 4 are not, although one camera is better.
      const bool is_better = camera->rayError < kept_worst;
      if (is_better) worst = std::max(worst, camera->rayError);
      are_all_better &= is_better;
    }
    if (are_all_better) {
      kept = GetSolution();
      kept_worst = worst;
    }
    if (sweep % sweeps_per_seating != 0) continue;
    // The focal lengths are varied in every other stretch between two seatings, beginning after
    // sweep 0.
    with_focal = !with_focal;
    ReseatCameras();
    const double mean = markers_.GetStatistics().meanError;
    // Ends when the mean has fallen by less than 0.001 since the last seating while the worst has
    // grown: from 0.5000 to 0.4995 with the worst going from 2.0 to 2.1. The huge first values
    // keep the first seating from ending it.
    has_converged = mean - previous_mean > -0.001 && worst > previous_worst;
    previous_mean = mean;
    previous_worst = worst;
  }

  // The last sweeps and seatings may have made things worse than the kept solution.
  SetSolution(kept);
  {
    std::lock_guard guard(session_.engineLock);
    for (CWandCameraDisplay& display : session_.published.cameras) display.trialPositions.clear();
  }
  EnterState(WandState::kGlobalInitial);
  // Recentre reads the markers and then moves the cameras, so they are made before it, for the
  // kept solution, and again after it.
  markers_.Triangulate();
  Recentre();
  markers_.Triangulate();
  markers_.RejectOutliers();
  PublishMarkers();
}

// A camera that the search has led astray gets a new start.
void WandSolver::ReseatCameras() {
  // Undoes what the sweeps have done to the lenses. The poses stay until ReseatCamera finds better
  // ones.
  for (const auto& camera : cameras_) camera->lens = camera->initialLens;
  SetInitialIntrinsics(cameras_, kChosenLens, chosen_lens_option_, settings_);
  markers_.Triangulate();
  for (int i = 0; i < CountCameras() && !thread_->StopRequested(); ++i) ReseatCamera(i);
}

void WandSolver::ReseatCamera(int index) {
  CWandCameraRecord& camera = *cameras_[index];
  // This is the error of the last Triangulate, so the markers must be up to date on entry.
  const double error_before = camera.meanReprojectionError;
  const WandPose pose_before = camera.pose;
  std::vector<CWandPoseTrial> trials;
  if (const auto pose = EstimatePoseFromMarkers(camera, settings_, random_, trials)) {
    camera.pose = *pose;
    markers_.Triangulate();
    // Written so that an equal error, or one that isn't a number, also brings the old pose back.
    // The markers are then made anew, because the other cameras' errors have changed with them.
    if (!(camera.meanReprojectionError < error_before)) {
      camera.pose = pose_before;
      markers_.Triangulate();
    }
  }

  std::vector<Marker> positions;
  for (CWandPoseTrial& trial : trials) {
    // Relative to the pose that the camera has ended up with, whether new or old.
    positions.push_back(MarkerAt(trial.pose.position -= camera.pose.position));
  }
  std::lock_guard guard(session_.engineLock);
  session_.published.cameras.at(index).trialPositions = std::move(positions);
}

// --- Global Optimization ---

void WandSolver::RunGlobalRound(bool is_first) {
  // Describes the start of the round. ReselectSamples can still lead back to the initial state and
  // MonitorGlobalPhase on to the final one. As it also guards TakeRequest, a restart asked for in
  // the final phase stays pending.
  const bool is_final = session_.state == WandState::kGlobalFinal;
  // Before the copy, or a change that came between the two would be lost.
  const bool restarts = !is_final && session_.settings.TakeRequest(&WandSettings::restartRequest);
  settings_ = session_.settings.Get();
  RefreshDisplayWhenDue();
  // Only a definite lens replaces the present one; the automatic and stored options are negative
  // and change nothing here.
  if (settings_.lensOption >= 0 && settings_.lensOption != chosen_lens_option_ &&
      settings_.calibrationType == WandSettings::kFull) {
    chosen_lens_option_ = settings_.lensOption;
    SetInitialIntrinsics(cameras_, kChosenLens, chosen_lens_option_, settings_);
  }

  const bool reselects = settings_.level != chosen_level_;
  if (reselects) ReselectSamples();
  if (is_first || restarts || reselects) {
    AdjustAll();
    if (session_.state == WandState::kError) return;
    BeginGlobalPhase();
  } else if (!is_final) {
    MonitorGlobalPhase();
  }
  // After a reselection the state is no longer final, so the ordinary sweep follows. If the
  // monitor has just entered the final phase, is_final is still false and SearchSweep makes one
  // global sweep over all cameras first.
  is_final && !reselects ? FinalSweep() : SearchSweep(false);
}

void WandSolver::RefreshDisplayWhenDue() {
  const double seconds = session_.state == WandState::kGlobalFinal ? 3.5 : 1.5;
  // A spacing of 3 shows fewer markers, so they are renewed every 0.5 instead of 1.5 seconds. A
  // spacing of 0 counts as 1.
  const double interval = seconds / std::max(settings_.sampleSpacing, 1);
  const bool is_shown = settings_.showVisualizations == 1 && settings_.showProjectionError == 1;
  const bool is_due = is_shown && session_.clock->Now() - display_time_ > interval;
  // The request is taken first, so that it is cleared even when a refresh is due anyway.
  if (!session_.settings.TakeRequest(&WandSettings::refreshRequest) && !is_due) return;
  PublishMarkers();
  display_time_ = session_.clock->Now();
}

// With too few samples for the new level it goes on with those that there are.
void WandSolver::ReselectSamples() {
  // Set even if the selection fails, or every following round would select again.
  chosen_level_ = settings_.level;
  SelectForLevel();
  markers_.Triangulate();
  markers_.RejectOutliers();
  EnterState(WandState::kGlobalInitial);
}

// The search would take minutes for the last part of the way, and half-hidden markers would lead it
// astray.
void WandSolver::AdjustAll() {
  // What a level asks for is too little for the lenses of two cameras, or of many that each share
  // views with few: they would fit any errors.
  constexpr int kFewestViews = 20, kWantedViews = 60;
  for (const int views : {kFewestViews, kWantedViews}) {
    EnrichSelection(cameras_, views, settings_.maxSelected);
  }
  markers_.Triangulate();
  const WandAdjustment adjustment =
      AdjustTogether(cameras_, markers_.GetMarkers(), settings_, session_.state, *thread_);
  std::optional<int> moved = adjustment.moved_camera;
  if (adjustment.succeeded) {
    markers_.Reject(adjustment.far_off);
    // Runs after the far-off views are rejected, and replaces the adjustment's own finding.
    moved = FindCameraMovedAtLast(adjustment.noise);
  }
  if (moved) return session_.Fail(WandError::kCameraTurned, cameras_[*moved]->cameraId);
  // Cleared before the early return, so that after a failed adjustment the sweeps search all
  // parameters.
  adjusted_parameters_.clear();
  point_error_ = adjustment.point_error;
  if (!adjustment.succeeded) return;
  adjusted_parameters_ = BuildParameterList(session_.state, settings_);
  Recentre();
}

// Of the last seconds the solver has hardly any samples among its few.
std::optional<int> WandSolver::FindCameraMovedAtLast(double noise) {
  constexpr int kViews = 16, kMostGroups = 200;
  std::vector<std::vector<SelectedWandSample>> selected;
  // The selections are only lent out: until they are moved back, the markers belong to the newest
  // samples. A return in between would leave the solver with those few.
  for (const auto& camera : cameras_) selected.push_back(std::exchange(camera->selected, {}));
  SelectNewest(cameras_, kViews, kMostGroups);
  markers_.Triangulate();
  const auto moved =
      ::FindCameraMovedAtLast(cameras_, markers_.GetMarkers(), settings_, noise, *thread_);
  for (size_t i = 0; i < cameras_.size(); ++i) cameras_[i]->selected = std::move(selected[i]);
  markers_.Triangulate();
  return moved;
}

void WandSolver::BeginGlobalPhase() {
  reference_time_ = session_.clock->Now();
  best_error_ = reference_error_ = markers_.GetStatistics().meanError;
  // Starting at 0 holds the drift test back. With a best error of 1 and rounds at 1.2, the average
  // passes 1.05 only in the 20th round.
  smoothed_error_ = 0;
  best_solution_ = GetSolution();
}

void WandSolver::MonitorGlobalPhase() {
  const double error = markers_.GetStatistics().meanError;
  smoothed_error_ = 0.1 * error + 0.9 * smoothed_error_;
  if (error < best_error_) {
    best_error_ = error;
    best_solution_ = GetSolution();
  }
  bool has_stalled = false;
  if (session_.clock->Now() - reference_time_ > kStallTime) {
    // From a reference of 0.200, a best error of 0.199 has stalled, as it isn't below 0.198. With
    // 0.197 the phase goes on for another interval, measured from 0.197.
    has_stalled = !(0.99 * reference_error_ > best_error_);
    reference_error_ = best_error_;
    reference_time_ = session_.clock->Now();
  }
  const bool drifts_away = 1.05 * best_error_ < smoothed_error_ && smoothed_error_ < error;
  if (!has_stalled && !drifts_away) return;
  // The markers catch up in the Evaluate with which the following sweep begins.
  SetSolution(best_solution_);
  EnterState(WandState::kGlobalFinal);
}

// --- Sweeps ---

// The adjustment knows what to expect of a lens where no wand was waved. The search doesn't, and
// would bend the lens there to explain the last hundredth of a pixel elsewhere.
std::vector<int> WandSolver::ListParameters(WandState state) const {
  std::vector<int> parameters = BuildParameterList(state, settings_);
  // Holds only for the list that was adjusted. When the settings or the state ask for another, all
  // of it is searched.
  if (parameters == adjusted_parameters_) {
    std::erase_if(parameters, [](int parameter) { return parameter > CWandCameraPose::kFocalY; });
  }
  return parameters;
}

void WandSolver::SearchSweep(bool with_focal) {
  // The previous sweep may have moved cameras against fixed markers, so these and the errors are
  // brought up to date before anything is published or compared.
  markers_.Evaluate();
  sweep_counter_ = (sweep_counter_ + 1) % kSweepsPerRecentring;
  PublishResults();

  const WandState state = session_.state;
  std::vector<int> parameters = ListParameters(state);
  if (with_focal && settings_.solverScope == WandSettings::kAll) {
    parameters.insert(parameters.end(), {CWandCameraPose::kFocalX, CWandCameraPose::kFocalY});
  }
  std::vector<int> order(cameras_.size());
  std::iota(order.begin(), order.end(), 0);
  const int worst = *std::ranges::max_element(
      order, {}, [&](int i) { return cameras_[i]->meanSquareReprojectionError; });
  // The worst camera gets two more turns in each pass: of four cameras with 2 the worst, the order
  // is 0, 1, 2, 3, 2, 2.
  order.insert(order.end(), 2, worst);

  for (int pass = 0; pass < 2; ++pass) {
    for (const int index : order) {
      if (thread_->StopRequested()) return;
      if (state == WandState::kGlobalFinal) {
        PublishResults();
        SearchCameraGlobally(index, parameters);
      } else {
        SearchCameraAlone(*cameras_[index], parameters);
      }
    }
  }
  if (sweep_counter_ == 0) {
    // Recentre needs the markers of the cameras as they are now, not those from before the sweep.
    markers_.Evaluate();
    Recentre();
  }
  EndSweep(state);
}

// Against the markers as they are.
void WandSolver::SearchCameraAlone(CWandCameraRecord& camera, const std::vector<int>& parameters) {
  const WandState state = session_.state;
  // The setting is compared by rank: an initial-fit constraint of 1 reaches the 1 needed during
  // refinement, but not the 2 needed in the global phase.
  const int least_constraint = state == WandState::kRefineInitialSolution
                                   ? WandSettings::kConstraintInitialFit
                                   : WandSettings::kConstraintAlways;
  const auto camera_cost = [&](const WandCameraModel& model) {
    ray_error_.SetLens(model.lens);
    ray_error_.SetPose(model.pose);
    return ray_error_.Get();
  };
  const bool with_length = settings_.wandConstraint >= least_constraint;
  UpdateRayError(camera, with_length);
  CWandCameraPose searched(camera, settings_, state);
  for (const int parameter : parameters) {
    // The last trial of the previous line search needn't have been its best, and the next one
    // renews only the lens or the pose that it changes.
    camera_cost(searched.GetModel());  // for the part that this parameter leaves alone
    SearchLine(searched, parameter, kSweepSteps, *thread_, [&](const WandCameraModel& model) {
      if (CWandCameraPose::ChangesLens(parameter)) ray_error_.SetLens(model.lens);
      if (CWandCameraPose::ChangesPose(parameter)) ray_error_.SetPose(model.pose);
      return ray_error_.Get();
    });
  }
  if (settings_.singleFocal == 0) PreferEqualFocalLengths(searched, camera_cost);
  camera.SetModel(searched.GetModel());
  // RunRefinement compares the error stored here, so it must be that of the final model.
  UpdateRayError(camera, with_length);
}

// Leaves the camera's samples in ray_error_.
void WandSolver::UpdateRayError(CWandCameraRecord& camera, bool with_length) {
  ray_error_.Load(camera, with_length, settings_.wandLength);
  camera.rayError = ray_error_.Get();
}

// With the markers following it. This is the sweep in which the final phase begins.
void WandSolver::SearchCameraGlobally(int index, const std::vector<int>& parameters) {
  CWandCameraPose searched(*cameras_[index], settings_, WandState::kGlobalFinal);
  const auto cost = [&](const WandCameraModel& model) {
    EvaluateWith(index, model);
    return CameraCost();
  };
  // Must be repeated for each camera, since it holds only while the others stay still.
  markers_.Isolate(index);
  for (const int parameter : parameters)
    SearchLine(searched, parameter, kSweepSteps, *thread_, cost);
  if (settings_.singleFocal == 0) PreferEqualFocalLengths(searched, cost);
  // The record holds whatever model was tried last, so the search's result has to be written back,
  // with the markers following.
  EvaluateWith(index, searched.GetModel());
}

void WandSolver::FinalSweep() {
  markers_.Evaluate();
  PublishResults();
  // One camera is searched per call, and final_camera_ carries the turn over to the next call.
  CWandCameraPose searched(*cameras_[final_camera_], settings_, WandState::kGlobalFinal);
  markers_.Isolate(final_camera_);
  for (const int parameter : ListParameters(WandState::kGlobalFinal)) {
    SearchLine(searched, parameter, kFinalSteps, *thread_, [&](const WandCameraModel& model) {
      EvaluateWith(final_camera_, model);
      return FinalCost();
    });
  }
  EvaluateWith(final_camera_, searched.GetModel());
  // Leaves the turn where it is, so that a resumed run takes the same camera again.
  if (thread_->StopRequested()) return;
  if (final_camera_ == 0) {
    ++phase_iteration_;
    Recentre();
    markers_.Evaluate();
  }
  final_camera_ = (final_camera_ + 1) % CountCameras();
  EndSweep(WandState::kGlobalFinal);
}

void WandSolver::EvaluateWith(int index, const WandCameraModel& model) {
  // Changes the record itself, even for a mere trial. Isolate must have been called for this
  // camera since any other one changed.
  cameras_[index]->SetModel(model);
  markers_.EvaluateIsolated();
}

double WandSolver::GlobalCost(double spread_weight, double wand_spread_weight) const {
  const WandStatistics& errors = markers_.GetStatistics();
  const bool with_wand = settings_.wandConstraint == WandSettings::kConstraintAlways;
  // A mean square error of 0.0001 adds 100, and a mean square wand error of 0.04 square
  // millimetres adds 40. The spreads count only when their switch is 1, and the wand's part needs
  // the constraint that always holds.
  double cost = errors.meanSquareError * 1e6;
  if (with_wand) cost += errors.meanSquareWandErrorMm2 * 1000;
  if (settings_.spreadTerm != 1) return cost;
  cost += errors.errorSpread * spread_weight;
  return with_wand ? cost + errors.wandErrorDeviation * wand_spread_weight : cost;
}

void WandSolver::EndSweep(WandState state) {
  const double cost = state == WandState::kGlobalFinal ? FinalCost() : 0;
  // When the clock declines to go on, the solver stops just as on request, and the state stays for
  // a later start.
  if (!session_.clock->Tick({state, cost})) thread_->RequestStop();
}

// Focal lengths move their cameras about the origin, so it belongs in the middle of the wanding
// until somebody has said where it is.
void WandSolver::Recentre() {
  const std::vector<CWandMarker>& wands = markers_.GetMarkers();
  // Without markers there is no middle, and the division below would be by zero.
  if (wands.empty()) return;
  if (!world_.empty()) {
    const bool is_known = ReturnToWorld(world_, cameras_, wands, settings_);
    // Matters only to a refinement; with a merely locked origin a failed return isn't reported.
    is_world_lost_ = Refines() && !is_known;
    return;
  }
  Core::Vector centre;
  for (const CWandMarker& wand : wands) (centre += wand.positions[kEndA]) += wand.positions[kEndB];
  // Each wand gives two ends: for one wand with ends at 1 and 2 the centre is 1.5, and a camera at
  // 4 moves to 2.5. The markers aren't moved, so callers must bring them up to date before using
  // their positions.
  centre /= 2.0 * static_cast<double>(wands.size());
  for (const auto& camera : cameras_) camera->pose.position -= centre;
}

// --- Publishing ---

void WandSolver::PublishMarkers() {
  // Done before locking, so that the lock covers only the swap; the old list is freed after the
  // unlock. The wand's errors remain those of all samples until the markers are next triangulated
  // or evaluated.
  std::vector<WandMarkerDisplay> wands = markers_.TriangulateAll();
  std::lock_guard guard(session_.engineLock);
  session_.published.markers.swap(wands);
}

void WandSolver::PublishResults() {
  // Held to the end, so that cameras, errors and state are seen together.
  std::lock_guard guard(session_.engineLock);
  CWandDisplayStore& store = session_.published;
  double worst = 0;
  for (size_t i = 0; i < cameras_.size(); ++i) {
    ShowSolution(*cameras_[i], store.cameras.at(i));
    worst = std::max(worst, cameras_[i]->meanReprojectionError);
  }
  const WandStatistics& errors = markers_.GetStatistics();
  store.meanError = errors.meanError;
  store.errorSpread = errors.errorSpread;
  store.meanWandErrorMm = errors.meanWandErrorMm;
  store.wandErrorDeviation = errors.wandErrorDeviation;
  store.pointErrorMm = 1000 * point_error_;
  store.wandLengthMm = 1000 * settings_.wandLength;
  store.formerWandLengthMm = 1000 * former_wand_length_;
  store.isWorldLost = is_world_lost_;
  // Comes after the lengths and errors are stored, because the store judges by its own values. A
  // doubtful wand or a lost world overrides even small reprojection errors.
  if (store.IsWandInDoubt() || store.isWorldLost) worst = kPoorError;
  store.colours[0] = CoverageColour(worst, kOuterShade);
  store.colours[1] = CoverageColour(worst, kInnerShade);
  store.level = settings_.level;
  store.state = session_.state;
}
