#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "workstation/cameras/camera_array.h"
#include "workstation/cameras/camera_profile.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/scene/path_queue.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/project_file.h"
#include "workstation/document/project_notes.h"
#include "workstation/document/take_command.h"
#include "workstation/document/undo_action.h"
#include "workstation/doors/doc.h"
#include "workstation/reference-video/scene_av_sources.h"
#include "workstation/tracking/files/skeleton_array.h"

class CMoCapArchive;
class ProjectSaving;
class SceneVideo;

// Everything that belongs to a capture project: its cameras, its takes and the frames that are
// being reconstructed. There is one at a time; it is the current document from its construction to
// its end, and other rooms reach it through the functions of doc.h.
//
// It is made, emptied and filled on the user interface's thread. What other threads read has locks
// of its own.
class CMoCapDoc : public DocumentAccess {
 public:
  CMoCapDoc();
  ~CMoCapDoc() override;
  CMoCapDoc(const CMoCapDoc&) = delete;
  CMoCapDoc& operator=(const CMoCapDoc&) = delete;

  // --- The project ---

  // Begins a new project.
  void OnNewDocument();
  // Empties the document and loads the file. False, with a message, when that fails: a file that
  // can't be opened leaves the document as it is, a damaged one leaves it empty. What isn't a
  // project becomes the content of a new one.
  bool OnOpenDocument(const std::string& path);
  // Ends whatever is going on and forgets everything but the project's name.
  void DeleteContents();

  // Empty until the project has a file.
  const std::string& GetPathName() const { return path_; }
  const std::string& GetTitle() const { return title_; }
  // Takes a project file over as the project's own. Calibrations, takes and whatever else is opened
  // or saved on its own don't rename the project.
  void SetPathName(const std::string& path, bool add_to_recent_files = true);
  std::string GetProjectFolder() override;
  std::optional<std::string> GetProjectFile() override;
  // Of the file that the project's calibration was read from or saved in; empty without one.
  std::string GetCalibrationPath();
  void NoteNewFile(const std::string& path) override;
  // To be called when the user has changed which video cameras the scene has: they outlast a
  // program that ends before the project is saved.
  void NoteSceneCameras();

  // What the user wrote about the project.
  std::string project_title;
  std::string project_comments;

  // Only for a user who comes back to the project. They go when it is saved or dropped.
  std::shared_ptr<ProjectNotes> project_notes;

  // Whether anything would be lost with the document: what the project's file holds has changed, or
  // the current 3D take. Edits that the user has just given up don't count.
  bool IsModified() const;
  // Of the project alone; takes and models know by themselves.
  void SetModifiedFlag(bool modified) override { modified_ = modified; }

  // --- Files ---
  // The name's extension says what a file holds, in upper or lower case. Everything here throws an
  // ArchiveError when it can't be done.

  // Adds what the file holds to the document. See CMoCapArchive for the index and make_current.
  void LoadFile(const std::string& path, int index = 0, bool make_current = true);
  // Saves the item with the index, -1 for the current one. False when there is nothing to save, and
  // then an older file stays. A file for other programs gets that 3D take as ProposeTakeExport has
  // it.
  bool SaveFile(const std::string& path, int index = -1);
  // The same through an archive of the caller's.
  void Serialize(CMoCapArchive& archive);

  // --- Cameras ---

  std::shared_ptr<CCameraBase> GetCamera(int n, SceneItemType kind, bool active) override;
  int GetCameraCount(SceneItemType kind, bool active) override;
  std::shared_ptr<CCameraBase> FindCamera(int32_t id, bool active) override;
  void AddCamera(std::shared_ptr<CCameraBase> camera) override;
  void ActivateCamera(int32_t serial) override;
  void RemoveCamera(int32_t id, bool keep_known) override;
  void RemoveActiveCameraAt(int index) override;
  void RebuildActiveCameras() override;
  int GetMaxCameraFrameRate() override;
  // The highest of all cameras that there ever were, at least 100.
  int GetHighestFrameRate() const { return highest_frame_rate_; }

  bool IsCalibrated() override;
  void SetCalibrationLoaded(bool loaded) override;
  void TakeOverCalibration(const std::vector<int32_t>& cameras) override;
  void SetCalibrationProvisional(bool provisional) override;
  void SerializeCameras(CArchive& archive) override;
  // As the project's own: also for cameras that aren't there now. One that replaces another leaves
  // nobody that one's calibration.
  void LoadProjectCalibration(CMoCapArchive& archive, bool replaces_another = false);
  cModuleCorvCalibration* GetWandModule() override { return wand_module_.get(); }

  std::optional<std::array<uint32_t, 6>> GetSyncInputPeriods() override;
  void SetSyncInputPeriods(const std::array<uint32_t, 6>& periods) override;

  void AddLibraryCamera(Vistrel::Camera* camera) override;
  void RemoveAllLibraryCameras() override;
  void TakeBackLibraryCameras() override;
  void StartAllCameras(bool start) override;

  // --- Frames and takes ---

  void OnFrameGroup(const Vistrel::FrameGroup& group) override;
  bool IsHardwareSynchronized() override { return hardware_synchronized_; }

