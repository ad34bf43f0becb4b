/*
 * Records frame groups into a take through the stream manager and saves it. Cameras are added
 * first, then come Start, the groups and Finish, which stops the recording before it saves.
 */
#include "tools/monitor/take_recorder.h"

#include <cstdio>
#include <filesystem>

#include "camera-library/devices/camera.h"
#include "workstation/base/folders.h"
#include "workstation/base/safe_file.h"
#include "workstation/data/camera_base.h"

// The path is made absolute here, so a later change of the working directory doesn't move the
// take.
TakeRecorder::TakeRecorder(const std::string& path) : path_(std::filesystem::absolute(path)) {
  const SafeFile trial(path_);
}

int TakeRecorder::AddCamera(const Vistrel::Camera& camera) {
  CCameraBase entry(camera.Serial());
  entry.number = camera.CameraID();
  entry.image_width = camera.PhysicalPixelWidth();
  entry.image_height = camera.PhysicalPixelHeight();
  manager_.SetCameraFrameRate(camera.FrameRate());
  return manager_.AddCamera(entry);
}

bool TakeRecorder::Start() {
  manager_.PrepareRecording();
  return manager_.NewTake(false);
}

bool TakeRecorder::Finish() {
  manager_.StopRecording();
  // The second path is tried when the first attempt returns false, and keeps the user's file name.
  return Save(path_) ||
         Save(MakeUniqueFileName(TakeFolder(), std::filesystem::path(path_).filename()));
}

bool TakeRecorder::Save(const std::string& path) {
  try {
    if (!manager_.SaveTake(-1, path)) {
      std::fputs("No points were detected during capture\n", stderr);
      return false;
    }
    // Reached when the take has been written; a failed save leaves it uncommitted for the next
    // attempt.
    manager_.CommitPendingTake();
    std::fprintf(stderr, "Recorded %d frames into %s\n", manager_.GetTakeFrameCount(-1),
                 path.c_str());
    return true;
  } catch (const ArchiveError& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return false;
  }
}
