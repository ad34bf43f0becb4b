#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "workstation/data/trajectories/track.h"
#include "workstation/doors/doc.h"

class CBone2;
class CBoneMarker;

// What one bone's markers or one sample of a trajectory were before an edit.
class CUndoAction {
 public:
  // Of a bone of a model, before markers are put on it or taken off.
  explicit CUndoAction(CBone2& bone);
  // The sample is null where the frame was empty. Unlabelled trajectories are counted behind the
  // others. An edit of many samples pushes its first with `go_on` clear and the rest with it set,
  // and wants a refresh only after the first, which is undone last.
  CUndoAction(const C3DTrack* sample, bool go_on, int trajectory, int frame, bool no_refresh);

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
  void RestoreSample() const;

  UndoType type_;

  std::weak_ptr<CBone2> bone_;
  std::vector<KeptMarker> markers_;  // by place

  std::optional<C3DTrack> sample_;
  bool go_on_ = false;
  int trajectory_ = 0;
  int frame_ = 0;
  bool no_refresh_ = false;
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
