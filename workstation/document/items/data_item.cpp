/*
 * Gives project items of different kinds, such as takes, models, scene videos and the project
 * itself, one common interface keyed by a kind and an index. Listing yields indexes that, paired
 * with their kind, select the matching document call for reading or writing texts. Retitling reads
 * the present texts first, stores new ones, then marks the document modified and notes a change
 * derived from the kind. The checks for unsaved work and lost files share the same dispatch by
 * kind, and kinds that a check doesn't cover answer false.
 */
#include "workstation/document/items/data_item.h"

#include <numeric>

#include "workstation/base/file_version.h"
#include "workstation/document/delegate.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/project_file.h"
#include "workstation/reference-video/av_file.h"

namespace {

// Kinds that are not takes count as 0, which lets ListDataItems start from an empty list for
// models.
int CountTakes(DataKind kind) {
  if (kind == DataKind::k2DTake) return DocGet2DTakeCount();
  if (kind == DataKind::k3DTake) return DocGet3DTakeCount(true);
  if (kind == DataKind::kSceneVideo) return DocGetSceneAVFileCount();
  return kind == DataKind::kGrayscaleTake ? DocGetGrayscaleTakeCount() : 0;
}

void StoreItemTexts(CMoCapDoc& document, DataItem item, const std::string& title,
                    const std::string& comments) {
  const int index = item.index;
  if (item.kind == DataKind::kProject) {
    document.project_title = title;
    document.project_comments = comments;
  } else if (item.kind == DataKind::k2DTake) {
    DocSet2DTakeTitle(index, title, true);
    DocSet2DTakeComments(index, comments, true);
  } else if (item.kind == DataKind::k3DTake) {
    DocSet3DTakeTitle(index, title);
    DocSet3DTakeComments(index, comments);
  } else if (item.kind == DataKind::kGrayscaleTake) {
    DocSetGrayscaleTakeTitle(index, title);
    DocSetGrayscaleTakeComments(index, comments);
  } else if (IsModelKind(item.kind)) {
    // The title is written only when it differs, so an edit of the comments alone doesn't go
    // through the title setter.
    if (title != DocGetSkeletonTitle(index)) DocSetSkeletonTitle(index, title);
    DocSetSkeletonComments(index, comments);
  }
}

// What those say who keep the takes of the kind. False for other kinds.
bool AskTakes(DataKind kind, const auto& question) {
  // The kind picks the branch at run time, but the question has to compile against all three
  // collections, hence the generic lambdas at the callers.
  CMoCapDoc* const document = GetDocument();
  if (document == nullptr) return false;
  if (kind == DataKind::k2DTake) return question(*document->Get2DTakes());
  if (kind == DataKind::k3DTake) return question(*document->Get3DTakes());
  return kind == DataKind::kGrayscaleTake && question(*document->GetGrayscaleTakes());
}

}  // namespace

bool IsTakeKind(DataKind kind) {
  using enum DataKind;
  return kind == k2DTake || kind == k3DTake || kind == kGrayscaleTake || kind == kSceneVideo;
}

bool IsModelKind(DataKind kind) {
  // Relies on the enum order: any kind placed between kSkeleton and kFaceTemplate counts as a
  // model.
  return kind >= DataKind::kSkeleton && kind <= DataKind::kFaceTemplate;
}

AssetGroup AssetGroupOf(DataKind kind) {
  switch (kind) {
    case DataKind::kCalibration:
      return AssetGroup::kCameras;
    case DataKind::k2DTake:
      return AssetGroup::k2DTakes;
    case DataKind::k3DTake:
      return AssetGroup::k3DTakes;
    case DataKind::kSkeleton:
      return AssetGroup::kSkeletons;
    case DataKind::kRigidBody:
      return AssetGroup::kRigidBodies;
    case DataKind::kFaceTemplate:
      return AssetGroup::kFaceTemplates;
    // Grayscale takes and scene videos share one group, although they are listed and counted as
    // separate kinds.
    case DataKind::kGrayscaleTake:
    case DataKind::kSceneVideo:
      return AssetGroup::kSceneVideos;
    default:
      return AssetGroup::kProject;
  }
}

Change ChangeOf(DataKind kind) {
  if (kind == DataKind::kCalibration) return Change::kCalibrations;
  if (IsModelKind(kind)) return Change::kModels;
  return IsTakeKind(kind) ? Change::kTakes : Change::kProject;
}

