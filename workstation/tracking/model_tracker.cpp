#include "workstation/tracking/model_tracker.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <optional>
#include <ranges>
#include <utility>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/solvers/frame_solver.h"
#include "workstation/tracking/solvers/labelled_solver.h"
#include "workstation/tracking/solvers/retargeting.h"
#include "workstation/tracking/solvers/rigged_model.h"

// The model's lock is held while its rig is read and while results are written, not in between: all
// models share the measurements, and nobody may hold the locks of two.
class ModelTracker::FollowedModel {
 public:
  explicit FollowedModel(CSkeleton2& model) : model_(model) {
    std::lock_guard guard(model.GetLock());
    if (model.marker_driven) Forget();
  }

  // Null for a model that sits this frame out.
  Follower* BeginFrame() {
    std::lock_guard guard(model_.GetLock());
    if (!RiggedModel::CanBeSolved(model_)) {
      if (follower_ != nullptr) Forget();
      follower_.reset();
    } else if (follower_ == nullptr || !rigged_->IsCurrent()) {
      follower_ = rigged_.emplace(model_).MakeFollower();
    }
    return follower_.get();
  }

  // Returns the number of tracked bones.
  int EndFrame(std::span<const std::shared_ptr<C3DMarker>> markers) {
    if (follower_ == nullptr) return 0;
    measured_.clear();
    for (const int measurement : follower_->GetAssignment()) {
      measured_.push_back(measurement == kNoIndex ? nullptr : markers[measurement].get());
    }
    std::lock_guard guard(model_.GetLock());
    if (!rigged_->IsCurrent()) return 0;
    return rigged_->Write(follower_->IsFound() ? &follower_->GetPosture() : nullptr, measured_);
  }

 private:
  // Under the model's lock.
  void Forget() {
    model_.ClearAssignedMarkers();
    model_.SetTrackCount(CBone2::kInitialTrackCount);
    for (const auto& bone : model_.GetBones()) {
      bone->solved_count = 0;
      bone->solver_body = {CBone2::kInitialTrackCount, {}};
    }
    model_.BumpReaders();
  }

  CSkeleton2& model_;
  std::optional<RiggedModel> rigged_;
  std::unique_ptr<Follower> follower_;
  std::vector<const C3DMarker*> measured_;
};

namespace {

void RetargetAll(std::span<const std::shared_ptr<CSkeleton2>> models) {
  for (const auto& model : models) {
    if (model->IsEnabled()) RetargetFrom(*model);
  }
}

// Under the takes' lock. Returns the number of tracked bones.
int SolveModelAtFrame(CSkeleton2& model, const C3DTrackStreamArray& takes, int frame) {
  std::lock_guard guard(model.GetLock());
  if (!RiggedModel::CanBeSolved(model)) return 0;
  RiggedModel rigged(model);
  const int marker_count = rigged.GetRig().GetMarkerCount();

  const std::vector<C3DTrackStream*> model_tracks = takes.GetTracksOf(model);
  std::vector<const C3DTrackStream*> tracks(marker_count);
  LabelledTake take;
  for (int i = 0; i < marker_count && !model_tracks.empty(); ++i) {
    tracks[i] = model_tracks[rigged.GetModelIndex(i)];
    if (tracks[i] != nullptr) take.frame_count = std::max(take.frame_count, tracks[i]->GetCount());
  }
  const auto find_sample = [&](int marker, int at) {
    return tracks[marker] != nullptr ? tracks[marker]->GetTrack(at) : nullptr;
  };
  take.get_sample = [&](int marker, int at) -> std::optional<CVector3> {
    const C3DTrack* const sample = find_sample(marker, at);
    if (sample == nullptr || !std::isfinite(sample->position.SquaredLength())) return {};
    return sample->position;
  };
  const auto posture = SolveLabelledFrame(rigged.GetRig(), rigged.IsJointed(), take, frame);

  std::vector<std::optional<C3DMarker>> samples(marker_count);
  std::vector<const C3DMarker*> measured(marker_count);
  for (int i = 0; i < marker_count; ++i) {
    if (const auto position = take.get_sample(i, frame)) {
      measured[i] = &samples[i].emplace(tracks[i]->GetMarkerId(), *position,
                                        find_sample(i, frame)->camera_mask);
    }
  }
  rigged.RelaxFace();
  return rigged.Write(posture ? &*posture : nullptr, measured);
}

}  // namespace

