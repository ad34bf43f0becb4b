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

}  // namespace

C3DTrackStream* FindTrajectory(const C3DTrackStreamArray& takes, int index) {
  if (takes.GetCurrentTake() < 0 || index < 0) return nullptr;
  const int labelled = takes.GetTakeTrackCount(-1);
  return index < labelled ? takes.GetTrackStream(index) : takes.GetUnlabeledTrack(index - labelled);
}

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

CUndoAction::CUndoAction(KeptFrames frames, bool go_on)
    : type_(UndoType::kTrackSample), frames_(std::move(frames)), go_on_(go_on) {}

bool CUndoAction::PointsInto(const CSkeleton2& skeleton) const {
  const auto bone = bone_.lock();
  return bone != nullptr && bone->GetOwner() == &skeleton;
}

bool CUndoAction::Undo() {
  type_ == UndoType::kBoneMarkers ? RestoreMarkers() : RestoreSamples();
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

void CUndoAction::RestoreSamples() const {
  C3DTrackStreamArray* takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr) return;
  {
    std::lock_guard guard(takes->GetLock());
    if (C3DTrackStream* track = FindTrajectory(*takes, frames_.trajectory)) {
      track->SetCount(frames_.length);
      for (const auto& [number, sample] : frames_.frames) track->ReplaceAt(number, sample);
      track->RebuildSegments();
      track->SetModified(true);  // the edit may have been saved
    }
  }
  GetHost().ShowTrack(frames_.trajectory);
  takes->BumpReaders();
  takes->GetTrackChangeEvent().Set();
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
