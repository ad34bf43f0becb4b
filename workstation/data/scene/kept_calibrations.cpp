#include "workstation/data/scene/kept_calibrations.h"

#include "workstation/data/scene/live_calibration.h"

namespace {

std::vector<std::shared_ptr<CCameraBase>> AllCameras() {
  std::vector<std::shared_ptr<CCameraBase>> cameras;
  for (int i = 0; auto camera = DocGetCamera(i, kAnyCamera, false); ++i) {
    cameras.push_back(std::move(camera));
  }
  return cameras;
}

}  // namespace

KeptCalibrations::KeptCalibrations() {
  const LiveCalibration live;
  calibrations_ = CalibrationSet(AllCameras());
  document_calibrated_ = DocIsCalibrated();
}

void KeptCalibrations::Restore() const {
  const bool shows_take = DocShowLiveCalibration();
  calibrations_.GiveTo(AllCameras());
  DocSetCalibrationLoaded(document_calibrated_);
  if (shows_take) DocRebuildActiveCameras();  // It may be shown with this one.
}
