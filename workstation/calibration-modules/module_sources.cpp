/*
 * Creates the synchronization and wand calibration modules on request, through two static sources
 * that register themselves as they are constructed.
 */
#include "workstation/calibration-modules/module_sources.h"

#include "workstation/calibration-modules/modules/module_interface.h"
#include "workstation/calibration-modules/sync/sync_module.h"
#include "workstation/calibration-modules/wand/wand_module.h"

std::unique_ptr<cApplicationModule> cModuleSourcecModuleSynchronization::Create() const {
  return std::make_unique<cModuleSynchronization>();
}

std::unique_ptr<cApplicationModule> cModuleSourcecModuleCorvCalibration::Create() const {
  // The host is asked at each request, not while the sources register.
  if (GetModuleHost().HasOption("OptionTBar") != 0) return nullptr;
  return std::make_unique<cModuleCorvCalibration>();
}

namespace {

// The factory lists them in this order.
const cModuleSourcecModuleSynchronization kSynchronizationSource;
// Static objects of one file are constructed in order of definition, so swapping the two changes
// the factory's list.
const cModuleSourcecModuleCorvCalibration kWandCalibrationSource;

}  // namespace
