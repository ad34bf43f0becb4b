#pragma once

#include "workstation/wizards/frame/wizard_main.h"

class CommandHub;

// The wizard that makes a face template of a face that wears markers.

void AddFacePages(CWizardMainDlg& frame, WizardPages& pages);
void HandleFaceCommands(CWizardMainDlg& frame, CommandHub& commands);
