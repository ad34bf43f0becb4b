#include "workstation/reconstruction/capture_space.h"

#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruction_settings.h"

void SetCaptureSpace(CaptureSpace space) {
  static ReconstructionSettings of_space[] = {
      ReconstructionSettings::Defaults(CaptureSpace::kFullBody),
      ReconstructionSettings::Defaults(CaptureSpace::kFacial)};
  if (space == CurrentCaptureSpace) return;

  const bool facial = space == CaptureSpace::kFacial;
  ReconstructionSettings settings = GetReconstructionSettings();
  of_space[CurrentCaptureSpace == CaptureSpace::kFacial] = settings;
  settings.residual = of_space[facial].residual;
  settings.minimum_ray_length = of_space[facial].minimum_ray_length;
  SetReconstructionSettings(settings);
  CurrentCaptureSpace = facial ? CaptureSpace::kFacial : CaptureSpace::kFullBody;

  GetHost().FollowCaptureSpace();
}
