/*
 * Turns a camera's solved model into single-precision parts and judges how good the published
 * solution is. The judgements build on each other: IsReadyToApply first needs HasSolution, then
 * small errors, a wand of the expected size and a world that isn't lost.
 */
#include "workstation/calibration-modules/wand-engine/wand_display.h"

#include <algorithm>
#include <cmath>

WandCalibrationParts CWandCameraDisplay::GetParts() const {
  const auto single = [](double value) { return static_cast<float>(value); };
  const WandLens& lens = model.lens;
  const Core::Vector& position = model.pose.position;
  WandCalibrationParts parts{
      .lens = {true, single(lens.cx), single(lens.cy), single(lens.fx), single(lens.fy),
               single(lens.k1), single(lens.k2), single(lens.k3)},
      .position = {single(position.X()), single(position.Y()), single(position.Z())},
      .orientation = {}};
  // Both matrices hold nine numbers row by row, so they are copied one to one without transposing.
  std::ranges::transform(model.pose.rotation, parts.orientation.begin(), single);
  return parts;
}

// The check for no cameras is needed because all_of is true for an empty range.
bool CWandDisplayStore::HasSolution() const {
  return !cameras.empty() && std::ranges::all_of(cameras, [](const CWandCameraDisplay& camera) {
    return camera.solved && camera.model.IsUsable();
  });
}

// A mean error that is NaN fails these comparisons, so such a solution isn't ready.
bool CWandDisplayStore::IsReadyToApply() const {
  constexpr float kLargestMeanError = 0.2F;  // pixels
  constexpr double kLargestWandErrorMm = 1.5;
  return HasSolution() && meanError <= kLargestMeanError &&
         meanWandErrorMm <= kLargestWandErrorMm && !IsWandInDoubt() && !isWorldLost;
}

// The difference is measured against the chosen length: with 500 mm chosen, a former length of 460
// mm passes (40 is below 50), and 400 mm is in doubt.
bool CWandDisplayStore::IsWandInDoubt() const {
  constexpr double kMostDifference = 0.1;  // of the length; sizes differ by a fifth or more
  return formerWandLengthMm > 0 &&
         std::abs(formerWandLengthMm - wandLengthMm) > kMostDifference * wandLengthMm;
}
