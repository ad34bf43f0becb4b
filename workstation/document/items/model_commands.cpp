/*
 * Carries out what the user does with the models of the open document and keeps the tracker, the
 * undo list and the links between models in step. Closing a model asks about unsaved edits first
 * and then removes it with the tracker stopped. Replacing one hands its links and its tracking
 * state to the successor, swaps the two places and removes the former through the same path.
 * Renaming markers works on the live model under its lock and remembers the first name of each, so
 * that the names can be put back.
 */
#include "workstation/document/items/model_commands.h"

#include <algorithm>
#include <mutex>

#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/delegate.h"
#include "workstation/document/file_kinds.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/replacing.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/tracker.h"

namespace {

// Copies the names under the model's lock, so the rows stay good when the model changes or goes. A
// marker without a bone gets an empty bone name.
std::vector<MarkerRenaming::Row> MarkerRowsOf(const CSkeleton2& model) {
  const std::lock_guard guard(model.GetLock());
  std::vector<MarkerRenaming::Row> rows;
  for (const auto& marker : model.GetMarkers()) {
    const CBone2* const bone = marker->GetBone();
    rows.push_back({marker->GetId(), marker->GetName(), bone != nullptr ? bone->GetName() : ""});
  }
  return rows;
}

// Those that repeat the one model's movements repeat the other's from now on, which repeats those
// that the former one did.
void HandLinksOver(CSkeleton2& former, CSkeleton2& successor) {
  // A bone of the former model is looked up by its id in the successor, while a bone of another
  // model stands for itself. Null when the successor has no such bone, and that link is then left
  // out.
  const auto find = [&](CSkeleton2& model, int32_t bone) {
    return (&model == &former ? successor : model).GetBones().FindById(bone);
  };
  for (const auto& model : DocHoldSkeletons()) {
    for (const auto& bone : model->GetBones()) {
      const std::vector<BoneLink> links = bone->GetAttachedBones();  // which attaching changes
      for (const BoneLink& link : links) {
        const auto other = link.skeleton.lock();
        if (other == nullptr || (model.get() != &former && other.get() != &former)) continue;
        CBone2* const leader = find(*model, bone->GetId());
        CBone2* const repeater = find(*other, link.bone_id);
        if (leader == nullptr || repeater == nullptr) continue;
        // Read from the old link's bone before attaching, so that the successor's link drags as
        // the former one did.
        const auto drag = other->GetBones().FindById(link.bone_id)->drag;
        leader->AttachBone(*repeater);
        repeater->drag = drag;
      }
    }
  }
}

// True when closing may go on, which includes an index without a model and a model with nothing to
// save.
bool OfferToSaveModel(int index) {
  CMoCapDoc& document = *GetDocument();
  const std::shared_ptr<CSkeleton2> model = DocHoldSkeleton(index);
  if (model == nullptr) return true;
  const DataItem item{KindOfModel(*model), index};
  const bool is_file_lost = HasLostFile(item);
  if (!is_file_lost && !HasUnsavedChanges(item)) return true;
  std::string path = DocGetSkeletonFilePath(index);
  if (path.empty()) {
    // A model that was never saved is offered a free name made from its title, in the folder of
    // the takes.
    path = MakeUniqueFileName(DocGetTakeFolder(), FileNameFromTitle(DocGetSkeletonTitle(index)),
                              KindOfModel(*model));
  }
  const auto save = [&](const std::string& file) { document.SaveFile(file, index); };
  return OfferToSaveIn(path, SaveQuestion(path, is_file_lost), save) != Answer::kCancel;
}

}  // namespace

// The change of the flag alone doesn't reach the current 3D take (-1), whose trajectories have to
// be bound again.
void SetModelTracked(CSkeleton2& model, bool tracked) {
  model.SetEnabled(tracked);
  Delegate(CurrentDocument().Get3DTakes(), &C3DTrackStreamArray::BindTakeModels, -1);
  CurrentDocument().SetModifiedFlag(true);  // the project keeps it
  NoteChange(Change::kModels);
}