// Takes are numbered 0 to count - 1, while models are picked out of the one list that holds all
// model kinds. With a skeleton, a rigid body and a skeleton in that list, kSkeleton gives {0, 2}.
std::vector<int> ListDataItems(DataKind kind) {
  std::vector<int> indexes(CountTakes(kind));
  std::iota(indexes.begin(), indexes.end(), 0);
  for (int index = 0; const auto& model : DocHoldSkeletons()) {
    if (KindOfModel(*model) == kind) indexes.push_back(index);
    // Advances for skipped models too, since the index is the position among all models, not among
    // those of this kind.
    ++index;
  }
  return indexes;
}

int CurrentDataItem(DataKind kind) {
  if (kind == DataKind::k2DTake) return DocGet2DCurrentTakeIndex();
  if (kind == DataKind::k3DTake) return DocGet3DCurrentTakeIndex();
  if (kind == DataKind::kGrayscaleTake) return DocGetGrayscaleCurrentTakeIndex();
  // For the remaining kinds the first listed item serves as the current one, and -1 means there is
  // none.
  const std::vector<int> models = ListDataItems(kind);
  return models.empty() ? -1 : models.front();
}

ItemTexts GetItemTexts(DataItem item) {
  const int i = item.index;
  if (item.kind == DataKind::k2DTake) {
    return {DocGet2DTakeFilePath(i), DocGet2DTakeTitle(i), DocGet2DTakeComments(i)};
  }
  if (item.kind == DataKind::k3DTake) {
    return {DocGet3DTakeFilePath(i), DocGet3DTakeTitle(i), DocGet3DTakeComments(i)};
  }
  if (item.kind == DataKind::kGrayscaleTake) {
    return {DocGetGrayscaleTakeFilePath(i), DocGetGrayscaleTakeTitle(i),
            DocGetGrayscaleTakeComments(i)};
  }
  if (IsModelKind(item.kind)) {
    return {DocGetSkeletonFilePath(i), DocGetSkeletonTitle(i), DocGetSkeletonComments(i)};
  }
  if (item.kind == DataKind::kSceneVideo) {
    // A scene video has only a name, which goes in the path field; a null video leaves that empty
    // as well.
    const std::shared_ptr<CAVFile> video = DocGetSceneAVFile(i);
    return {video != nullptr ? video->GetName() : "", "", ""};
  }
  const CMoCapDoc* const document = GetDocument();
  if (item.kind != DataKind::kProject || document == nullptr) return {};
  return {document->GetTitle(), document->project_title, document->project_comments};
}

std::string OwnFileOf(DataItem item) {
  const std::string path = GetItemTexts(item).path;
  return IsModelKind(item.kind) ? path : TakeFilePath(path);
}

void RetitleItem(DataItem item, const std::string& title, const std::string& comments) {
  CMoCapDoc* const document = GetDocument();
  if (document == nullptr || item.kind == DataKind::kCalibration) return;
  const ItemTexts before = GetItemTexts(item);
  // Unchanged texts return here, so that confirming an edit without changes doesn't mark the
  // document modified.
  if (before.title == title && before.comments == comments) return;
  StoreItemTexts(*document, item, title, comments);
  document->SetModifiedFlag(true);
  NoteChange(ChangeOf(item.kind));
}

bool HasUnsavedRecording(DataItem take) {
  CMoCapDoc* const document = GetDocument();
  if (document == nullptr) return false;
  if (take.kind == DataKind::k2DTake)
    return document->Get2DTakes()->HasUnsavedRecording(take.index);
  return take.kind == DataKind::kGrayscaleTake &&
         document->GetGrayscaleTakes()->HasUnsavedRecording(take.index);
}

bool HasUnsavedChanges(DataItem item) {
  // Asked first because a recording not yet saved counts as a change whatever the modified state
  // of the take says.
  if (HasUnsavedRecording(item)) return true;
  if (IsModelKind(item.kind)) {
    return Delegate(CurrentDocument().GetSkeletons(), &CSkeletonArray::IsModified, item.index);
  }
  return AskTakes(item.kind, [&](const auto& takes) { return takes.IsTakeModified(item.index); });
}

bool HasLostFile(DataItem item) {
  const auto is_in_memory = [&](const auto& takes) { return takes.IsTakeInMemory(item.index); };
  // Models go straight on to the file test, but a take must be in memory; kinds without a take
  // collection here, such as scene videos, end as false.
  if (!IsModelKind(item.kind) && !AskTakes(item.kind, is_in_memory)) return false;
  const std::string file = OwnFileOf(item);
  // An empty path or an unsaved recording means there is no saved file to lose, so neither is
  // reported as lost.
  return !file.empty() && !HasUnsavedRecording(item) && IsFileGone(file);
}
