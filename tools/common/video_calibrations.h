#pragma once

#include <string>

// Gives a saved project the true calibrations of its scene's video cameras, so that they are there
// when it is opened; only those that the scene calls calibrated. Throws an ArchiveError when a file
// can't be read or written.
void AddVideoCameras(const std::string& scene_path, const std::string& project_path);
