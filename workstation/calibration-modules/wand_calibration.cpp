#include "workstation/calibration-modules/wand_calibration.h"

#include <bit>

#include "workstation/calibration-engine/files/result_block.h"

std::vector<StoredCalibResult> CalibrateFromWand(const std::vector<WandCamera>& cameras,
                                                 int minimum_cameras,
                                                 const CalibrationControl& control) {
  constexpr int kTooFewSamples = 20;
  if (cameras.empty() || cameras[0].GetSampleCount() <= kTooFewSamples) return {};
  const int count = static_cast<int>(cameras.size());
  std::vector<CALIB_PARAM> samples;
  for (const WandCamera& camera : cameras) {
    samples.push_back({camera.width, camera.height, camera.GetSampleCount(), camera.points.data()});
  }
  CALIB_OPTION options{};
  options.flags = OPT_NUM_CAMS_FILL;  // all others as the engine has them
  options.cameras_to_fill = count - minimum_cameras;
  std::vector<CALIB_RESULT> results(samples.size());
  if (CalibrateWithControl(count, samples.data(), results.data(), options, control) == 0) return {};

  std::vector<StoredCalibResult> calibrations;
  for (const CALIB_RESULT& result : results) {
    StoredCalibration stored;
    ToStored(result, stored);
    calibrations.push_back(std::bit_cast<StoredCalibResult>(stored));
  }
  return calibrations;
}
