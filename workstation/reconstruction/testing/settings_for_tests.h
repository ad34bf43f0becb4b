#pragma once

#include "workstation/reconstruction/reconstruction_settings.h"

// Gives the process its settings back when a test is over.
class SettingsGuard {
 public:
  ~SettingsGuard() {
    SetReconstructionSettings({});
    SetCaptureVolumeLimits({});
    ResidualOption = 0;
    SelectedRaysMask = 0;
  }
};
