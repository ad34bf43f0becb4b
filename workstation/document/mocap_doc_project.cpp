#include <algorithm>
#include <filesystem>
#include <functional>
#include <span>
#include <tuple>
#include <utility>

#include "workstation/base/file_version.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/cameras/recording.h"
#include "workstation/cameras/start_options.h"
#include "workstation/data/scene/calibration_set.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/takes/take_titles.h"
#include "workstation/document/file_kinds.h"
#include "workstation/document/images_of_take.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/project_loading.h"
#include "workstation/document/project_saving.h"
#include "workstation/document/scene_video_of_take.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/capture_space.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

bool IsDataFile(const std::string& path) {
  std::error_code error;
  return std::filesystem::is_regular_file(path, error);
}

std::filesystem::path FolderOfProject(const CMoCapArchive& archive) {
  return std::filesystem::absolute(archive.GetFilePath()).lexically_normal().parent_path();
}

bool HasConnectedCameras() { return DocGetCameraCount(SceneItemType::kLumoraCam) > 0; }

// --- Storing ---

using Cameras = std::vector<std::shared_ptr<CCameraBase>>;

// The calibrated ones of a calibration file, or of what it would hold, by serial number. None when
// it can't be read.
template <typename... Source>
Cameras CamerasIn(const Source&... source) {
  Cameras cameras;
  try {
    CArchive archive(source...);
    const auto profile = LoadCalibrationProfile(archive);
    if (!profile) return {};
    for (const CameraRecord& record : profile->cameras) {
      if (record.id.IsSet()) cameras.push_back(std::make_shared<CCameraBase>(record.id.Get()));
    }
    ApplyCalibrationProfile(*profile, cameras, ProfileUse::kCalibrationOnly);
  } catch (const ArchiveError&) {
    return {};
  }
  std::erase_if(cameras, [](const auto& camera) { return !camera->calibrated; });
  std::ranges::sort(cameras, {}, &CCameraBase::GetId);
  return cameras;
}

// The same cameras, whatever else they are set to.
bool HaveSameCalibration(const Cameras& cameras, const Cameras& others) {
  return std::ranges::equal(cameras, others, [](const auto& camera, const auto& other) {
    return camera->GetId() == other->GetId() &&
           std::tie(camera->position, camera->pose, camera->lens, camera->tangential) ==
               std::tie(other->position, other->pose, other->lens, other->tangential);
  });
}

// What one project has written for itself stays its own. The folder of the present one may have got
// another name.
bool IsSavedAsAnother(const std::filesystem::path& target, std::filesystem::path present) {
  if (!IsDataFile(present)) present = target.parent_path() / present.filename();
  return IsDataFile(present) && !IsSameFile(target, present);
}

// For an item that has no file yet.
std::string UntitledPath(DataKind kind, const std::filesystem::path& folder,
                         const ProjectFile::Paths& taken) {
  for (int counter = 0;; ++counter) {
    const std::string name = "untitled" + (counter > 0 ? std::to_string(counter) : "");
    const std::string path = folder / (name + std::string(DataFileExtension(kind)));
    if (IsNameFree(path) && std::ranges::count(taken, path) == 0) return path;
  }
}

// Where an item is written: in its own file, or under the same name where there is none any more,
// beside the project if its folder has gone, too.
std::string PlaceToWrite(const std::string& path, DataKind kind,
                         const std::filesystem::path& folder, const ProjectFile::Paths& taken) {
  if (path.empty()) return UntitledPath(kind, folder, taken);
  const std::filesystem::path file(path);
  std::error_code error;
  if (std::filesystem::exists(file, error)) return path;
  const bool has_folder = std::filesystem::is_directory(file.parent_path(), error);
  return MakeUniqueFileName(has_folder ? "" : folder, path, taken);
}

// But those that the user has opened since then.
void AddMissing(ProjectFile::Paths& paths, const ProjectFile::Paths& missing) {
  for (const std::string& path : missing) {
    if (std::ranges::count(paths, path) == 0) paths.push_back(path);
  }
}

// For what isn't in memory: another one in its file, or the same in another state, is the best that
// there is. Told once, unless there are edits, which don't belong there.
void TellIfReplaced(ProjectSaving& saving, const std::string& path, bool has_edits) {
  const std::string change = DescribeChangeByOthers(path);
  if (change.empty()) return;
  saving.TellOf(change);
  if (!has_edits) NoteFileVersion(path);
}

