#include <algorithm>
#include <filesystem>
#include <functional>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/start_options.h"
#include "workstation/data/scene/live_calibration.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/file_kinds.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/project_file.h"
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

// Empty when the file can't be read.
std::vector<int32_t> CameraIdsOfCalibration(const std::string& path) {
  std::vector<int32_t> ids;
  if (!IsDataFile(path)) return ids;
  CMoCapArchive archive(path, CArchive::load);
  ReadCameraIdsFromProfile(archive, ids);
  return ids;
}

// --- Storing ---

// "untitled.pt2", "untitled1.pt2" and so on: the first that is free and that no item has.
std::string UntitledPath(const std::filesystem::path& folder, DataKind kind,
                         const ProjectFile::Paths& taken) {
  for (int counter = 0;; ++counter) {
    std::string path = folder / "untitled";
    path.append(counter > 0 ? std::to_string(counter) : "").append(DataFileExtension(kind));
    if (IsNameFree(path) && std::ranges::count(taken, path) == 0) return path;
  }
}

// What a wizard has recorded for itself goes with the wizard, also when the user has saved it.
template <typename Takes>
bool IsPartOfProject(const Takes& takes, int take) {
  return !takes.IsScratchTake(take);
}
bool IsPartOfProject(const C3DTrackStreamArray&, int) { return true; }

// Saves the takes that have no file, and those that `has_changed` names. Returns the paths of all
// that are part of the project, but those that have neither a file nor anything to put into one.
//
// A name without a folder belongs to the project's folder, which may be another one from now on, so
// every take gets its whole path.
template <typename Takes>
ProjectFile::Paths StoreTakesOfProject(
    Takes& takes, DataKind kind, const std::filesystem::path& folder,
    const std::function<bool(int take)>& has_changed,
    const std::function<bool(int take, const std::string& path)>& save) {
  ProjectFile::Paths paths;
  for (int take = 0; take < takes.GetTakeCount(); ++take) {
    const std::string name = takes.GetTakeFilePath(take);
    const std::string path = TakeFilePath(name);
    const bool has_place = name.empty() || IsDataFile(path);
    paths.push_back(has_place ? path : MakeUniqueFileName("", folder / name));
    if (has_place) takes.SetTakeFilePath(take, path);
  }
  for (int take = 0; std::string & path : paths) {
    if (!IsPartOfProject(takes, take)) {
      path.clear();
    } else if (path.empty()) {
      path = UntitledPath(folder, kind, paths);
      if (!save(take, path)) path.clear();
    } else if (has_changed(take)) {
      save(take, path);
    }
    ++take;
  }
  std::erase(paths, "");
  return paths;
}

ProjectFile::Paths StoreModelsOfProject(CMoCapDoc& document, const std::filesystem::path& folder) {
  ProjectFile::Paths paths;
  for (int i = 0; i < DocGetSkeletonCount(); ++i) {
    const std::string path = DocGetSkeletonFilePath(i);
    // Two models that were loaded from one file can't both be saved in it.
    const bool is_own = !path.empty() && std::ranges::none_of(paths, [&](const std::string& other) {
      return IsSameFile(path, other);
    });
    paths.push_back(is_own ? std::filesystem::absolute(path).string() : "");
  }
  for (int i = 0; std::string & path : paths) {
    if (path.empty()) path = UntitledPath(folder, KindOfModel(*DocHoldSkeleton(i)), paths);
    document.SaveFile(path, i++);
  }
  return paths;
}

// --- Loading ---

// Finds and loads the files that a project is made of. None of them keeps the others from loading.
class ProjectComponents {
 public:
  explicit ProjectComponents(std::filesystem::path folder) : folder_(std::move(folder)) {}

  // Replaces the stored paths by those of the files that are found and are of one of the kinds. The
  // user is asked for those that are missing.
  void Locate(ProjectFile::Paths& paths, const std::vector<DataKind>& kinds) {
    for (std::string& path : paths) path = Locate(path, kinds);
    std::erase(paths, "");
  }

  void Load(const ProjectFile::Paths& paths, const std::function<void(CMoCapArchive&)>& load) {
    for (int loaded = 0; const std::string& path : paths) {
      try {
        CMoCapArchive archive(path, CArchive::load);
        archive.take_index = loaded;
        archive.make_current = loaded == 0;
        load(archive);
        ++loaded;
      } catch (const ArchiveError& error) {
        LeaveOut(path, error.what());
      }
    }
  }

  void TellWhatIsLeftOut() const {
    if (!left_out_.empty()) GetHost().ShowMessage("The project was opened without:" + left_out_);
  }

 private:
  static std::optional<DataKind> KindAmong(const std::string& path,
                                           const std::vector<DataKind>& kinds) {
    const std::string extension = std::filesystem::path(path).extension();
    for (const DataKind kind : kinds) {
      if (CaselessStringEqual(DataFileExtension(kind), extension)) return kind;
    }
    return {};
  }

