/*
 * Takes a copy of the calibrations at construction and gives it back on Restore, after which the
 * active cameras are either rebuilt or the document is told whether they are calibrated.
 */
#include "workstation/data/scene/kept_calibrations.h"

#include <algorithm>

#include "workstation/doors/doc.h"

namespace {

std::vector<std::shared_ptr<CCameraBase>> ListCameras(bool active) {
  std::vector<std::shared_ptr<CCameraBase>> cameras;
  // The first index without a camera ends the list.
  for (int i = 0; auto camera = DocGetCamera(i, kAnyCamera, active); ++i) {
    cameras.push_back(std::move(camera));
  }
  return cameras;
}

}  // namespace

KeptCalibrations::KeptCalibrations() : calibrations_(ListCameras(false)) {}

void KeptCalibrations::Restore() const {
  calibrations_.GiveTo(ListCameras(false));
  const auto active = ListCameras(true);
  // A take may be shown with them.
  const bool shows_take =
      std::ranges::any_of(active, [](const auto& camera) { return camera->in_take != nullptr; });
  // With even one active camera in a take, the loaded flag isn't set from here.
  shows_take ? DocRebuildActiveCameras() : DocSetCalibrationLoaded(IsAnyCalibrated(active));
}
