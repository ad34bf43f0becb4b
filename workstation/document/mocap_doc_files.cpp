#include <algorithm>
#include <filesystem>

#include "workstation/base/app_mode.h"
#include "workstation/base/file_version.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/base/timeline_values.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/scene/calibration_set.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/file_kinds.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/project_saving.h"
#include "workstation/document/scene_video_of_take.h"
#include "workstation/document/take_export.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/tracking/tracker.h"

namespace {

enum class FileKind {
  kProject,
  k2DTake,
  k3DTake,
  kGrayscaleTake,
  kCalibration,
  kModel,
  kMesh,
  kVideo,
  kExport
};

// A project counts as one, because its takes are loaded and saved with it.
bool IsTake(FileKind kind) {
  return kind != FileKind::kCalibration && kind != FileKind::kModel && kind != FileKind::kMesh;
}

// Throws for a file that belongs to another program.
FileKind KindOf(const std::string& path) {
  using enum DataKind;
  switch (const DataKind kind = DataKindOf(path)) {
    case kProject:
      return FileKind::kProject;
    case k2DTake:
      return FileKind::k2DTake;
    case k3DTake:
      return FileKind::k3DTake;
    case kGrayscaleTake:
      return FileKind::kGrayscaleTake;
    case kCalibration:
      return FileKind::kCalibration;
    case kSkeleton:
    case kRigidBody:
    case kFaceTemplate:
      return FileKind::kModel;
    case kMesh:
      return FileKind::kMesh;
    case kSceneVideo:
      return FileKind::kVideo;
    default:
      if (std::ranges::count(ExportKinds(), kind) > 0) return FileKind::kExport;
      throw ArchiveDataError("\"" + path + "\" isn't a kind of file that Kinetra knows.");
  }
}

// Also throws for a file that is only ever written.
FileKind KindToLoad(const std::string& path) {
  const FileKind kind = KindOf(path);
  if (kind == FileKind::kExport) {
    throw ArchiveDataError("\"" + path + "\" is a kind of file that Kinetra only exports.");
  }
  return kind;
}

// Also throws for a file that is only ever read.
FileKind KindToStore(const std::string& path) {
  const FileKind kind = KindOf(path);
  if (kind == FileKind::kMesh) {
    throw ArchiveDataError("\"" + path + "\" can't hold a character: its name must end in .skl.");
  }
  if (kind == FileKind::kVideo) {
    throw ArchiveDataError("\"" + path + "\" can't be saved: videos are only recorded.");
  }
  return kind;
}

template <typename Takes>
bool HasTakeIn(const Takes& takes, const std::string& file) {
  for (int take = 0; take < takes.GetTakeCount(); ++take) {
    if (IsSameFile(TakeFilePath(takes.GetTakeFilePath(take)), file)) return true;
  }
  return false;
}

}  // namespace

bool CMoCapDoc::OnOpenDocument(const std::string& path) {
  Host& host = GetHost();
  const std::string closed =
      path_.empty() ? "" : "\n\nThe project \"" + title_ + "\", which was open, is closed now.";
  bool is_emptied = false;
  try {
    const FileKind kind = KindToLoad(path);  // before anything is lost
    CMoCapArchive archive(path, CArchive::load);
    // Somebody may have made one to begin with; a take is never empty.
    const bool is_new_project = archive.Size() == 0 && kind == FileKind::kProject;
    if (archive.Size() == 0 && !is_new_project) {
      throw ArchiveDataError("\"" + path + "\" is empty.");
    }
    DeleteContents();
    is_emptied = true;
    // A take that is opened alone must not be saved over the project that it has replaced.
    if (kind != FileKind::kProject || is_new_project) ForgetName();
    host.CreateScene();
    if (!is_new_project) Serialize(archive);
    archive.NoteFileVersion();
  } catch (const ArchiveError& error) {
    // So that what is left is never saved over the former project.
    if (is_emptied) OnNewDocument();
    host.ShowMessage(error.what() + (is_emptied ? closed : ""));
    return false;
  }
  SetModifiedFlag(has_found_moved_files_);
  return true;
}

void CMoCapDoc::LoadFile(const std::string& path, int index, bool make_current) {
  // The document keeps the path, and takes a relative one for a file in the take folder.
  CMoCapArchive archive(std::filesystem::absolute(path), CArchive::load);
  archive.take_index = index;
  archive.make_current = make_current;
  const std::string& file = archive.GetFilePath();
  const std::string change = DescribeChangeByOthers(file);
  if (!change.empty() && (HasTakeIn(takes_2d_, file) || HasTakeIn(takes_3d_, file) ||
                          HasTakeIn(grayscale_takes_, file))) {
    GetHost().ShowMessage(change);
  }
  Serialize(archive);
  archive.NoteFileVersion();
  SetModifiedFlag(true);
  // Of a mesh the project has a character, which gets a file of its own.
  if (KindOf(path) != FileKind::kMesh) NoteNewFile(archive.GetFilePath());
}

