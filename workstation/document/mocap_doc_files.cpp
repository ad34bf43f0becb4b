#include <algorithm>
#include <filesystem>
#include <string_view>

#include "workstation/base/app_mode.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/tracking/tracker.h"

namespace {

enum class FileKind { k2DTake, kGrayscaleTake, kCalibration, kModel };

bool IsTake(FileKind kind) { return kind != FileKind::kCalibration && kind != FileKind::kModel; }

// Throws for a file that belongs to another program.
FileKind KindOf(const std::string& path) {
  struct Known {
    std::string_view extension;
    FileKind kind;
  };
  static constexpr Known kKnown[] = {
      {".pt2", FileKind::k2DTake},      {".grs", FileKind::kGrayscaleTake},
      {".cal", FileKind::kCalibration}, {".skl", FileKind::kModel},
      {".rgb", FileKind::kModel},       {".fct", FileKind::kModel},
  };
  const std::string extension = std::filesystem::path(path).extension();
  for (const Known& known : kKnown) {
    if (CaselessStringEqual(known.extension, extension)) return known.kind;
  }
  throw ArchiveDataError("\"" + path + "\" isn't a kind of file that Kinetra knows.");
}

}  // namespace

bool CMoCapDoc::OnOpenDocument(const std::string& path) {
  Host& host = GetHost();
  bool is_emptied = false;
  try {
    KindOf(path);  // before anything is lost
    CMoCapArchive archive(path, CArchive::load);
    DeleteContents();
    is_emptied = true;
    host.CreateScene();
    SetModifiedFlag(true);
    if (archive.Size() > 0) Serialize(archive);
  } catch (const ArchiveError& error) {
    if (is_emptied) DeleteContents();
    host.ShowMessage(error.what());
    return false;
  }
  host.RefreshSettings(SettingsPage::kDisplay);
  SetModifiedFlag(false);
  return true;
}

void CMoCapDoc::LoadFile(const std::string& path, int index, bool make_current) {
  CMoCapArchive archive(path, CArchive::load);
  archive.take_index = index;
  archive.make_current = make_current;
  Serialize(archive);
}

bool CMoCapDoc::SaveFile(const std::string& path, int index) {
  const FileKind kind = KindOf(path);
  if (TakeRecording && IsTake(kind)) {  // which would end there
    throw ArchiveError("No take can be saved while one is being recorded.");
  }
  switch (kind) {
    case FileKind::k2DTake:
      return takes_2d_.SaveTake(index, path);
    case FileKind::kGrayscaleTake:
      return grayscale_takes_.SaveTake(index, path);
    case FileKind::kModel:
      return SaveModel(path, index);
    case FileKind::kCalibration:
      break;
  }
  SafeFile file(path);
  CMoCapArchive archive(file);
  Serialize(archive);
  file.Commit();
  return true;
}

void CMoCapDoc::Serialize(CMoCapArchive& archive) {
  const WaitCursor wait;
  const bool loading = archive.IsLoading();
  const FileKind kind = KindOf(archive.GetFilePath());
  // Takes are played while the cameras rest. One that is being recorded is saved first.
  if (loading && CamerasRunning && IsTake(kind)) StartStopAllCameras(false);
  switch (kind) {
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
  }
  GetHost().RefreshAssets(AssetGroup::kProject);
}

// --- 2D takes ---

void CMoCapDoc::Load2DTake(CMoCapArchive& archive) {
  takes_2d_.SetActive(true);
  takes_3d_.SetActive(false);
  const bool is_complete = takes_2d_.Serialize(archive);
  if (archive.make_current) {
    DocReload2DTake();
    RebuildActiveCameras();
    if (is_complete) SerializeCameras(archive);
  }
  Host& host = GetHost();
  host.RefreshViews(CurrentAppMode);
  host.RefreshSettings(SettingsPage::kReconstruction);
  SetAppMode(AppMode::kEdit);
  DocSetPlaybackTime(0);
  host.RefreshTimeline(DocGet2DTakeFrameCount(-1));
}

void CMoCapDoc::Store2DTake(CMoCapArchive& archive) {
  if (takes_2d_.Serialize(archive)) SerializeCameras(archive);
}

// --- Greyscale takes ---

void CMoCapDoc::LoadGrayscaleTake(CMoCapArchive& archive) {
  grayscale_takes_.Serialize(archive);
  grayscale_takes_.ReloadCurrentTake();
  GetHost().RefreshViews(CurrentAppMode);
  GetHost().RefreshTimeline();
}

void CMoCapDoc::StoreGrayscaleTake(CMoCapArchive& archive) { grayscale_takes_.Serialize(archive); }

// --- Calibrations ---

void CMoCapDoc::LoadCalibration(CMoCapArchive& archive) {
  const auto profile = LoadCalibrationProfile(archive);
  if (!profile) throw ArchiveDataError("\"" + archive.GetFilePath() + "\" is empty.");
  if (!ApplyCalibration(*profile, ProfileUse::kEverything)) {
    throw ArchiveDataError("\"" + archive.GetFilePath() +
                           "\" holds no calibration for the present cameras.");
  }
  if (!profile->settings.empty()) ApplyReconstructionSettings(profile->settings.front());
  GetHost().RefreshSettings(SettingsPage::kReconstruction);
  std::lock_guard guard(camera_lock_);
  active_cameras_.file_paths = {archive.GetFilePath()};
}

void CMoCapDoc::StoreCalibration(CMoCapArchive& archive) {
  StoreCalibrationFile(archive, GetCameras(true), StoreReconstructionSettings());
}

// --- Models ---

void CMoCapDoc::LoadModel(CMoCapArchive& archive) {
  skeletons_.Serialize(archive);
  takes_3d_.BindTakeModels();
  RefreshModelAssets();
  GetTracker().Start();
  GetHost().RefreshTimeline();
}

void CMoCapDoc::StoreModel(CMoCapArchive& archive) {
  skeletons_.Serialize(archive);
  RefreshModelAssets();
}

bool CMoCapDoc::SaveModel(const std::string& path, int index) {
  index = skeletons_.ResolveIndex(index);
  if (skeletons_.GetAt(index) == nullptr) return false;
  SafeFile file(path);
  CMoCapArchive archive(file);
  archive.take_index = index;
  skeletons_.Serialize(archive);
  file.Commit();
  skeletons_.SetEntryFilePath(index, path);
  RefreshModelAssets();
  return true;
}
