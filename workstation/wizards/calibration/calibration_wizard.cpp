#include "workstation/wizards/calibration/calibration_wizard.h"

void AddCalibrationPages(CWizardMainDlg&, WizardPages&) {}
void HandleCalibrationCommands(CWizardMainDlg&, CommandHub&) {}
