/*
 * Keeps what edits replaced and puts it back on request. A CUndoAction copies the markers, places
 * or samples before the edit and is pushed on an UndoStack; Undo pops the latest and lets it write
 * the old state into the document. Bones are held by weak pointers, and trajectories are found
 * again by index, so what has gone meanwhile is passed over. An edit may consist of several
 * actions, which are undone together. The stack's lock guards only its list and is released before
 * an action is undone.
 */
#include "workstation/document/undo_action.h"

#include <algorithm>
#include <utility>

#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/edited_takes.h"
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
  // With 3 labelled trajectories, index 4 is unlabelled number 1.
  return index < labelled ? takes.GetTrackStream(index) : takes.GetUnlabeledTrack(index - labelled);
}

// --- Samples ---

KeptFrames::KeptFrames(int trajectory, const C3DTrackStream& track)
    : trajectory_(trajectory), length_(track.GetCount()), version_(track.GetVersion()) {}

// Cuts the run wherever samples begin or end: frames 3 to 8 with samples at 3, 4, 7 and 8 become
// three runs of 2, the middle one empty. Empty runs are kept too, so that putting back clears what
// the edit filled in.
void KeptFrames::Keep(const C3DTrackStream& track, TrackGap run) {
  for (int first = run.start, end = first; first < run.End(); first = end) {
    const bool has_samples = track.HasTrack(first);
    while (end < run.End() && track.HasTrack(end) == has_samples) ++end;
    runs_.push_back({{first, end - first}, {}});
    if (has_samples)
      runs_.back().samples.assign(track.GetTrack(first), track.GetTrack(end - 1) + 1);
  }
}

void KeptFrames::PutBackInto(C3DTrackStream& track) const {
  track.SetCount(length_);
  for (const auto& [frames, samples] : runs_) {
    for (int i = 0; i < frames.length; ++i) {
      track.ReplaceAt(frames.start + i, samples.empty() ? std::nullopt : std::optional(samples[i]));
    }
  }
  track.RebuildSegments();
  // Comes last, because the writes above are changes too, while the content is now that of the old
  // version.
  track.ReturnToVersion(version_);
}

bool KeptFrames::HasSamples() const {
  return std::ranges::any_of(runs_, [](const Run& run) { return !run.samples.empty(); });
}

size_t KeptFrames::GetSize() const {
  size_t bytes = runs_.capacity() * sizeof(Run);
  for (const Run& run : runs_) bytes += run.samples.capacity() * sizeof(C3DTrack);
  return bytes;
}

// --- Actions ---

CUndoAction::CUndoAction(CBone2& bone)
    : type_(UndoType::kBoneMarkers), bone_(bone.weak_from_this()) {
  if (bone.GetOwner() == nullptr) return;
  const auto guard = bone.LockOwner();
  // Places count the markers of all bones: if the model's list belongs to bones A, B, A, then bone
  // A keeps 0 and 2.
  int place = 0;
  for (const auto& marker : bone.GetOwner()->GetMarkers()) {
    if (marker->GetBone() == &bone) markers_.push_back({place, marker->CloneBoneMarker()});
    ++place;
  }
}

CUndoAction::CUndoAction(const std::vector<std::shared_ptr<CBoneMarker>>& moving)
    : type_(UndoType::kBoneMarkers) {
  // Each marker must be on a bone. An empty list leaves bone_ unset too, and Undo then does
  // nothing.
  for (const auto& marker : moving) {
    places_.push_back({marker->GetBone()->weak_from_this(), marker->GetId(),
                       marker->GetLocalPosition(), marker->GetInitialLocalPosition()});
  }
}

CUndoAction::CUndoAction(KeptFrames frames, bool go_on)
    : type_(UndoType::kTrackSample), frames_(std::move(frames)), go_on_(go_on) {}

CUndoAction::CUndoAction(std::string lasting_edit, CBone2* bone)
    : type_(UndoType::kLastingEdit), lasting_edit_(std::move(lasting_edit)) {
  if (bone != nullptr) bone_ = bone->weak_from_this();
}

bool CUndoAction::PointsInto(const CSkeleton2& skeleton) const {
  const auto is_of_skeleton = [&skeleton](const std::weak_ptr<CBone2>& part) {
    const auto bone = part.lock();
    return bone != nullptr && bone->GetOwner() == &skeleton;
  };
  if (places_.empty()) return is_of_skeleton(bone_);
  // An action that also moved markers of another model stays, and RestorePlaces skips the bones
  // that are gone.
  return std::ranges::all_of(places_, is_of_skeleton, &KeptPlace::bone);
}

void CUndoAction::Undo() {
  switch (type_) {
    case UndoType::kBoneMarkers:
      return places_.empty() ? RestoreMarkers() : RestorePlaces();
    case UndoType::kTrackSample:
      return RestoreSamples();
    case UndoType::kLastingEdit:
      return TellThatItLasts();
    case UndoType::kAny:
      return;
  }
}

