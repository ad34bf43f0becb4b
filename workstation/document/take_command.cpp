/*
 * Keeps the samples of the current 3D take from being dropped unasked while a user command runs.
 * The first TakeCommand to be constructed registers itself in a file-wide pointer, and nested ones
 * leave that alone. A "No" to the save question is stored in that outermost object, so later
 * prompts within the same command return true without asking. Its destructor clears the pointer
 * before it lets the document follow the played take and announces the change.
 */
#include "workstation/document/take_command.h"

#include "workstation/base/archive.h"
#include "workstation/base/file_version.h"
#include "workstation/base/text.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/file_kinds.h"
#include "workstation/document/replacing.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

namespace {

TakeCommand* outermost_command = nullptr;

}  // namespace

TakeCommand::TakeCommand() {
  if (outermost_command == nullptr) outermost_command = this;
}

TakeCommand::~TakeCommand() {
  if (outermost_command != this) return;
  outermost_command = nullptr;
  DocFollowPlayedTake();
  NoteChange(Change::kTakes);
}

bool TakeCommand::IsAllowed() { return !CamerasRunning; }

bool TakeCommand::Begin() {
  if (!IsAllowed()) return false;
  GetHost().StopPlayback();
  return true;
}

bool TakeCommand::MayDrop3DTake() { return DocPromptSaveChanges(); }

bool TakeCommand::MaySelect3DTake(int take) {
  // With take 2 current, 2 and -1 pass without a question, while 3 goes to the prompt.
  return take < 0 || take == DocGet3DCurrentTakeIndex() || MayDrop3DTake();
}

bool TakeCommand::AreEditsDeclined() {
  return outermost_command != nullptr && outermost_command->edits_declined_;
}

bool HasUnsavedTrajectories() {
  const C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr) return false;
  const std::string path = TakeFilePath(takes->GetTakeFilePath(-1));
  // An unmodified take counts as unsaved too when its samples are in memory but its file is gone.
  return takes->IsModified() || (takes->IsTakeInMemory(-1) && IsFileGone(path));
}

bool DocPromptSaveChanges() {
  if (!HasUnsavedTrajectories() || TakeCommand::AreEditsDeclined()) return true;
  C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  const std::string own_file = TakeFilePath(takes->GetTakeFilePath(-1));
  std::string path = own_file;
  // own_file stays empty here, so a successful save counts as a new file and marks the project
  // modified.
  if (path.empty()) path = MakeUniqueFileName(DocGetTakeFolder(), "Untitled", DataKind::k3DTake);
  const std::string question = SaveQuestion(path, !takes->IsModified());
  const Answer answer = OfferToSaveIn(path, question, [&](const std::string& file) {
    if (takes->SaveTake(-1, file) && file != own_file) {
      CurrentDocument().SetModifiedFlag(true);  // The project's file doesn't know it yet.
      CurrentDocument().NoteNewFile(file);
    }
    NoteChange(Change::kTakes);
  });
  // Outside a command there is nowhere to keep the "No", so the next call asks again.
  if (answer == Answer::kNo && outermost_command != nullptr) {
    outermost_command->edits_declined_ = true;
  }
  return answer != Answer::kCancel;
}

void LoadCurrent3DTake() {
  C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  if (takes != nullptr && takes->GetCurrentTake() >= 0) takes->SelectTake(takes->GetCurrentTake());
}