// What a wizard has recorded for itself goes with the wizard, also when the user has saved it.
template <typename Takes>
bool IsPartOfProject(const Takes& takes, int take) {
  return !takes.IsScratchTake(take);
}
bool IsPartOfProject(const C3DTrackStreamArray&, int) { return true; }

// Until it can be saved its recording is kept, which becomes a take of another name at the next
// start. A project that listed the file all the same would miss what never was.
template <typename Takes>
bool HasNoFileYet(const Takes& takes, int take) {
  return takes.HasUnsavedRecording(take);
}
bool HasNoFileYet(const C3DTrackStreamArray&, int) { return false; }

// Of a file that is listed twice, memory may have what isn't saved yet: the user was asked, and is
// asked again until it is.
template <typename Takes>
void TellOfReplacedTakes(ProjectSaving& saving, const Takes& takes,
                         std::span<const std::string> paths) {
  ProjectFile::Paths in_memory;
  for (int take = 0; take < std::ssize(paths); ++take) {
    if (takes.IsTakeInMemory(take)) in_memory.push_back(paths[take]);
  }
  for (int take = 0; take < std::ssize(paths); ++take) {
    const auto is_it = [&](const std::string& path) { return IsSameFile(path, paths[take]); };
    if (std::ranges::any_of(in_memory, is_it)) continue;
    TellIfReplaced(saving, paths[take], takes.IsTakeModified(take));
  }
}

// Saves the takes that have no file, have changed, or have lost their file while they are in
// memory, but not the one that the user has just given up. Returns the paths of all that are part
// of the project, but those that have neither a file nor anything to put into one.
//
// A name without a folder belongs to the project's folder, which may be another one from now on, so
// every take gets its whole path.
template <typename Takes>
ProjectFile::Paths StoreTakesOfProject(
    ProjectSaving& saving, Takes& takes, DataKind kind, const std::filesystem::path& folder,
    const ProjectFile::Paths& missing,
    const std::function<bool(int take, const std::string& path)>& save, int given_up = -1) {
  ProjectFile::Paths paths;
  const int count = takes.GetTakeCount();  // one that is recorded meanwhile isn't saved here
  for (int take = 0; take < count; ++take) {
    const std::string name = takes.GetTakeFilePath(take);
    const std::string path = TakeFilePath(name);
    const bool has_place = name.empty() || IsDataFile(path);
    paths.push_back(has_place ? path : MakeUniqueFileName("", folder / name));
    if (has_place) takes.SetTakeFilePath(take, path);
  }
  AddMissing(paths, missing);
  for (int take = 0; take < count; ++take) {
    std::string& path = paths[take];
    if (!IsPartOfProject(takes, take)) {
      path.clear();
      continue;
    }
    if (take == given_up) continue;
    const bool is_in_memory = path.empty() || takes.IsTakeInMemory(take);
    const bool is_lost = is_in_memory && IsFileGone(path);
    if (!is_lost && !takes.IsTakeModified(take) && !HasNoFileYet(takes, take)) continue;
    if (!is_in_memory && IsFileChangedByOthers(path)) continue;
    const std::string former = std::exchange(path, "");
    std::string file = PlaceToWrite(former, kind, folder, paths);
    if (saving.Write(file, MakeUniqueFileName("", file, paths),
                     [&](const std::string& target) { return save(take, target); })) {
      path = TakeFilePath(takes.GetTakeFilePath(take));  // a recording may have got another name
    } else if (!HasNoFileYet(takes, take)) {
      path = former;
    }
  }
  TellOfReplacedTakes(saving, takes, std::span(paths).first(count));
  return paths;
}

ProjectFile::Paths StoreModelsOfProject(ProjectSaving& saving, CMoCapDoc& document,
                                        const std::filesystem::path& folder,
                                        const ProjectFile::Paths& missing) {
  ProjectFile::Paths paths;
  for (int i = 0; i < DocGetSkeletonCount(); ++i) {
    const std::string path = DocGetSkeletonFilePath(i);
    paths.push_back(path.empty() ? path : std::filesystem::absolute(path).string());
  }
  AddMissing(paths, missing);
  for (int i = 0; i < DocGetSkeletonCount(); ++i) {
    std::string& path = paths[i];
    if (!IsFileGone(path) && !document.GetSkeletons()->IsModified(i)) continue;
    const std::string former = std::exchange(path, "");
    std::string file = PlaceToWrite(former, KindOfModel(*DocHoldSkeleton(i)), folder, paths);
    const auto save = [&](const std::string& target) { return document.SaveFile(target, i); };
    path = saving.Write(file, MakeUniqueFileName("", file, paths), save) ? file : former;
  }
  return paths;
}

