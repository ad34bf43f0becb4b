#include "workstation/document/items/model_commands.h"

#include <algorithm>
#include <mutex>

#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/delegate.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

std::vector<MarkerRenaming::Row> MarkerRowsOf(const CSkeleton2& model) {
  const std::lock_guard guard(model.GetLock());
  std::vector<MarkerRenaming::Row> rows;
  for (const auto& marker : model.GetMarkers()) {
    const CBone2* const bone = marker->GetBone();
    rows.push_back({marker->GetName(), bone != nullptr ? bone->GetName() : ""});
  }
  return rows;
}

}  // namespace

void SetModelTracked(CSkeleton2& model, bool tracked) {
  model.SetEnabled(tracked);
  Delegate(CurrentDocument().Get3DTakes(), &C3DTrackStreamArray::BindTakeModels, -1);
  NoteChange(Change::kModels);
}

void ResetModelPosition(CSkeleton2& model) {
  const std::lock_guard guard(model.GetLock());
  if (CBone2* const root = model.GetRootBone(0)) root->ResetToReference();
  model.Refresh();
  model.BumpReaders();
}

MarkerRenaming::MarkerRenaming(std::shared_ptr<CSkeleton2> model)
    : model_(std::move(model)), first_rows_(MarkerRowsOf(*model_)) {}

int MarkerRenaming::FindModelIndex() const {
  const auto models = DocHoldSkeletons();
  const auto found = std::ranges::find(models, model_);
  return found != models.end() ? static_cast<int>(found - models.begin()) : -1;
}

DataKind MarkerRenaming::GetFileKind() const {
  if (model_->IsFaceTemplate()) return DataKind::kFaceTemplate;
  return model_->GetBoneCount() > 2 ? DataKind::kSkeleton : DataKind::kRigidBody;
}

std::vector<MarkerRenaming::Row> MarkerRenaming::GetRows() const { return MarkerRowsOf(*model_); }

bool MarkerRenaming::Rename(int marker, const std::string& name) {
  const std::lock_guard guard(model_->GetLock());
  CBoneMarker* const found = model_->GetMarker(marker);
  if (found == nullptr || found->GetName() == name) return false;
  found->SetName(name);
  model_->BumpReaders();
  CurrentDocument().SetModifiedFlag(true);
  return changed_ = true;
}

void MarkerRenaming::TakeNames(const std::vector<Row>& rows) {
  for (int marker = 0; const Row& row : rows) Rename(marker++, row.name);
}

void MarkerRenaming::LoadNames(const std::string& path) {
  TakeNames(MarkerRowsOf(*ReadModelFile(path).model));
  changed_ = true;
}

void MarkerRenaming::RestoreNames() {
  TakeNames(first_rows_);
  changed_ = false;
}
