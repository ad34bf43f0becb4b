/*
 * Runs AddVideoCameras on a small project in a folder of its own, once with a scene that has a
 * calibrated video camera and once with one that yields none. The fixture writes the project with
 * a known number after its list of files, and ReadProject checks on each reading that the take and
 * that number are still there.
 */
#include "tools/common/video_calibrations.h"

#include <gtest/gtest.h>

#include <cstring>

#include "tools/common/calibration.h"
#include "tools/common/scene_file.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/calibration-engine/files/result_block.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/document/project_file.h"

namespace {

constexpr int32_t kSettings = 0x12345678;  // what follows a project's list of files

class VideoCalibrations : public testing::Test {
 protected:
  VideoCalibrations() {
    CMoCapArchive archive(project_, CArchive::store);
    ProjectFile project;
    project.takes_3d = {"walk.pt3"};
    project.Serialize(archive);
    archive.Write<int32_t>(kSettings);
    archive.Close();
  }

  ProjectFile ReadProject() const {
    CMoCapArchive archive(project_, CArchive::load);
    ProjectFile project;
    project.Serialize(archive);
    // Read straight after the list, so it fails both when the rest was dropped and when it moved.
    EXPECT_EQ(archive.Read<int32_t>(), kSettings);
    EXPECT_EQ(project.takes_3d, ProjectFile::Paths{"walk.pt3"});
    return project;
  }

  static std::string Scene(const std::string& name) { return KINETRA_SCENES "/" + name + ".json"; }

  // Must stay before project_, whose path is made from it.
  const TestFolder folder_;
  const std::string project_ = folder_ / "project.mcp";
};

TEST_F(VideoCalibrations, AreInTheProjectOfASceneThatSaysSo) {
  AddVideoCameras(Scene("video"), project_);
  const std::string path = folder_ / "sceneav.cal";
  ASSERT_EQ(ReadProject().scene_video_calibrations, ProjectFile::Paths{path});

  const std::string bytes = ContentOf(path);
  ASSERT_EQ(bytes.size(), 8480u);
  const auto block = ReadResultBlock(reinterpret_cast<const uint8_t*>(bytes.data()), 8480);
  ASSERT_TRUE(block);
  EXPECT_EQ(block->format, 1);
  ASSERT_EQ(block->camera_count, 1);
  int32_t id = 0;
  // The camera's id is in the first four bytes of its configuration.
  std::memcpy(&id, block->configurations[0].bytes, sizeof(id));
  EXPECT_EQ(id, 2001);
  StoredCalibResult stored;
  std::memcpy(stored.slots.data(), block->results[0], sizeof(stored.slots));
  const auto cameras = ReadSceneFile(Scene("video")).video_cameras;
  // The expected result is worked out from the scene itself, so a change to the scene's camera
  // needs none here.
  EXPECT_EQ(stored, CalibrationOfVideoCamera(cameras.at(0).model));
}

TEST_F(VideoCalibrations, AreInNoOtherProject) {
  AddVideoCameras(Scene("studio"), project_);
  EXPECT_EQ(ReadProject().scene_video_calibrations, ProjectFile::Paths{});
  // The project alone: no calibrations and nothing left over from saving.
  EXPECT_EQ(folder_.CountFiles(), 1u);
}

}  // namespace
