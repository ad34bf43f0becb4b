#include <cmath>
#include <optional>
#include <vector>

#include "workstation/data/scene/model.h"
#include "workstation/data/trajectories/track_stream.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"

bool C3DTrackStream::FillGap(int frame, int longest, GapFill mode) {
  const int index = FindSegment(frame + 1, true);
  if (index < 0) return false;
  const TrackGap gap = gaps_[index];
  if (gap.start <= 0 || gap.length <= 0 || gap.End() >= GetCount() || gap.length > longest) {
    return false;
  }

  bool filled = false;
  if (mode == GapFill::kLinear) filled = FillLinearly(gap);
  if (mode == GapFill::kByModel) filled = FillByModel(gap);
  if (mode == GapFill::kCubic) filled = FillCubically(gap, longest);
  if (!filled) return false;
  gaps_.erase(gaps_.begin() + index);
  SetModified(true);
  return true;
}

bool C3DTrackStream::FillLinearly(const TrackGap& gap) {
  if (!HasTrack(gap.start - 1) || !HasTrack(gap.End())) return false;
  const C3DTrack before = *GetTrack(gap.start - 1);
  const C3DTrack after = *GetTrack(gap.End());
  for (int i = 0; i < gap.length; ++i) {
    const float fraction = static_cast<float>(i + 1) / static_cast<float>(gap.length + 1);
    ReplaceAt(gap.start + i, C3DTrack(before.time + (after.time - before.time) * fraction,
                                      Lerp(before.position, after.position, fraction)));
  }
  return true;
}

namespace {

// The sample beside this one, at most `reach` missing frames away, that tells how fast the marker
// moves here; the frame itself when there is none. The neighbours of a fast take's frame are so
// near that their speed is mostly noise, so it goes on to one that was taken a moment earlier or
// later.
int FindCourse(const C3DTrackStream& track, int frame, int step, int reach) {
  constexpr float kMoment = 0.016F;  // seconds; one frame at 60 frames a second, two at 120
  constexpr int kMostFrames = 16;    // whatever a file says about the times
  int found = frame + step;
  while (std::abs(found - frame) <= reach && !track.HasTrack(found)) found += step;
  if (!track.HasTrack(found)) return frame;
  const float time = track.GetTrack(frame)->time;
  while (std::abs(track.GetTrack(found)->time - time) < kMoment && track.HasTrack(found + step) &&
         std::abs(found - frame) < kMostFrames) {
    found += step;
  }
  return found;
}

// Of the marker in the middle one of three frames, all of which have samples: that of the parabola
// through them. Metres per frame.
CVector3 VelocityAt(const C3DTrackStream& track, int earlier, int frame, int later) {
  const auto before = static_cast<float>(frame - earlier);
  const auto after = static_cast<float>(later - frame);
  const CVector3& here = track.GetTrack(frame)->position;
  const CVector3 coming = (here - track.GetTrack(earlier)->position) / before;
  const CVector3 going = (track.GetTrack(later)->position - here) / after;
  return (coming * after + going * before) / (before + after);
}

}  // namespace

// Leaves the sample in front of the gap and arrives at the one behind it as fast as the marker
// moves there.
bool C3DTrackStream::FillCubically(const TrackGap& gap, int reach) {
  const int first = gap.start - 1;
  const int last = gap.End();
  if (!HasTrack(first) || !HasTrack(last)) return false;
  const int earlier = FindCourse(*this, first, -1, reach);
  const int later = FindCourse(*this, last, 1, reach);
  if (earlier == first || later == last) return false;

  const C3DTrack before = *GetTrack(first);
  const C3DTrack after = *GetTrack(last);
  const auto duration = static_cast<float>(last - first);
  const CVector3 leaving = VelocityAt(*this, earlier, first, last) * duration;
  const CVector3 arriving = VelocityAt(*this, first, last, later) * duration;
  for (int frame = gap.start; frame < last; ++frame) {
    const float fraction = static_cast<float>(frame - first) / duration;
    ReplaceAt(frame,
              C3DTrack(before.time + (after.time - before.time) * fraction,
                       Hermite(before.position, leaving, after.position, arriving, fraction)));
  }
  return true;
}

namespace {

// The part of a model that carries a marker, and how the solver moves it.
class MarkerCarrier {
 public:
  struct Pose {
    CVector3 position;
    CQuaternion rotation;
    CQuaternion parent_rotation;
  };