  std::string Locate(const std::string& stored, const std::vector<DataKind>& kinds) {
    constexpr const char* kOtherKind = "It is another kind of file than the project expects.";
    const std::optional<DataKind> kind = KindAmong(stored, kinds);
    if (!kind) return LeaveOut(stored, kOtherKind);
    // The project may come from a system that divides folders by backslashes.
    const std::string name = stored.substr(stored.find_last_of("/\\") + 1);
    for (const std::string& path : {(folder_ / stored).string(), (folder_ / name).string()}) {
      if (IsDataFile(path)) return path;
    }
    const std::optional<std::string> chosen = GetHost().LocateFile(*kind, folder_ / name);
    if (!chosen || !IsDataFile(*chosen)) return LeaveOut(stored, "It wasn't found.");
    return KindAmong(*chosen, kinds) ? *chosen : LeaveOut(*chosen, kOtherKind);
  }

  // Returns an empty path.
  std::string LeaveOut(const std::string& path, const char* why) {
    left_out_ += Format("\n\"%s\": %s", path.c_str(), why);
    return {};
  }

  const std::filesystem::path folder_;
  std::string left_out_;  // a line for each file
};

void Load2DTakesOfProject(C2DStreamManager& takes, ProjectComponents& components,
                          const ProjectFile::Paths& paths) {
  components.Load(paths, [&](CMoCapArchive& archive) {
    takes.Serialize(archive);
    DocSet2DDataActive(true);
    DocSet3DDataActive(false);
  });
}

void Load3DTakesOfProject(C3DTrackStreamArray& takes, ProjectComponents& components,
                          const ProjectFile::Paths& paths) {
  components.Load(paths, [&](CMoCapArchive& archive) {
    const int count = takes.GetTakeCount();
    try {
      takes.Serialize(archive);
    } catch (const ArchiveError&) {
      // A part of a take can't be saved over its file, and so the project couldn't be saved.
      if (takes.GetTakeCount() > count) takes.RemoveTake(count, false);
      throw;
    }
    DocSet2DDataActive(false);
    DocSet3DDataActive(true);
  });
  takes.SelectTake(0);
}

