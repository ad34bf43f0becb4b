#include <algorithm>
#include <cstdint>
#include <limits>
#include <string>

#include "workstation/base/mocap_archive.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/tracking/files/bvh_writer.h"
#include "workstation/tracking/files/skeleton_array.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/tracker.h"

namespace {

[[noreturn]] void RefuseBvhExport(const std::string& why) {
  throw ArchiveDataError("The take can't be exported as BVH: " + why + ".");
}

// Puts the models onto the instants of an export, and back onto the current frame in the end.
class BvhSampler {
 public:
  BvhSampler(const C3DTrackStreamArray& takes, const CMoCapArchive& archive)
      : takes_(takes),
        rate_(archive.export_frame_rate),
        first_frame_(std::max(archive.export_first_frame, 0)),
        end_frame_(takes.GetTakeLength(-1)) {
    if (rate_ <= 0) RefuseBvhExport("its frame rate is 0");
    if (archive.export_end_frame > 0) end_frame_ = std::min(end_frame_, archive.export_end_frame);
    if (end_frame_ <= first_frame_) RefuseBvhExport("there are no frames");
    start_ = takes.GetFrameTime(first_frame_);
    if (start_ < 0) start_ = static_cast<double>(first_frame_) / takes.GetFrameRate();
  }
  ~BvhSampler() { GetTracker().SolveSkeletonsAtFrame(-1, CModelSolver::kFromTrajectories); }
  BvhSampler(const BvhSampler&) = delete;
  BvhSampler& operator=(const BvhSampler&) = delete;

  // From the first frame up to and including the last.
  int GetCount() const {
    const int64_t steps = int64_t{end_frame_ - 1 - first_frame_} * rate_ / takes_.GetFrameRate();
    return static_cast<int>(std::min<int64_t>(steps + 1, std::numeric_limits<int>::max()));
  }

  void Solve(int sample) const {
    GetTracker().SolveSkeletonsAtFrame(FrameOf(sample), CModelSolver::kFromTrajectories);
  }

  // The first sample at which the skeleton is found; GetCount when it never is.
  int FindFirstSighting(CSkeleton2& skeleton) const {
    CBone2& root = *skeleton.GetRootBone();
    root.ClearSolvedCount();
    int sample = 0;
    for (; sample < GetCount(); ++sample) {
      Solve(sample);
      if (root.GetSolvedCount() > 0) break;
    }
    return sample;
  }

 private:
  int FrameOf(int sample) const {
    if (rate_ == takes_.GetFrameRate()) return first_frame_ + sample;
    const auto time = static_cast<float>(start_ + static_cast<double>(sample) / rate_);
    return std::clamp(takes_.FindNearestFrame(time), first_frame_, end_frame_ - 1);
  }

  const TrackerPause pause_;
  const C3DTrackStreamArray& takes_;
  int rate_;  // samples per second
  int first_frame_;
  int end_frame_;
  double start_ = 0;  // seconds
};

}  // namespace

void CSkeletonArray::WriteBvh(CMoCapArchive& archive) const {
  const Model skeleton = GetAt(archive.bvh_skeleton);
  if (skeleton == nullptr || skeleton->IsFaceTemplate() || skeleton->GetBoneCount() == 0) {
    RefuseBvhExport("there is no skeleton");
  }
  if (!skeleton->IsEnabled()) RefuseBvhExport("\"" + skeleton->GetName() + "\" is switched off");
  C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr || (archive.take_index >= 0 && !takes->SelectTake(archive.take_index))) {
    RefuseBvhExport("its trajectories can't be read");
  }
  takes->BindTakeModels();

  const BvhSampler sampler(*takes, archive);
  skeleton->ResetToReference();
  // A performer who comes in late waits at the first sighting. A skeleton that repeats another has
  // no markers to be seen by.
  const int first_sighting = skeleton->marker_driven ? sampler.FindFirstSighting(*skeleton) : 0;
  if (first_sighting == sampler.GetCount()) {
    RefuseBvhExport("\"" + skeleton->GetName() + "\" wasn't found in it");
  }
  BvhWriter writer(archive, *skeleton, sampler.GetCount());
  for (int sample = 0; sample < sampler.GetCount(); ++sample) {
    sampler.Solve(std::max(sample, first_sighting));
    writer.WriteFrame();
    archive.export_progress((sample + 1.0) / sampler.GetCount());
  }
}
