#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "workstation/data/trajectories/track.h"
#include "workstation/doors/doc.h"

class C3DTrackStream;
class CBone2;
class CBoneMarker;

// Of the current take, the unlabelled ones counted behind the others. Null when there is none.
C3DTrackStream* FindTrajectory(const C3DTrackStreamArray& takes, int index);

// What some frames of a trajectory held before an edit.
struct KeptFrames {
  struct Frame {
    int number = 0;
    std::optional<C3DTrack> sample;
  };

  int trajectory = 0;  // unlabelled ones are counted behind the others
  int length = 0;      // of the trajectory, which an edit may have made longer; frames
  std::vector<Frame> frames;
};

// What one bone's markers or the samples of one trajectory were before an edit.
class CUndoAction {
 public:
  // Of a bone of a model, before markers are put on it or taken off.
  explicit CUndoAction(CBone2& bone);
  // An edit of several trajectories pushes its first with `go_on` clear and the rest with it set.
  CUndoAction(KeptFrames frames, bool go_on);

  UndoType GetType() const { return type_; }
  bool PointsInto(const CSkeleton2& skeleton) const;

  // Returns whether the next older action belongs to the same edit. What no longer exists is
  // passed over.
  bool Undo();

 private:
  struct KeptMarker {
    int place = 0;  // in the model's list, which its trajectories go by
    std::shared_ptr<CBoneMarker> copy;
  };

  void RestoreMarkers();
  void RestoreSamples() const;

  UndoType type_;

  std::weak_ptr<CBone2> bone_;
  std::vector<KeptMarker> markers_;  // by place

  KeptFrames frames_;
  bool go_on_ = false;
};

// The edits that can be taken back, the latest on top. Any thread may clear it; no action is undone
// under its lock.
class UndoStack {
 public:
  // Returns the action's place.
  int Push(std::unique_ptr<CUndoAction> action);
  void Undo();
  int GetCount(UndoType type) const;
  void Clear(UndoType type);
  void ForgetSkeleton(const CSkeleton2& skeleton);

 private:
  std::unique_ptr<CUndoAction> Pop();

  mutable std::mutex lock_;
  std::vector<std::unique_ptr<CUndoAction>> actions_;
};
