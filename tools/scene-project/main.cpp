// Gives a scene of simulated cameras a project, as if somebody had set its studio up.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <string>
#include <thread>
#include <variant>

#include "camera-library/devices/camera_manager.h"
#include "tools/common/calibration.h"
#include "tools/common/models.h"
#include "tools/common/scene_file.h"
#include "tools/common/terminal_host.h"
#include "tools/common/tool_main.h"
#include "tools/common/video_calibrations.h"
#include "tools/scene-project/settings_pages.h"
#include "tools/simulated-cameras/camera_protocol.h"
#include "workstation/base/take_folder.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/project_file.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/capture_space.h"

namespace {

constexpr const char* kUsage = R"(usage: scene-project --scene FILE
Prints the path of the scene's project in the take folder. Unless the project is there, it is written
first, with the scene's true calibration and its models; the scene's cameras must be running for that.
)";

struct Options {
  std::string scene;
};

Options ReadOptions(CommandLine& line) { return {line.RequiredFile("--scene")}; }

bool ShowsFace(const std::string& scene) {
  return std::ranges::any_of(ReadSceneFile(scene).items, [](const auto& item) {
    return std::holds_alternative<simulated_cameras::Face>(item.shape);
  });
}

// A camera that answers late on a busy machine would lack its calibration in the project for good.
void ConnectAllCameras(const std::string& scene) {
  constexpr int kMostTries = 20;
  const auto expected = std::ssize(ReadSceneFile(scene).cameras);
  for (int i = 0; i < kMostTries && DocGetCameraCount() < expected; ++i) {
    if (i > 0) std::this_thread::sleep_for(std::chrono::milliseconds(500));
    ConnectCameras();
  }
}

// The project is opened by the window, with a scene that is a pleasure to look at.
class ProjectHost final : public TerminalHost {
 public:
  void SerializeSettings(CMoCapArchive& archive) override {
    StoreSettingsPages(archive);
    StoreFolderOfProject(archive);
  }
};

void WriteProject(const std::string& scene, const std::filesystem::path& project) {
  const ProjectHost host;
  CMoCapDoc document;
  ConnectAllCameras(scene);
  ApplyFrameRate(static_cast<int>(simulated_cameras::Stream().rate), true);
  UseCalibration(document, scene);
  AddSceneModels(scene);
  // With the tolerances for a body, the rays of markers so near each other would make ghosts.
  if (ShowsFace(scene)) SetCaptureSpace(CaptureSpace::kFacial);
  document.project_title = project.stem();
  document.project_comments = "Simulated cameras, calibrated as their scene says.";

  std::error_code error;  // saving says what is wrong
  std::filesystem::create_directory(project.parent_path(), error);
  document.SaveFile(project);
  AddVideoCameras(scene, project);
}

bool Run(const Options& options) {
  const std::string name = "Simulated " + std::filesystem::path(options.scene).stem().string();
  const auto project = std::filesystem::path(TakeFolder()) / name / (name + ".mcp");
  if (std::error_code error; !std::filesystem::exists(project, error)) {
    std::fprintf(stderr, "Setting up the project \"%s\"…\n", name.c_str());
    WriteProject(options.scene, project);
  }
  std::puts(project.c_str());
  return true;
}

}  // namespace

int main(int argc, char** argv) {
  const int status = RunTool(argc, argv, kUsage, ReadOptions, Run);
  if (Vistrel::CameraManager::IsActive()) Vistrel::CameraManager::X().Shutdown();
  return status;
}
