#pragma once

#include "workstation/calibration-modules/modules/module_factory.h"

// One of each registers with the factory when the program is loaded.

class cModuleSourcecModuleSynchronization final : public cModuleSource {
 public:
  std::unique_ptr<cApplicationModule> Create() const override;
};

class cModuleSourcecModuleCorvCalibration final : public cModuleSource {
 public:
  // Null for a host whose camera bar is calibrated at the factory.
  std::unique_ptr<cApplicationModule> Create() const override;
};
