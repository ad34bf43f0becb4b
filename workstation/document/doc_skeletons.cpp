/*
 * Manages the document's skeletons, their files, their streaming lists and the undo stack. Most
 * functions hand their call through Delegate to the skeleton array or the undo stack of the
 * current document. Adding and deleting do more: both end in AfterSkeletonsChanged, which brings
 * the takes and the rest of the program up to date, and deleting first detaches the skeleton from
 * all that refers to it.
 */
#include <utility>

#include "workstation/base/app_mode.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/delegate.h"
#include "workstation/document/undo_action.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/tracking/files/skeleton_array.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

CSkeletonArray* Skeletons() { return CurrentDocument().GetSkeletons(); }
UndoStack* UndoActions() { return CurrentDocument().GetUndoStack(); }

// Has to run after the array has changed, since the takes are bound anew to the models it holds
// then.
void AfterSkeletonsChanged() {
  Delegate(CurrentDocument().Get3DTakes(), &C3DTrackStreamArray::BindTakeModels, -1);
  CurrentDocument().SetModifiedFlag(true);
  NoteChange(Change::kModels);
}

}  // namespace

// Finding models.

std::vector<std::shared_ptr<CSkeleton2>> DocHoldSkeletons() {
  return Delegate(Skeletons(), &CSkeletonArray::GetAll);
}
std::shared_ptr<CSkeleton2> DocHoldSkeleton(int index) {
  return Delegate(Skeletons(), &CSkeletonArray::GetAt, index);
}

int DocGetSkeletonCount() { return static_cast<int>(DocHoldModels().size()); }

// The answer is a bare pointer that doesn't keep the model alive. Use DocHoldSkeleton where it has
// to outlast a deletion.
CModel* DocFindSkeletonById(int32_t id) {
  for (const auto& model : DocHoldModels()) {
    if (model->GetId() == id) return model.get();
  }
  return nullptr;
}

// Adding and deleting.

int DocAddSkeleton(std::shared_ptr<CSkeleton2> skeleton) {
  if (Skeletons() == nullptr || skeleton == nullptr) return -1;
  const int index = Skeletons()->Add(std::move(skeleton));
  AfterSkeletonsChanged();
  return index;
}

// An index without a skeleton does nothing. The shared pointer held here keeps the skeleton alive
// to the end, while the selection, the scene and the undo entries let go of it. Those steps come
// before RemoveAt, so that none of them is left with a skeleton the document no longer has.
void DocDeleteSkeleton(int index) {
  const std::shared_ptr<CSkeleton2> skeleton = DocHoldSkeleton(index);
  if (skeleton == nullptr) return;
  Host& host = GetHost();
  host.ClearSelection();
  host.RemoveModelFromScene(*skeleton);
  Delegate(UndoActions(), &UndoStack::ForgetSkeleton, *skeleton);
  Skeletons()->RemoveAt(index);
  AfterSkeletonsChanged();
  host.RefreshViews(CurrentAppMode);
}

// Their files.

std::string DocGetSkeletonFilePath(int index) {
  return Delegate(Skeletons(), &CSkeletonArray::GetEntryFilePath, index);
}
std::string DocGetSkeletonTitle(int index) {
  return Delegate(Skeletons(), &CSkeletonArray::GetEntryText, index);
}
std::string DocGetSkeletonComments(int index) {
  return Delegate(Skeletons(), &CSkeletonArray::GetEntrySecondText, index);
}
void DocSetSkeletonFilePath(int index, const std::string& path) {
  Delegate(Skeletons(), &CSkeletonArray::SetEntryFilePath, index, path);
  // An empty path takes the file away from the skeleton, so there is no new file to note.
  if (!path.empty()) CurrentDocument().NoteNewFile(path);
}
void DocSetSkeletonTitle(int index, const std::string& title) {
  Delegate(Skeletons(), &CSkeletonArray::SetEntryText, index, title);
}
void DocSetSkeletonComments(int index, const std::string& comments) {
  Delegate(Skeletons(), &CSkeletonArray::SetEntrySecondText, index, comments);
}

// Streaming.

void DocListSkeleton(int index, StreamList list) {
  Delegate(Skeletons(), &CSkeletonArray::List, index, list);
}
void DocUnlistSkeleton(int index, StreamList list) {
  Delegate(Skeletons(), &CSkeletonArray::Unlist, index, list);
}

std::vector<std::shared_ptr<CSkeleton2>> DocHoldStreamedSkeletons(StreamList list) {
  if (Skeletons() == nullptr) return {};
  return Skeletons()->GetListed(list);
}

// Undo.

int DocPushUndo(std::unique_ptr<CUndoAction> action) {
  // Without a stack the answer is -1 and the action is destroyed on return, since it was passed by
  // value.
  return UndoActions() != nullptr ? UndoActions()->Push(std::move(action)) : -1;
}
void DocUndo() { Delegate(UndoActions(), &UndoStack::Undo); }
int DocGetUndoCount(UndoType type) { return Delegate(UndoActions(), &UndoStack::GetCount, type); }
void DocClearUndoEntries(UndoType type) { Delegate(UndoActions(), &UndoStack::Clear, type); }
