#include "workstation/document/items/unsaved_changes.h"

#include <algorithm>
#include <filesystem>
#include <vector>

#include "workstation/base/file_version.h"
#include "workstation/base/log.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/takes/recording_file.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/takes/take_titles.h"
#include "workstation/document/file_kinds.h"
#include "workstation/document/items/data_item.h"
#include "workstation/document/items/model_commands.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/recording_rescue.h"
#include "workstation/document/take_command.h"
#include "workstation/reference-video/calibration_block.h"
#include "workstation/reference-video/scene_av_sources.h"
#include "workstation/tracking/files/skeleton_array.h"
#include "workstation/tracking/tracker.h"

namespace {

// In this order, because a system that shuts down doesn't wait for long, and recorded takes may be
// huge. Mostly only their titles and comments have changed.
constexpr DataKind kKeptKinds[] = {
    DataKind::kSkeleton, DataKind::kRigidBody,     DataKind::kFaceTemplate, DataKind::k3DTake,
    DataKind::k2DTake,   DataKind::kGrayscaleTake, DataKind::kSceneVideo};

// ---- Keeping ----

// As its file would hold it. Empty when it has nothing to hold.
std::vector<uint8_t> ContentOfItem(CMoCapDoc& document, DataItem item, const std::string& name) {
  std::vector<uint8_t> content;
  CMoCapArchive archive(&content, name);
  archive.take_index = item.index;
  if (item.kind == DataKind::k2DTake) {
    document.Get2DTakes()->Serialize(archive);
  } else if (item.kind == DataKind::k3DTake) {
    document.Get3DTakes()->Serialize(archive);
  } else if (item.kind == DataKind::kGrayscaleTake) {
    document.GetGrayscaleTakes()->Serialize(archive);
  } else {
    document.GetSkeletons()->Serialize(archive);
  }
  return content;
}

// The disk with the user's recordings is full or away, and his project may lie on another one.
void KeepElsewhere(CMoCapDoc& document, const ChangedFile& file,
                   const std::vector<uint8_t>& content) {
  ProjectNotes& notes = *document.project_notes;
  notes.UseReserve();
  try {
    const std::string& project = document.GetPathName();
    notes.Add(project, {SaveChangedFile(file, project, content), file.own_file});
  } catch (const ArchiveError&) {
    NoteLostChanges(file);
    throw;
  }
}

void KeepItem(CMoCapDoc& document, DataItem item) {
  if (HasUnsavedRecording(item)) return;  // RescueRecordings has it.
  const std::string own_file = OwnFileOf(item);
  if (!HasUnsavedChanges(item)) {
    // It may have joined the project since that was saved, and the disk be too slow to note it.
    if (document.IsModified() && !own_file.empty()) document.NoteNewFile(own_file);
    return;
  }
  std::string name = std::filesystem::path(own_file).filename();
  if (name.empty()) {
    name = FileNameFromTitle(GetItemTexts(item).title).append(DataFileExtension(item.kind));
  }
  const std::vector<uint8_t> content = ContentOfItem(document, item, name);
  if (content.empty()) return;
  const ChangedFile file{name, own_file};
  try {
    KeepChangedFile(file, content);
  } catch (const ArchiveError& error) {
    LogWarning("%s", error.what());
    KeepElsewhere(document, file, content);
  }
}

// ---- Returning ----

// -1 when it isn't part of the project.
int FindItem(DataKind kind, const std::string& path) {
  for (const int index : ListDataItems(kind)) {
    if (IsSameFile(OwnFileOf({kind, index}), path)) return index;
  }
  return -1;
}

// Their file has the same extension as that of the marker cameras.
bool HoldsVideoCameras(const std::string& path) {
  CArchive archive(path, CArchive::load);
  std::vector<uint8_t> block(kCalibrationBlockSize);
  block.resize(archive.ReadUpTo(block.data(), block.size()));
  return ReadCalibrationBlock(block, true).has_value();
}

void AddItem(CMoCapDoc& document, DataKind kind, const std::string& path) {
  if (kind == DataKind::kSceneVideo) {
    DocAddSceneAVFile(path);
    return;
  }
  if (IsModelKind(kind)) return document.LoadFile(path, DocGetSkeletonCount());
  CMoCapArchive archive(path, CArchive::load);
  archive.make_current = false;
  if (kind == DataKind::kCalibration) {
    HoldsVideoCameras(path) ? document.GetSceneAVSources()->cameras.Serialize(archive, true)
                            : document.LoadProjectCalibration(archive, true);
  }
  if (kind == DataKind::k2DTake) document.Get2DTakes()->Serialize(archive);
  if (kind == DataKind::k3DTake) document.Get3DTakes()->Serialize(archive);
  if (kind == DataKind::kGrayscaleTake) document.GetGrayscaleTakes()->Serialize(archive);
}

// Its file stays.
void RemoveItem(CMoCapDoc& document, DataItem item) {
  if (item.kind == DataKind::k2DTake) {
    document.Get2DTakes()->RemoveTake(item.index, true);
  } else if (item.kind == DataKind::k3DTake) {
    document.Get3DTakes()->RemoveTake(item.index, false);
  } else if (item.kind == DataKind::kGrayscaleTake) {
    document.GetGrayscaleTakes()->RemoveTake(item.index, true);
  } else {
    RemoveModels({item.index});
  }
}

// So that takes and the stream know it as the one that stood there.
void PutModelInPlaceOf(int index, int former) {
  CSkeletonArray& models = *CurrentDocument().GetSkeletons();
  const std::shared_ptr<CSkeleton2> model = models.GetAt(index);
  const std::string path = models.GetEntryFilePath(index);
  const bool is_saved = !models.IsModified(index);
  GiveModelPlace(former, index);
  if (is_saved) models.MarkSaved(FindModelIndex(*model), path);  // with the id that it has now
}

// False when there is nothing to do.
bool ReturnFile(CMoCapDoc& document, const ProjectNotes::NewFile& file) {
  const DataKind kind = DataKindOf(file.path);
  std::error_code error;
  if (!std::filesystem::exists(file.path, error)) return false;
  const int present = FindItem(kind, file.path);  // also when it was noted twice
  const int replaced = file.replaced.empty() ? -1 : FindItem(kind, file.replaced);
  try {
    if (present < 0) AddItem(document, kind, file.path);
  } catch (const ArchiveError& problem) {
    GetHost().ShowMessage(problem.what());
    return false;
  }
  if (replaced >= 0 && replaced != present) {
    IsModelKind(kind) ? PutModelInPlaceOf(FindItem(kind, file.path), replaced)
                      : RemoveItem(document, {kind, replaced});
  }
  return present < 0;
}

std::string NamesOf(const std::vector<std::string>& paths) {
  constexpr size_t kMostNames = 5;  // after a long day nobody reads more
  std::string names;
  for (size_t i = 0; i < std::min(paths.size(), kMostNames); ++i) {
    names += (i > 0 ? ", " : "") + std::filesystem::path(paths[i]).filename().string();
  }
  return paths.size() <= kMostNames
             ? names
             : names + " and " + std::to_string(paths.size() - kMostNames) + " more";
}

}  // namespace

