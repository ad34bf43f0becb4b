#pragma once

#include "workstation/wizards/frame/wizard_main.h"

class CommandHub;

// The wizard that makes a rigid body of markers that the user selects.

struct RigidBodyPage {
  enum Id : int {
    kWelcome = 236,
    kDataSource = 237,
    kCapture = 300,
    kCreate = 238,
    kOrigin = 239,
    kPolygon = 240,
    kReview = 242,
    kSave = 243,
  };
};

void AddRigidBodyPages(CWizardMainDlg& frame, WizardPages& pages);
void HandleRigidBodyCommands(CWizardMainDlg& frame, CommandHub& commands);