// --- Loading ---

void Load2DTakesOfProject(C2DStreamManager& takes, ProjectLoading& loading) {
  loading.Load(&ProjectFile::takes_2d, [&](CMoCapArchive& archive) { takes.Serialize(archive); });
}

void Load3DTakesOfProject(C3DTrackStreamArray& takes, ProjectLoading& loading) {
  loading.Load(&ProjectFile::takes_3d, [&](CMoCapArchive& archive) {
    const int count = takes.GetTakeCount();
    try {
      takes.Serialize(archive);
    } catch (const ArchiveError&) {
      // A part of a take can't be saved over its file.
      if (takes.GetTakeCount() > count) takes.RemoveTake(count, false);
      throw;
    }
  });
  takes.SelectTake(0);
}

void ConnectCamerasOfCalibration(const std::string& path) {
  std::vector<int32_t> ids;
  CMoCapArchive archive(path, CArchive::load);
  if (!ReadCameraIdsFromProfile(archive, ids) || HasConnectedCameras()) return;
  SelectCamerasOption ? ApplyStartOptions() : GetHost().SelectCameras(&ids);
}

void LoadSettingsOfProject(CMoCapArchive& archive) {
  if (archive.BytesLeft() == 0) return;  // it was saved by a program without windows
  try {
    GetHost().SerializeSettings(archive);
  } catch (const ArchiveError& error) {
    GetHost().ShowMessage(Format(
        "Some of the project's settings can't be read and keep their defaults. %s", error.what()));
  }
}

}  // namespace

bool CMoCapDoc::SaveProject(const std::string& path) {
  const WaitCursor wait;
  SafeFile file(path);
  CMoCapArchive archive(file);
  ProjectSaving saving;
  StoreProject(archive, saving);
  file.Commit();
  SetModifiedFlag(!saving.IsComplete());
  NoteChange(Change::kProject);
  saving.TellWhatFailed();
  return true;
}

void CMoCapDoc::FollowMovedFolder(const std::filesystem::path& folder) {
  const std::filesystem::path former = std::filesystem::path(path_).parent_path();
  ProjectFile::Paths taken;  // No take follows into the file of another, which may be saved there.
  const auto follow = [&](const std::filesystem::path& file, const auto& use) {
    if (file.empty() || !IsFileGone(file)) return;
    for (const auto& name : {file.lexically_relative(former), file.filename()}) {
      const std::string moved = (folder / name).lexically_normal();
      if (std::ranges::count(taken, moved) > 0 || !HasFileComeFrom(file, moved)) continue;
      NoteFileVersion(moved);
      taken.push_back(moved);
      return use(moved);
    }
  };
  const auto follow_takes = [&](auto& takes) {
    const int count = takes.GetTakeCount();
    for (int take = 0; take < count; ++take) {
      taken.push_back(TakeFilePath(takes.GetTakeFilePath(take)));
    }
    for (int take = 0; take < count; ++take) {
      follow(TakeFilePath(takes.GetTakeFilePath(take)),
             [&](const std::string& path) { takes.SetTakeFilePath(take, path); });
    }
  };
  follow_takes(takes_2d_);
  follow_takes(takes_3d_);
  follow_takes(grayscale_takes_);
  for (int i = 0; i < skeletons_.GetCount(); ++i) {
    follow(skeletons_.GetEntryFilePath(i), [&](const std::string& path) {
      skeletons_.IsModified(i) ? skeletons_.SetEntryFilePath(i, path)
                               : skeletons_.MarkSaved(i, path);
    });
  }
  for (const auto& video : scene_av_.files) {
    follow(video->GetName(), [&](const std::string& path) { video->SetName(path); });
  }
  follow(scene_calibration_path_, [&](const std::string& path) { scene_calibration_path_ = path; });
  follow(GetCalibrationPath(), [&](const std::string& path) {
    std::lock_guard guard(camera_lock_);
    active_cameras_.file_paths = {path};
  });
}

