/*
 * Puts models onto the labelled tracks of one frame and writes the solved posture back into them.
 * For each model a rig and a solver are kept from call to call, and they are made anew once the
 * model was edited. The outer Solve holds the takes' lock throughout and each model's lock in
 * turn, picks the model's tracks and hands them to the kept solver. Retargeting follows when every
 * model has been through.
 */
#include "workstation/tracking/trajectory_solver.h"

#include <mutex>
#include <optional>
#include <vector>

#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/solvers/labelled_solver.h"
#include "workstation/tracking/solvers/retargeting.h"
#include "workstation/tracking/solvers/rigged_model.h"

// As long as the model isn't edited. The caller holds its lock.
class TrajectorySolver::SolvedModel {
 public:
  explicit SolvedModel(CSkeleton2& model)
      : rigged_(model), solver_(rigged_.GetRig(), rigged_.IsJointed()) {}

  bool IsCurrent() const { return rigged_.IsCurrent(); }

  // The trajectories are those of the model's markers, if it has any. Returns the number of tracked
  // bones.
  int Solve(std::span<const C3DTrackStream* const> model_tracks, int frame) {
    const int marker_count = rigged_.GetRig().GetMarkerCount();
    // Stays null throughout when the model has no tracks, so the solver still gets one entry for
    // each marker of the rig.
    std::vector<const C3DTrackStream*> tracks(marker_count);
    for (int i = 0; i < marker_count && !model_tracks.empty(); ++i) {
      // The rig counts markers in its own order; the index leads back to the model's.
      tracks[i] = model_tracks[rigged_.GetModelIndex(i)];
    }
    const std::optional<Posture> posture = solver_.Solve(tracks, frame);

    const Sightings sightings = solver_.GetSightings(frame);
    // Owns the markers that `measured` points to. It has its full size from the start, so the
    // addresses hold until Write; a marker without a sighting stays null there.
    std::vector<std::optional<C3DMarker>> samples(marker_count);
    std::vector<const C3DMarker*> measured(marker_count);
    for (int i = 0; i < marker_count; ++i) {
      if (!sightings[i]) continue;
      measured[i] = &samples[i].emplace(tracks[i]->GetMarkerId(), *sightings[i],
                                        tracks[i]->GetTrack(frame)->camera_mask);
    }
    rigged_.RelaxFace();
    return rigged_.Write(posture ? &*posture : nullptr, measured);
  }

 private:
  // Declared before the solver, which is built from its rig.
  RiggedModel rigged_;
  LabelledSolver solver_;
};

TrajectorySolver::TrajectorySolver() = default;
TrajectorySolver::~TrajectorySolver() = default;

int TrajectorySolver::Solve(std::span<const std::shared_ptr<CSkeleton2>> models,
                            const C3DTrackStreamArray& takes, int frame) {
  std::lock_guard guard(takes.GetLock());
  if (frame < 0) frame = takes.GetCurrentFrame();
  // A weak key keeps its place in the order after its model is gone, so expired entries can be
  // found and dropped here.
  std::erase_if(solved_, [](const auto& entry) { return entry.first.expired(); });
  int tracked_count = 0;
  for (const auto& model : models) {
    std::lock_guard model_guard(model->GetLock());
    if (!RiggedModel::CanBeSolved(*model)) continue;
    std::unique_ptr<SolvedModel>& solved = solved_[model];
    if (!solved || !solved->IsCurrent()) solved = std::make_unique<SolvedModel>(*model);
    const std::vector<C3DTrackStream*> tracks = takes.GetTracksOf(*model);
    tracked_count += solved->Solve(tracks, frame);
  }
  // After the loop, when no model's lock is held here any more; the takes' lock still is.
  RetargetAll(models);
  return tracked_count;
}
