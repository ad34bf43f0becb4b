/*
 * Opens a scene and has it parsed, turning a runtime_error from the parser into an
 * ArchiveDataError that names the path.
 */
#include "tools/common/scene_file.h"

#include <fstream>
#include <stdexcept>

#include "workstation/base/archive.h"

simulated_cameras::Scene ReadSceneFile(const std::string& path) {
  std::ifstream file(path);
  if (!file) throw ArchiveFileError("\"" + path + "\" can't be opened.");
  try {
    return simulated_cameras::ReadScene(file);
  } catch (const std::runtime_error& error) {
    throw ArchiveDataError("\"" + path + "\" can't be used: " + error.what());
  }
}
