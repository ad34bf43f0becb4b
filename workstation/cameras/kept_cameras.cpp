#include "workstation/cameras/kept_cameras.h"

#include "workstation/base/archive.h"
#include "workstation/cameras/camera_profile.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"

namespace {

using Cameras = std::vector<std::shared_ptr<CCameraBase>>;

// Those that the document still knows.
Cameras FindCameras(const std::vector<int32_t>& serials) {
  Cameras cameras;
  for (const int32_t serial : serials) {
    if (auto camera = DocFindCamera(serial, false)) cameras.push_back(std::move(camera));
  }
  return cameras;
}

// Settings of a camera that films the scene are those of its images.
Cameras FindMarkerCameras(const std::vector<int32_t>& serials) {
  Cameras cameras = FindCameras(serials);
  std::erase_if(cameras, [](const auto& camera) { return camera->IsVirtual(); });
  return cameras;
}

}  // namespace

KeptCameras::KeptCameras() : in_use_(SerialsInUse()) {
  PauseSceneCameras(true);
  DocSetCalibrationProvisional(true);
  if (const Cameras cameras = FindMarkerCameras(in_use_); !cameras.empty()) {
    CArchive archive(&settings_);
    StoreCalibrationFile(archive, cameras, {});
  }
  if (C2DStreamManager* const takes = CurrentDocument().Get2DTakes(); takes && takes->IsPlaying()) {
    shown_take_ = takes->GetCurrentTake();
    opened_for_it_ = takes->GetOpenedCalibration();
  }
}

KeptCameras::~KeptCameras() {
  DocSetCalibrationProvisional(false);
  PauseSceneCameras(false);
}

void KeptCameras::Restore() const {
  if (SerialsInUse() != in_use_) UseCameras(FindCameras(in_use_));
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
    const bool is_same = takes->GetCurrentTake() == shown_take_;
    takes->OpenCalibration(is_same ? opened_for_it_ : std::vector<uint8_t>());
    DocRebuildActiveCameras();
  }
}
