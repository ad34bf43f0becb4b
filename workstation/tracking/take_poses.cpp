/*
 * Puts the document's models at the samples of an export, which may fall between two frames. For
 * those it solves the earlier frame, copies the bones' poses, solves the later frame and blends
 * the two on the models themselves. The models keep what was solved last until the destructor
 * solves frame -1.
 */
#include "workstation/tracking/take_poses.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

void SolveModelsAt(int frame) {
  GetTracker().SolveSkeletonsAtFrame(frame, CModelSolver::kFromTrajectories);
}

std::vector<StoredPose> PosesOf(const CSkeleton2& model) {
  std::lock_guard guard(model.GetLock());
  std::vector<StoredPose> poses;
  for (const auto& bone : model.GetBones()) {
    poses.push_back({bone->pose.GetPosition(), bone->pose.GetRotation()});
  }
  return poses;
}

// Takes the model back from where it stands towards these poses.
void MoveBetween(CSkeleton2& model, const std::vector<StoredPose>& before, float fraction) {
  std::lock_guard guard(model.GetLock());
  for (size_t i = 0; const auto& bone : model.GetBones()) {
    const auto& [offset, rotation] = before[i++];
    bone->pose.SetPosition(Lerp(offset, bone->pose.GetPosition(), fraction));
    bone->pose.SetRotation(QuaternionSlerp(rotation, bone->pose.GetRotation(), fraction));
  }
  model.Refresh();
}

}  // namespace

TakePoses::TakePoses(C3DTrackStreamArray& takes, const TakeSamples& samples) : samples_(samples) {
  takes.BindTakeModels();
}

// The pause is a member and ends only after this body has run, so the tracker still rests during
// this solve.
TakePoses::~TakePoses() { SolveModelsAt(-1); }

void TakePoses::Solve(int sample) const {
  const auto [before, after, fraction] = samples_.GetAt(sample);
  SolveModelsAt(before);
  if (after == before) return;
  const auto models = DocHoldSkeletons();
  std::vector<std::vector<StoredPose>> poses;
  // The next solve overwrites the poses in these same models, hence the copies.
  for (const auto& model : models) poses.push_back(PosesOf(*model));
  SolveModelsAt(after);
  for (size_t i = 0; i < models.size(); ++i) MoveBetween(*models[i], poses[i], fraction);
}

int TakePoses::FindFirstSighting(CSkeleton2& model) const {
  if (!model.marker_driven) return 0;
  const auto is_seen = [](const auto& bone) { return bone->GetSolvedCount() > 0; };
  int sample = 0;
  for (; sample < samples_.GetCount(); ++sample) {
    // Only the frame before each sample is looked at, so a model that first appears in the frame
    // after it counts from a later sample.
    SolveModelsAt(samples_.GetAt(sample).before);
    if (std::ranges::any_of(model.GetBones(), is_seen)) break;
  }
  return sample;
}