void ResetModelPosition(CSkeleton2& model) {
  const std::lock_guard guard(model.GetLock());
  if (CBone2* const root = model.GetRootBone(0)) root->ResetToReference();
  model.Refresh();
  model.BumpReaders();
}

// Compares addresses, so a copy of a model isn't found, even with the same id.
int FindModelIndex(const CSkeleton2& model) {
  const auto models = DocHoldSkeletons();
  const auto found = std::ranges::find(models, &model, &std::shared_ptr<CSkeleton2>::get);
  return found != models.end() ? static_cast<int>(found - models.begin()) : -1;
}

void RemoveModels(std::vector<int> models) {
  C3DTracker& tracker = GetTracker();
  const bool was_running = tracker.IsRunning();
  // Stopped while the list changes, and started again only if it was running before.
  tracker.Stop();
  // From the last, so that each index is still good when its turn comes.
  std::ranges::sort(models, std::ranges::greater());
  for (const int model : models) DocDeleteSkeleton(model);
  if (was_running) tracker.Start();
}

bool CloseModels(std::vector<int> models) {
  // Everybody is asked before anything is removed, and the first cancel ends the questions with
  // the document still whole.
  if (!std::ranges::all_of(models, OfferToSaveModel)) return false;
  RemoveModels(std::move(models));
  DocPushUndo(std::make_unique<CUndoAction>("Closing a model"));
  return true;
}

// Links go over while both models are still in the document. After the exchange the former one
// stands at the successor's index, which is why that one is removed: with 0 and 1, the new model
// ends at 0 and 1 goes. If the successor stood before the former, the new model moves down by one,
// so callers look its index up again.
void GiveModelPlace(int index, int successor) {
  const std::shared_ptr<CSkeleton2> former = DocHoldSkeleton(index);
  const std::shared_ptr<CSkeleton2> model = DocHoldSkeleton(successor);
  HandLinksOver(*former, *model);
  model->SetEnabled(former->IsEnabled());
  CurrentDocument().GetSkeletons()->Exchange(index, successor);
  RemoveModels({successor});
}

MarkerRenaming::MarkerRenaming(std::shared_ptr<CSkeleton2> model) : model_(std::move(model)) {}

DataKind MarkerRenaming::GetFileKind() const {
  if (model_->IsFaceTemplate()) return DataKind::kFaceTemplate;
  return model_->GetBoneCount() > 2 ? DataKind::kSkeleton : DataKind::kRigidBody;
}

std::vector<MarkerRenaming::Row> MarkerRenaming::GetRows() const { return MarkerRowsOf(*model_); }

bool MarkerRenaming::Rename(int32_t marker, const std::string& name) {
  const std::lock_guard guard(model_->GetLock());
  CBoneMarker* const found = model_->FindMarkerById(marker);
  if (found == nullptr || found->GetName() == name) return false;
  // Keeps just the first name: after A, B and C it still holds A. Renaming back to A by hand
  // leaves the entry, so IsChanged stays true.
  first_names_.try_emplace(marker, found->GetName());
  found->SetName(name);
  model_->BumpReaders();
  CurrentDocument().SetModifiedFlag(true);
  return true;
}

void MarkerRenaming::LoadNames(const std::string& path) {
  // The file is read completely before the first renaming, so a failure leaves the names
  // untouched. With 40 markers here and 37 in the file, the last three keep theirs.
  const std::vector<Row> rows = GetRows(), named = MarkerRowsOf(*ReadModelFile(path).model);
  // Another model's markers are known by their order alone.
  for (size_t i = 0; i < std::min(rows.size(), named.size()); ++i) {
    Rename(rows[i].marker, named[i].name);
  }
}

void MarkerRenaming::RestoreNames() {
  // Rename finds each id in the map already and inserts nothing, so the loop may go over the map
  // meanwhile. Markers that have gone are passed over.
  for (const auto& [marker, name] : first_names_) Rename(marker, name);
  first_names_.clear();
}
