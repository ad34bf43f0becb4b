/*
 * Writes the calibrated video cameras of a scene to "sceneav.cal" beside the project, then saves
 * the project again with that path in it. The calibrations are committed first, so the project
 * never names a file that couldn't be written.
 */
#include "tools/common/video_calibrations.h"

#include <filesystem>
#include <vector>

#include "tools/common/calibration.h"
#include "tools/common/scene_file.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/document/project_file.h"
#include "workstation/reference-video/calibration_block.h"

void AddVideoCameras(const std::string& scene_path, const std::string& project_path) {
  std::vector<FilmedFrom> cameras;
  for (const simulated_cameras::SceneVideoCamera& camera :
       ReadSceneFile(scene_path).video_cameras) {
    if (!camera.calibrated) continue;
    cameras.push_back(
        {static_cast<int32_t>(camera.serial), CalibrationOfVideoCamera(camera.model)});
  }
  // Neither file is touched then.
  if (cameras.empty()) return;
  const std::string path = std::filesystem::path(project_path).parent_path() / "sceneav.cal";
  const std::vector<uint8_t> block = MakeCalibrationBlock(cameras, true);
  SafeFile calibrations(path);
  calibrations.Write({reinterpret_cast<const char*>(block.data()), block.size()});
  calibrations.Commit();

  CMoCapArchive saved(project_path, CArchive::load);
  ProjectFile project;
  project.Serialize(saved);
  project.scene_video_calibrations = {path};
  SafeFile file(project_path);
  CMoCapArchive archive(file);
  project.Serialize(archive);
  // Reading stopped after the project's list of files. What follows there is carried over from
  // that point, or the settings would be lost.
  CopyRestInto(saved, archive);
  file.Commit();
}
