/*
 * Changes the current take's trajectories: fills gaps, smooths, relabels, swaps, deletes, moves
 * and draws. Each edit runs as a callback of TrackEdit::Run and opens the tracks it touches
 * through the TrackEdit, which gives null for an index that isn't there. Edits by track choice
 * share ChangeChosenTracks, deleting and moving share ChangeSelectedRuns, and relabelling and
 * swapping share ExchangeSamples. Run makes the step for Undo, except for moves, which keep the
 * old samples themselves when a drag begins.
 */
#include "workstation/document/tracks/track_operations.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "workstation/document/tracks/track_edit.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/tracker.h"

namespace {

using TrackChange = std::function<void(C3DTrackStream&)>;

bool EditWithUndo(const std::function<void(TrackEdit&)>& work) {
  return TrackEdit::Run(TrackEdit::Undo::kOwnStep, work);
}

// One track is open at a time. The result of Open can be dereferenced here because FindTrajectory
// has just found the same index.
bool ChangeChosenTracks(TrackChoice choice, const TrackChange& change) {
  return EditWithUndo([&](TrackEdit& edit) {
    for (int track = 0; FindTrajectory(edit.GetTakes(), track) != nullptr; ++track) {
      if (choice == TrackChoice::kShown && !edit.GetTakes().IsSelected(track)) continue;
      change(*edit.Open(track));
      edit.Close();
    }
  });
}

bool FillChosenTracks(const GapFilling& filling, const TrackChange& fill) {
  if (filling.mode != GapFill::kByModel) return ChangeChosenTracks(filling.tracks, fill);
  const TrackerPause pause;  // the fill puts the models into the frames around each gap
  const bool has_filled = ChangeChosenTracks(filling.tracks, fill);
  // Puts the models back from the frames around the gaps, while the tracker is still paused. It is
  // done even when nothing was filled, and has_filled carries the result past it.
  GetTracker().SolveSkeletonsAtFrame(-1, CModelSolver::kFromTrajectories);
  return has_filled;
}

// A trajectory grows for a sample, but not for the lack of one.
void ExchangeSamples(C3DTrackStream& a, C3DTrackStream& b, int frame) {
  // Both samples are read before either is written, or the second track would get its own sample
  // back.
  const std::optional<C3DTrack> of_a = SampleAt(a, frame);
  const std::optional<C3DTrack> of_b = SampleAt(b, frame);
  of_b ? a.SetAtGrow(frame, of_b) : a.ReplaceAt(frame, {});
  of_a ? b.SetAtGrow(frame, of_a) : b.ReplaceAt(frame, {});
}

int ResolveLabelTarget(const FrameSelection& selection, int target) {
  return target == kFirstSelection  ? selection.GetFirstTrack()
         : target == kLastSelection ? selection.GetLastTrack()
                                    : target;
}

// All of them, however little the first move of a drag changes.
void KeepSelectedSamples(const C3DTrackStreamArray& takes, const FrameSelection& selection) {
  // The first action pushed gets false and the later ones true, which joins all tracks to one step
  // for Undo. A track without samples is passed over before the exchange, so it can't use up the
  // false.
  bool go_on = false;
  for (const auto& [index, runs] : selection.GetAll()) {
    const C3DTrackStream* const track = FindTrajectory(takes, index);
    if (track == nullptr) continue;
    KeptFrames kept(index, *track);
    for (const TrackGap& run : runs) kept.Keep(*track, run);
    if (!kept.HasSamples()) continue;
    DocPushUndo(std::make_unique<CUndoAction>(std::move(kept), std::exchange(go_on, true)));
  }
}

void ChangeSelectedRuns(TrackEdit& edit, const FrameSelection& selection,
                        const std::function<void(C3DTrackStream&, TrackGap run)>& change) {
  for (const auto& [index, runs] : selection.GetAll()) {
    C3DTrackStream* const track = edit.Open(index);
    if (track == nullptr) continue;
    for (const TrackGap& run : runs) change(*track, run);
    edit.Close();
  }
}

// Seconds.
float TrackFrameTime(const C3DTrackStreamArray& takes, int frame) {
  const float recorded = takes.GetFrameTime(frame);
  // A negative time is no recorded one. Frame 150 at 50 frames per second then gets 3.0. The rate
  // counts as at least 1, so there is no division by zero.
  if (recorded >= 0) return recorded;
  return static_cast<float>(static_cast<double>(frame) / std::max(takes.GetTakeFrameRate(-1), 1));
}

CVector3 PlaceBetween(const std::optional<C3DTrack>& before, const std::optional<C3DTrack>& after,
                      float fraction) {
  if (before && after) return Lerp(before->position, after->position, fraction);
  return before ? before->position : after ? after->position : CVector3();
}

}  // namespace

