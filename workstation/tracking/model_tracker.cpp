/*
 * Runs models through frames and writes markers, poses and counters back to them. For each frame,
 * every followed model first offers a follower built from its rig, one solver then shares the
 * measurements among all followers, and finally each model takes its own result. Labelled takes go
 * through the trajectory solver instead, except for a newcomer without tracks, which is sought
 * among all samples. The frame's markers stay in the state, because assignments and the list of
 * unlabeled markers refer to them by index.
 */
#include "workstation/tracking/model_tracker.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <ranges>
#include <utility>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/solvers/frame_solver.h"
#include "workstation/tracking/solvers/retargeting.h"
#include "workstation/tracking/solvers/rigged_model.h"
#include "workstation/tracking/trajectory_solver.h"

// The model's lock is held while its rig is read and while results are written, not in between: all
// models share the measurements, and nobody may hold the locks of two.
class ModelTracker::FollowedModel {
 public:
  explicit FollowedModel(CSkeleton2& model) : model_(model) {
    std::lock_guard guard(model.GetLock());
    // Only a model driven by markers is set back to lost here; the pose of any other is left
    // alone.
    if (model.marker_driven) Forget();
  }

  // Null for a model that sits this frame out.
  Follower* BeginFrame() {
    std::lock_guard guard(model_.GetLock());
    // The model is forgotten once, on the first frame it sits out. Dropping the follower then
    // makes it start afresh when it can be solved again, as it also does when its rig is no longer
    // current.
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
    // The assignment holds, for each of the model's markers, an index into the frame's markers.
    // With {2, kNoIndex, 0} the list becomes the third marker, null and the first.
    for (const int measurement : follower_->GetAssignment()) {
      measured_.push_back(measurement == kNoIndex ? nullptr : markers[measurement].get());
    }
    std::lock_guard guard(model_.GetLock());
    // The lock was free while the solver ran, so the model may have been edited since. The result
    // then fits the old rig only and is dropped, and the next BeginFrame builds a new one.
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

bool HasTracksOf(const C3DTrackStreamArray& takes, CSkeleton2& model) {
  // The takes are locked before the model.
  std::lock_guard guard(takes.GetLock());
  std::lock_guard model_guard(model.GetLock());
  return !takes.GetTracksOf(model).empty();
}

// All samples of a frame. A trajectory's marker keeps its id.
std::shared_ptr<C3DMarkerSet> ListMarkers(const C3DTrackStreamArray& takes, int frame) {
  auto markers = std::make_shared<C3DMarkerSet>();
  std::lock_guard guard(takes.GetLock());
  int32_t id = 0;
  const auto add = [&](const C3DTrackStream& track) {
    // The id is counted up even for a track without a sample here. If the third track has a gap,
    // the fourth still gets id 4, so ids can be compared from frame to frame.
    ++id;
    const C3DTrack* const sample = track.GetTrack(frame);
    if (sample != nullptr) markers->AddMarker(std::make_shared<C3DMarker>(id, sample->position));
  };
  for (int i = 0; const auto* track = takes.GetTrackStream(i); ++i) add(*track);
  for (int i = 0; const auto* track = takes.GetUnlabeledTrack(i); ++i) add(*track);
  // Frame 50 at 100 frames a second is at 0.5 s. The lower bound of 1 prevents a division by zero
  // when no rate is known.
  markers->SetTimeStamp(static_cast<float>(frame) /
                        static_cast<float>(std::max(takes.GetTakeFrameRate(-1), 1)));
  return markers;
}

}  // namespace

struct ModelTracker::State {
  // Returns the number of tracked bones.
  int Follow(std::span<FollowedModel> those, const C3DMarkerSet& frame);

  std::vector<std::shared_ptr<CSkeleton2>> models;
  bool has_newcomer = false;            // the last of them
  // These hold plain references to the models, which the shared pointers above keep alive.
  std::vector<FollowedModel> followed;  // the latest first, which wins among equals
  FrameSolver solver;
  TrajectorySolver trajectory_solver;
  int tracked_segments = 0;