std::string NameLostFiles(CMoCapDoc& document) {
  std::vector<std::string> files;
  for (const DataKind kind : kKeptKinds) {
    if (kind == DataKind::k3DTake && TakeCommand::AreEditsDeclined()) continue;
    for (const int index : ListDataItems(kind)) {
      if (HasLostFile({kind, index})) files.push_back(OwnFileOf({kind, index}));
    }
  }
  const std::string calibration = document.GetCalibrationPath();
  if (!calibration.empty() && IsFileGone(calibration)) files.push_back(calibration);
  return NamesOf(files);
}

void KeepUnsavedChanges(CMoCapDoc& document) {
  if (!document.project_notes) return;
  GetTracker().CancelTrajectorize();  // half a take is nobody's work
  for (const DataKind kind : kKeptKinds) {
    for (const int index : ListDataItems(kind)) {
      try {
        KeepItem(document, {kind, index});
      } catch (const ArchiveError& error) {
        LogError("Changes are lost: %s", error.what());
      }
    }
  }
  // What is just being saved would get a second name: the next start has it if it isn't in time.
  if (Recording::Get().IsKept()) {
    RescueRecordings(*document.Get2DTakes(), *document.GetGrayscaleTakes());
  }
  document.project_notes.reset();  // they stay on the disk
}

std::string ReturnToProject(CMoCapDoc& document, const std::vector<std::string>& told) {
  if (!document.project_notes) return {};
  const TakeCommand command;
  const int take_3d = DocGet3DCurrentTakeIndex();
  std::vector<std::string> returned;
  for (const auto& file : document.project_notes->TakeUp(document.GetPathName())) {
    const bool is_new = std::ranges::count(returned, file.path) == 0;  // Some are noted twice.
    if (ReturnFile(document, file) && is_new) returned.push_back(file.path);
  }
  if (returned.empty()) return {};
  // Each 3D take was the current one while it was read.
  document.Get3DTakes()->SelectTake(std::min(take_3d, DocGet3DTakeCount(true) - 1));
  // As when a project is opened whose file knows it.
  if (DocGet2DCurrentTakeIndex() < 0) DocSelect2DTake(0, CurrentAppMode == AppMode::kEdit);
  CountOnFromTakes();
  document.SetModifiedFlag(true);
  NoteChange(Change::kProject);
  GetHost().RefreshTimeline();
  std::erase_if(returned, [&](const std::string& path) {
    return std::ranges::find(told, path) != told.end();
  });
  if (returned.empty()) return {};
  return "The program had ended before the project was saved. It has these files again: " +
         NamesOf(returned) + ".";
}