bool FillGaps(const GapFilling& filling) {
  return FillChosenTracks(filling, [&](C3DTrackStream& track) {
    // A copy, since a filled gap leaves the track's own list while this loop still goes through
    // it.
    const std::vector<TrackGap> gaps = track.GetSegments();
    for (auto gap = gaps.rbegin(); gap != gaps.rend(); ++gap) {
      if (gap->length <= filling.longest) track.FillGap(gap->start, filling.longest, filling.mode);
    }
  });
}

bool FillGapsAt(int frame, const GapFilling& filling) {
  return FillChosenTracks(
      filling, [&](C3DTrackStream& track) { track.FillGap(frame, filling.longest, filling.mode); });
}

std::optional<int> FindShortestGap(TrackChoice tracks, std::optional<int> frame) {
  const C3DTrackStreamArray* const takes = GetEditedTakes();
  if (takes == nullptr) return {};
  const std::lock_guard guard(takes->GetLock());
  std::optional<int> shortest;
  for (int i = 0; const C3DTrackStream* track = FindTrajectory(*takes, i); ++i) {
    if (tracks == TrackChoice::kShown && !takes->IsSelected(i)) continue;
    const std::vector<TrackGap>& gaps = track->GetSegments();
    // The search starts one frame on, so that a frame directly in front of a gap finds it: 29
    // leads to a gap that starts at 30. The result is an index into gaps, so the loop below also
    // has to count the gaps it skips.
    const int only = frame ? track->FindSegment(*frame + 1, true) : -1;
    for (int gap = 0; gap < std::ssize(gaps); ++gap) {
      const auto [start, length] = gaps[gap];
      if (frame && gap != only) continue;
      // A gap at the start or the end lacks a sample on one side.
      if (start <= 0 || gaps[gap].End() >= track->GetCount()) continue;
      shortest = std::min(shortest.value_or(length), length);
    }
  }
  return shortest;
}

// Taking 1 off keeps an even rate's exact half out: 100 gives 49, and 101 gives 50, which is below
// 50.5.
int GetGreatestCutoff() { return (DocGet3DFrameRate() - 1) / 2; }

bool SmoothTracks(int cutoff, int first, int end, TrackChoice tracks) {
  const int frame_rate = DocGet3DFrameRate();
  return ChangeChosenTracks(
      tracks, [&](C3DTrackStream& track) { track.Smooth(first, end, cutoff, frame_rate); });
}

bool LabelSelection(const FrameSelection& selection, int target) {
  target = ResolveLabelTarget(selection, target);
  return EditWithUndo([&](TrackEdit& edit) {
    C3DTrackStream* const to = edit.Open(target);
    if (to == nullptr) return;
    for (const auto& [source, runs] : selection.GetAll()) {
      C3DTrackStream* const from = edit.Open(source);
      if (from == nullptr || from == to) continue;
      for (const TrackGap& run : runs) {
        for (int frame = run.start; frame < run.End(); ++frame) {
          // Without this test, a selected gap of the source would take the target's sample away.
          if (from->HasTrack(frame)) ExchangeSamples(*from, *to, frame);
        }
      }
    }
  });
}