struct ModelTracker::State {
  std::vector<std::shared_ptr<CSkeleton2>> models;
  std::vector<FollowedModel> followed;  // the latest first, which wins among equals
  FrameSolver solver;
  int tracked_segments = 0;

  // Of the last frame.
  std::vector<std::shared_ptr<C3DMarker>> markers;
  std::vector<CVector3> positions;
  std::vector<int32_t> ids;
  std::vector<Follower*> followers;
  double time = 0;  // seconds
};

ModelTracker::ModelTracker(std::vector<std::shared_ptr<CSkeleton2>> models)
    : state_(std::make_unique<State>()) {
  state_->models = std::move(models);
  for (const auto& model : state_->models | std::views::reverse) {
    state_->followed.emplace_back(*model);
  }
}

ModelTracker::~ModelTracker() = default;

void ModelTracker::Track(const C3DMarkerSet& frame) {
  State& state = *state_;
  state.markers = frame.GetAll();
  state.time = frame.GetTimeStamp();
  state.positions.clear();
  state.ids.clear();
  for (const auto& marker : state.markers) {
    state.positions.push_back(marker->position);
    state.ids.push_back(marker->GetId());
  }
  state.followers.clear();
  for (FollowedModel& model : state.followed) {
    if (Follower* const follower = model.BeginFrame()) state.followers.push_back(follower);
  }

  const MeasuredFrame measured{state.positions, state.ids, state.time, frame.arrival.has_value()};
  state.solver.Solve(state.followers, measured, GetTrackingSettings());

  state.tracked_segments = 0;
  for (FollowedModel& model : state.followed)
    state.tracked_segments += model.EndFrame(state.markers);
  RetargetAll(state.models);
}

void ModelTracker::TrackTrajectories(const C3DTrackStreamArray& takes, int frame) {
  state_->tracked_segments = SolveModelsAtFrame(state_->models, takes, frame);
}

std::shared_ptr<C3DMarkerSet> ModelTracker::GetUnlabeledMarkers() const {
  auto unlabeled = std::make_shared<C3DMarkerSet>();
  unlabeled->SetTimeStamp(state_->time);
  for (int i = 0; i < std::ssize(state_->markers); ++i) {
    if (state_->solver.IsFree(i)) unlabeled->Add(state_->markers[i]);
  }
  return unlabeled;
}

std::vector<TrackedBone> ModelTracker::GetBones() const {
  std::vector<TrackedBone> bones;
  for (const auto& model : state_->models) {
    if (!model->IsEnabled()) continue;
    std::lock_guard guard(model->GetLock());
    for (const auto& bone : model->GetBones()) {
      bones.push_back({model->GetName(), bone->GetName(), bone->IsTracked(),
                       bone->GetWorldPosition(), bone->GetWorldRotation()});
    }
  }
  return bones;
}

int ModelTracker::GetTrackedSegmentCount() const { return state_->tracked_segments; }

int SolveModelsAtFrame(std::span<const std::shared_ptr<CSkeleton2>> models,
                       const C3DTrackStreamArray& takes, int frame) {
  std::lock_guard guard(takes.GetLock());
  if (frame < 0) frame = takes.GetCurrentFrame();
  int tracked_count = 0;
  for (const auto& model : models) tracked_count += SolveModelAtFrame(*model, takes, frame);
  RetargetAll(models);
  return tracked_count;
}
