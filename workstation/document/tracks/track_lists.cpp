/*
 * Reads the edited take's trajectories for lists and for a callback, and switches which of them
 * are shown. Each function goes through WithLockedTakes, which skips the work when there is no
 * edited take, so that the results stay empty or false. Labelled trajectories are walked first and
 * unlabelled ones after them, so a position in the list of tracks is also the track's index.
 */
#include "workstation/document/tracks/track_lists.h"

#include <mutex>

#include "workstation/base/text.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/tracks/track_edit.h"
#include "workstation/document/undo_action.h"

namespace {

void WithLockedTakes(const std::function<void(C3DTrackStreamArray&)>& work) {
  C3DTrackStreamArray* const takes = GetEditedTakes();
  if (takes == nullptr) return;
  const std::lock_guard guard(takes->GetLock());
  work(*takes);
}

// A file of another program may have none. Performers have markers of the same names, so with
// several models their own is added.
std::string NameOf(const C3DTrackStream& track, size_t index, bool has_several_models) {
  const std::string& name = track.GetMarkerName();
  return (name.empty() ? Format("Track %zu", index + 1) : name) +
         (has_several_models ? ":" + track.GetModelName() : "");
}

}  // namespace

std::vector<ListedTrack> ListTracks() {
  std::vector<ListedTrack> tracks;
  WithLockedTakes([&](const C3DTrackStreamArray& takes) {
    const bool has_several_models = takes.CountDistinctNames() > 1;
    for (int i = 0; const C3DTrackStream* track = takes.GetTrackStream(i); ++i) {
      tracks.push_back(
          {NameOf(*track, tracks.size(), has_several_models), track->GetModelName(), true});
    }
    // The numbering goes on from the labelled ones: behind four of them, the first nameless one is
    // "Track 5".
    for (int i = 0; const C3DTrackStream* track = takes.GetUnlabeledTrack(i); ++i) {
      tracks.push_back({NameOf(*track, tracks.size(), false), "", false});
    }
  });
  return tracks;
}

std::vector<std::string> ListGaps() {
  constexpr int kNearAnEnd = 10;  // frames
  std::vector<std::string> lines;
  WithLockedTakes([&](const C3DTrackStreamArray& takes) {
    const bool has_several_models = takes.CountDistinctNames() > 1;
    for (int i = 0; const C3DTrackStream* track = takes.GetTrackStream(i); ++i) {
      for (const TrackGap& gap : track->GetSegments()) {
        // End() is the frame behind the gap. In 100 frames, a gap of 5 at 84 ends at 89 and is
        // listed, while one at 85 ends at 90 and is not.
        if (gap.start <= kNearAnEnd || gap.End() >= track->GetCount() - kNearAnEnd) continue;
        lines.push_back(Format("%s at frame %d for %d frame(s)",
                               NameOf(*track, i, has_several_models).c_str(), gap.start,
                               gap.length));
      }
    }
  });
  return lines;
}

bool LookAtTrack(int track, const std::function<void(const C3DTrackStream&)>& look) {
  bool is_there = false;
  WithLockedTakes([&](const C3DTrackStreamArray& takes) {
    const C3DTrackStream* const found = FindTrajectory(takes, track);
    is_there = found != nullptr;
    // The lock is held while look runs and no longer, so look has to copy what it needs later.
    if (is_there) look(*found);
  });
  return is_there;
}

void SetTrackShown(int track, bool shown) {
  WithLockedTakes([&](C3DTrackStreamArray& takes) {
    // The return ends the callback, so one track's change doesn't run on into the loop over all.
    if (track >= 0) return takes.SetSelected(track, shown);
    for (int each = 0; FindTrajectory(takes, each) != nullptr; ++each) {
      takes.SetSelected(each, shown);
    }
  });
}
