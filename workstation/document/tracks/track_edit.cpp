/*
 * Runs an edit on the take under its lock and finds out by comparison what it did. Open copies a
 * track before handing it out, and Close compares the copies with the tracks, keeps the old frames
 * for Undo and notes which tracks changed. Showing them waits until the lock is released.
 */
#include "workstation/document/tracks/track_edit.h"

#include <cstring>
#include <mutex>
#include <utility>

#include "workstation/doors/host.h"
#include "workstation/tracking/tracker.h"

namespace {

bool HaveSameBits(const C3DTrack* a, const C3DTrack* b) {
  // Two missing samples are equal; a missing and a present one differ.
  return a != nullptr && b != nullptr ? std::memcmp(a, b, sizeof *a) == 0 : a == b;
}

KeptFrames KeepChangedFrames(int index, const C3DTrackStream& before, const C3DTrackStream& now) {
  KeptFrames kept(index, before);
  const auto has_changed = [&](int frame) {
    return !HaveSameBits(before.GetTrack(frame), now.GetTrack(frame));
  };
  for (int first = 0, end = 0; first < now.GetCount(); first = end + 1) {
    end = first;
    while (end < now.GetCount() && has_changed(end)) ++end;
    if (end > first) kept.Keep(before, {first, end - first});
  }
  return kept;
}

}  // namespace

std::optional<C3DTrack> SampleAt(const C3DTrackStream& track, int frame) {
  const C3DTrack* const sample = track.GetTrack(frame);
  return sample != nullptr ? std::optional(*sample) : std::nullopt;
}

bool TrackEdit::Run(Undo undo, const std::function<void(TrackEdit&)>& work) {
  C3DTrackStreamArray* const takes = GetEditedTakes();
  if (takes == nullptr || GetTracker().IsTrajectorizing()) return false;
  TrackEdit edit(*takes, undo);
  {
    const std::lock_guard guard(takes->GetLock());
    work(edit);
    edit.Close();
  }
  if (edit.changed_.empty()) return false;
  for (const int track : edit.changed_) GetHost().ShowTrack(track);
  takes->BumpReaders();
  takes->ShowFrameAnew();  // the models follow their markers
  return true;
}

C3DTrackStream* TrackEdit::Open(int track) {
  C3DTrackStream* const found = FindTrajectory(takes_, track);
  // Opening a track again keeps the first copy, so the comparison reaches back to before the edit.
  if (found != nullptr) originals_.try_emplace(track, *found);
  return found;
}

void TrackEdit::Close() {
  // Emptied at once, so a second Close() does nothing and a later Open() copies anew.
  for (const auto& [index, original] : std::exchange(originals_, {})) {
    C3DTrackStream& track = *FindTrajectory(takes_, index);
    KeptFrames kept = KeepChangedFrames(index, original, track);
    if (kept.IsEmpty()) {
      // Nothing differs, so the track mustn't look changed to those who compare versions.
      track.ReturnToVersion(original.GetVersion());
      continue;
    }
    track.RebuildSegments();
    track.SetModified(true);
    if (undo_ == Undo::kOwnStep) {
      // The flag is false for the first changed track of this edit and true for the later ones.
      DocPushUndo(std::make_unique<CUndoAction>(std::move(kept), !changed_.empty()));
    }
    changed_.push_back(index);
  }
}
