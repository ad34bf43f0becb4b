/*
 * Switches between two capture spaces by swapping the residual and least ray length, while the
 * other settings carry over.
 */
#include "workstation/reconstruction/capture_space.h"

#include <optional>
#include <utility>

#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruction_settings.h"

namespace {

// Those of the other space, once the project has been there.
std::optional<ReconstructionSettings> left_settings;

}  // namespace

void SetCaptureSpace(CaptureSpace space) {
  if (space == CurrentCaptureSpace) return;
  ReconstructionSettings settings = GetReconstructionSettings();
  // Stores the settings being left and takes out those of the space entered, or its defaults on
  // the first change.
  const ReconstructionSettings entered =
      std::exchange(left_settings, settings).value_or(ReconstructionSettings::Defaults(space));
  settings.residual = entered.residual;
  settings.minimum_ray_length = entered.minimum_ray_length;
  SetReconstructionSettings(settings);
  CurrentCaptureSpace = space;

  GetHost().FollowCaptureSpace();
}

void ForgetOtherCaptureSpace() { left_settings.reset(); }