bool LabelCurrentSample(int source, const FrameSelection& selection, int target) {
  return EditWithUndo([&](TrackEdit& edit) {
    // While the recording is played, the trajectories rest at some frame of the past.
    if (!edit.GetTakes().IsActive()) return;
    C3DTrackStream* const from = edit.Open(source);
    C3DTrackStream* const to = edit.Open(ResolveLabelTarget(selection, target));
    if (from == nullptr || to == nullptr || from->GetCurrentTrack() == nullptr) return;
    ExchangeSamples(*from, *to, from->GetCurrentFrame());
  });
}

bool FixSwap(int track_a, int track_b, FrameSpan frames) {
  return EditWithUndo([&](TrackEdit& edit) {
    C3DTrackStream* const a = edit.Open(track_a);
    C3DTrackStream* const b = edit.Open(track_b);
    if (a == nullptr || b == nullptr) return;
    // Bounded by the longer track, so that samples past the end of the shorter one are swapped too
    // and make it grow.
    const int last = std::min(frames.last, std::max(a->GetCount(), b->GetCount()) - 1);
    for (int frame = std::max(frames.first, 0); frame <= last; ++frame) {
      ExchangeSamples(*a, *b, frame);
    }
  });
}

bool DeleteSelection(const FrameSelection& selection) {
  return EditWithUndo([&](TrackEdit& edit) {
    ChangeSelectedRuns(edit, selection, [](C3DTrackStream& track, TrackGap run) {
      track.DeleteFrames(run.start, run.length);
    });
  });
}

bool MoveSelection(Axis axis, float distance, const FrameSelection& selection, bool is_first_move) {
  // Such a call keeps nothing for Undo either, so is_first_move has to come with the first move
  // that has a distance.
  if (distance == 0) return false;
  // Run makes no step here, as each move of the drag would then be one. The samples have to be
  // kept before the change, while the old ones are still there.
  return TrackEdit::Run(TrackEdit::Undo::kNone, [&](TrackEdit& edit) {
    if (is_first_move) KeepSelectedSamples(edit.GetTakes(), selection);
    ChangeSelectedRuns(edit, selection, [&](C3DTrackStream& track, TrackGap run) {
      track.OffsetAxis(axis, distance, run.start, run.length);
    });
  });
}

bool DrawLine(int track, Axis axis, const Stroke& stroke) {
  if (stroke.GetFirst() >= stroke.GetLast()) return false;
  return EditWithUndo([&](TrackEdit& edit) {
    C3DTrackStream* const drawn = edit.Open(track);
    if (drawn == nullptr) return;
    const int first = std::max(stroke.GetFirst(), 0);
    // A stroke that runs past the take is cut off at the take's last frame.
    const int last = std::min(stroke.GetLast(), edit.GetTakes().GetTakeFrameCount(-1) - 1);
    // The nearest samples around each frame. A stroke may begin within a gap, or long before it.
    int before = first - 1;
    while (before >= 0 && !drawn->HasTrack(before)) --before;
    int after = first;
    const int count = drawn->GetCount();
    // A frame once drawn has a sample, so it is the nearest one before the next frame. The search
    // for the one after moves forward only, and stops at count when no sample follows.
    for (int frame = first; frame <= last; before = frame++) {
      after = std::max(after, frame);
      while (after < count && !drawn->HasTrack(after)) ++after;
      // The divisor is at least 1, as before is below frame and after is not. In a gap from 100 to
      // 102, frame 100 lies 1/4 of the way from 99 to 103, and 101 then 1/3 of the way from 100 to
      // 103, which is on the same straight line.
      const float fraction =
          static_cast<float>(frame - before) / static_cast<float>(after - before);
      C3DTrack sample =
          drawn->HasTrack(frame)
              ? *drawn->GetTrack(frame)
              : C3DTrack(TrackFrameTime(edit.GetTakes(), frame),
                         PlaceBetween(SampleAt(*drawn, before), SampleAt(*drawn, after), fraction));
      Coordinate(sample.position, axis) = stroke.GetValue(frame);
      drawn->SetAtGrow(frame, sample);
    }
  });
}