void ConnectCamerasOfCalibration(const std::string& path) {
  const std::vector<int32_t> ids = CameraIdsOfCalibration(path);
  if (ids.empty() || HasConnectedCameras()) return;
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

void CMoCapDoc::StoreProject(CMoCapArchive& archive) {
  const std::filesystem::path folder = FolderOfProject(archive);
  ProjectFile project;
  project.title = project_title;
  project.comments = project_comments;
  project.takes_2d = StoreTakesOfProject(
      takes_2d_, DataKind::k2DTake, folder,
      [&](int take) {
        return takes_2d_.IsTakeModified(take) || takes_2d_.HasUnsavedRecording(take);
      },
      [&](int take, const std::string& path) { return takes_2d_.SaveTake(take, path); });
  project.takes_3d = StoreTakesOfProject(
      takes_3d_, DataKind::k3DTake, folder,
      [&](int take) {
        return takes_3d_.IsTakeModified(take) ||
               (take == takes_3d_.GetCurrentTake() && !takes_3d_.IsTakeIncomplete(take));
      },
      [&](int take, const std::string& path) {
        const bool is_given_up =
            take == takes_3d_.GetCurrentTake() && TakeCommand::AreEditsDeclined();
        return !is_given_up && takes_3d_.SaveTake(take, path);
      });
  project.calibrations = StoreProjectCalibration(folder);
  project.models = StoreModelsOfProject(*this, folder);
  project.grayscale_takes = StoreTakesOfProject(
      grayscale_takes_, DataKind::kGrayscaleTake, folder,
      [&](int take) {
        return grayscale_takes_.IsTakeModified(take) || grayscale_takes_.HasUnsavedRecording(take);
      },
      [&](int take, const std::string& path) { return grayscale_takes_.SaveTake(take, path); });
  project.scene_video_calibrations = StoreSceneCalibration(archive, folder);
  for (const auto& video : scene_av_.files) project.scene_videos.push_back(video->GetName());
  project.capture_space = CurrentCaptureSpace;
  project.Serialize(archive);
  GetHost().SerializeSettings(archive);
}

std::vector<std::string> CMoCapDoc::StoreProjectCalibration(const std::string& folder) {
  std::string path;
  {
    std::lock_guard guard(camera_lock_);
    if (!active_cameras_.file_paths.empty()) path = active_cameras_.file_paths.front();
  }
  const std::vector<int32_t> ids = CameraIdsOfCalibration(path);
  const LiveCalibration live;
  const auto cameras = GetLiveCameras();
  // The file also has the cameras' settings and masks, which only connected ones can tell.
  const bool is_connected = std::ranges::any_of(cameras, [](const auto& camera) {
    return camera->GetTypeCode() == SceneItemType::kLumoraCam;
  });
  const bool is_file_better = !is_connected && !ids.empty();
  is_calibration_left_out_ = calibration_is_provisional_;
  if (IsAnyCalibrated(cameras) && !is_file_better && !calibration_is_provisional_) {
    const auto id = [](const auto& camera) { return camera->GetId(); };
    if (!std::ranges::is_permutation(ids, cameras, {}, {}, id)) {
      path = MakeUniqueFileName("", folder + "/untitled.cal", DataKind::kCalibration);
    }
    SaveFile(path);
    std::lock_guard guard(camera_lock_);
    active_cameras_.file_paths = {path};
  }
  if (path.empty()) return {};
  return {std::filesystem::absolute(path)};
}

// Each project has a file of its own, which it keeps until it is saved as another one.
std::vector<std::string> CMoCapDoc::StoreSceneCalibration(const CMoCapArchive& project,
                                                          const std::string& folder) {
  if (scene_av_.cameras.empty()) return {};
  if (scene_calibration_path_.empty() || !IsSameFile(project.GetFilePath(), path_)) {
    scene_calibration_path_ =
        MakeUniqueFileName("", folder + "/sceneav.cal", DataKind::kCalibration);
  }
  SafeFile file(scene_calibration_path_);
  CMoCapArchive archive(file);
  scene_av_.cameras.Serialize(archive, true);
  file.Commit();
  return {scene_calibration_path_};
}

void CMoCapDoc::LoadProject(CMoCapArchive& archive) {
  ProjectFile project;
  project.title = std::filesystem::path(archive.GetFilePath()).stem();
  project.capture_space = CurrentCaptureSpace;
  project.Serialize(archive);
  project_title = project.title;
  project_comments = project.comments;

  ProjectComponents components(FolderOfProject(archive));
  components.Locate(project.takes_2d, {DataKind::k2DTake});
  components.Locate(project.takes_3d, {DataKind::k3DTake});
  components.Locate(project.calibrations, {DataKind::kCalibration});
  components.Locate(project.models,
                    {DataKind::kSkeleton, DataKind::kRigidBody, DataKind::kFaceTemplate});
  components.Locate(project.grayscale_takes, {DataKind::kGrayscaleTake});
  components.Locate(project.scene_video_calibrations, {DataKind::kCalibration});
  components.Locate(project.scene_videos, {DataKind::kSceneVideo});

  // All takes and the change of mode come first: cameras that the start options start must not find
  // a take in their way.
  Load2DTakesOfProject(takes_2d_, components, project.takes_2d);
  Load3DTakesOfProject(takes_3d_, components, project.takes_3d);
  components.Load(project.grayscale_takes,
                  [&](CMoCapArchive& take) { grayscale_takes_.Serialize(take); });
  grayscale_takes_.LoadTake(0);
  // Where takes were played before, this alone takes over how the cameras were synchronised.
  if (!SetAppMode(AppMode::kEdit)) DocReload2DTake();

  components.Load(project.calibrations, [&](CMoCapArchive& calibration) {
    if (calibration.make_current) ConnectCamerasOfCalibration(calibration.GetFilePath());
    LoadProjectCalibration(calibration);
  });
  components.Load(project.models, [&](CMoCapArchive& model) { LoadModel(model); });
  components.Load(project.scene_video_calibrations, [&](CMoCapArchive& calibration) {
    scene_av_.cameras.Serialize(calibration, true);
    scene_calibration_path_ = calibration.GetFilePath();
  });
  for (const std::string& video : project.scene_videos) DocAddSceneAVFile(video);
  if (CurrentAppMode == AppMode::kEdit) SelectSceneVideoOfCurrentTake();

  Host& host = GetHost();
  for (const SettingsPage page :
       {SettingsPage::kCameras, SettingsPage::kDisplay, SettingsPage::kReconstruction}) {
    host.RefreshSettings(page);
  }
  if (archive.version >= ProjectFile::kFirstWithSettings) {
    SetCaptureSpace(project.capture_space);
    LoadSettingsOfProject(archive);
    FollowScenePreview();
  }
  host.RefreshViews(CurrentAppMode);
  host.RefreshCameraViews();
  DocSetPlaybackTime(0);
  host.RefreshTimeline(std::max(DocGet2DTakeFrameCount(-1), DocGet3DFrameCount(-1)));
  components.TellWhatIsLeftOut();
}

// Also for the cameras that aren't there now: they have their calibration when they are selected.
void CMoCapDoc::LoadProjectCalibration(CMoCapArchive& archive) {
  const auto profile = LoadCalibrationProfile(archive);
  if (!profile) throw ArchiveDataError("It is empty.");
  ShowLiveCalibration();
  {
    std::lock_guard guard(camera_lock_);
    for (const CameraRecord& record : profile->cameras) {
      if (!record.id.IsSet() || known_cameras_.Find(record.id.Get()) != nullptr) continue;
      const auto camera = std::make_shared<CCameraBase>(record.id.Get());
      camera->Reset();
      camera->image_width = record.width.IsSet() ? record.width.Get() : 0;
      camera->image_height = record.height.IsSet() ? record.height.Get() : 0;
      known_cameras_.Add(camera);
    }
    active_cameras_.file_paths = {archive.GetFilePath()};
  }
  ApplyCalibrationProfile(*profile, GetCameras(false), ProfileUse::kEverything);
  if (!profile->settings.empty()) ApplyReconstructionSettings(profile->settings.front());
  RebuildActiveCameras();
}
