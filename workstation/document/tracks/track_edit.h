#pragma once

#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/edited_takes.h"
#include "workstation/document/undo_action.h"

// One edit of the current take's trajectories. It finds out by itself which frames were changed, so
// that Undo restores those and no others.
//
//   TrackEdit::Run(TrackEdit::Undo::kOwnStep, [](TrackEdit& edit) {
//     if (C3DTrackStream* track = edit.Open(3)) track->DeleteFrames(40, 10);
//   });
class TrackEdit {
 public:
  enum class Undo { kOwnStep, kNone };

  // Does the work under the trajectories' lock. What it has changed then has its gaps listed anew,
  // counts as modified and is shown. False when that is nothing, as without a take, while one is
  // being made and beside another recording.
  static bool Run(Undo undo, const std::function<void(TrackEdit&)>& work);

  const C3DTrackStreamArray& GetTakes() const { return takes_; }
  // For changing it. Null when there is no such trajectory.
  C3DTrackStream* Open(int track);
  // Is through with those that are open, and so needs their copies no longer.
  void Close();

 private:
  TrackEdit(C3DTrackStreamArray& takes, Undo undo) : takes_(takes), undo_(undo) {}

  C3DTrackStreamArray& takes_;
  const Undo undo_;
  std::map<int, C3DTrackStream> originals_;  // of the open ones
  std::vector<int> changed_;
};

// A copy; empty where the frame is.
std::optional<C3DTrack> SampleAt(const C3DTrackStream& track, int frame);