  C2DStreamManager* Get2DTakes() override { return &takes_2d_; }
  CGrayscaleStreamManager* GetGrayscaleTakes() override { return &grayscale_takes_; }
  C3DMarkerSetStream* Get3DFrames() override { return &frames_3d_; }
  C3DTrackStreamArray* Get3DTakes() override { return &takes_3d_; }
  C3DMarkerSet* GetPathMarkerSet() override { return &path_markers_; }

  // --- Models ---

  CSkeletonArray* GetSkeletons() override { return &skeletons_; }
  std::vector<std::shared_ptr<CModel>> HoldModels() override;
  CModelSolver* GetModelSolver() override;
  UndoStack* GetUndoStack() override { return &undo_stack_; }
  C3DPathQueue& GetPathQueue() { return paths_; }

  // --- Reference video ---

  SceneAVSources* GetSceneAVSources() override { return &scene_av_; }

 private:
  void ForgetName();
  void LoadProject(CMoCapArchive& archive);
  void StoreProject(CMoCapArchive& archive, ProjectSaving& saving);
  // The project's folder may have been renamed, or deleted beside a copy, while it was open. What
  // lay there and lies in this one now belongs to the project from here.
  void FollowMovedFolder(const std::filesystem::path& folder);
  bool SaveProject(const std::string& path);
  // The file's path, or none when no calibration is known.
  ProjectFile::Paths StoreProjectCalibration(ProjectSaving& saving, const CMoCapArchive& project,
                                             const std::string& folder);
  // The file's path, or none without video cameras.
  ProjectFile::Paths StoreSceneCalibration(ProjectSaving& saving, const CMoCapArchive& project,
                                           const std::string& folder);
  void Load2DTake(CMoCapArchive& archive);
  void Store2DTake(CMoCapArchive& archive);
  void Load3DTake(CMoCapArchive& archive);
  void Store3DTake(CMoCapArchive& archive);
  bool Save3DTake(const std::string& path, int index);
  void ExportTake(CMoCapArchive& archive);
  void LoadGrayscaleTake(CMoCapArchive& archive);
  void StoreGrayscaleTake(CMoCapArchive& archive);
  void LoadCalibration(CMoCapArchive& archive);
  void StoreCalibration(CMoCapArchive& archive);
  void StoreLiveCalibration(CMoCapArchive& archive);
  void LoadModel(CMoCapArchive& archive);
  void StoreModel(CMoCapArchive& archive);
  bool SaveModel(const std::string& path, int index);
  void LoadVideo(const CMoCapArchive& archive);

  std::vector<std::shared_ptr<CCameraBase>> GetCameras(bool active);
  // The active ones as they are shown.
  std::vector<std::shared_ptr<CCameraBase>> GetShownCameras();
  // While a take is played those that would be live, else the active ones.
  std::vector<std::shared_ptr<CCameraBase>> GetLiveCameras();
  // Those that a calibration file lists: the live ones, and calibrated ones that are away or were
  // left out, which fit the others once they are in use again.
  std::vector<std::shared_ptr<CCameraBase>> GetCamerasToStore();
  std::shared_ptr<CCameraBase> KnowCamera(const C2DCamera& entry, bool is_of_take);
  // Those of a calibration file, which have what it says of them when they are selected. Under the
  // lock.
  void KnowCameras(const CalibrationProfile& profile);
  void ShowTakeCalibration();
  // As a file would hold it; empty when there is none.
  std::vector<uint8_t> ContentOfLiveCalibration();
  void RemoveAllCameras();

  // The file that a calibration without one becomes.
  static constexpr const char* kUntitledCalibration = "untitled.cal";

  std::string path_;
  std::string title_;
  std::atomic<bool> modified_{false};
  ProjectFile missing_files_;  // the paths that stay with the project until they lead somewhere
  bool has_found_moved_files_ = false;  // while it was opened, so that its file is out of date

  // Never held while a camera is told anything, because that may wait for the thread that delivers
  // frames.
  std::mutex camera_lock_;
  CCameraArray known_cameras_;   // under the lock
  CCameraArray active_cameras_;  // under the lock
  int highest_frame_rate_ = 100;
  std::vector<Vistrel::Camera*> library_cameras_;  // a reference to each

  // The live one as a file would hold it, from before somebody began to try out others. A project
  // that is saved meanwhile gets this one.
  std::optional<std::vector<uint8_t>> kept_calibration_;

  std::mutex periods_lock_;
  std::optional<std::array<uint32_t, 6>> sync_input_periods_;  // under the lock
  std::atomic<bool> hardware_synchronized_{true};

  C3DMarkerSetStream frames_3d_;
  C2DStreamManager takes_2d_;
  C3DTrackStreamArray takes_3d_;
  CGrayscaleStreamManager grayscale_takes_;
  C3DPathQueue paths_;
  C3DMarkerSet path_markers_;

  CSkeletonArray skeletons_;
  UndoStack undo_stack_;
  const std::unique_ptr<cModuleCorvCalibration> wand_module_;

  SceneAVSources scene_av_;
  std::string scene_calibration_path_;  // of the project's "sceneav.cal"
  const std::unique_ptr<SceneVideo> scene_recorder_;
};

// The current one; null when there is none.
CMoCapDoc* GetDocument();
// Makes the document the current one and brings the workstation in line with it.
void DocSetCurrent(CMoCapDoc& document);
