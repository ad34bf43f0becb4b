#include "workstation/document/tracks/track_edit.h"

#include <cstring>
#include <mutex>
#include <utility>

#include "workstation/doors/host.h"
#include "workstation/tracking/tracker.h"

namespace {

bool HaveSameBits(const C3DTrack* a, const C3DTrack* b) {
  return a != nullptr && b != nullptr ? std::memcmp(a, b, sizeof *a) == 0 : a == b;
}

KeptFrames KeepChangedFrames(int index, const C3DTrackStream& before, const C3DTrackStream& now) {
  KeptFrames kept{index, before.GetCount(), {}};
  for (int frame = 0; frame < now.GetCount(); ++frame) {
    if (HaveSameBits(before.GetTrack(frame), now.GetTrack(frame))) continue;
    kept.frames.push_back({frame, SampleAt(before, frame)});
  }
  return kept;
}

}  // namespace

std::optional<C3DTrack> SampleAt(const C3DTrackStream& track, int frame) {
  const C3DTrack* const sample = track.GetTrack(frame);
  return sample != nullptr ? std::optional(*sample) : std::nullopt;
}

bool TrackEdit::Run(Undo undo, const std::function<void(TrackEdit&)>& work) {
  C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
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
  takes->GetTrackChangeEvent().Set();  // the models follow their markers
  return true;
}

C3DTrackStream* TrackEdit::Open(int track) {
  C3DTrackStream* const found = FindTrajectory(takes_, track);
  if (found != nullptr) originals_.try_emplace(track, *found);
  return found;
}

void TrackEdit::Close() {
  for (const auto& [index, original] : std::exchange(originals_, {})) {
    C3DTrackStream& track = *FindTrajectory(takes_, index);
    KeptFrames kept = KeepChangedFrames(index, original, track);
    if (kept.frames.empty()) {
      track.SetModified(original.IsModified());
      continue;
    }
    track.RebuildSegments();
    track.SetModified(true);
    if (undo_ == Undo::kOwnStep) {
      DocPushUndo(std::make_unique<CUndoAction>(std::move(kept), !changed_.empty()));
    }
    changed_.push_back(index);
  }
}
