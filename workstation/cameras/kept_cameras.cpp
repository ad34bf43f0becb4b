/*
 * Takes a snapshot of the live cameras and can put it back. The constructor records the camera
 * table, writes the marker cameras' settings into a memory archive and remembers the calibration
 * opened for a playing 2D take. Restore first brings the same cameras back into use, then their
 * settings, then the calibrations. The constructor also pauses scene cameras and marks the
 * calibration as provisional, which lasts until the destructor.
 */
#include "workstation/cameras/kept_cameras.h"

#include "workstation/base/archive.h"
#include "workstation/cameras/camera_profile.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"

namespace {

using Cameras = std::vector<std::shared_ptr<CCameraBase>>;

C2DCameraTable GetCamerasInUse() {
  C2DStreamManager* const takes = CurrentDocument().Get2DTakes();
  return takes != nullptr ? takes->GetLiveStream().GetCameras() : C2DCameraTable();
}

// Those that the document still knows.
Cameras FindCameras(const C2DCameraTable& table) {
  Cameras cameras;
  for (const C2DCamera& entry : table) {
    auto camera = DocFindCamera(static_cast<int32_t>(entry.serial), false);
    if (camera != nullptr) cameras.push_back(std::move(camera));
  }
  return cameras;
}

// Settings of a camera that films the scene are those of its images.
Cameras FindMarkerCameras(const C2DCameraTable& table) {
  Cameras cameras = FindCameras(table);
  std::erase_if(cameras, [](const auto& camera) { return camera->IsVirtual(); });
  return cameras;
}

}  // namespace

KeptCameras::KeptCameras() : in_use_(GetCamerasInUse()) {
  PauseSceneCameras(true);
  DocSetCalibrationProvisional(true);
  // Without marker cameras nothing is written, and Restore takes the empty settings_ as a sign to
  // skip that step.
  if (const Cameras cameras = FindMarkerCameras(in_use_); !cameras.empty()) {
    CArchive archive(&settings_);
    StoreCalibrationFile(archive, cameras, {});
  }
  if (C2DStreamManager* const takes = CurrentDocument().Get2DTakes(); takes && takes->IsPlaying()) {
    shown_take_ = takes->GetCurrentTake();
    opened_for_it_ = takes->GetOpenedCalibration();
  }
}

// Ends the pause and the provisional state but puts no camera back; whoever wants that must call
// Restore before.
KeptCameras::~KeptCameras() {
  DocSetCalibrationProvisional(false);
  PauseSceneCameras(false);
}

void KeptCameras::Restore() const {
  if (GetCamerasInUse() != in_use_) {
    for (const C2DCamera& entry : in_use_) {
      const auto camera = DocFindCamera(static_cast<int32_t>(entry.serial), false);
      // The numbers are put back before UseCameras is given the cameras. One that the document no
      // longer knows is skipped.
      if (camera != nullptr) camera->number = static_cast<int32_t>(entry.number);
    }
    UseCameras(FindCameras(in_use_));
  }
  if (!settings_.empty()) {
    CArchive archive(settings_);
    Cameras cameras = FindMarkerCameras(in_use_);
    // One that still shows images has not been touched.
    std::erase_if(cameras, [](const auto& camera) {
      const auto* const bound = dynamic_cast<const CLumoraCam*>(camera.get());
      return bound != nullptr && bound->SendsImages();
    });
    ApplyCalibrationProfile(*LoadCalibrationProfile(archive), cameras, ProfileUse::kEverything);
  }
  calibrations_.Restore();
  if (C2DStreamManager* const takes = CurrentDocument().Get2DTakes(); takes && takes->IsPlaying()) {
    // The opened calibration belongs to one take. If take 3 was shown and take 5 is now, an empty
    // one is opened instead.
    const bool is_same = takes->GetCurrentTake() == shown_take_;
    takes->OpenCalibration(is_same ? opened_for_it_ : std::vector<uint8_t>());
    DocRebuildActiveCameras();
  }
}
