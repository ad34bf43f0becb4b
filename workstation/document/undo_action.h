#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "workstation/data/trajectories/track.h"
#include "workstation/doors/doc.h"

class C3DTrackStream;
class CBone2;
class CBoneMarker;

// Of the current take, the unlabelled ones counted behind the others. Null when there is none.
C3DTrackStream* FindTrajectory(const C3DTrackStreamArray& takes, int index);

// What some frames of a trajectory held before an edit. It takes no more room than their samples.
class KeptFrames {
 public:
  // Of the current take's trajectory with this index, as it is before the edit.
  KeptFrames(int trajectory, const C3DTrackStream& track);

  // Frames outside the trajectory were empty.
  void Keep(const C3DTrackStream& track, TrackGap run);
  void PutBackInto(C3DTrackStream& track) const;

  int GetTrajectory() const { return trajectory_; }
  bool IsEmpty() const { return runs_.empty(); }
  bool HasSamples() const;
  size_t GetSize() const;  // bytes

 private:
  struct Run {
    TrackGap frames;
    std::vector<C3DTrack> samples;  // one for each frame, or none
  };

  int trajectory_;    // unlabelled ones are counted behind the others
  int length_;        // of the trajectory, which an edit may have made longer; frames
  uint64_t version_;  // see C3DTrackStream::GetVersion
  std::vector<Run> runs_;
};

// What one bone's markers, the places of some markers or the samples of one trajectory were before
// an edit; or the notice that an edit can't be undone.
class CUndoAction {
 public:
  // Of a bone of a model, before markers are put on it or taken off.
  explicit CUndoAction(CBone2& bone);
  // Of markers of models, before they are moved on their bones.
  explicit CUndoAction(const std::vector<std::shared_ptr<CBoneMarker>>& moving);
  // An edit of several trajectories pushes its first with `go_on` clear and the rest with it set.
  CUndoAction(KeptFrames frames, bool go_on);
  // After an edit without Undo, such as "Turning a bone", of that bone if of any.
  explicit CUndoAction(std::string lasting_edit, CBone2* bone = nullptr);

  UndoType GetType() const { return type_; }
  bool PointsInto(const CSkeleton2& skeleton) const;
  // Whether the next older action belongs to the same edit.
  bool GoesOn() const { return go_on_; }
  size_t GetSize() const { return frames_ ? frames_->GetSize() : 0; }  // bytes, of the samples
  // What no longer exists is passed over.
  void Undo();

 private:
  struct KeptMarker {
    int place = 0;  // in the model's list, which its trajectories go by
    std::shared_ptr<CBoneMarker> copy;
  };

  // The marker is known by its id, because Undo may have put a copy in its place.
  struct KeptPlace {
    std::weak_ptr<CBone2> bone;
    int32_t marker_id;
    CVector3 offset;
    CVector3 initial_offset;
  };

  void RestoreMarkers();
  void RestorePlaces() const;
  void RestoreSamples() const;
  void TellThatItLasts() const;

  UndoType type_;
  std::weak_ptr<CBone2> bone_;
  std::vector<KeptMarker> markers_;  // by place
  std::vector<KeptPlace> places_;    // of markers that were moved
  std::optional<KeptFrames> frames_;
  bool go_on_ = false;
  std::string lasting_edit_;
};

// The edits that can be taken back, the latest on top. Any thread may clear it; no action is undone
// under its lock.
class UndoStack {
 public:
  // Smoothing a long take keeps as much as the take itself has. Beyond this the oldest edits are
  // forgotten, but never the latest.
  static constexpr size_t kMostBytes = size_t{1} << 30;

  explicit UndoStack(size_t most_bytes = kMostBytes) : most_bytes_(most_bytes) {}

  // Returns the action's place.
  int Push(std::unique_ptr<CUndoAction> action);
  void Undo();
  int GetCount(UndoType type) const;
  void Clear(UndoType type);
  void ForgetSkeleton(const CSkeleton2& skeleton);

 private:
  std::unique_ptr<CUndoAction> Pop();
  void ForgetOldest();
  // It changed trajectories, and nothing would show what becomes of them.
  bool IsLatestOutOfSight() const;

  const size_t most_bytes_;
  mutable std::mutex lock_;
  std::vector<std::unique_ptr<CUndoAction>> actions_;
};
