#pragma once

#include <string>

#include "tools/simulated-cameras/scene.h"
#include "workstation/base/math3d.h"

// A scene of simulated cameras. Throws an ArchiveError when the file can't be used.
simulated_cameras::Scene ReadSceneFile(const std::string& path);

inline CVector3 ToWorkstation(const simulated_cameras::Vector3& vector) {
  return {static_cast<float>(vector.x), static_cast<float>(vector.y), static_cast<float>(vector.z)};
}