void CMoCapDoc::StoreProject(CMoCapArchive& archive, ProjectSaving& saving) {
  const std::filesystem::path folder = FolderOfProject(archive);
  FollowMovedFolder(folder);
  ProjectFile project;
  project.title = project_title;
  project.comments = project_comments;
  project.takes_2d = StoreTakesOfProject(
      saving, takes_2d_, DataKind::k2DTake, folder, missing_files_.takes_2d,
      [&](int take, const std::string& path) {
        return SaveTakeWithItsVideos(take, [&] { return takes_2d_.SaveTake(take, path); });
      });
  project.takes_3d = StoreTakesOfProject(
      saving, takes_3d_, DataKind::k3DTake, folder, missing_files_.takes_3d,
      [&](int take, const std::string& path) { return takes_3d_.SaveTake(take, path); },
      TakeCommand::AreEditsDeclined() ? takes_3d_.GetCurrentTake() : -1);
  project.calibrations = StoreProjectCalibration(saving, archive, folder);
  project.models = StoreModelsOfProject(saving, *this, folder, missing_files_.models);
  project.grayscale_takes = StoreTakesOfProject(
      saving, grayscale_takes_, DataKind::kGrayscaleTake, folder, missing_files_.grayscale_takes,
      [&](int take, const std::string& path) { return grayscale_takes_.SaveTake(take, path); });
  project.scene_video_calibrations = StoreSceneCalibration(saving, archive, folder);
  for (const auto& video : scene_av_.files) {
    project.scene_videos.push_back(video->GetName());
    TellIfReplaced(saving, video->GetName(), false);
  }
  AddMissing(project.scene_videos, missing_files_.scene_videos);
  for (const ProjectFile::List list : ProjectFile::kLists) {
    std::erase(project.*list, "");
    for (std::string& path : project.*list) path = PathToStore(path, folder);
  }
  project.capture_space = CurrentCaptureSpace;
  project.Serialize(archive);
  GetHost().SerializeSettings(archive);
}

std::string CMoCapDoc::GetCalibrationPath() {
  std::lock_guard guard(camera_lock_);
  return active_cameras_.file_paths.empty() ? "" : active_cameras_.file_paths.front();
}

ProjectFile::Paths CMoCapDoc::StoreProjectCalibration(ProjectSaving& saving,
                                                      const CMoCapArchive& project,
                                                      const std::string& folder) {
  std::string path = GetCalibrationPath();
  const std::string former = path;
  const bool has_file = IsDataFile(path);
  const std::vector<uint8_t> content =
      kept_calibration_ ? *kept_calibration_ : ContentOfLiveCalibration();
  const bool is_connected = std::ranges::any_of(GetLiveCameras(), [](const auto& camera) {
    return camera->GetTypeCode() == SceneItemType::kLumoraCam;
  });
  const Cameras stored = has_file ? CamerasIn(path, CArchive::load) : Cameras();
  const bool is_same = content.empty() || HaveSameCalibration(stored, CamerasIn(content));
  const bool keeps_file = is_same && !IsSavedAsAnother(project.GetFilePath(), path_);
  // Only connected cameras can have got other settings and masks, or the file by another program.
  const bool is_new = !content.empty() && (is_connected || !is_same || IsFileChangedByOthers(path));
  if (is_new || (has_file && !keeps_file)) {
    const std::string new_path =
        MakeUniqueFileName("", folder + "/" + kUntitledCalibration, DataKind::kCalibration);
    if (!keeps_file) path = new_path;  // No file ever gets another calibration.
    saving.WriteContent(path, new_path, [&](CMoCapArchive& file) {
      is_new ? file.WriteBytes(content.data(), content.size()) : CopyFileInto(former, file);
    });
    std::lock_guard guard(camera_lock_);
    active_cameras_.file_paths = {path};
  }
  if (path.empty()) return missing_files_.calibrations;
  return {std::filesystem::absolute(path)};
}

// Each project has a file of its own, which it keeps until it is saved as another one.
ProjectFile::Paths CMoCapDoc::StoreSceneCalibration(ProjectSaving& saving,
                                                    const CMoCapArchive& project,
                                                    const std::string& folder) {
  if (scene_av_.cameras.empty()) return missing_files_.scene_video_calibrations;
  const std::string new_path =
      MakeUniqueFileName("", folder + "/sceneav.cal", DataKind::kCalibration);
  if (!IsDataFile(scene_calibration_path_) || IsSavedAsAnother(project.GetFilePath(), path_)) {
    scene_calibration_path_ = new_path;
  }
  saving.WriteContent(scene_calibration_path_, new_path,
                      [this](CMoCapArchive& file) { scene_av_.cameras.Serialize(file, true); });
  return {scene_calibration_path_};
}

