#include "workstation/document/undo_action.h"

#include <algorithm>
#include <utility>

#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/host.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

bool IsOfType(const CUndoAction& action, UndoType type) {
  return type == UndoType::kAny || action.GetType() == type;
}

// Null when the current take has no such trajectory.
C3DTrackStream* FindTrajectory(const C3DTrackStreamArray& takes, int index) {
  if (takes.GetCurrentTake() < 0 || index < 0) return nullptr;
  const int labelled = takes.GetTakeTrackCount(-1);
  return index < labelled ? takes.GetTrackStream(index) : takes.GetUnlabeledTrack(index - labelled);
}

}  // namespace

CUndoAction::CUndoAction(CBone2& bone)
    : type_(UndoType::kBoneMarkers), bone_(bone.weak_from_this()) {
  if (bone.GetOwner() == nullptr) return;
  const auto guard = bone.LockOwner();
  int place = 0;
  for (const auto& marker : bone.GetOwner()->GetMarkers()) {
    if (marker->GetBone() == &bone) markers_.push_back({place, marker->CloneBoneMarker()});
    ++place;
  }
}

CUndoAction::CUndoAction(const C3DTrack* sample, bool go_on, int trajectory, int frame,
                         bool no_refresh)
    : type_(UndoType::kTrackSample),
      go_on_(go_on),
      trajectory_(trajectory),
      frame_(frame),
      no_refresh_(no_refresh) {
  if (sample != nullptr) sample_ = *sample;
}

bool CUndoAction::PointsInto(const CSkeleton2& skeleton) const {
  const auto bone = bone_.lock();
  return bone != nullptr && bone->GetOwner() == &skeleton;
}

bool CUndoAction::Undo() {
  type_ == UndoType::kBoneMarkers ? RestoreMarkers() : RestoreSample();
  return go_on_;
}

void CUndoAction::RestoreMarkers() {
  const auto bone = bone_.lock();
  if (bone == nullptr || bone->GetOwner() == nullptr) return;
  const auto guard = bone->LockOwner();
  bone->RemoveAllMarkers();
  for (KeptMarker& kept : std::exchange(markers_, {})) {
    kept.copy->AssignMarker(nullptr);
    bone->GetOwner()->InsertMarker(kept.place, std::move(kept.copy), bone.get());
  }
  bone->GetOwner()->BumpReaders();
}

void CUndoAction::RestoreSample() const {
  C3DTrackStreamArray* takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr) return;
  {
    std::lock_guard guard(takes->GetLock());
    if (C3DTrackStream* track = FindTrajectory(*takes, trajectory_)) {
      track->ReplaceAt(frame_, sample_);
      track->SetModified(true);  // the edit may have been saved
      if (!no_refresh_) track->RebuildSegments();
    }
  }
  if (no_refresh_) return;
  GetHost().ShowTrack(trajectory_);
  takes->BumpReaders();
}

int UndoStack::Push(std::unique_ptr<CUndoAction> action) {
  std::lock_guard guard(lock_);
  if (action != nullptr) actions_.push_back(std::move(action));
  return static_cast<int>(actions_.size()) - 1;
}

std::unique_ptr<CUndoAction> UndoStack::Pop() {
  std::lock_guard guard(lock_);
  if (actions_.empty()) return nullptr;
  std::unique_ptr<CUndoAction> action = std::move(actions_.back());
  actions_.pop_back();
  return action;
}

void UndoStack::Undo() {
  while (const std::unique_ptr<CUndoAction> action = Pop()) {
    if (!action->Undo()) break;
  }
}

int UndoStack::GetCount(UndoType type) const {
  std::lock_guard guard(lock_);
  return static_cast<int>(
      std::ranges::count_if(actions_, [&](const auto& action) { return IsOfType(*action, type); }));
}

void UndoStack::Clear(UndoType type) {
  std::lock_guard guard(lock_);
  std::erase_if(actions_, [&](const auto& action) { return IsOfType(*action, type); });
}

void UndoStack::ForgetSkeleton(const CSkeleton2& skeleton) {
  std::lock_guard guard(lock_);
  std::erase_if(actions_, [&](const auto& action) { return action->PointsInto(skeleton); });
}