void CUndoAction::RestoreMarkers() {
  const auto bone = bone_.lock();
  if (bone == nullptr || bone->GetOwner() == nullptr) return;
  {
    const auto guard = bone->LockOwner();
    // Taken before the bone is cleared, so that markers still known by id go back themselves
    // rather than as copies.
    const auto present = bone->GetMarkers();
    bone->RemoveAllMarkers();
    // Lowest place first: with only B left of A, B, A, inserting at 0 and then at 2 gives the old
    // order, while 2 would be beyond the end at first. The exchange empties markers_, since the
    // copies may now belong to the model.
    for (const auto& [place, copy] : std::exchange(markers_, {})) {
      // One that was there all the time may have been moved since, which isn't this edit's.
      const auto same = std::ranges::find(present, copy->GetId(),
                                          [](const auto& marker) { return marker->GetId(); });
      const std::shared_ptr<CBoneMarker>& marker = same != present.end() ? *same : copy;
      marker->AssignMarker(nullptr);
      bone->GetOwner()->InsertMarker(place, marker, bone.get());
    }
    bone->GetOwner()->BumpReaders();
  }
  CurrentDocument().SetModifiedFlag(true);  // the edit may have been saved
}

void CUndoAction::RestorePlaces() const {
  for (const KeptPlace& place : places_) {
    const auto bone = place.bone.lock();
    if (bone == nullptr || bone->GetOwner() == nullptr) continue;
    {
      const auto guard = bone->LockOwner();
      for (const auto& marker : bone->GetMarkers()) {
        if (marker->GetId() != place.marker_id) continue;
        marker->SetLocalPosition(place.offset);
        marker->SetInitialLocalPosition(place.initial_offset);
      }
      bone->GetOwner()->BumpReaders();
    }
    CurrentDocument().SetModifiedFlag(true);
  }
}

void CUndoAction::RestoreSamples() const {
  C3DTrackStreamArray* takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr) return;
  {
    std::lock_guard guard(takes->GetLock());
    // Looked up by index in whatever take is current, which is why UndoStack::Undo first asks
    // IsLatestOutOfSight.
    C3DTrackStream* const track = FindTrajectory(*takes, frames_->GetTrajectory());
    if (track != nullptr) frames_->PutBackInto(*track);
  }
  GetHost().ShowTrack(frames_->GetTrajectory());
  takes->BumpReaders();
  takes->ShowFrameAnew();
}

void CUndoAction::TellThatItLasts() const {
  std::string text = lasting_edit_ + " can't be undone.";
  // This action is off the stack already, so the count is of others.
  if (DocGetUndoCount(UndoType::kAny) > 0) {
    text += " Undo again to take back the edit before it.";
  }
  GetHost().ShowMessage(text);
}

// --- The stack ---

int UndoStack::Push(std::unique_ptr<CUndoAction> action) {
  std::lock_guard guard(lock_);
  if (action != nullptr) {
    const auto is_notice = [](const auto& item) {
      return item->GetType() == UndoType::kLastingEdit;
    };
    // A drag is many edits, and one notice is enough.
    if (!actions_.empty() && is_notice(actions_.back()) && is_notice(action)) actions_.pop_back();
    actions_.push_back(std::move(action));
    ForgetOldest();
  }
  // Counted after forgetting. A null action adds nothing and gets the place of the latest, or -1
  // on an empty stack.
  return static_cast<int>(actions_.size()) - 1;
}

// Needs lock_ held. Drops whole edits from the bottom: with room for 100, an edit of 40 and 20
// followed by one of 50 makes 110, so both parts of the first go and 50 stay.
void UndoStack::ForgetOldest() {
  size_t bytes = 0;
  for (const auto& action : actions_) bytes += action->GetSize();
  const auto begins_edit = [](const auto& action) { return !action->GoesOn(); };
  while (bytes > most_bytes_) {
    const auto next = std::find_if(actions_.begin() + 1, actions_.end(), begins_edit);
    // Just one edit is left, which stays however large it is.
    if (next == actions_.end()) return;
    for (auto old = actions_.begin(); old != next; ++old) bytes -= (*old)->GetSize();
    actions_.erase(actions_.begin(), next);
  }
}

std::unique_ptr<CUndoAction> UndoStack::Pop() {
  std::lock_guard guard(lock_);
  if (actions_.empty()) return nullptr;
  std::unique_ptr<CUndoAction> action = std::move(actions_.back());
  actions_.pop_back();
  return action;
}

bool UndoStack::IsLatestOutOfSight() const {
  if (GetEditedTakes() != nullptr) return false;
  const std::lock_guard guard(lock_);
  return !actions_.empty() && actions_.back()->GetType() == UndoType::kTrackSample;
}

void UndoStack::Undo() {
  if (IsLatestOutOfSight()) {
    return GetHost().ShowMessage(
        "The last edit was made in trajectories that aren't played now. Double-click them in the "
        "tree to take it back.");
  }
  // Of an edit pushed as A, B, C, only A has GoesOn clear, so C, B and A are undone and the loop
  // ends. An empty stack ends it as well.
  while (const std::unique_ptr<CUndoAction> action = Pop()) {
    action->Undo();
    if (!action->GoesOn()) break;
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