bool CMoCapDoc::SaveFile(const std::string& path, int index) {
  const FileKind kind = KindToStore(path);
  if (!Recording::Get().IsKept() && IsTake(kind)) {  // which would end there
    throw ArchiveError("No take can be saved while one is being recorded.");
  }
  switch (kind) {
    case FileKind::k2DTake:
      return SaveTakeWithItsVideos(index, [&] {
        return takes_2d_.SaveTake(index, path, false, C2DStreamManager::SavedCalibration::kShown);
      });
    case FileKind::kGrayscaleTake:
      return grayscale_takes_.SaveTake(index, path);
    case FileKind::kModel:
      return SaveModel(path, index);
    case FileKind::k3DTake:
      return Save3DTake(path, index);
    case FileKind::kProject:
      return SaveProject(path);
    case FileKind::kExport:
    case FileKind::kCalibration:
    case FileKind::kMesh:
    case FileKind::kVideo:
      break;
  }
  SafeFile file(path);
  CMoCapArchive archive(file);
  archive.take_index = index;
  Serialize(archive);
  file.Commit();
  // Until the project is saved, no other file has what the wizard has just found out.
  if (kind == FileKind::kCalibration && IsAnyCalibrated(GetLiveCameras())) NoteNewFile(path);
  return true;
}

void CMoCapDoc::Serialize(CMoCapArchive& archive) {
  const TakeCommand command;
  const WaitCursor wait;
  const bool loading = archive.IsLoading();
  const FileKind kind = (loading ? KindToLoad : KindToStore)(archive.GetFilePath());
  // Takes are played while the cameras rest. One that is being recorded is saved first.
  if (loading && CamerasRunning && IsTake(kind) && !StartStopAllCameras(false)) {
    throw ArchiveError("No take can be opened while one is being recorded.");
  }
  switch (kind) {
    case FileKind::kProject:
      if (loading) {
        LoadProject(archive);
      } else {
        ProjectSaving saving;
        StoreProject(archive, saving);
        saving.TellWhatFailed();
      }
      break;
    case FileKind::k2DTake:
      loading ? Load2DTake(archive) : Store2DTake(archive);
      break;
    case FileKind::kGrayscaleTake:
      loading ? LoadGrayscaleTake(archive) : StoreGrayscaleTake(archive);
      break;
    case FileKind::kCalibration:
      loading ? LoadCalibration(archive) : StoreCalibration(archive);
      break;
    case FileKind::kModel:
      loading ? LoadModel(archive) : StoreModel(archive);
      break;
    case FileKind::kMesh:
      skeletons_.LoadCharacter(archive.GetFilePath());
      break;
    case FileKind::kVideo:
      LoadVideo(archive);
      break;
    case FileKind::k3DTake:
      loading ? Load3DTake(archive) : Store3DTake(archive);
      break;
    case FileKind::kExport:
      ExportTake(archive);
      break;
  }
  NoteChange(Change::kProject);
}

// --- 2D takes ---

void CMoCapDoc::Load2DTake(CMoCapArchive& archive) {
  takes_2d_.Serialize(archive);
  DocPlayInEditMode(PlayedData::k2D);
}

void CMoCapDoc::Store2DTake(CMoCapArchive& archive) { takes_2d_.Serialize(archive); }

// --- 3D takes ---

void CMoCapDoc::Load3DTake(CMoCapArchive& archive) {
  takes_3d_.Serialize(archive);  // The take in memory goes only when the file has given one.
  DocPlayInEditMode(PlayedData::k3D);
}

void CMoCapDoc::Store3DTake(CMoCapArchive& archive) { takes_3d_.Serialize(archive); }

bool CMoCapDoc::Save3DTake(const std::string& path, int index) {
  if (!takes_3d_.SaveTake(index, path)) return false;
  NoteChange(Change::kTakes);
  return true;
}

// As it is proposed to the user.
void CMoCapDoc::ExportTake(CMoCapArchive& archive) {
  const int take = archive.take_index;
  ExportReport report;
  WriteExport(archive,
              ProposeTakeExport(DataKindOf(archive.GetFilePath()),
                                take < 0 ? takes_3d_.GetCurrentTake() : take),
              report);
}

// --- Greyscale takes ---

void CMoCapDoc::LoadGrayscaleTake(CMoCapArchive& archive) {
  grayscale_takes_.Serialize(archive);
  grayscale_takes_.ReloadCurrentTake();
  GetHost().RefreshViews(CurrentAppMode);
  DocSetPlaybackTime(CurrentTime);
  RefreshTimelineOfImages();
}

void CMoCapDoc::StoreGrayscaleTake(CMoCapArchive& archive) { grayscale_takes_.Serialize(archive); }

// --- Videos ---

void CMoCapDoc::LoadVideo(const CMoCapArchive& archive) {
  const std::string& path = archive.GetFilePath();
  if (!CAVFile::IsPlayable(path)) {
    throw ArchiveDataError("\"" + path + "\" holds no video that can be played.");
  }
  DocSelectSceneAVFile(DocAddSceneAVFile(path));
}

// --- Models ---

void CMoCapDoc::LoadModel(CMoCapArchive& archive) {
  skeletons_.Serialize(archive);
  takes_3d_.BindTakeModels();
  GetTracker().Start();
}

void CMoCapDoc::StoreModel(CMoCapArchive& archive) { skeletons_.Serialize(archive); }

bool CMoCapDoc::SaveModel(const std::string& path, int index) {
  index = skeletons_.ResolveIndex(index);
  if (skeletons_.GetAt(index) == nullptr) return false;
  SafeFile file(path);
  CMoCapArchive archive(file);
  archive.take_index = index;
  skeletons_.Serialize(archive);
  file.Commit();
  const std::string old_path = DocGetSkeletonFilePath(index);
  if (project_notes && !IsSameFile(old_path, path)) project_notes->Add(path_, {path, old_path});
  skeletons_.MarkSaved(index, path);
  NoteChange(Change::kModels);
  return true;
}