  // Empty when the document has no such model, marker or bone, or no solver.
  static std::optional<MarkerCarrier> Find(const C3DTrackStream& track) {
    const C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
    CModel* const model =
        takes ? takes->FindModelOf(track) : DocFindSkeletonById(track.GetModelId());
    if (!model) return {};
    const auto tracks = takes ? takes->GetTracksOf(*model) : std::vector<C3DTrackStream*>();
    for (int i = 0; i < model->GetMarkerCount(); ++i) {
      const ModelMarker* const marker = model->GetMarker(i);
      const bool is_own = tracks.empty() ? marker && marker->GetId() == track.GetMarkerId()
                                         : i < std::ssize(tracks) && tracks[i] == &track;
      if (is_own) return OfMarker(*model, i);
    }
    return {};
  }

  // Empty when the markers of that frame don't say how the bone stands.
  std::optional<Pose> SolveAt(int frame) {
    const bool needs_parent = parent_ && !bone_.TurnsWithParent();
    bone_.ClearSolvedCount();
    if (needs_parent) parent_->ClearSolvedCount();
    solver_.SolveModelAtFrame(model_, frame);
    if (bone_.GetSolvedCount() <= 0) return {};
    if (needs_parent && parent_->GetSolvedCount() <= 0) return {};
    return Pose{bone_.GetPosition(), bone_.GetRotation(),
                parent_ ? parent_->GetRotation() : CQuaternion{}};
  }

  // The marker's place when everything but its bone stands as solved for the frame. So does a bone
  // that has other markers: whatever is seen of it counts, and it never jumps when that becomes
  // less. It stays between the two poses only where the solver gives up.
  CVector3 MarkerBetween(const Pose& before, const Pose& after, float fraction, int frame) {
    if (!has_others_) solver_.SolveModelAtFrame(model_, frame);
    if (parent_ && bone_.TurnsWithParent()) {
      parent_->SetRotation(
          QuaternionSlerp(before.parent_rotation, after.parent_rotation, fraction));
    }
    if (bone_.Translates()) bone_.VisitAndRefresh(Lerp(before.position, after.position, fraction));
    bone_.SetRotation(QuaternionSlerp(before.rotation, after.rotation, fraction));
    if (has_others_) solver_.SolveModelAtFrame(model_, frame);
    return marker_.GetWorldPosition();
  }

 private:
  static std::optional<MarkerCarrier> OfMarker(CModel& model, int index) {
    CModelSolver* const solver = DocGetModelSolver();
    ModelMarker* const marker = model.GetMarker(index);
    ModelBone* const bone = model.GetMarkerBone(index);
    if (!solver || !marker || !bone) return {};
    bool has_others = false;
    for (int i = 0; i < model.GetMarkerCount(); ++i) {
      has_others |= i != index && model.GetMarkerBone(i) == bone;
    }
    return MarkerCarrier(*solver, model, *marker, *bone, has_others);
  }

  MarkerCarrier(CModelSolver& solver, CModel& model, ModelMarker& marker, ModelBone& bone,
                bool has_others)
      : solver_(solver),
        model_(model),
        marker_(marker),
        bone_(bone),
        parent_(bone.GetParent()),
        has_others_(has_others) {}

  CModelSolver& solver_;
  CModel& model_;
  ModelMarker& marker_;
  ModelBone& bone_;
  ModelBone* parent_;
  bool has_others_;  // markers on the bone
};

}  // namespace

bool C3DTrackStream::FillByModel(const TrackGap& gap) {
  if (!HasTrack(gap.start - 1) || !HasTrack(gap.End())) return false;
  const float time_before = GetTrack(gap.start - 1)->time;
  const float time_after = GetTrack(gap.End())->time;
  auto carrier = MarkerCarrier::Find(*this);
  if (!carrier) return false;
  const auto before = carrier->SolveAt(gap.start - 1);
  const auto after = carrier->SolveAt(gap.End());
  if (!before || !after) return false;

  // A model never fits its markers exactly, and the trajectory would jump at both ends of the gap.
  const auto misfit = [&](int frame, float fraction) {
    const C3DTrack seen = *GetTrack(frame);
    ReplaceAt(frame, {});  // the model is to stand as it does in the gap, without this marker
    const CVector3 place = carrier->MarkerBetween(*before, *after, fraction, frame);
    ReplaceAt(frame, seen);
    return seen.position - place;
  };
  const CVector3 misfit_before = misfit(gap.start - 1, 0);
  const CVector3 misfit_after = misfit(gap.End(), 1);
  // None is written before all are known, or the next one would be guessed from the last guess.
  std::vector<C3DTrack> guesses;
  for (int i = 0; i < gap.length; ++i) {
    const float fraction = static_cast<float>(i + 1) / static_cast<float>(gap.length + 1);
    guesses.emplace_back(time_before + (time_after - time_before) * fraction,
                         carrier->MarkerBetween(*before, *after, fraction, gap.start + i) +
                             Lerp(misfit_before, misfit_after, fraction));
  }
  for (int i = 0; i < gap.length; ++i) ReplaceAt(gap.start + i, guesses[i]);
  return true;
}
