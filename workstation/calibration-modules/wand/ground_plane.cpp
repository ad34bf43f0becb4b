/*
 * Has the host change the ground plane or move the capture volume without getting in the way of
 * the wand solver. Setting the plane stops a solver in continuous mode, moves the cameras, lets
 * the engine reload them and starts it again; moving the volume is simply refused while the solver
 * runs.
 */
#include "workstation/calibration-modules/wand/ground_plane.h"

#include <exception>

#include "workstation/base/log.h"
#include "workstation/calibration-modules/modules/module_interface.h"
#include "workstation/calibration-modules/wand/wand_module.h"

bool SetWandGroundPlane(cModuleCorvCalibration& module, double vertical_offset) {
  cModuleInterface& host = GetModuleHost();
  const CWandCalibrationSettings settings = module.GetSettings();
  const bool is_continuous = settings.applyResult == CWandCalibrationSettings::kContinuous;
  const LockedWandEngine engine = module.GetEngine();
  // Remembered before the stop, since the engine can't tell afterwards that it was running.
  const bool pauses_solver = is_continuous && engine && engine->IsSolverRunning();
  if (pauses_solver) engine->StopSolver();

  bool is_set = true;
  try {
    host.NoteGroundPlane(settings.frameChannel);
    host.TranslateCaptureVolume(0, vertical_offset, 0, 0);
    host.CalibrationChanged();
    if (pauses_solver) {
      // Reloading has to follow the host's move, or the solver would go on from the old positions.
      engine->ReloadCameraCalibrations();
      engine->LockOrigin();
    } else if (is_continuous) {
      // The note is handed over once and then cleared, so a later ground plane doesn't repeat it.
      if (!module.resultNote.empty()) host.NoteGroundPlane(module.resultNote.c_str());
      module.resultNote.clear();
      host.CalibrationChanged();
    }
  } catch (const std::exception& error) {
    LogWarning("The ground plane could not be set: %s", error.what());
    is_set = false;
  }
  // Outside the try block, so that a failing host doesn't leave the solver stopped.
  if (pauses_solver) engine->StartSolver();
  return is_set;
}

bool TranslateWandVolume(cModuleCorvCalibration& module, double x, double y, double z) {
  if (const LockedWandEngine engine = module.GetEngine(); engine && engine->IsSolverRunning()) {
    return false;
  }
  GetModuleHost().TranslateCaptureVolume(x, y, z, 0);
  return true;
}
