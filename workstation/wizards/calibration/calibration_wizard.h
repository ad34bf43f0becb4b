#pragma once

#include "workstation/wizards/frame/wizard_main.h"

class CommandHub;

// From uncalibrated cameras to a saved calibration. The routes are in calibration_run.h.
void AddCalibrationPages(CWizardMainDlg& frame, WizardPages& pages);
void HandleCalibrationCommands(CWizardMainDlg& frame, CommandHub& commands);