  // Of the last frame.
  std::vector<std::shared_ptr<C3DMarker>> markers;
  std::vector<CVector3> positions;
  std::vector<int32_t> ids;
  std::vector<Follower*> followers;
  double time = 0;  // seconds
};

ModelTracker::ModelTracker(std::vector<std::shared_ptr<CSkeleton2>> models,
                           std::shared_ptr<CSkeleton2> newcomer)
    : state_(std::make_unique<State>()) {
  state_->models = std::move(models);
  state_->has_newcomer = newcomer != nullptr;
  if (newcomer != nullptr) state_->models.push_back(std::move(newcomer));
  // Going backwards puts the newcomer, which is last in the list, at the front of those followed.
  // TrackTrajectories relies on that when it picks just the first.
  for (const auto& model : state_->models | std::views::reverse) {
    state_->followed.emplace_back(*model);
  }
}

ModelTracker::~ModelTracker() = default;

int ModelTracker::State::Follow(std::span<FollowedModel> those, const C3DMarkerSet& frame) {
  markers = frame.GetAll();
  time = frame.GetTimeStamp();
  positions.clear();
  ids.clear();
  for (const auto& marker : markers) {
    positions.push_back(marker->position);
    ids.push_back(marker->GetId());
  }
  followers.clear();
  for (FollowedModel& model : those) {
    if (Follower* const follower = model.BeginFrame()) followers.push_back(follower);
  }

  const MeasuredFrame measured{positions, ids, time, frame.arrival.has_value()};
  solver.Solve(followers, measured, GetTrackingSettings());

  int tracked_count = 0;
  // Models that sat this frame out are asked as well and add 0.
  for (FollowedModel& model : those) tracked_count += model.EndFrame(markers);
  return tracked_count;
}

void ModelTracker::Track(const C3DMarkerSet& frame) {
  state_->tracked_segments = state_->Follow(state_->followed, frame);
  RetargetAll(state_->models);
}

void ModelTracker::TrackTrajectories(const C3DTrackStreamArray& takes, int frame) {
  State& state = *state_;
  std::span<const std::shared_ptr<CSkeleton2>> known = state.models;
  std::shared_ptr<C3DMarkerSet> markers;
  // A newcomer that already has tracks is solved like the rest. Otherwise it is cut from the list
  // for the trajectory solver, and the marker set that is filled here also serves as the sign that
  // it has to be sought below.
  if (state.has_newcomer && !HasTracksOf(takes, *known.back())) {
    known = known.first(known.size() - 1);
    markers = ListMarkers(takes, frame);
  }
  state.tracked_segments = state.trajectory_solver.Solve(known, takes, frame);
  if (markers) state.tracked_segments += state.Follow({state.followed.data(), 1}, *markers);
}

std::shared_ptr<C3DMarkerSet> ModelTracker::GetUnlabeledMarkers() const {
  auto unlabeled = std::make_shared<C3DMarkerSet>();
  unlabeled->SetTimeStamp(state_->time);
  // The solver knows measurements by their place in the last frame, so this index has to run over
  // the very list that Follow kept.
  for (int i = 0; i < std::ssize(state_->markers); ++i) {
    if (state_->solver.IsFree(i)) unlabeled->Add(state_->markers[i]);
  }
  return unlabeled;
}

std::vector<TrackedBone> ModelTracker::GetBones() const {
  std::vector<TrackedBone> bones;
  for (const auto& model : state_->models) {
    if (!model->IsEnabled()) continue;
    // Each lock is released before the next model's is taken, so two are never held at once.
    std::lock_guard guard(model->GetLock());
    for (const auto& bone : model->GetBones()) {
      bones.push_back({model->GetName(), bone->GetName(), bone->IsTracked(),
                       bone->GetWorldPosition(), bone->GetWorldRotation()});
    }
  }
  return bones;
}

int ModelTracker::GetTrackedSegmentCount() const { return state_->tracked_segments; }

bool ModelTracker::IsSearching() const { return state_->solver.IsPartyOut(); }