void CMoCapDoc::LoadProject(CMoCapArchive& archive) {
  ProjectFile project;
  project.title = std::filesystem::path(archive.GetFilePath()).stem();
  project.capture_space = CurrentCaptureSpace;
  try {
    project.Serialize(archive);
  } catch (const ArchiveFileError&) {
    throw;
  } catch (const ArchiveError&) {
    throw ArchiveDataError("\"" + archive.GetFilePath() + "\" is damaged, or no project.");
  }
  project_title = project.title;
  project_comments = project.comments;
  std::vector<uint8_t> settings_content(archive.BytesLeft());
  archive.ReadBytes(settings_content.data(), settings_content.size());
  MarkOwnFiles(project, settings_content);

  ProjectLoading loading(project, FolderOfProject(archive));
  loading.Locate(&ProjectFile::takes_2d, {DataKind::k2DTake});
  loading.Locate(&ProjectFile::takes_3d, {DataKind::k3DTake});
  loading.Locate(&ProjectFile::calibrations, {DataKind::kCalibration});
  loading.Locate(&ProjectFile::models,
                 {DataKind::kSkeleton, DataKind::kRigidBody, DataKind::kFaceTemplate});
  loading.Locate(&ProjectFile::grayscale_takes, {DataKind::kGrayscaleTake});
  loading.Locate(&ProjectFile::scene_video_calibrations, {DataKind::kCalibration});
  loading.Locate(&ProjectFile::scene_videos, {DataKind::kSceneVideo});

  // All takes and the change of mode come first: cameras that the start options start must not find
  // a take in their way.
  Load2DTakesOfProject(takes_2d_, loading);
  Load3DTakesOfProject(takes_3d_, loading);
  loading.Load(&ProjectFile::grayscale_takes,
               [&](CMoCapArchive& take) { grayscale_takes_.Serialize(take); });
  grayscale_takes_.LoadTake(0);
  NoteChange(Change::kTakes);  // before messages come up
  loading.Load(&ProjectFile::scene_video_calibrations, [&](CMoCapArchive& calibration) {
    scene_av_.cameras.Serialize(calibration, true);
    scene_calibration_path_ = calibration.GetFilePath();
  });
  for (const std::string& video : project.scene_videos) DocAddSceneAVFile(video);
  DocPlayInEditMode();

  loading.Load(&ProjectFile::calibrations, [&](CMoCapArchive& calibration) {
    if (calibration.make_current) ConnectCamerasOfCalibration(calibration.GetFilePath());
    LoadProjectCalibration(calibration);
  });
  loading.Load(&ProjectFile::models, [&](CMoCapArchive& model) { LoadModel(model); });

  NoteChange(Change::kCameras);  // before the pages load their settings
  if (archive.version >= ProjectFile::kFirstWithSettings) {
    SetCaptureSpace(project.capture_space);
    CMoCapArchive settings(settings_content, archive.GetFilePath());
    settings.version = archive.version;
    LoadSettingsOfProject(settings);
    Recording::Get().FollowScenePreview();
  }
  CountOnFromTakes();
  DocFollowPlayedTake();  // before messages come up
  GetHost().RefreshViews(CurrentAppMode);
  GetHost().RefreshTimeline();
  has_found_moved_files_ = loading.HasFoundMovedFiles();
  missing_files_ = loading.TellWhatIsMissing();
}

// Cameras that aren't there have theirs when they are selected.
void CMoCapDoc::LoadProjectCalibration(CMoCapArchive& archive, bool replaces_another) {
  const auto profile = LoadCalibrationProfile(archive);
  if (!profile) throw ArchiveDataError("It is empty.");
  {
    std::lock_guard guard(camera_lock_);
    KnowCameras(*profile);
    active_cameras_.file_paths = {archive.GetFilePath()};
  }
  if (replaces_another) CalibrationSet().GiveTo(GetCameras(false));
  ApplyCalibrationProfile(*profile, GetCameras(false), ProfileUse::kEverything);
  if (!profile->settings.empty()) ApplyReconstructionSettings(profile->settings.front());
  RebuildActiveCameras();
}
